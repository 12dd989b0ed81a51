#include "axis_parameters.h"
#include "power_and_status.h"

#include "frame/block_frame.h"
#include "frame/drive_stop.h"
#include "frame/unit_conversion.h"
#include "single_axis/moves/limits.h"

#include "function_block_ids.h"

namespace motion_library
{

namespace
{

enum State : uint8_t
{
    taking_axis = 1,
    sending = 2,
    stopping = 3,
    switching_off = 4, ///< stopping, after which the drive switches its controller off
    stopping_quickly = 5,
    stopped = 10,
};

using StopCall = BlockCall<MC_Stop_typ>;

/// `MC_Reset` clears the id, but leaves the axis to the block.
bool commands_axis(const McObj& object, const MC_Stop_typ& block)
{
    return block.Token != 0 && object.command.fb_id != fb_id::MC_Power && object.command.token == block.Token;
}

/// One that is no longer called holds nothing: its program has been loaded anew, and nobody could release the axis.
bool is_held_by_another_stop(const StopCall& call)
{
    const McObj& object = call.object();
    return object.command.fb_id == fb_id::MC_Stop && !call.commands() && !is_unwatched(object) &&
           !has_passed(object.holderCalled, hold_is_lost_after);
}

/// Velocity control has an axis from its claim on, and stops it by itself. A block that is no longer called only claims it.
bool is_velocity_controlled(const McObj& object)
{
    const KeyedLock& lock = object.mcMod->velocityControlLock;
    return object.axisState == state_velocity_control || (object.axisStateRequest == state_velocity_control &&
                                                          lock.count != 0 && !is_left(lock, longest_pause));
}

Step begin(StopCall& call, MC_Stop_typ& block)
{
    const McObj& object = call.object();
    block.DriveDeceleration = to_drive_speed(object.modulo, block.Deceleration);
    CopyDecelLimit(block.AxisLatch, block.DriveDeceleration);
    if (is_held_by_another_stop(call))
        return call.fail(error::movement_not_allowed);
    return call.go(taking_axis);
}

Step take_axis(StopCall& call, MC_Stop_typ& block)
{
    if (!call.ready(check::ready))
        return Step::wait;
    AxisLock lock(block.AxisLatch);
    if (!lock)
        return Step::wait;
    McObj& object = call.object();
    if (object.axisState < state_standstill || is_velocity_controlled(object) ||
        is_held_by_another_stop(call))
        return call.fail(error::movement_not_allowed);
    block.Token = seize_axis(object, fb_id::MC_Stop);
    object.holderCalled = p_nc_list->cycle_time_stamp;
    enter_state(lock, object, state_stopping);
    object.axisStateRequest = state_stopping;
    return call.go(sending);
}

Step send(StopCall& call, MC_Stop_typ& block)
{
    McObj& object = call.object();
    DRX40AXIS_typ& axis = axis_of(object); // also when the test tool has it
    const DriveStop stop = chosen_stop(object, block.DriveDeceleration);
    AxisLock lock(&axis);
    if (!lock || !stop_axis(axis, stop, fb_id::MC_Stop))
        return Step::wait;
    object.plcopen.CommandedVelocity = 0;
    const bool switches_off = stop.mode == stop_mode::configuration && !is_virtual(axis) &&
                              axis.stop.config[stop.configuration].controller_after == 0;
    if (!switches_off)
        return call.go(stopping);
    object.poweredByLibrary = 0;
    return call.go(switching_off);
}

bool has_lost_axis(const McObj& object, const MC_Stop_typ& block)
{
    return !commands_axis(object, block) || object.axisState == state_disabled;
}

Step give_up(StopCall& call, MC_Stop_typ& block)
{
    AxisLock lock(block.AxisLatch);
    if (!lock)
        return Step::wait;
    McObj& object = call.object();
    release_command(object, fb_id::MC_Stop, block.Token);
    if (object.axisStateRequest == state_stopping && object.command.fb_id != fb_id::MC_Stop)
        object.axisStateRequest = 0;
    if (block.State != stopped)
        call.report(MC_TRC_FB_INFO, fb_id::MC_Power);
    return call.go(aborted_state);
}

/// Lets the axis move again. Returns false when that has to wait.
bool release_axis(StopCall& call, const MC_Stop_typ& block)
{
    AxisLock lock(block.AxisLatch);
    if (!lock)
        return false;
    McObj& object = call.object();
    if (!commands_axis(object, block))
        return true;
    if (object.axisState == state_stopping) {
        enter_state(lock, object, state_at_rest(axis_of(object)));
        object.plcopen.CommandedVelocity = 0;
        object.plcopen.CommandedPosition = object.modulo.position;
    }
    end_commands(object);
    if (object.axisStateRequest == state_stopping)
        object.axisStateRequest = 0;
    return true;
}

Step watch(StopCall& call, MC_Stop_typ& block)
{
    const McObj& object = call.object();
    const DRX40AXIS_typ& axis = axis_of(object);
    if (has_lost_axis(object, block))
        return give_up(call, block);
    if (stop_is_refused(axis))
        return call.go(stopping_quickly);
    if (axis.movement.subject != movement::none || (block.State == switching_off && axis.controller.on != 0))
        return Step::wait;
    if (!block.Execute) // the program may go on beside `Done`
        return release_axis(call, block) ? call.go(done_state) : Step::wait;
    block.Done = true;
    return call.go(stopped, Step::wait);
}

/// An axis whose drive does not take the user's stop must not run on: it is switched off.
Step stop_quickly(StopCall& call, const MC_Stop_typ& block)
{
    DRX40AXIS_typ& axis = axis_of(call.object());
    AxisLock lock(&axis);
    if (!lock)
        return Step::wait;
    if (has_lost_axis(call.object(), block))
        return call.go(stopping);
    if (!stop_axis(axis, quickstop(axis), fb_id::MC_Stop))
        return Step::wait;
    enter_state(lock, call.object(), state_error_stop);
    return call.fail(error::drive_error);
}

Step hold(StopCall& call, MC_Stop_typ& block)
{
    if (block.Execute)
        return has_lost_axis(call.object(), block) ? give_up(call, block) : Step::wait;
    return release_axis(call, block) ? call.go(idle_state) : Step::wait;
}

Step run_stop(StopCall& call, MC_Stop_typ& block)
{
    if (block.State != idle_state && call.commands())
        call.object().holderCalled = p_nc_list->cycle_time_stamp;
    switch (block.State) {
    case idle_state: return begin(call, block);
    case taking_axis: return take_axis(call, block);
    case sending: return send(call, block);
    case stopping:
    case switching_off: return watch(call, block);
    case stopping_quickly: return stop_quickly(call, block);
    default: return hold(call, block);
    }
}

} // namespace
} // namespace motion_library

void MC_Stop(MC_Stop_typ* block)
{
    using namespace motion_library;
    // The block holds the axis beside `Done`, also while the drive is away.
    const LostDrive lost_drive = block->State == stopped ? LostDrive::ignored : LostDrive::ends_block;
    run_block(*block, {.fb_id = fb_id::MC_Stop, .lost_drive = lost_drive, .always_checked = 0}, run_stop);
    if (block->State == stopped)
        block->Busy = false;
}
