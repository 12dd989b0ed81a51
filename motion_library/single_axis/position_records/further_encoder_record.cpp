/*
 * Keeps 64-bit positions of a drive's further encoders and writes them into the user program's
 * records. After homing, `begin_record` sets the starting point; after a start, `load_record` and
 * `restore_position` take it up again, once `scale_encoder` has set range and mark. From then on
 * `refresh_encoder_positions` adds the encoder's movement in each cycle and rewrites the record.
 * `active` decides whether that cyclic part touches an encoder.
 */
#include "single_axis/position_records/further_encoder_record.h"

#include "single_axis/position_records/encoder_data.h"
#include "single_axis/position_records/record_copies.h"
#include "state/library_records.h"

#include "error_numbers.h"
#include "function_block_ids.h"
#include "position_records.h"

#include <cstring>

namespace motion_library
{

namespace
{

/// The reference offset, one range further or back. The fraction that makes a whole goes to the offset, and the position
/// gives it.
void step_reference(DrxEncEndless& encoder, int ranges)
{
    // Offset and position together must change by exactly the whole range. With a range of 1000.5
    // and a stored half, a step forwards adds 1001 to the offset and takes 1 from the position.
    const auto denominator = static_cast<uint32_t>(encoder.encData.divisor);
    if (ranges > 0) {
        const bool carry = add_fraction(encoder.refOffsetFrac, encoder.rangeFrac, denominator);
        encoder.refOffset += static_cast<int32_t>(encoder.range) + carry;
        encoder.endlessPosition -= carry;
    } else if (ranges < 0) {
        const bool borrow = subtract_fraction(encoder.refOffsetFrac, encoder.rangeFrac, denominator);
        encoder.refOffset -= static_cast<int32_t>(encoder.range) + borrow;
        encoder.endlessPosition += borrow;
    }
}

void follow_encoder(DrxEncEndless& encoder, int32_t position, bool simulated)
{
    // A simulated position is taken as it is, without adding up differences or handling a wrap.
    if (simulated) {
        encoder.endlessPosition = position;
        return;
    }
    encoder.endlessPosition += position - encoder.lastPosition; // wraps like the encoder's own
    encoder.lastPosition = position;
    HandleEncoderOverflowExtEncoder(encoder);
}

void refresh(const McMod& channel, DrxEncEndless& encoder)
{
    DRX40AXIS_typ& axis = axis_of(*channel.realAxisObj);
    // The check has to come before the new values are written, since those would cover up a
    // foreign change. It only reports; the cycle goes on and writes the record anew.
    if (encoder.valid != 0 && !is_whole(encoder.record->copy[0]))
        writeNetTraceInfo(fb_id::MC_InitFunction << 16 | MC_TRC_FB_ERROR, &axis,
                          error::endless_position_overwritten);
    int32_t position = 0;
    // Copied bytewise, because the offset need not be aligned for an `int32_t`.
    std::memcpy(&position, &channel.cyclic.values[encoder.valueOffset], sizeof(position));
    follow_encoder(encoder, position, axis.simulation.mode != 0);
    CalculateChecksumEndlessPosExtEnc(encoder);
}

} // namespace

void register_record(DrxEncEndless& encoder, EndlessPosDrxEnc_typ* record)
{
    // Of an encoder that was homed with another record, or without, nothing is known that could go into this one.
    const uint8_t active = encoder.record == record ? encoder.active : uint8_t{encoder_left_alone};
    encoder.active = encoder_left_alone; // the begin hook leaves the record alone
    // Keeps the compiler from moving the record's change ahead of the line above. The fence orders
    // only against code that interrupts this thread; it is no barrier between processors.
    std::atomic_signal_fence(std::memory_order_seq_cst);
    encoder.record = record;
    // Reads through the new pointer, so the record must not be null here.
    ValidateChecksumEndlessPosExtEnc(encoder);
    std::atomic_signal_fence(std::memory_order_seq_cst);
    encoder.active = active;
}

void ValidateChecksumEndlessPosExtEnc(DrxEncEndless& encoder) { encoder.valid = validate(*encoder.record); }

void load_record(DrxEncEndless& encoder)
{
    const EndlessPosDrxEnc_typ::Data& stored = encoder.record->copy[0].data;
    // The high half carries the sign and the low half is unsigned, so it cannot spill into the
    // high one. A position of -1 is stored as -1 and 0xFFFFFFFF.
    encoder.endlessPosition = int64_t{stored.positionHigh} << 32 | stored.positionLow;
    encoder.refOffsetFrac = stored.refOffsetFrac;
    encoder.refOffset = stored.refOffset;
}

void CalculateChecksumEndlessPosExtEnc(DrxEncEndless& encoder)
{
    write_record(*encoder.record, {.positionLow = static_cast<uint32_t>(encoder.endlessPosition),
                                   .positionHigh = static_cast<int32_t>(encoder.endlessPosition >> 32),
                                   .refOffsetFrac = encoder.refOffsetFrac,
                                   .refOffset = encoder.refOffset,
                                   .encoderMark = encoder.mark});
    encoder.valid = 1;
}

bool scale_encoder(DrxEncEndless& encoder)
{
    const EncoderData& data = encoder.encData;
    if (!is_usable(data))
        return false;
    const int64_t range = int64_t{data.countingRange} * data.multiplier; // in 1/divisor
    encoder.range = range / data.divisor;
    encoder.rangeFrac = static_cast<uint32_t>(range % data.divisor);
    // `is_of_this_encoder` accepts a mark of 0 as a record without one, so a real mark must differ
    // from it. The period is 0 because these encoders have none.
    encoder.mark = encoder_mark(data, 0) | 1; // not 0
    return true;
}

bool is_of_this_encoder(const DrxEncEndless& encoder)
{
    const uint32_t mark = encoder.record->copy[0].data.encoderMark;
    return mark == 0 || mark == encoder.mark;
}

void begin_record(DrxEncEndless& encoder, int32_t homing_offset)
{
    encoder.lastPosition = encoder.encData.position;
    encoder.refOffsetFrac = 0;
    encoder.refOffset = reference_offset(encoder.encData, homing_offset);
    encoder.endlessPosition = CalculateAbsoluteEncoderPosition(encoder.encData);
    CalculateChecksumEndlessPosExtEnc(encoder);
}

void restore_position(DrxEncEndless& encoder)
{
    // Compares the recorded position with the present one, so it has to run before the position is
    // overwritten below.
    CorrectRefOffsetExtEnc(encoder);
    encoder.lastPosition = encoder.encData.position;
    encoder.endlessPosition = CalculateAbsoluteEncoderPosition(encoder.encData);
    CalculateChecksumEndlessPosExtEnc(encoder);
}

void CorrectRefOffsetExtEnc(DrxEncEndless& encoder)
{
    const int64_t now = CalculateAbsoluteEncoderPosition(encoder.encData);
    step_reference(encoder, ranges_passed(now - encoder.endlessPosition, encoder.range));
}

void refresh_encoder_positions(McMod& channel)
{
    for (DrxEncEndless& encoder : channel.encoder) {
        if (encoder.active == encoder_followed && encoder.record != nullptr)
            refresh(channel, encoder);
    }
}

void HandleEncoderOverflowExtEncoder(DrxEncEndless& encoder)
{
    const uint32_t direction = encoder.encData.direction;
    if (direction != 0 && direction != counts_negative)
        return;
    // The position runs from 0 to the range, or from minus the range to 0 when counting
    // negatively. Both ends are allowed: with a range of 1000, position 1000 stays, while 1001
    // becomes 1 and the offset takes the 1000.
    const int64_t lowest = direction == 0 ? 0 : -encoder.range;
    if (encoder.endlessPosition > lowest + encoder.range) {
        encoder.endlessPosition -= encoder.range;
        step_reference(encoder, 1);
    } else if (encoder.endlessPosition < lowest) {
        encoder.endlessPosition += encoder.range;
        step_reference(encoder, -1);
    }
}

} // namespace motion_library
