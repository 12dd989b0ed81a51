/*
 * Switches the controller of an axis on while `Enable` is set, and off again when it falls.
 * `MC_Power` runs one function per state: the way on leads from `off` through `switching_on` and
 * `waiting_for_controller` to `on`, the way off through `taking_command`, `sending_stop` and
 * `waiting_for_off` back to `off`. `TargetState` is the state of the axis without power, chosen at
 * the beginning and entered at the end. `poweredByLibrary` in the axis object is set when the wait
 * for the controller ends, and cleared on the way off or after an error. Changes of the axis state
 * need an `AxisLock`; without it, a state waits and tries again.
 */
#include "power_and_status.h"

#include "frame/axis_request.h"
#include "frame/block_frame.h"
#include "frame/drive_stop.h"
#include "frame/parameter_list.h"

#include "function_block_ids.h"

#include <utility>

namespace motion_library
{

namespace
{

enum State : uint8_t
{
    off = idle_state,
    switching_on = 1,
    waiting_for_controller = 2,
    on = 3,
    taking_command = 4,
    sending_stop = 5,
    leaving_error = 6,
    waiting_for_off = 7,
};

constexpr uint32_t drive_ready_timeout = 7'000'000; ///< µs
constexpr uint32_t controller_timeout = 60'000'000;
constexpr uint32_t switch_off_timeout = 1'000'000; ///< longer than a holding brake takes

using PowerCall = BlockCall<MC_Power_typ>;

void start_timer(MC_Power_typ& block) { block.TimeStamp = p_nc_list->cycle_time_stamp; }

bool timed_out(const MC_Power_typ& block, uint32_t usec)
{
    // The difference stays right when the time stamp wraps around. With 400 µs per tick, a
    // time-out of 1'000'000 µs is reached after 2500 ticks.
    return p_nc_list->cycle_time_stamp - block.TimeStamp >= usec / p_nc_list->us_per_tick;
}

/// An axis in ErrorStop keeps the request, too.
void set_state(const AxisLock& lock, McObj& object, uint16_t state)
{
    enter_state(lock, object, state);
    // `enter_state` can leave the axis in another state; the request then stays as it was.
    if (object.axisState == state)
        object.axisStateRequest = state;
}

// Runs when the block is called in the state `off` without `Enable`, and so also switches off an
// axis that got its power elsewhere. It goes to `sending_stop` directly, without seizing the axis
// first, and has to set `TargetState` itself because `begin` has not run.
void switch_off_foreign_axis(PowerCall& call, MC_Power_typ& block)
{
    if (call.take_axes() != 0)
        return;
    const DRX40AXIS_typ& axis = call.axis();
    block.TargetState = state_without_power(axis);
    if (axis.test_link.exclusive_state != exclusive_state::on && axis.controller.on != 0 &&
        axis.network.initialised != 0 && axis.setup.active == 0)
        call.go(sending_stop);
}

Step begin(PowerCall& call, MC_Power_typ& block)
{
    if (!call.axis_initialised())
        return Step::wait;
    block.TargetState = state_without_power(call.axis());
    // The states are compared by their numbers: an axis in a higher one than that without power is
    // refused.
    if (call.object().axisState > block.TargetState)
        return call.fail(error::axis_state_not_allowed);
    start_timer(block);
    return call.go(switching_on);
}

Step switch_on(PowerCall& call, MC_Power_typ& block)
{
    if (!call.enabled())
        return call.go(off, Step::wait);
    if (!call.ready(check::axis_unchanged))
        return Step::wait;
    const DRX40AXIS_typ& axis = call.axis();
    if (axis.controller.on != 0) // by somebody else: the axis is taken over
        return call.go(waiting_for_controller);

    const bool too_late = axis.controller.ready == 0 && timed_out(block, drive_ready_timeout);
    if (axis.controller.ready == 0 && !too_late)
        return Step::wait;
    const AxisLock lock(&axis);
    if (!lock)
        return Step::wait;
    // After the time-out the drive gets the command all the same: it refuses it and says why.
    const uint16_t result =
        act_in_turn(lock, block.AxisLatch, block.ListLockKey, ncCONTROLLER, ncSWITCH_ON, fb_id::MC_Power);
    // The result of the command no longer counts here: after the time-out the block fails whether
    // the command was accepted or not.
    if (too_late) {
        enter_state(lock, call.object(), state_error_stop);
        return call.fail(error::drive_not_ready);
    }
    if (result != action_status::accepted)
        return Step::wait;
    // The 60 s for the controller count from the accepted command. An axis that is taken over
    // keeps the time stamp of `begin`.
    start_timer(block);
    return call.go(waiting_for_controller, Step::wait);
}

/// Returns whether the manager still has the command to switch on, which a stop would overtake.
bool is_about_to_switch_on(const nc_object& nc)
{
    return nc.command_lock != 0 && nc.command_argument == ncSWITCH_ON;
}

Step wait_for_controller(PowerCall& call, MC_Power_typ& block)
{
    if (!call.ready(check::axis_unchanged))
        return Step::wait;
    const DRX40AXIS_typ& axis = call.axis();
    McObj& object = call.object();
    const bool ready = axis.controller.ready != 0;
    const bool too_late = timed_out(block, controller_timeout);
    if (!call.enabled() && !is_about_to_switch_on(*object.ncObject))
        return call.go(taking_command);

    if (axis.controller.on != 0) {
        const AxisLock lock(&axis);
        if (!lock)
            return Step::wait;
        // The commanded position is set to the actual one, so that no target from the time before
        // the axis had power is left in it.
        object.plcopen.CommandedVelocity = 0;
        object.plcopen.CommandedPosition = object.modulo.position;
        if (object.axisState == state_disabled)
            enter_state(lock, object, state_standstill);
        object.poweredByLibrary = 1;
        return call.go(on);
    }
    // The wait ends when the drive is no longer ready, or after 60 s. A drive that is ready but
    // has not switched on by then is reported as being in an error state.
    if (ready && !too_late)
        return Step::wait;
    object.poweredByLibrary = 1; // the axis goes into ErrorStop
    return call.fail(ready ? error::drive_in_error_state : error::drive_not_ready);
}

Step stay_on(PowerCall& call, MC_Power_typ& block)
{
    if (!call.ready(check::axis_unchanged))
        return Step::wait;
    if (!call.enabled())
        return call.go(taking_command);
    // The test tool may have switched it off and on again.
    const McObj& object = call.object();
    const bool was_off = object.poweredByLibrary == 0 && object.axisState == state_error_stop;
    // `MC_Stop` can use a stop after which the drive switches its controller off. The axis is then
    // in Stopping, and the loss of power is reported as the work of another block instead of a
    // drive error.
    if (was_off || call.axis().controller.on == 0)
        return call.fail(object.axisState == state_stopping ? error::aborted_by_other_block
                                                            : error::drive_in_error_state);
    block.Status = true;
    return Step::wait;
}

Step take_command(PowerCall& call, MC_Power_typ& block)
{
    AxisLock lock(block.AxisLatch);
    if (!lock)
        return Step::wait;
    McObj& object = call.object();
    const DRX40AXIS_typ& axis = axis_of(object);
    seize_axis(object, fb_id::MC_Power);
    // With a movement still running, the axis goes into Stopping and not yet into standstill. A
    // real axis without power keeps its state until `wait_for_off` enters `TargetState`.
    if (axis.controller.on != 0 || is_virtual(axis))
        set_state(lock, object, axis.movement.subject != movement::none ? state_stopping : state_standstill);
    return call.go(sending_stop);
}

Step send_stop(PowerCall& call, MC_Power_typ& block)
{
    DRX40AXIS_typ& axis = axis_of(call.object());
    AxisLock lock(&axis);
    // While the lock is taken or the stop is not accepted, the state repeats. `poweredByLibrary`
    // and the timer change only once the stop is on its way.
    if (!lock || !stop_axis(axis, quickstop(axis), fb_id::MC_Power))
        return Step::wait;
    call.object().poweredByLibrary = 0;
    start_timer(block);
    return call.go(waiting_for_off);
}

Step wait_for_off(PowerCall& call, MC_Power_typ& block)
{
    DRX40AXIS_typ& axis = axis_of(call.object());
    const bool moving = axis.movement.subject != movement::none;
    // A virtual axis has no drive that would report its controller as off, so the block does it
    // when the movement has ended.
    if (is_virtual(axis) && !moving)
        axis.controller.on = 0;
    McObj& object = call.object();
    // The drive has refused the stop, or a movement was on its way when a virtual axis got it: stop it again.
    const bool stays_on = !moving && axis.controller.on != 0 && timed_out(block, switch_off_timeout);
    // The block seizes the axis again and sends another stop, and goes round like this until the
    // controller is off. The time-out of 1 s counts only for an axis that no longer moves, so a
    // long deceleration does not set it off.
    if (stop_is_refused(axis) || stays_on)
        return call.go(taking_command);
    if (axis.controller.on != 0 || moving)
        return Step::wait;
    AxisLock lock(&axis);
    if (!lock)
        return Step::wait;
    enter_state(lock, object, block.TargetState);
    object.axisStateRequest = block.TargetState; // also in ErrorStop: nobody holds it in Stopping now
    end_commands(object);
    return call.go(off); // which begins anew at once when `Enable` is set again
}

/// When `Enable` falls after an error, the axis is switched off, whoever has switched it on.
Step leave_error(PowerCall& call, MC_Power_typ& block)
{
    uint16_t error = 0;
    // Without a valid axis there is nothing to switch off.
    if (block.AxisLatch == nullptr || !axisValid(block.Axis, block.AxisLatch, error))
        return call.go(off, Step::wait);

    McObj& object = call.object();
    const DRX40AXIS_typ& axis = call.axis();
    const AxisLock lock(&axis);
    if (!lock)
        return Step::wait;
    // The axis stays in ErrorStop. If its controller is still on, the next call finds the block in
    // `off` without `Enable`, and `switch_off_foreign_axis` can send the stop.
    if (object.axisState == state_error_stop) {
        object.poweredByLibrary = 0;
        return call.go(off, Step::wait);
    }
    if (axis.setup.active != 0)
        return call.go(off, Step::wait);
    if (axis.controller.on != 0 && axis.network.initialised != 0)
        return call.go(taking_command);
    // A real axis that is held in Stopping keeps that state. A virtual one gets `TargetState` only
    // when the library had given it power.
    const bool has_state = is_real(axis) ? object.axisState != state_stopping : object.poweredByLibrary != 0;
    if (has_state && block.TargetState != state_none)
        enter_state(lock, object, block.TargetState);
    object.poweredByLibrary = 0;
    return call.go(off, Step::wait);
}

bool switches_off(const MC_Power_typ& block)
{
    return block.State == taking_command || block.State == sending_stop || block.State == waiting_for_off;
}

Step run_power(PowerCall& call, MC_Power_typ& block)
{
    switch (block.State) {
    case off: return begin(call, block);
    case switching_on: return switch_on(call, block);
    case waiting_for_controller: return wait_for_controller(call, block);
    case on: return stay_on(call, block);
    case taking_command: return take_command(call, block);
    case sending_stop: return send_stop(call, block);
    case leaving_error: return leave_error(call, block);
    default: return wait_for_off(call, block);
    }
}

} // namespace
} // namespace motion_library

void MC_Power(MC_Power_typ* block)
{
    using namespace motion_library;
    PowerCall call(*block, {.fb_id = fb_id::MC_Power, .on_disable = OnDisable::own_way, .always_checked = 0});
    call.shows(block->Status);
    // `Status` starts each call as false, and `stay_on` has to set it anew. The old value is kept
    // for the way off, where no state function sets it.
    const bool was_on = std::exchange(block->Status, false);
    call.begin_call();
    // Both cases come before `run_states`, so the state chosen here already runs in this call.
    if (!block->Enable && block->State == off)
        switch_off_foreign_axis(call, *block);
    else if (!block->Enable && block->Error) {
        block->ErrorNumber = 0;
        call.go(leaving_error);
    }
    call.run_states([&] { return run_power(call, *block); });
    // On the way off it stays until the axis is Disabled, but never comes on: programs go on when it changes.
    if (switches_off(*block))
        block->Status = was_on;
    call.end_call();
}
