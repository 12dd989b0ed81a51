#include "power_and_status.h"

#include "data_services/errors_and_traces/pending_records.h"
#include "frame/block_frame.h"
#include "frame/parameter_list.h"

#include "function_block_ids.h"

#include <algorithm>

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
    object.command.fb_id = 0;
    if (object.axisStateRequest != state_stopping)
        object.claim.fb_id = 0; // the drive has also stopped what a block is still waiting to begin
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

/// Acknowledges one record in each call. A display whose question fails again and again may enter them faster, so those that
/// have come since the edge go all at once. Returns whether none is left.
bool acknowledge_records(const DRX40AXIS_typ& axis, uint8_t& earlier_records)
{
    const auto acknowledge_one = [&] { McNcaction(&axis, ncMESSAGE, ncACKNOWLEDGE, fb_id::MC_Reset); };
    const int pending = pending_records(axis.message);
    if (pending != 0 && earlier_records != 0) {
        --earlier_records;
        acknowledge_one();
        return false;
    }
    // A full list adds one that says so.
    for (int left = pending; left >= 0 && pending_records(axis.message) != 0; --left)
        acknowledge_one();
    return pending_records(axis.message) == 0;
}

Step acknowledge(BlockCall<MC_Reset_typ>& call, MC_Reset_typ& block)
{
    const DRX40AXIS_typ& axis = call.axis();
    const bool error_stop = call.object().axisState == state_error_stop;
    if (error_stop && axis.movement.subject == ncMOVE_STOP)
        return Step::wait;
    if (!acknowledge_records(axis, block.EarlierRecords))
        return Step::wait;
    return error_stop ? end_error_stop(call) : call.done();
}

Step begin(BlockCall<MC_Reset_typ>& call, MC_Reset_typ& block)
{
    constexpr int most = UINT8_MAX;
    block.EarlierRecords = static_cast<uint8_t>(std::min<int>(pending_records(call.axis().message), most));
    return call.go(acknowledging);
}

Step run_reset(BlockCall<MC_Reset_typ>& call, MC_Reset_typ& block)
{
    return block.State == idle_state ? begin(call, block) : acknowledge(call, block);
}

} // namespace
} // namespace motion_library

void MC_Reset(MC_Reset_typ* block)
{
    using namespace motion_library;
    run_block(*block, {.fb_id = fb_id::MC_Reset, .lost_drive = LostDrive::ignored}, run_reset);
}
