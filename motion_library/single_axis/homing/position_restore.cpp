/*
 * Turns raw encoder data into a range in axis units, and converts between the axis position and
 * what the record keeps. scale_encoder() has to succeed first, as the other calculations for an
 * axis with an encoder rest on its results. After a homing, begin_record() writes the record;
 * after a start, restore_offset() compares it with the present encoder place and
 * follow_restored_position() takes up the tracking. The record holds one of several things: the
 * axis position without an encoder, the encoder's phase on a periodic axis, and on a linear one
 * the position without offset, or raw counts if the range exceeds a DINT.
 */
#include "single_axis/homing/position_restore.h"

#include "single_axis/homing/encoder_position.h"
#include "single_axis/homing/endless_position.h"
#include "state/library_records.h"

#include <algorithm>
#include <bit>
#include <numeric>

namespace motion_library
{

namespace
{

constexpr uint64_t most_units = 0x7FFFFFFF; ///< of a DINT

// Keeps the low 32 bits, so a position beyond a DINT wraps as the 32-bit position of the axis
// does.
int32_t low_word(int64_t value) { return static_cast<int32_t>(value); }

int direction_of(const EncoderData& data) { return data.direction == counts_negative ? -1 : 1; }

/// Place of the encoder in its range, in the direction of the axis.
int64_t phase_of(const AxisEndlessPosition& endless)
{
    return RecoverMTPhase(endless.encData, endless.countRange) * direction_of(endless.encData);
}

int32_t inside_period(int64_t position, uint32_t period) { return split_position(position, period).inside; }

/// A periodic axis can use a part of a range that is too large, if the parts come out even.
bool divide_range(AxisEndlessPosition& endless, uint64_t units)
{
    // The number of parts is a power of two. With a range of 2^24 counts at 256 units each, units
    // is 2^32, the quotient 2, plus one 3, rounded up 4: countRange becomes 2^22 counts, or 2^30
    // units. A range smaller than the number of parts would give 0 and is refused.
    const auto parts = std::bit_ceil(std::max<uint64_t>(units / most_units + 1, 2));
    endless.countRange = static_cast<uint32_t>(endless.countRange / parts);
    return std::has_single_bit(endless.encData.countingRange) && endless.countRange != 0;
}

void CorrectMTDiff(McObj& object)
{
    AxisEndlessPosition& endless = object.endless;
    int64_t last = endless.endlessPosition;
    if (endless.encData.direction == counts_negative) {
        step_phase(object, 1); // the record holds the place from the other end of the range
        last -= endless.rangeInt;
    }
    // The recorded phase and the present one differ by the way moved while off, plus a whole range
    // if the encoder has passed its end; the whole ranges go into the phase.
    step_phase(object, ranges_passed(phase_of(endless) - last, endless.rangeInt));
}

void CorrectRefOffset(McObj& object)
{
    AxisEndlessPosition& endless = object.endless;
    if (endless.encData.direction == counts_negative) {
        step_reference(object, 1);
        endless.endlessPosition -= endless.rangeInt;
    }
    // Both sides are positions without the offset, so their difference shows the ranges passed and
    // not a changed offset.
    const int32_t now = low_word(CalculateAbsoluteEncoderPosition(endless.encData));
    step_reference(object, ranges_passed(int64_t{now} - endless.endlessPosition, endless.rangeInt));
}

/// Returns the offset of a linear axis whose record holds counts.
int32_t GetRefOffsetGTDINT(const AxisEndlessPosition& endless)
{
    const EncoderData& data = endless.encData;
    // Wrapping is intended. A range of 2^32 units has the low word 0 and leaves the offset
    // unchanged, because a DINT position comes round to the same value.
    const int32_t range = low_word(int64_t{data.countingRange} * endless.scaleNum / endless.scaleDen);
    // begin_record() stored the unsigned count in a signed field; the cast gets it back before the
    // subtraction in 64 bits.
    const auto last = static_cast<uint32_t>(endless.endlessPosition);
    const int passed = ranges_passed(int64_t{data.count} - last, data.countingRange);
    return endless.refOffset + passed * direction_of(data) * range;
}

} // namespace

bool scale_encoder(McObj& object)
{
    AxisEndlessPosition& endless = object.endless;
    const EncoderData& data = endless.encData;
    const uint32_t period = object.modulo.period;
    // The denominator is 0 until the last assignment, so it stays 0 on both failing paths.
    endless.scaleDen = 0;
    if (!is_usable(data))
        return false;

    // The fraction is reduced only for a periodic axis: 1000/4096 becomes 125/512 there and is
    // kept as it is on a linear axis.
    const int32_t divisor = period != 0 ? std::gcd(data.multiplier, data.divisor) : 1;
    const auto numerator = static_cast<uint32_t>(data.multiplier / divisor);
    const auto denominator = static_cast<uint32_t>(data.divisor / divisor);
    const uint64_t units = uint64_t{data.countingRange} * numerator / denominator;

    endless.countRange = data.countingRange;
    endless.rangeBeyondDint = units >= most_units;
    // A linear axis goes on with rangeBeyondDint set and records counts instead. A periodic axis
    // needs a part of the range that fits.
    if (endless.rangeBeyondDint != 0 && period != 0 && !divide_range(endless, units))
        return false;

    const uint64_t range = uint64_t{endless.countRange} * numerator; // in 1/denominator
    // Whole units and remainder are kept apart so that no fraction is lost over many ranges. With
    // 4096 counts and a scale of 1000/3, the range is 4096000 thirds: rangeInt 1365333, rangeFrac
    // 1.
    endless.rangeInt = static_cast<int32_t>(range / denominator);
    endless.rangeFrac = static_cast<uint32_t>(range % denominator);
    endless.scaleNum = numerator;
    // The denominator is passed along because scaleDen is still 0 here; countRange, scaleNum and
    // rangeFrac must already be set.
    relate_to_period(object, denominator);
    // On a linear axis rangeInt may have been cut to 32 bits, hence units; on a periodic one the
    // range may have been divided, hence rangeInt.
    const uint64_t half = (period != 0 ? static_cast<uint32_t>(endless.rangeInt) : units) / 2;
    endless.halfRangeUser = static_cast<float>(half) * object.modulo.reciprocal;
    endless.scaleDen = denominator;
    return true;
}

void relate_to_period(McObj& object, uint32_t denominator)
{
    AxisEndlessPosition& endless = object.endless;
    endless.periodsMoved = 0;
    endless.period = object.modulo.period;
    if (endless.period == 0)
        return;
    const uint64_t range = uint64_t{endless.countRange} * endless.scaleNum; // in 1/denominator
    // The part of a range left over after whole periods. For 4096000 thirds and a period of 360000
    // units, the remainder by 1080000 is 856000 thirds, so the step is 285333. The fraction equals
    // rangeFrac, since the divisor is a multiple of the denominator.
    endless.periodStepInt =
        static_cast<int32_t>(range % (uint64_t{denominator} * endless.period) / denominator);
    endless.periodStepFrac = endless.rangeFrac;
}

void begin_record(McObj& object)
{
    const DRX40AXIS_typ& axis = axis_of(object);
    AxisEndlessPosition& endless = object.endless;
    if (!has_encoder(axis)) {
        endless.endlessPosition = axis.status.position;
        store_record(object);
        return;
    }
    endless.phaseInt = 0;
    endless.phaseFrac = 0;
    if (object.modulo.period != 0) {
        const int64_t phase = phase_of(endless);
        endless.periodOffsetFrac = 0;
        // The distance between phase and axis position is kept, so that later positions follow
        // from the phase alone.
        endless.periodOffsetInt = low_word(axis.status.position - phase);
        endless.endlessPosition = low_word(phase);
        // restore_offset() reverses this: the phase less refOffset gives the position within the
        // period again.
        endless.refOffset = inside_period(phase - endless.encData.position, object.modulo.period);
        ModuloMT(object);
    } else {
        endless.refOffset = reference_offset(endless.encData, axis.homing.offset);
        if (endless.rangeBeyondDint != 0) {
            endless.endlessPosition = static_cast<int32_t>(endless.encData.count);
        } else {
            endless.endlessPosition = axis.status.position - endless.refOffset;
            HandleEncoderOverflow(object);
        }
    }
    // Stored last, when the values of either kind of axis are complete.
    store_record(object);
}

// Also updates the axis object to the present encoder place, so it is to be called once for a
// loaded record.
int32_t restore_offset(McObj& object)
{
    AxisEndlessPosition& endless = object.endless;
    if (!has_encoder(axis_of(object)))
        return endless.endlessPosition;
    if (object.modulo.period != 0) {
        CorrectMTDiff(object);
        // First the position the axis should have within its period, then below it the offset that
        // takes the encoder's own position there.
        const int32_t position =
            inside_period(phase_of(endless) + endless.phaseInt - endless.refOffset, object.modulo.period);
        return low_word(position - CalculateAbsoluteEncoderPosition(endless.encData));
    }
    if (endless.rangeBeyondDint != 0) {
        endless.refOffset = GetRefOffsetGTDINT(endless);
        endless.endlessPosition = static_cast<int32_t>(endless.encData.count);
    } else {
        CorrectRefOffset(object);
    }
    return endless.refOffset;
}

// A linear axis with an encoder needs nothing here, as restore_offset() has already brought its
// values up to date. Unlike begin_record(), this leaves phaseInt and phaseFrac alone: they carry
// the ranges passed so far.
void follow_restored_position(McObj& object)
{
    const DRX40AXIS_typ& axis = axis_of(object);
    AxisEndlessPosition& endless = object.endless;
    if (!has_encoder(axis)) {
        endless.endlessPosition = axis.status.position;
    } else if (object.modulo.period != 0) {
        const int64_t phase = phase_of(endless);
        endless.periodOffsetFrac = 0;
        endless.periodOffsetInt = low_word(axis.status.position - phase);
        endless.endlessPosition = low_word(phase);
    }
}

} // namespace motion_library
