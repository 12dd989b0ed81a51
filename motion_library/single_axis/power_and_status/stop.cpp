#include "axis_parameters.h"
#include "power_and_status.h"

#include "frame/block_frame.h"
#include "frame/parameter_list.h"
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
    stopped = 10,
};

using StopCall = BlockCall<MC_Stop_typ>;

/// `MC_Reset` clears the id, but leaves the axis to the block.
bool commands_axis(const McObj& object, const MC_Stop_typ& block)
{
    return block.Token != 0 && object.cmdFbId != fb_id::MC_Power && object.cmdCounter == block.Token;
}

bool is_held_by_another_stop(const StopCall& call)
{
    const McObj& object = call.object();
    return object.cmdFbId == fb_id::MC_Stop && !call.commands() && object.commandFailed != object.cmdCounter;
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
    if (object.axisState < state_standstill || object.axisState == state_velocity_control ||
        object.axisStateRequest == state_velocity_control || is_held_by_another_stop(call))
        return call.fail(error::movement_not_allowed);
    block.Token = seize_axis(object, fb_id::MC_Stop);
    enter_state(lock, object, state_stopping);
    object.axisStateRequest = state_stopping;
    return call.go(sending);
}

/// How the drive is to stop.
void set_stop_configuration(McObj& object, DRX40AXIS_typ& axis, float deceleration)
{
    nc_axis_record& record = *axis.head.nc_object->axis_record;
    const uint8_t configuration = object.plcopen.stopMode;
    if (configuration == no_stop_configuration) {
        record.stop_decel = deceleration;
        record.stop_mode = stop_mode::deceleration;
        return;
    }
    record.stop_decel = 0;
    record.stop_mode = stop_mode::configuration;
    axis.stop.config_index = configuration;
    if (axis.stop.config[configuration].controller_after == 0 && !is_virtual(axis))
        object.poweredByLibrary = 0; // the drive switches the controller off
}

Step send(StopCall& call, MC_Stop_typ& block)
{
    DRX40AXIS_typ& axis = call.axis();
    AxisLock lock(&axis);
    if (!lock || !LockStopConfig(&axis))
        return Step::wait;
    set_stop_configuration(call.object(), axis, block.DriveDeceleration);
    if (McNcaction(&axis, ncMOVE, ncSTOP, fb_id::MC_Stop) != action_status::accepted) {
        UnlockStopConfig(&axis);
        return Step::wait;
    }
    call.object().plcopen.CommandedVelocity = 0;
    return call.go(stopping);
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
    if (object.axisStateRequest == state_stopping && object.cmdFbId != fb_id::MC_Stop)
        object.axisStateRequest = 0;
    if (block.State == stopping)
        call.report(MC_TRC_FB_INFO, fb_id::MC_Power);
    return call.go(aborted_state);
}

Step watch(StopCall& call, MC_Stop_typ& block)
{
    const McObj& object = call.object();
    const DRX40AXIS_typ& axis = call.axis();
    if (has_lost_axis(object, block))
        return give_up(call, block);
    // No stop switches a virtual axis off, and one that has lost its connection goes on showing its controller as on.
    const bool controller_as_expected =
        object.poweredByLibrary != 0 || axis.controller.on == 0 || is_virtual(axis);
    if (axis.movement.subject != movement::none || !controller_as_expected)
        return Step::wait;
    block.Done = true;
    return call.go(stopped, Step::wait);
}

/// The axis may move again.
void release_axis(const AxisLock& lock, McObj& object, const DRX40AXIS_typ& axis)
{
    if (object.axisState == state_stopping) {
        enter_state(lock, object, state_at_rest(axis));
        object.plcopen.CommandedVelocity = 0;
        object.plcopen.CommandedPosition = object.modulo.position;
    }
    object.cmdFbId = 0;
    object.cmdCounter = 0;
    object.moveFbId = 0;
    object.moveCounter = 0;
    if (object.axisStateRequest == state_stopping)
        object.axisStateRequest = 0;
}

Step hold(StopCall& call, MC_Stop_typ& block)
{
    if (block.Execute)
        return has_lost_axis(call.object(), block) ? give_up(call, block) : Step::wait;
    AxisLock lock(block.AxisLatch);
    if (!lock)
        return Step::wait;
    if (commands_axis(call.object(), block))
        release_axis(lock, call.object(), call.axis());
    return call.go(idle_state);
}

Step run_stop(StopCall& call, MC_Stop_typ& block)
{
    switch (block.State) {
    case idle_state: return begin(call, block);
    case taking_axis: return take_axis(call, block);
    case sending: return send(call, block);
    case stopping: return watch(call, block);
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
