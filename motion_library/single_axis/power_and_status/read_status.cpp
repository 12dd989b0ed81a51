#include "power_and_status.h"

#include "frame/block_frame.h"

#include "function_block_ids.h"

namespace motion_library
{

namespace
{

constexpr uint8_t running = 1;

/// Returns false when the state has no output. An axis that has no state yet shows none.
bool show_state(MC_ReadStatus_typ& block, uint8_t state)
{
    block.Disabled = state == plcopen_state::disabled;
    block.StandStill = state == plcopen_state::standstill;
    block.Homing = state == plcopen_state::homing;
    block.ErrorStop = state == plcopen_state::error_stop;
    block.Stopping = state == plcopen_state::stopping;
    block.DiscreteMotion = state == plcopen_state::discrete_motion;
    block.ContinuousMotion = state == plcopen_state::continuous_motion;
    block.SynchronizedMotion = state == plcopen_state::synchronized_motion;
    return state <= plcopen_state::synchronized_motion;
}

Step run_read_status(BlockCall<MC_ReadStatus_typ>& call, MC_ReadStatus_typ& block)
{
    if (block.State == idle_state) {
        call.report(MC_TRC_FB_DONE);
        return call.go(running);
    }
    // An unknown state is shown as an error only while it lasts.
    block.Valid = show_state(block, static_cast<uint8_t>(call.object().axisState >> 8));
    block.ErrorNumber = block.Valid ? 0 : error::axis_state_unknown;
    return Step::wait;
}

} // namespace
} // namespace motion_library

void MC_ReadStatus(MC_ReadStatus_typ* block)
{
    using namespace motion_library;
    run_block(*block, {.fb_id = fb_id::MC_ReadStatus, .lost_drive = LostDrive::ignored}, run_read_status,
              block->Disabled, block->StandStill, block->Homing, block->ErrorStop, block->Stopping,
              block->DiscreteMotion, block->ContinuousMotion, block->SynchronizedMotion);
}
