#include "power_and_status.h"

#include "frame/block_frame.h"
#include "frame/parameter_list.h"

#include "function_block_ids.h"

namespace motion_library
{

namespace
{

constexpr uint8_t acknowledging = 1;
constexpr uint8_t done = 2;

/// Where the axis is once its errors are acknowledged.
void leave_error_stop(BlockCall<MC_Reset_typ>& call, MC_Reset_typ& block)
{
    McObj& object = call.object();
    const DRX40AXIS_typ& axis = call.axis();
    object.cmdFbId = 0;
    if (!call.connected(block.Busy))
        return;
    if (is_real(axis) && axis.controller.on == 0)
        object.axisState = state_disabled;
    else if (object.axisStateRequest == state_stopping) // `MC_Stop` still holds the axis
        object.axisState = state_stopping;
    else
        object.axisState = state_standstill;
}

Step acknowledge(BlockCall<MC_Reset_typ>& call, MC_Reset_typ& block)
{
    block.Busy = true;
    if (!call.ready(check::axis_unchanged))
        return Step::wait;
    const DRX40AXIS_typ& axis = call.axis();
    const bool error_stop = call.object().axisState == state_error_stop;
    if (error_stop && axis.movement.subject == ncMOVE_STOP)
        return Step::wait;

    const nc_err_summary& pending = axis.message;
    if (any(pending.errors, pending.warnings, pending.fb_errors)) {
        McNcaction(&axis, ncMESSAGE, ncACKNOWLEDGE, fb_id::MC_Reset); // one record; the next in the next call
        return Step::wait;
    }
    call.report(MC_TRC_FB_DONE);
    call.go(done);
    if (error_stop)
        leave_error_stop(call, block);
    return block.State == done ? Step::next : Step::wait;
}

Step run_reset(BlockCall<MC_Reset_typ>& call, MC_Reset_typ& block)
{
    switch (block.State) {
    case idle_state:
        if (!block.Execute || !call.take_axis())
            return Step::wait;
        return call.go(acknowledging);
    case acknowledging: return acknowledge(call, block);
    case done:
        block.Busy = false;
        block.Done = block.Execute;
        return block.Execute ? Step::wait : call.go(idle_state, Step::wait);
    default: return call.hold_error(block.Execute);
    }
}

} // namespace
} // namespace motion_library

void MC_Reset(MC_Reset_typ* block)
{
    using namespace motion_library;
    if (!any(block->Execute, block->Done, block->Busy, block->Error))
        return;
    BlockCall call(*block, fb_id::MC_Reset);
    block->Done = false;
    call.run([&] { return run_reset(call, *block); });
}
