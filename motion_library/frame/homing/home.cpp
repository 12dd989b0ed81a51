/*
 * Runs MC_Home as a state machine. The path is begin, initialise, select_mode and start, then
 * watch until the movement is over. A real axis goes on through read_status and wait_for_status,
 * with the list lock held from the request to its answer; a virtual axis goes straight to settle.
 * From the accepted start to settle, the pair of cmdFbId and cmdCounter in McObj says whose homing
 * it is, and run_home tests it before each state in between. DoneLatch and AbortLatch keep the
 * result while Execute stays set.
 */
#include "homing.h"

#include "frame/block_frame.h"
#include "frame/homing/homing_modes.h"
#include "frame/parameter_list.h"
#include "frame/unit_conversion.h"

#include "drive_status.h"
#include "function_block_ids.h"
#include "parameter_ids.h"

namespace motion_library
{

namespace
{

enum State : uint8_t
{
    idle = 0,
    initialising = 1,
    selecting_mode = 2,
    starting = 3,
    homing = 4,
    finished = 13,
    reading_status = 14,
    waiting_for_status = 15,
    settling = 17, ///< the axis has its new position
};

using HomeCall = BlockCall<MC_Home_typ>;

/// Starts the homing without writing the home position.
constexpr uint16_t start_as_it_is = ncSTART | action_flag::also_init;

bool commands_axis(const McObj& object, const MC_Home_typ& block)
{
    // The id alone would match every MC_Home block, so the counter tells them apart. If a start
    // raises cmdCounter from 4 to 5, its block holds Token 5; when another start makes it 6, the
    // first block sees that it has lost the axis.
    return object.cmdFbId == fb_id::MC_Home && object.cmdCounter == block.Token;
}

bool new_edge(const MC_Home_typ& block) { return block.Execute && !block.ExecuteLatch; }

uint16_t state_after_homing(const DRX40AXIS_typ& axis)
{
    return is_real(axis) && axis.controller.on == 0 ? state_disabled : state_standstill;
}

void release_command(McObj& object)
{
    object.cmdFbId = 0;
    object.cmdCounter = 0;
}

// Uses the latched axis, since the Axis input may have changed while the lock was held.
void release_list(const MC_Home_typ& block) { unlockMcObjParArray(block.AxisLatch, block.ListLockKey); }

Step aborted(HomeCall& call, MC_Home_typ& block)
{
    // An abort can come in waiting_for_status, where the block still holds the list lock.
    release_list(block);
    block.Busy = false;
    block.CommandAborted = true;
    block.AbortLatch = true;
    block.DoneLatch = false;
    call.report(MC_TRC_FB_INFO);
    // Waiting here leaves CommandAborted set for at least one call, even if Execute has already
    // fallen.
    return call.go(finished, Step::wait);
}

/// Nothing to answer: the axis may be homed.
bool stopped(HomeCall& call, MC_Home_typ& block, Step& step)
{
    const uint16_t state = call.object().axisState;
    if (state == state_stopping)
        step = aborted(call, block);
    else if (state == state_error_stop)
        step = call.fail(error::homing_not_possible);
    // When this is false, step is untouched, so callers set it to Step::wait first and can return
    // it for their other reasons to wait.
    return state == state_stopping || state == state_error_stop;
}

Step begin(HomeCall& call, MC_Home_typ& block)
{
    call.clear_error();
    if (!block.Execute)
        return Step::wait;
    // Set before the axis is taken, so that the same Execute is not seen as a new edge later.
    block.ExecuteLatch = true;
    if (!call.take_axis())
        return Step::wait;
    if (call.object().axisState > state_standstill)
        return call.fail(error::movement_not_allowed);
    // From here on the homing works with these copies, and changes of the inputs have no effect on
    // it.
    block.ModeLatch = block.HomingMode;
    block.PositionLatch = block.Position;
    block.DoneLatch = false;
    block.AbortLatch = false;
    return call.go(initialising);
}

Step initialise(HomeCall& call, MC_Home_typ& block)
{
    if (!call.axis_initialised())
        return Step::wait;
    // The conversion reads the modulo data of the axis, so it comes after the check that the axis
    // is initialised.
    if (!to_drive_position(call.object().modulo, block.PositionLatch, block.DrivePosition))
        return call.fail(error::input_parameter_invalid);
    return call.go(selecting_mode);
}

Step select_mode(HomeCall& call, MC_Home_typ& block)
{
    Step step = Step::wait;
    if (stopped(call, block, step))
        return step;
    if (!write_homing_mode(call.object(), call.axis(), block.ModeLatch))
        return call.fail(error::input_parameter_invalid);
    return call.go(starting);
}

/// What the drive can do without its controller.
bool needs_controller(uint8_t mode_code)
{
    // A code that is not listed needs the controller, so a new one that can do without it must be
    // added here.
    return mode_code != homing_code::direct && mode_code != homing_code::set_offset && mode_code != 7 &&
           mode_code != 133 && mode_code != 135;
}

Step start(HomeCall& call, MC_Home_typ& block)
{
    Step step = Step::wait;
    if (stopped(call, block, step) || !call.ready(check::ready))
        return step;
    DRX40AXIS_typ& axis = call.axis();
    if (is_virtual(axis) && block.ModeLatch > homing_mode::direct && block.ModeLatch != homing_mode::as_it_is)
        return call.fail(error::input_parameter_invalid);
    // Tests the code in axis.homing.mode and not ModeLatch, because needs_controller compares
    // codes of the drive, not modes of the block.
    if (is_real(axis) && axis.controller.on == 0 && needs_controller(axis.homing.mode))
        return call.fail(error::controller_off);

    AxisLock lock(&axis);
    if (!lock)
        return Step::wait;
    // With as_it_is, neither the position is written nor a plain ncSTART sent; all other modes
    // write DrivePosition first.
    uint16_t action = start_as_it_is;
    if (block.ModeLatch != homing_mode::as_it_is) {
        axis.homing.position = block.DrivePosition;
        action = ncSTART;
    }
    // If the action is not accepted, the state stays at starting and the next call tries all of
    // this again. Nothing has been claimed yet, so there is nothing to undo.
    if (McNcaction(&axis, ncHOMING, action, fb_id::MC_Home) != action_status::accepted)
        return Step::wait;

    McObj& object = call.object();
    object.axisState = state_homing;
    object.cmdFbId = fb_id::MC_Home;
    block.Token = ++object.cmdCounter;
    return call.go(homing);
}

/// A real drive says twice that it is homed: in its status word and in its general status.
Step watch(HomeCall& call)
{
    const DRX40AXIS_typ& axis = call.axis();
    // Goes on when the axis is homed, but also when its movement has ended without that. For a
    // real axis the status read next tells success from failure.
    if (axis.homing.homed != 1 && axis.movement.subject != movement::none)
        return Step::wait;
    return call.go(is_virtual(axis) ? settling : reading_status);
}

Step read_status(HomeCall& call, MC_Home_typ& block)
{
    Step step = Step::wait;
    if (stopped(call, block, step) || !list_is_free(call.object()))
        return step;
    DRX40AXIS_typ* axis = block.AxisLatch;
    if (!lockMcObjParArray(axis, block.ListLockKey))
        return Step::wait;
    AxisLock lock(axis);
    if (!lock || request_parameter(axis, ncREAD, parid::general_status, &block.StatusData, fb_id::MC_Home) !=
                     action_status::accepted) {
        // The list lock is held across calls only while a request is on its way; without one,
        // other blocks would wait for nothing.
        release_list(block);
        return Step::wait;
    }
    return call.go(waiting_for_status, Step::wait);
}

Step homing_failed(HomeCall& call)
{
    McObj& object = call.object();
    // The command is released as well, so that leave_error finds it no longer owns the axis and
    // leaves ErrorStop alone.
    object.axisState = state_error_stop;
    release_command(object);
    return call.fail(error::homing_not_possible);
}

Step settle(HomeCall& call, MC_Home_typ& block)
{
    AxisLock lock(block.AxisLatch);
    if (!lock)
        return Step::wait;
    McObj& object = call.object();
    // The commanded position is set before the state leaves homing, so a block that starts on
    // seeing standstill finds the new one.
    InitCommandedOffsetAndPosition(object, call.axis().status.position);
    object.axisState = state_after_homing(call.axis());
    release_command(object);
    object.endless.homedByFb = 1;
    block.Busy = false;
    block.Done = true;
    block.DoneLatch = true;
    return call.go(finished, Step::wait);
}

Step wait_for_status(HomeCall& call, MC_Home_typ& block)
{
    const DRX40AXIS_typ& axis = call.axis();
    const uint16_t answer = axis.service.answer;
    if (answer == service_answer::pending)
        return Step::wait;
    // The answer has come, good or bad, so the list lock goes back before any of the ways out
    // below.
    release_list(block);
    // A successful request is answered with its own parameter id; any other value counts as a
    // failure.
    if (answer != axis.service.par_id)
        return homing_failed(call);
    if (is_real(axis)) {
        // Homing still active, or a homed flag that lags behind the status word, leads to another
        // read in the next call. A status word without HOMED, once homing is no longer active, is
        // final.
        if ((block.StatusData & general_status::HOMING_ACTIVE) != 0)
            return call.go(reading_status, Step::wait);
        const McObj& object = call.object();
        const nc_channel_link& channel = object.ncObject->module->channel[object.ncObject->channel];
        if ((channel.status_block->status_word & drive_status::HOMED) == 0)
            return homing_failed(call);
        if (axis.homing.homed != 1)
            return call.go(reading_status, Step::wait);
    }
    return call.go(settling);
}

Step hold_outputs(HomeCall& call, MC_Home_typ& block)
{
    // If Execute fell during the homing and is set again now, this is a new edge: the result was
    // shown for one call, and the block starts over at once.
    if (block.Execute && !new_edge(block)) {
        block.Done = block.DoneLatch;
        block.CommandAborted = block.AbortLatch;
        return Step::wait;
    }
    block.DoneLatch = false;
    block.AbortLatch = false;
    call.clear_error();
    return call.go(idle, block.Execute ? Step::next : Step::wait);
}

/// Only the block that homes the axis may end its state.
Step leave_error(HomeCall& call, MC_Home_typ& block)
{
    if (block.AxisLatch != nullptr) {
        release_list(block);
        McObj& object = call.object();
        AxisLock lock(block.AxisLatch);
        // After an axis_changed error the axis is still homing for this block, so it returns to
        // standstill or disabled here. After homing_failed both tests are false.
        if (lock && object.axisState == state_homing && commands_axis(object, block)) {
            object.axisState = state_after_homing(call.axis());
            release_command(object);
        }
    }
    return call.hold_error(block.Execute);
}

bool needs_command(uint8_t state)
{
    // These states lie between the accepted start and the release in settle; finished is left out
    // because the command has been given up by then.
    return state == homing || state == reading_status || state == waiting_for_status || state == settling;
}

Step run_home(HomeCall& call, MC_Home_typ& block)
{
    // In the later states an edge does not restart the block. ExecuteLatch stays false, though, so
    // hold_outputs finds the edge if Execute is still set.
    if (new_edge(block) && (block.State == initialising || block.State == starting || block.State == homing))
        block.State = idle;
    if (needs_command(block.State)) {
        if (!commands_axis(call.object(), block))
            return aborted(call, block);
        if (block.Axis != block.AxisLatch)
            return call.fail(error::axis_changed);
    }
    // Worked out anew at each step; aborted and settle clear Busy themselves, because they move to
    // finished after this line.
    block.Busy = block.State != idle && block.State != finished;
    switch (block.State) {
    case idle: return begin(call, block);
    case initialising: return initialise(call, block);
    case selecting_mode: return select_mode(call, block);
    case starting: return start(call, block);
    case homing: return watch(call);
    case reading_status: return read_status(call, block);
    case waiting_for_status: return wait_for_status(call, block);
    case settling: return settle(call, block);
    case finished: return hold_outputs(call, block);
    // Takes every state that the enumeration does not name, such as that of a failed block.
    default: return leave_error(call, block);
    }
}

} // namespace
} // namespace motion_library

void MC_Home(MC_Home_typ* block)
{
    using namespace motion_library;
    // An idle block without Execute returns at once. One whose output is still set runs again, so
    // that the output can be cleared.
    if (!any(block->Execute, block->Busy, block->Done, block->CommandAborted, block->Error))
        return;
    HomeCall call(*block, fb_id::MC_Home);
    if (!block->Execute)
        block->ExecuteLatch = false;
    // The outputs start each call cleared; hold_outputs sets Done and CommandAborted again from
    // their latches.
    block->Busy = false;
    block->Done = false;
    block->CommandAborted = false;
    call.run_states([&] { return run_home(call, *block); });
    if (!block->AbortLatch)
        call.connected(block->Busy);
    call.finish();
}
