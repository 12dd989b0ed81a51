/*
 * Keeps an axis position valid although the encoder's counting range wraps. `scale_encoder`
 * derives the range in drive units, as a whole part and a fraction, and the other functions build
 * on its result. `relate_to_encoder` sets the starting point after homing, `restore_offset` works
 * out the home position after a start, and the two overflow functions move the position by one
 * range while the axis runs. They share `EncoderRelation`, in which `phaseFrac` belongs to the
 * phase on a periodic axis and to the reference offset on a linear one.
 */
#include "single_axis/position_records/encoder_range.h"

#include "single_axis/position_records/encoder_data.h"
#include "state/library_records.h"

#include <algorithm>
#include <bit>
#include <numeric>

namespace motion_library
{

namespace
{

constexpr uint64_t most_units = 0x7FFFFFFF; ///< of a DINT

/// Fractions from here on have a mark: it stands in the bits that the fraction itself never needs. Older records have none.
constexpr uint32_t marked = 0x80000000;

int32_t low_word(int64_t value) { return static_cast<int32_t>(value); }

int direction_of(const EncoderData& data) { return data.direction == counts_negative ? -1 : 1; }

/// Place of the encoder in its range, in the direction of the axis.
int64_t phase_of(const AxisEndlessPosition& endless)
{
    return RecoverMTPhase(endless.encData, endless.found.countRange) * direction_of(endless.encData);
}

int32_t inside_period(int64_t position, uint32_t period) { return split_position(position, period).inside; }

/// A periodic axis can use a part of a range that is too large, if the parts come out even.
bool divide_range(EncoderRelation& encoder, uint32_t range, uint64_t units)
{
    // The number of parts is a power of two, so a range that is one too divides without remainder.
    // 2^24 counts of 256 units are 2^32 units: 2 + 1 is rounded up to 4 parts, each of 2^22 counts
    // and 2^30 units.
    const auto parts = std::bit_ceil(std::max<uint64_t>(units / most_units + 1, 2));
    encoder.countRange = static_cast<uint32_t>(range / parts);
    return std::has_single_bit(range) && encoder.countRange != 0;
}

/// Moves the phase of a periodic axis one encoder range further or back.
void step_phase(EncoderRelation& encoder, int ranges)
{
    const int64_t period = encoder.period;
    int64_t phase = encoder.phaseInt;
    // Phase and step are both below the period, so one correction afterwards is enough, even with
    // a carry. With period 360 and range 1000 the step is 280, and phase 100 goes to 380 and then
    // to 20.
    if (ranges > 0)
        phase +=
            encoder.periodStepInt + add_fraction(encoder.phaseFrac, encoder.periodStepFrac, encoder.scaleDen);
    else if (ranges < 0)
        phase -= encoder.periodStepInt +
                 subtract_fraction(encoder.phaseFrac, encoder.periodStepFrac, encoder.scaleDen);
    if (phase >= period)
        phase -= period;
    else if (phase < 0)
        phase += period;
    encoder.phaseInt = static_cast<int32_t>(phase);
}

/// Moves the reference offset of a linear axis one encoder range further or back.
void step_reference(EncoderRelation& encoder, int ranges)
{
    // A linear axis has no phase, so `phaseFrac` holds the fraction of the reference offset here.
    if (ranges > 0)
        encoder.refOffset +=
            encoder.rangeInt + add_fraction(encoder.phaseFrac, encoder.rangeFrac, encoder.scaleDen);
    else if (ranges < 0)
        encoder.refOffset -=
            encoder.rangeInt + subtract_fraction(encoder.phaseFrac, encoder.rangeFrac, encoder.scaleDen);
}

// With a negative direction the phase just read is zero or below, while the recorded place counts
// up from zero. Taking one range off the place and adding it to the phase leaves their sum as it
// was and makes both places comparable.
void CorrectMTDiff(AxisEndlessPosition& endless)
{
    EncoderRelation& encoder = endless.found;
    int64_t last = encoder.endlessPosition;
    if (endless.encData.direction == counts_negative) {
        step_phase(encoder, 1); // the record holds the place from the other end of the range
        last -= encoder.rangeInt;
    }
    step_phase(encoder, ranges_passed(phase_of(endless) - last, encoder.rangeInt));
}

void CorrectRefOffset(AxisEndlessPosition& endless)
{
    EncoderRelation& encoder = endless.found;
    if (endless.encData.direction == counts_negative) {
        step_reference(encoder, 1);
        encoder.endlessPosition -= encoder.rangeInt;
    }
    // Place and range are in drive units here, unlike in `GetRefOffsetGTDINT`, which compares
    // counts.
    const int32_t now = low_word(CalculateAbsoluteEncoderPosition(endless.encData));
    step_reference(encoder, ranges_passed(int64_t{now} - encoder.endlessPosition, encoder.rangeInt));
}

/// Returns the offset of a linear axis whose record holds counts.
int32_t GetRefOffsetGTDINT(const AxisEndlessPosition& endless)
{
    const EncoderData& data = endless.encData;
    const EncoderRelation& encoder = endless.found;
    // The units of this range do not fit a DINT, so just their low 32 bits are kept. The wrap is
    // therefore detected in counts.
    const int32_t range = low_word(int64_t{data.countingRange} * encoder.scaleNum / encoder.scaleDen);
    const auto last = static_cast<uint32_t>(encoder.endlessPosition);
    const int passed = ranges_passed(int64_t{data.count} - last, data.countingRange);
    return encoder.refOffset + passed * direction_of(data) * range;
}

} // namespace

bool scale_encoder(McObj& object)
{
    EncoderRelation& encoder = object.endless.found;
    const EncoderData& data = object.endless.encData;
    const uint32_t period = object.modulo.period;
    if (!is_usable(data))
        return false;

    // Only a periodic axis gets a reduced scale. On a linear one the fractions stay in
    // 1/`divisor`.
    const int32_t divisor = period != 0 ? std::gcd(data.multiplier, data.divisor) : 1;
    encoder.scaleNum = static_cast<uint32_t>(data.multiplier / divisor);
    encoder.scaleDen = static_cast<uint32_t>(data.divisor / divisor);
    const uint64_t units = uint64_t{data.countingRange} * encoder.scaleNum / encoder.scaleDen;

    encoder.countRange = data.countingRange;
    encoder.rangeBeyondDint = units >= most_units;
    // A linear axis may go beyond a DINT and is then followed in counts; a periodic one needs a
    // range that can be divided.
    if (encoder.rangeBeyondDint != 0 && period != 0 && !divide_range(encoder, data.countingRange, units))
        return false;

    const uint64_t range = uint64_t{encoder.countRange} * encoder.scaleNum; // in 1/scaleDen
    encoder.rangeInt = static_cast<int32_t>(range / encoder.scaleDen);
    encoder.rangeFrac = static_cast<uint32_t>(range % encoder.scaleDen);
    relate_to_period(encoder, data, period);
    // Takes the undivided units on a linear axis, since `rangeInt` cannot hold them beyond a DINT.
    const uint64_t half = (period != 0 ? static_cast<uint32_t>(encoder.rangeInt) : units) / 2;
    object.endless.halfRange = static_cast<float>(half);
    return true;
}

void relate_to_period(EncoderRelation& encoder, const EncoderData& data, uint32_t period)
{
    // Clears the bits that a fraction can occupy, so that mark and fraction share one word. With
    // `scaleDen` 1000 these are the low 10 bits, 0 to 1023. Needs `scaleDen`, `countRange` and
    // `rangeFrac` from `scale_encoder`.
    const uint32_t fraction_bits = std::bit_ceil(encoder.scaleDen) - 1;
    encoder.mark = (encoder_mark(data, period) | marked) & ~fraction_bits;
    encoder.period = period;
    if (period == 0)
        return;
    const uint64_t range = uint64_t{encoder.countRange} * encoder.scaleNum; // in 1/scaleDen
    // The remainder is taken before the division, so the fraction of the range is not lost. A
    // range of 1000.5 is 2001 halves; with period 360, 2001 % 720 = 561, which is 280 and one
    // half.
    encoder.periodStepInt =
        static_cast<int32_t>(range % (uint64_t{encoder.scaleDen} * period) / encoder.scaleDen);
    encoder.periodStepFrac = encoder.rangeFrac;
}

bool take_stored_fraction(EncoderRelation& encoder)
{
    // The right mark cancels out and leaves the bare fraction. Another mark leaves bits above the
    // fraction, so the result is not below `scaleDen`. An unmarked fraction is just checked
    // against the range.
    if (encoder.phaseFrac >= marked)
        encoder.phaseFrac ^= encoder.mark;
    return encoder.phaseFrac < encoder.scaleDen;
}

void relate_to_encoder(McObj& object)
{
    AxisEndlessPosition& endless = object.endless;
    const EncoderData& data = endless.encData;
    EncoderRelation& encoder = endless.found;
    encoder.phaseInt = 0;
    encoder.phaseFrac = 0;
    if (encoder.period != 0) {
        encoder.endlessPosition = low_word(phase_of(endless));
        // Keeps the distance between encoder phase and drive position, which `restore_offset`
        // subtracts again.
        encoder.refOffset = inside_period(phase_of(endless) - data.position, encoder.period);
    } else {
        encoder.endlessPosition = static_cast<int32_t>(data.count);
        encoder.refOffset = reference_offset(data, axis_of(object).homing.offset);
    }
}

int32_t restore_offset(McObj& object)
{
    AxisEndlessPosition& endless = object.endless;
    EncoderRelation& encoder = endless.found;
    // Without an encoder there is nothing to correct, and the recorded position itself is the home
    // position.
    if (!has_encoder(axis_of(object)))
        return encoder.endlessPosition;
    if (encoder.period != 0) {
        // Has to come before the next line, which overwrites the recorded place that the
        // comparison needs.
        CorrectMTDiff(endless);
        encoder.endlessPosition = low_word(phase_of(endless));
        const int32_t position =
            inside_period(phase_of(endless) + encoder.phaseInt - encoder.refOffset, encoder.period);
        // The encoder's absolute position is taken off, so that adding it again gives the restored
        // position.
        return low_word(position - CalculateAbsoluteEncoderPosition(endless.encData));
    }
    if (encoder.rangeBeyondDint != 0) {
        encoder.refOffset = GetRefOffsetGTDINT(endless);
        encoder.endlessPosition = static_cast<int32_t>(endless.encData.count);
    } else {
        CorrectRefOffset(endless);
    }
    return encoder.refOffset;
}

void ModuloMT(EncoderRelation& encoder)
{
    // With a range of 1000, position 1005 becomes 5 and the period offset grows by 1000, plus one
    // when the fractions make a whole. The phase has to move along, or a later restore would start
    // from the wrong one.
    if (encoder.endlessPosition >= encoder.rangeInt) {
        encoder.endlessPosition -= encoder.rangeInt;
        encoder.periodOffsetInt +=
            encoder.rangeInt + add_fraction(encoder.periodOffsetFrac, encoder.rangeFrac, encoder.scaleDen);
        step_phase(encoder, 1);
    } else if (encoder.endlessPosition < 0) {
        encoder.endlessPosition += encoder.rangeInt;
        encoder.periodOffsetInt -= encoder.rangeInt + subtract_fraction(encoder.periodOffsetFrac,
                                                                        encoder.rangeFrac, encoder.scaleDen);
        step_phase(encoder, -1);
    }
}

void HandleEncoderOverflow(EncoderRelation& encoder)
{
    // Whatever leaves the position goes into the reference offset, so their sum keeps the axis
    // position.
    if (encoder.endlessPosition >= encoder.rangeInt) {
        encoder.endlessPosition -= encoder.rangeInt;
        step_reference(encoder, 1);
    } else if (encoder.endlessPosition < 0) {
        encoder.endlessPosition += encoder.rangeInt;
        step_reference(encoder, -1);
    }
}

} // namespace motion_library
