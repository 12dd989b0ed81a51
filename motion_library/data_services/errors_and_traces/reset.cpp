#include "power_and_status.h"

#include "data_services/errors_and_traces/pending_records.h"
#include "frame/block_frame.h"
#include "frame/parameter_list.h"

#include "function_block_ids.h"

namespace motion_library
{

namespace
{

constexpr uint8_t acknowledging = 1;

/// Where the axis is once its errors are acknowledged.
Step end_error_stop(BlockCall<MC_Reset_typ>& call)
{
    McObj& object = call.object();
    const DRX40AXIS_typ& axis = call.axis();
    const AxisLock lock(&axis);
    if (!lock || object.axisState != state_error_stop) // a more urgent reset may have been faster
        return Step::wait;
    object.cmdFbId = 0;
    if (is_lost(&axis))
        return call.fail(error::connection_lost);
    if (is_real(axis) && axis.controller.on == 0)
        leave_error_stop(lock, object, state_disabled);
    else if (object.axisStateRequest == state_stopping) // `MC_Stop` still holds the axis
        leave_error_stop(lock, object, state_stopping);
    else
        leave_error_stop(lock, object, state_standstill);
    return call.done();
}

Step acknowledge(BlockCall<MC_Reset_typ>& call)
{
    const DRX40AXIS_typ& axis = call.axis();
    const bool error_stop = call.object().axisState == state_error_stop;
    if (error_stop && axis.movement.subject == ncMOVE_STOP)
        return Step::wait;

    if (pending_records(axis.message) != 0) {
        McNcaction(&axis, ncMESSAGE, ncACKNOWLEDGE, fb_id::MC_Reset); // one record; the next in the next call
        return Step::wait;
    }
    return error_stop ? end_error_stop(call) : call.done();
}

Step run_reset(BlockCall<MC_Reset_typ>& call, MC_Reset_typ& block)
{
    return block.State == idle_state ? call.go(acknowledging) : acknowledge(call);
}

} // namespace
} // namespace motion_library

void MC_Reset(MC_Reset_typ* block)
{
    using namespace motion_library;
    run_block(*block, {.fb_id = fb_id::MC_Reset, .lost_drive = LostDrive::ignored}, run_reset);
}
