#pragma once
// Positions and lengths inside a cam automat. A cam may be longer than 32 bits can tell, and its offsets are sums
// over millions of periods, so whole units are counted exactly in 64 bits. Their lower half is the position that
// the rest of the drive knows.

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "state/position.h"

namespace drive_emulation
{

struct long_position
{
    int64_t units;
    double fraction; ///< less than a unit, of either sign
};

/// Returns whole units and fraction of a length. The far ends of the range are cut off, and NaN gives 0.
inline long_position long_distance(double value)
{
    constexpr double longest = 4e18;
    if (std::fabs(value) < INT32_MAX) [[likely]] { // both targets convert 64 bits only slowly
        const auto units = static_cast<int32_t>(value);
        return {units, value - units};
    }
    const double limited = value == value ? std::clamp(value, -longest, longest) : 0;
    const auto units = static_cast<int64_t>(limited);
    return {units, limited - static_cast<double>(units)};
}

inline long_position operator+(const long_position& a, const long_position& b)
{
    const double fraction = a.fraction + b.fraction;
    const int32_t carry = static_cast<int32_t>(fraction);
    if (carry == 0)
        return {a.units + b.units, fraction};
    return {a.units + b.units + carry, fraction - carry};
}

inline long_position operator-(const long_position& a, const long_position& b)
{
    return a + long_position{-b.units, -b.fraction};
}

inline long_position& operator+=(long_position& a, const long_position& b) { return a = a + b; }
inline long_position& operator-=(long_position& a, const long_position& b) { return a = a - b; }

inline bool operator<(const long_position& a, const long_position& b)
{
    const int64_t units = a.units - b.units;
    if (units < -1 || units > 1) // the fractions can't turn that round
        return units < 0;
    return static_cast<int32_t>(units) + (a.fraction - b.fraction) < 0;
}

inline double as_double(const long_position& position)
{
    if (const auto units = static_cast<int32_t>(position.units); units == position.units) [[likely]]
        return units + position.fraction;
    return static_cast<double>(position.units) + position.fraction;
}

inline long_position widened(const axis_position& position) { return {position.units, position.fraction}; }

/// Returns the position modulo 2^32.
inline axis_position wrapped(const long_position& position)
{
    return shifted({static_cast<int32_t>(position.units), 0}, position.fraction);
}

/// Returns the position nearest to `reference` that is equal to `position` modulo 2^32.
inline long_position nearest_to(const long_position& reference, const long_position& position)
{
    return {reference.units + static_cast<int32_t>(position.units - reference.units), position.fraction};
}

} // namespace drive_emulation
