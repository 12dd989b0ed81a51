/*
 * Converts an encoder's counts and its fraction of a count to drive units, and does the carry and
 * wrap-around arithmetic for the positions that are added up over many ranges. The functions keep
 * no state. `is_usable` has to hold before the conversions, because they divide by the divisor and
 * the fine range.
 */
#include "single_axis/position_records/encoder_data.h"

#include "frame/block_events.h"

#include <cstdlib>

namespace motion_library
{

namespace
{

int64_t units_of_fraction(const EncoderData& data)
{
    return int64_t{data.fine} * data.multiplier / data.fineRange;
}

} // namespace

bool is_usable(const EncoderData& data)
{
    return data.countingRange != 0 && data.divisor > 0 && data.multiplier > 0 && data.fineRange > 0;
}

uint32_t encoder_mark(const EncoderData& data, uint32_t period)
{
    const uint32_t numbers[] = {data.countingRange, static_cast<uint32_t>(data.divisor),
                                static_cast<uint32_t>(data.multiplier), data.direction, period};
    return CalculateChecksum(numbers, sizeof(numbers));
}

int64_t CalculateAbsoluteEncoderPosition(const EncoderData& data)
{
    // The two quotients are cut off separately, so the sum can fall one unit short. With
    // multiplier 3, divisor 2 and one and a half counts it is 0 + 1 = 1, where `RecoverMTPhase`
    // gives (1 + 3) / 2 = 2.
    const int64_t position =
        units_of_fraction(data) / data.divisor + int64_t{data.count} * data.multiplier / data.divisor;
    return data.direction == counts_negative ? -position : position;
}

int32_t reference_offset(const EncoderData& data, int32_t homing_offset)
{
    constexpr int64_t rounding = 2; // units, of both positions
    const auto measured = static_cast<int32_t>(data.position - CalculateAbsoluteEncoderPosition(data));
    return std::abs(int64_t{measured} - homing_offset) <= rounding ? homing_offset : measured;
}

int64_t RecoverMTPhase(const EncoderData& data, uint32_t count_range)
{
    return (units_of_fraction(data) + int64_t{data.count % count_range} * data.multiplier) / data.divisor;
}

bool add_fraction(uint32_t& sum, uint32_t fraction, uint32_t denominator)
{
    // Both terms have to be below the denominator; then one carry is enough. 5/7 and 4/7 leave 2/7
    // and a carry.
    const uint64_t exact = uint64_t{sum} + fraction;
    const bool carry = exact >= denominator;
    sum = static_cast<uint32_t>(carry ? exact - denominator : exact);
    return carry;
}

bool subtract_fraction(uint32_t& sum, uint32_t fraction, uint32_t denominator)
{
    const bool borrow = sum < fraction;
    sum = (borrow ? sum + denominator : sum) - fraction;
    return borrow;
}

int ranges_passed(int64_t difference, int64_t range)
{
    // With a range of 1000, going from 990 to 10 is a difference of -980. That is below -500, so
    // one range was passed forwards.
    const int64_t half = range / 2;
    if (difference > half)
        return -1;
    return difference < -half ? 1 : 0;
}

} // namespace motion_library
