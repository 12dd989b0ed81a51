#include "power_and_status.h"

#include "frame/block_frame.h"

#include "function_block_ids.h"

namespace motion_library
{

namespace
{

constexpr uint8_t running = 1;

void clear_states(MC_ReadStatus_typ& block)
{
    block.ErrorStop = false;
    block.Disabled = false;
    block.Stopping = false;
    block.StandStill = false;
    block.DiscreteMotion = false;
    block.ContinuousMotion = false;
    block.SynchronizedMotion = false;
    block.Homing = false;
}

/// False: the state has no output.
bool show_state(MC_ReadStatus_typ& block, uint8_t state)
{
    switch (state) {
    case 0: return true; // the axis has no state yet
    case plcopen_state::disabled: return block.Disabled = true;
    case plcopen_state::standstill: return block.StandStill = true;
    case plcopen_state::homing: return block.Homing = true;
    case plcopen_state::error_stop: return block.ErrorStop = true;
    case plcopen_state::stopping: return block.Stopping = true;
    case plcopen_state::discrete_motion: return block.DiscreteMotion = true;
    case plcopen_state::continuous_motion: return block.ContinuousMotion = true;
    case plcopen_state::synchronized_motion: return block.SynchronizedMotion = true;
    default: return false;
    }
}

Step run_read_status(BlockCall<MC_ReadStatus_typ>& call, MC_ReadStatus_typ& block)
{
    switch (block.State) {
    case idle_state:
        if (!block.Enable || !call.take_axis())
            return Step::wait;
        call.report(MC_TRC_FB_DONE);
        return call.go(running);

    case running:
        if (!call.still_enabled())
            return Step::wait;
        // An unknown state is shown as an error only while it lasts.
        call.clear_error();
        block.Valid = show_state(block, static_cast<uint8_t>(call.object().axisState >> 8));
        if (!block.Valid)
            block.ErrorNumber = error::axis_state_unknown;
        return Step::wait;

    default: return call.hold_error(block.Enable);
    }
}

} // namespace
} // namespace motion_library

void MC_ReadStatus(MC_ReadStatus_typ* block)
{
    using namespace motion_library;
    if (!any(block->Enable, block->Valid, block->Error))
        return;
    BlockCall call(*block, fb_id::MC_ReadStatus);
    block->Valid = false;
    block->Busy = false;
    clear_states(*block);
    call.run([&] { return run_read_status(call, *block); });
}
