// The blocks that register and check the records of endless positions.

#include "position_records.h"

#include "frame/block_frame.h"
#include "single_axis/position_records/axis_record.h"
#include "single_axis/position_records/encoder_numbers.h"
#include "single_axis/position_records/further_encoder_record.h"
#include "single_axis/position_records/record_copies.h"

#include "function_block_ids.h"

namespace motion_library
{

namespace
{

constexpr uint8_t working = 10;

// ---- MC_KQ_InitEndlessPosition

Step register_axis_record(BlockCall<MC_KQ_InitEndlessPosition_typ>& call,
                          MC_KQ_InitEndlessPosition_typ& block)
{
    // The address is checked once, before the block enters its working state. After that the block
    // only waits for the lock and registers.
    if (block.State == idle_state)
        return block.DataAddress == nullptr ? call.fail(error::input_parameter_invalid) : call.go(working);
    // A failed attempt leaves the state at `working`, so a later call tries again. The lock object
    // lives until the function returns and thus spans both the state check and the registration.
    AxisLock lock(block.AxisLatch);
    if (!lock)
        return Step::wait;
    // Relies on the numeric order of the axis states: those above standstill are refused.
    if (call.object().axisState > state_standstill)
        return call.fail(error::axis_state_not_allowed);
    register_record(call.object(), block.DataAddress);
    return call.done();
}

// ---- MC_KQ_InitEndlessPosDrxEnc

uint16_t check_encoder(MC_KQ_InitEndlessPosDrxEnc_typ& block)
{
    constexpr uint8_t drive_without_records = 4;
    const uint8_t drive = block.AxisLatch->hw_info.drive_type;
    // The encoder table has no record places for these two drive types either. Asking here first
    // reports an unsupported axis rather than a wrong input.
    if (!is_real(*block.AxisLatch) || drive == drive_type::emulated || drive == drive_without_records)
        return error::axis_type_not_supported;
    const auto index = encoder_index(drive, block.Encoder, EncoderUse::record);
    if (block.DataAddress == nullptr || !index)
        return error::input_parameter_invalid;
    // Keeps the index found now, so a change of the `Encoder` input while the block waits for the
    // lock has no effect.
    block.EncoderIndex = *index;
    return 0;
}

Step register_encoder_record(BlockCall<MC_KQ_InitEndlessPosDrxEnc_typ>& call,
                             MC_KQ_InitEndlessPosDrxEnc_typ& block)
{
    if (block.State == idle_state) {
        const uint16_t error = check_encoder(block);
        return error != 0 ? call.fail(error) : call.go(working);
    }
    AxisLock lock(block.AxisLatch);
    if (!lock)
        return Step::wait;
    DrxEncEndless& encoder = call.object().mcMod->encoder[block.EncoderIndex];
    // Validates the record at once, so `valid` already describes the new record when the next line
    // reads it. Invalid data are no error: the block is done with `DataValid` false.
    register_record(encoder, block.DataAddress);
    block.DataValid = encoder.valid != 0;
    return call.done();
}

// ---- MC_KQ_CheckEndlessPosition

Step check_record(BlockCall<MC_KQ_CheckEndlessPosition_typ>& call, MC_KQ_CheckEndlessPosition_typ& block)
{
    const EndlessPosition_typ* registered = call.object().endless.endlessRecordAddress;
    // Without an address the registered record is checked. If there is none either, both outputs
    // are false; a valid record that is not registered gives `DataValid` alone.
    const EndlessPosition_typ* record = block.DataAddress != nullptr ? block.DataAddress : registered;
    block.Registered = record != nullptr && record == registered;
    block.DataValid = record != nullptr && holds_position(*record);
    return call.done();
}

} // namespace
} // namespace motion_library

using namespace motion_library;

void MC_KQ_InitEndlessPosition(MC_KQ_InitEndlessPosition_typ* block)
{
    run_block(*block, {.fb_id = fb_id::MC_KQ_InitEndlessPosition, .lost_drive = LostDrive::ignored},
              register_axis_record);
}

void MC_KQ_InitEndlessPosDrxEnc(MC_KQ_InitEndlessPosDrxEnc_typ* block)
{
    run_block(*block, {.fb_id = fb_id::MC_KQ_InitEndlessPosDrxEnc, .lost_drive = LostDrive::ignored},
              register_encoder_record, block->DataValid);
}

void MC_KQ_CheckEndlessPosition(MC_KQ_CheckEndlessPosition_typ* block)
{
    // The check changes neither axis nor record and takes no axis lock, unlike the two registering
    // blocks.
    run_block(*block, {.fb_id = fb_id::MC_KQ_CheckEndlessPosition}, check_record, block->Registered,
              block->DataValid);
}
