/*
 * Runs MC_Home as a state machine: each call goes through run_home, which looks for a new edge, a
 * lost command and a stop before it enters the step of the current state. A homing by the drive
 * leads from the latched inputs through start and watch to settle, and a real axis has its general
 * status read in between. Setting or restoring a position branches off in select_mode. The steps
 * hand data on through the block's fields and the axis object, so whatever a later call needs has
 * to be stored there. The command is taken in start and given back once the begin hook has the
 * position.
 */
#include "frame/service_request.h"
#include "single_axis/homing/home_steps.h"
#include "single_axis/moves/move_target.h"

#include "drive_status.h"
#include "parameter_ids.h"
#include "publish.h"

#include <algorithm>
#include <iterator>

namespace motion_library
{

// The state change needs the axis lock, so the caller has to hold it. The command is not released
// here but in wait_for_begin_hook.
Step hand_over(Home& home, const AxisLock& lock)
{
    home.leave_homing(lock);
    return home.go(waiting_for_begin_hook, Step::wait);
}

namespace
{

/// Starts the homing without writing the home position.
constexpr uint16_t start_as_it_is = ncSTART | action_flag::also_init;

// ---- Inputs

Step begin(Home& home)
{
    MC_Home_typ& block = home.block;
    // The comparison goes by number, so every state above standstill refuses the homing. Start and
    // set_position test it again, because the state can change while the block waits for its turn.
    if (home.object().axisState > state_standstill)
        return home.fail(error::movement_not_allowed);
    // The steps below work with these copies, so a change at the mode or position input has no
    // effect on a homing that is under way.
    block.ModeLatch = block.HomingMode;
    block.PositionLatch = block.Position;
    return home.go(initialising);
}

Step initialise(Home& home)
{
    if (!home.axis_initialised())
        return Step::wait;
    if (!home.convert_position())
        return home.fail(error::input_parameter_invalid);
    return home.go(selecting_mode);
}

Step select_mode(Home& home)
{
    const uint8_t mode = home.block.ModeLatch;
    // This way starts no homing in the drive: the position is moved with a parameter list, and the
    // axis does not enter Homing.
    if (mode == home_mode::set_position)
        return home.go(setting_position);
    if (mode == home_mode::restore)
        return begin_restore(home);
    if (!write_homing_mode(home.object(), home.axis(), mode))
        return home.fail(error::input_parameter_invalid);
    return home.go(starting);
}

// ---- The drive homes the axis

/// What the drive can do without its controller.
bool needs_controller(uint8_t drive_mode)
{
    // The list names the exceptions. A mode that is missing here counts as needing the controller,
    // and start then refuses it on a real axis whose controller is off.
    constexpr uint8_t without[] = {homing_mode::direct, homing_mode::absolute_encoder,
                                   homing_mode::absolute_encoder_in_range, homing_mode::distance_coded,
                                   homing_mode::distance_coded_in_range};
    return std::ranges::find(without, drive_mode) == std::end(without);
}

/// Returns whether the axis gets the position that it has already.
bool keeps_position(const DRX40AXIS_typ& axis, int32_t home_position)
{
    // With direct homing and no reference pulse, the axis takes home_position where it stands. If
    // status.position is 5000 and home_position is 5000 too, nothing jumps and start may skip the
    // check for followers; with 5001 the check is made.
    return axis.homing.mode == homing_mode::direct && axis.homing.mode_flag[reference_pulse_flag] == 0 &&
           home_position == axis.status.position;
}

Step start(Home& home)
{
    if (!home.ready(check::ready))
        return Step::wait;
    DRX40AXIS_typ& axis = home.axis();
    const uint8_t mode = home.block.ModeLatch;
    if (is_virtual(axis) && mode > home_mode::direct && mode != home_mode::as_it_is)
        return home.fail(error::input_parameter_invalid);
    if (is_real(axis) && axis.controller.on == 0 && needs_controller(axis.homing.mode))
        return home.fail(error::controller_off);

    // No list is sent here; it is held for its lock. The checks below are made under it, so that
    // they still hold when the action goes out, and take_command asks for it as well.
    const ParameterList locks = home.list();
    if (!locks)
        return Step::wait;
    if (home.object().axisState > state_standstill) // another block was faster
        return home.fail(error::movement_not_allowed);
    // A stop that is already over no longer shows in axisState, so the mark in AbortLatch has to
    // tell of it.
    if (home.missed_stop())
        return home.aborted();
    if (!home.convert_position())
        return home.fail(error::input_parameter_invalid);
    const bool as_it_is = mode == home_mode::as_it_is;
    const int32_t position = as_it_is ? axis.homing.position : home.block.DrivePosition;
    // When followers are present, has_no_followers has already failed the block, and Step::wait
    // merely ends the call. Otherwise the state is still starting and the next call tries again.
    if (!keeps_position(axis, position) && !home.has_no_followers())
        return Step::wait;
    axis.homing.position = position;
    const uint16_t action = as_it_is ? start_as_it_is : ncSTART;
    // A refused action leaves the state as it is, so the next call repeats all the checks. The
    // mark and the command follow only after acceptance, so a retry finds nothing half done.
    if (McNcaction(&axis, ncHOMING, action, fb_id::MC_Home) != action_status::accepted)
        return Step::wait;
    home.object().endless.newPosition = position_homed;
    home.take_command(locks);
    return home.go(homing);
}

/// A real drive says twice that it is homed: in its status word and in its general status.
Step watch(Home& home)
{
    const DRX40AXIS_typ& axis = home.axis();
    const bool homed = axis.homing.homed == 1;
    // The homing goes on as long as a movement is active. Once it has ended without the homed
    // flag, a virtual axis fails at once, while for a real one the general status decides.
    if (!homed && axis.movement.subject != movement::none)
        return Step::wait;
    if (is_real(axis))
        return home.go(reading_status);
    return homed ? home.go(settling) : home.fail(error::homing_not_possible);
}

Step read_status(Home& home)
{
    MC_Home_typ& block = home.block;
    const ServiceRequest status = {
        .action = ncREAD, .par_id = parid::general_status, .value = &block.StatusData};
    const ServiceStart start =
        send_service_request(block.AxisLatch, block.ListLockKey, status, fb_id::MC_Home);
    return start == ServiceStart::accepted ? home.go(waiting_for_status, Step::wait) : Step::wait;
}

// The axis has been in Homing since take_command. If the block alone failed, the axis would stay
// there without an owner, so it goes to ErrorStop first and the command is released after that.
Step homing_failed(Home& home, const AxisLock& lock)
{
    enter_state(lock, home.object(), state_error_stop);
    home.release_command();
    return home.fail(error::homing_not_possible);
}

Step wait_for_status(Home& home)
{
    const DRX40AXIS_typ& axis = home.axis();
    const AxisLock lock(&axis);
    // The lock comes before the answer, because a bad answer leads to homing_failed, which needs
    // the lock. Without it, the answer is left for the next call.
    if (!lock)
        return Step::wait;
    const ServiceAnswer answer = take_service_answer(&axis, home.block.ListLockKey, parid::general_status);
    if (answer == ServiceAnswer::pending)
        return Step::wait;
    if (answer != ServiceAnswer::done)
        return homing_failed(home, lock);
    if ((home.block.StatusData & general_status::HOMING_ACTIVE) != 0)
        return home.go(reading_status, Step::wait);
    const nc_object& nc = *axis.head.nc_object;
    // The drive is no longer homing here. If no request was started, or the status word lacks the
    // HOMED bit, it ended without a home position.
    if (nc.axis_record->homing_request == homing_request::not_started ||
        (nc.module->channel[nc.channel].status_block->status_word & drive_status::HOMED) == 0)
        return homing_failed(home, lock);
    // The drive reports success, but the library's own flag may follow later. Until it is 1, the
    // status is read again.
    return axis.homing.homed == 1 ? home.go(settling) : home.go(reading_status, Step::wait);
}

// ---- The axis has its position

Step settle(Home& home)
{
    AxisLock lock(home.block.AxisLatch);
    if (!lock)
        return Step::wait;
    McObj& object = home.object();
    InitCommandedOffsetAndPosition(object, home.axis().status.position);
    // A restored position, or an axis without a registered record, needs no encoder data and can
    // be handed over at once.
    if (home.restores() || object.endless.endlessRecordAddress == nullptr)
        return hand_over(home, lock);
    if (has_encoder(home.axis()))
        return home.go(selecting_encoder, Step::wait);
    object.endless.newPosition = position_related;
    return hand_over(home, lock);
}

/// Nobody relies on the position before it is known everywhere, and stands in the record.
Step wait_for_begin_hook(Home& home)
{
    const AxisLock lock(&home.axis());
    if (!lock || published(home.object().endless.newPosition) != position_taken)
        return Step::wait;
    // As long as the mark is not position_taken, the state stays. This state is missing from
    // needs_command, so a block that takes the axis meanwhile does not abort this one.
    home.release_command();
    return home.go(done_state);
}

// ---- A periodic axis gets another position without being homed

Step set_position(Home& home)
{
    MC_Home_typ& block = home.block;
    ParameterList list = home.list();
    if (!list)
        return Step::wait;
    McObj& object = home.object();
    if (object.axisState > state_standstill) // another block was faster
        return home.fail(error::movement_not_allowed);
    if (!home.convert_position())
        return home.fail(error::input_parameter_invalid);
    // The offset is what has to be taken off the drive's position to get the wanted one: at 1500
    // with 200 wanted, it is 1500 - 200 = 1300.
    const int32_t base = home.axis().status.position - block.DrivePosition;
    list.set(par_id(object, Slot::period_offset), base);
    if (list.send(ListKind::setup_no_shadows, fb_id::MC_Home) != Sent::accepted)
        return Step::wait;
    // Stored only once the list is accepted, since wait_for_offset computes the new position from
    // it.
    object.commandedOffset = base;
    object.commandedPos = block.DrivePosition;
    return home.go(waiting_for_offset, Step::wait);
}

/// Drive and library take the new period at the same time; the axis may have moved meanwhile.
Step wait_for_offset(Home& home)
{
    const ListAnswer answer = list_answer(&home.axis());
    if (answer == ListAnswer::pending)
        return Step::wait;
    if (answer != ListAnswer::done)
        return home.fail(error::drive_error);
    McObj& object = home.object();
    const int32_t actual = home.axis().status.position;
    // With the offset 1300 and an axis that has moved on from 1500 to 1530, the position becomes
    // 1530 - 1300 = 230: the 200 asked for plus the 30 travelled since.
    ModuloSetOffset(object.modulo, actual, actual - object.commandedOffset);
    Modulo(object.modulo, actual); // whoever sees `Done` reads the new position
    object.plcopen.CommandedPosition = object.modulo.position;
    announce_new_periods(object);
    replace_new_position(object, position_taken, periods_moved);
    return home.go(done_state);
}

// ---- All states

/// States in which another block can take the axis away.
bool needs_command(uint8_t state)
{
    // The range takes in the values 5 to 9, so a state that gets a number between them needs the
    // command too.
    return state == homing || (state >= selecting_encoder && state <= restoring) || state == reading_status ||
           state == waiting_for_status || state == settling;
}

/// States that a stop or an error of the axis ends at once. Most others wait for an answer of the drive first.
bool ends_with_stop(uint8_t state)
{
    return state == selecting_mode || state == starting || state == selecting_encoder ||
           state == reading_encoder || state == restoring || state == reading_status ||
           state == waiting_for_begin_hook;
}

// A new edge sends these states back to idle_state, where begin latches the inputs anew. States
// that wait for an answer to a request or a list are left out, so that the answer still finds its
// taker.
bool can_restart(uint8_t state)
{
    return state == initialising || state == starting || state == homing || state == restoring ||
           state == waiting_for_begin_hook;
}

Step run_home(Home& home)
{
    MC_Home_typ& block = home.block;
    const uint8_t state = block.State;
    if (home.new_edge() && can_restart(state))
        return home.go(idle_state);
    // This comes before the look at the axis state, so a block that has lost the axis ends as
    // aborted, even if the axis is in ErrorStop by now.
    if (needs_command(state) && !home.commands())
        return home.aborted();
    if (home.commands())
        home.object().cyclesArrived = 0; // the block is called
    if (state > selecting_mode && !home.ready(check::axis_unchanged))
        return Step::wait;
    const uint16_t axis_state = home.object().axisState;
    if (ends_with_stop(state) && axis_state == state_stopping)
        return home.aborted();
    if (ends_with_stop(state) && axis_state == state_error_stop)
        return home.fail(error::homing_not_possible);
    switch (state) {
    case idle_state: return begin(home);
    case initialising: return initialise(home);
    case selecting_mode: return select_mode(home);
    case starting: return start(home);
    case homing: return watch(home);
    case selecting_encoder: return select_encoder(home);
    case waiting_for_selection: return wait_for_selection(home);
    case reading_encoder: return read_encoder(home);
    case waiting_for_encoder: return wait_for_encoder(home);
    case restoring: return restore(home);
    case setting_position: return set_position(home);
    case waiting_for_offset: return wait_for_offset(home);
    case reading_status: return read_status(home);
    case waiting_for_status: return wait_for_status(home);
    case waiting_for_begin_hook: return wait_for_begin_hook(home);
    // Settling is the one value of HomeState without a case of its own.
    default: return settle(home);
    }
}

} // namespace
} // namespace motion_library

// The Home object lives for a single call; what lasts from call to call is kept in the block.
void MC_Home(MC_Home_typ* block)
{
    using namespace motion_library;
    unless_idle(*block, [=] {
        Home home(*block);
        home.run([&] { return run_home(home); });
    });
}
