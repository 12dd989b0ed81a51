// The blocks that register and check the records of endless positions.

#include "position_records.h"

#include "frame/block_frame.h"
#include "single_axis/homing/drive_encoder_position.h"
#include "single_axis/homing/encoder_numbers.h"
#include "single_axis/homing/endless_position.h"
#include "single_axis/homing/position_record.h"

#include "function_block_ids.h"

namespace motion_library
{

namespace
{

constexpr uint8_t working = 10;
constexpr uint8_t finished = 30;

// Ends the work but does not set Done; hold_done() does that in the finished state. Busy is
// cleared because the working step has set it in this call.
template <class Block>
Step done(BlockCall<Block>& call, Block& block)
{
    block.Busy = false;
    call.report(MC_TRC_FB_DONE);
    return call.go(finished);
}

// Done follows Execute. While Execute is held the block stays finished and does not repeat its
// work; once it falls, the block returns to idle and can be started again.
template <class Block>
Step hold_done(BlockCall<Block>& call, Block& block)
{
    block.Done = block.Execute;
    return block.Execute ? Step::wait : call.go(idle_state, Step::wait);
}

// ---- MC_KQ_InitEndlessPosition

Step begin_axis(BlockCall<MC_KQ_InitEndlessPosition_typ>& call, MC_KQ_InitEndlessPosition_typ& block)
{
    if (!block.Execute || !call.take_axis())
        return Step::wait;
    // The address is checked after the axis has been taken, so the error is reported for a known
    // axis.
    return block.DataAddress == nullptr ? call.fail(error::input_parameter_invalid) : call.go(working);
}

Step register_axis_record(BlockCall<MC_KQ_InitEndlessPosition_typ>& call,
                          MC_KQ_InitEndlessPosition_typ& block)
{
    // Execute is not looked at in this state: work once begun is completed even if Execute falls,
    // and Done then stays false.
    block.Busy = true;
    AxisLock lock(block.AxisLatch);
    if (!lock)
        return Step::wait;
    // Checked under the lock, directly before the registration, so that both see the same axis
    // state.
    if (call.object().axisState > state_standstill)
        return call.fail(error::axis_state_not_allowed);
    register_record(call.object(), block.DataAddress);
    return done(call, block);
}

Step run(BlockCall<MC_KQ_InitEndlessPosition_typ>& call, MC_KQ_InitEndlessPosition_typ& block)
{
    switch (block.State) {
    case idle_state: return begin_axis(call, block);
    case working: return register_axis_record(call, block);
    case finished: return hold_done(call, block);
    default: return call.hold_error(block.Execute);
    }
}

// ---- MC_KQ_InitEndlessPosDrxEnc

uint16_t check_encoder(MC_KQ_InitEndlessPosDrxEnc_typ& block)
{
    constexpr uint8_t drive_without_records = 4;
    const uint8_t drive = block.AxisLatch->hw_info.drive_type;
    // Reads through AxisLatch, which is why begin_encoder() calls this only after take_axis() has
    // succeeded.
    if (!is_real(*block.AxisLatch) || drive == drive_type::emulated || drive == drive_without_records)
        return error::axis_type_not_supported;
    const auto index = encoder_index(drive, block.Encoder, EncoderUse::record);
    if (block.DataAddress == nullptr || !index)
        return error::input_parameter_invalid;
    // Kept in the block because the registration happens in a later state, which must use the
    // encoder that was checked even if the Encoder input has changed since.
    block.EncoderIndex = *index;
    return 0;
}

Step begin_encoder(BlockCall<MC_KQ_InitEndlessPosDrxEnc_typ>& call, MC_KQ_InitEndlessPosDrxEnc_typ& block)
{
    if (!block.Execute || !call.take_axis())
        return Step::wait;
    const uint16_t error = check_encoder(block);
    return error != 0 ? call.fail(error) : call.go(working);
}

Step register_encoder_record(BlockCall<MC_KQ_InitEndlessPosDrxEnc_typ>& call,
                             MC_KQ_InitEndlessPosDrxEnc_typ& block)
{
    block.Busy = true;
    AxisLock lock(block.AxisLatch);
    if (!lock)
        return Step::wait;
    DrxEncEndless& encoder = call.object().mcMod->encoder[block.EncoderIndex];
    register_record(encoder, block.DataAddress);
    // Read after the registration and under the same lock, then latched, so the output shows how
    // the record stood at that moment and not how it develops later.
    block.DataValidLatch = encoder.valid != 0;
    return done(call, block);
}

Step run(BlockCall<MC_KQ_InitEndlessPosDrxEnc_typ>& call, MC_KQ_InitEndlessPosDrxEnc_typ& block)
{
    switch (block.State) {
    case idle_state: return begin_encoder(call, block);
    case working: return register_encoder_record(call, block);
    // DataValid has to be set anew on each call, since call_block() clears it beforehand.
    case finished: block.DataValid = block.DataValidLatch && block.Execute; return hold_done(call, block);
    default: return call.hold_error(block.Execute);
    }
}

// ---- MC_KQ_CheckEndlessPosition

Step check_record(BlockCall<MC_KQ_CheckEndlessPosition_typ>& call, MC_KQ_CheckEndlessPosition_typ& block)
{
    // Needs no working state: the check is done in the call that takes the axis.
    if (!block.Execute)
        return Step::wait;
    if (!call.take_axis())
        return Step::wait;
    const EndlessPosition_typ* registered = call.object().endless.endlessRecordAddress;
    // Without an address the registered record is checked. Registered is then true if there is
    // one; with neither address nor registration, both results are false.
    const EndlessPosition_typ* record = block.DataAddress != nullptr ? block.DataAddress : registered;
    block.RegisteredLatch = record != nullptr && record == registered;
    block.DataValidLatch = record != nullptr && holds_position(*record);
    return done(call, block);
}

Step run(BlockCall<MC_KQ_CheckEndlessPosition_typ>& call, MC_KQ_CheckEndlessPosition_typ& block)
{
    switch (block.State) {
    case idle_state: return check_record(call, block);
    case finished:
        block.Registered = block.RegisteredLatch && block.Execute;
        block.DataValid = block.DataValidLatch && block.Execute;
        return hold_done(call, block);
    default: return call.hold_error(block.Execute);
    }
}

template <class Block>
void call_block(Block& block, uint16_t fb_id)
{
    // An idle block costs just this test. Done, Busy and Error are included so that a block whose
    // Execute has fallen is still called until its outputs are cleared.
    if (!any(block.Execute, block.Done, block.Busy, block.Error))
        return;
    BlockCall call(block, fb_id);
    // Outputs are cleared first and set again by the state that runs, so none outlives the state
    // it belongs to.
    block.Busy = false;
    block.Done = false;
    // Not every block has these outputs; the test at compile time lets one function serve all
    // three.
    if constexpr (requires { block.Registered; })
        block.Registered = false;
    if constexpr (requires { block.DataValid; })
        block.DataValid = false;
    call.run([&] { return run(call, block); });
}

} // namespace
} // namespace motion_library

void MC_KQ_InitEndlessPosition(MC_KQ_InitEndlessPosition_typ* block)
{
    motion_library::call_block(*block, fb_id::MC_KQ_InitEndlessPosition);
}

void MC_KQ_InitEndlessPosDrxEnc(MC_KQ_InitEndlessPosDrxEnc_typ* block)
{
    motion_library::call_block(*block, fb_id::MC_KQ_InitEndlessPosDrxEnc);
}

void MC_KQ_CheckEndlessPosition(MC_KQ_CheckEndlessPosition_typ* block)
{
    motion_library::call_block(*block, fb_id::MC_KQ_CheckEndlessPosition);
}
