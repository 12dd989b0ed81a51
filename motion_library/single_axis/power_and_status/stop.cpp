#include "power_and_status.h"

#include "frame/block_frame.h"
#include "frame/parameter_list.h"
#include "frame/unit_conversion.h"
#include "single_axis/moves/move_engine.h"

#include "function_block_ids.h"

namespace motion_library
{

namespace
{

enum State : uint8_t
{
    idle = 0,
    taking_axis = 1,
    sending = 2,
    stopping = 3,
    stopped = 10,
};

using StopCall = BlockCall<MC_Stop_typ>;

/// `MC_Reset` clears the id, but leaves the axis to the block.
bool commands_axis(const McObj& object, const MC_Stop_typ& block)
{
    return object.cmdFbId != fb_id::MC_Power && object.cmdCounter == block.Token;
}

Step begin(StopCall& call, MC_Stop_typ& block)
{
    block.AbortLatch = false;
    if (!block.Execute)
        return Step::wait;
    block.ExecuteLatch = true;
    if (!call.take_axis())
        return Step::wait;
    const McObj& object = call.object();
    block.DriveDeceleration = to_drive_speed(object.modulo, block.Deceleration);
    CopyDecelLimit(block.AxisLatch, block.DriveDeceleration);
    if (object.cmdFbId == fb_id::MC_Stop && block.Token != object.cmdCounter)
        return call.fail(error::movement_not_allowed);
    return call.go(taking_axis);
}

Step take_axis(StopCall& call, MC_Stop_typ& block)
{
    block.Busy = true;
    if (!call.ready(check::ready))
        return Step::wait;
    AxisLock lock(block.AxisLatch);
    if (!lock)
        return Step::wait;
    McObj& object = call.object();
    if (object.axisState < state_standstill || object.axisState == state_velocity_control ||
        object.axisStateRequest == state_velocity_control)
        return call.fail(error::movement_not_allowed);
    object.cmdFbId = fb_id::MC_Stop;
    object.moveFbId = fb_id::MC_Stop;
    if (++object.cmdCounter == 0) // the token of a block that has never stopped an axis
        ++object.cmdCounter;
    block.Token = object.moveCounter = object.cmdCounter;
    if (object.axisState != state_error_stop)
        object.axisState = state_stopping;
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
    block.Busy = true;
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

Step watch(StopCall& call, MC_Stop_typ& block)
{
    block.Busy = false;
    McObj& object = call.object();
    const DRX40AXIS_typ& axis = call.axis();
    if (!commands_axis(object, block) || object.axisState == state_disabled) {
        block.AbortLatch = true;
        if (object.axisStateRequest == state_stopping)
            object.axisStateRequest = 0;
        call.report(MC_TRC_FB_INFO, fb_id::MC_Power);
        return call.go(stopped, Step::wait);
    }
    const bool controller_as_expected = object.poweredByLibrary != 0 || axis.controller.on == 0;
    if (axis.movement.subject == movement::none && controller_as_expected) {
        block.Done = true;
        return call.go(stopped, Step::wait);
    }
    block.Busy = true;
    return Step::wait;
}

/// Once lost, the axis does not come back: the tokens begin anew when an axis is switched off.
void hold_outputs(const McObj& object, MC_Stop_typ& block)
{
    if (block.AbortLatch || !commands_axis(object, block) || object.axisState == state_disabled)
        block.AbortLatch = true;
    else
        block.Done = true;
}

/// The axis may move again.
void release_axis(McObj& object, const DRX40AXIS_typ& axis, const MC_Stop_typ& block)
{
    if (object.axisState == state_stopping && !block.AbortLatch && commands_axis(object, block)) {
        object.axisState = state_at_rest(axis);
        object.cmdFbId = 0;
        object.cmdCounter = 0;
        object.moveFbId = 0;
        object.moveCounter = 0;
        object.plcopen.CommandedVelocity = 0;
        object.plcopen.CommandedPosition = object.modulo.position;
    }
    if (object.axisStateRequest == state_stopping)
        object.axisStateRequest = 0;
}

Step hold(StopCall& call, MC_Stop_typ& block)
{
    McObj& object = call.object();
    if (!block.Execute) {
        if (AxisLock lock(block.AxisLatch); lock) {
            release_axis(object, call.axis(), block);
            block.AbortLatch = false;
            return call.go(idle, Step::wait);
        }
    }
    hold_outputs(object, block);
    return Step::wait;
}

Step run_stop(StopCall& call, MC_Stop_typ& block)
{
    const bool new_edge = block.Execute && !block.ExecuteLatch;
    if (new_edge && block.State >= taking_axis && block.State <= stopping)
        block.State = idle;
    switch (block.State) {
    case idle: return begin(call, block);
    case taking_axis: return take_axis(call, block);
    case sending: return send(call, block);
    case stopping: return watch(call, block);
    case stopped: return hold(call, block);
    default: return call.hold_error(block.Execute);
    }
}

} // namespace
} // namespace motion_library

void MC_Stop(MC_Stop_typ* block)
{
    using namespace motion_library;
    if (!any(block->Execute, block->Busy, block->Done, block->CommandAborted, block->Error))
        return;
    StopCall call(*block, fb_id::MC_Stop);
    call.connected(block->Busy);
    if (!block->Execute)
        block->ExecuteLatch = false;
    block->Busy = false;
    block->Done = false;
    call.run([&] { return run_stop(call, *block); });
    block->CommandAborted = block->AbortLatch;
}
