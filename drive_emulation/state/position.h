#pragma once
// Positions of the emulated drive. An axis travels far and still needs sub-unit resolution, so a position
// is a whole number of units and a fraction; whole units wrap in endless operation.

#include <bit>
#include <cmath>
#include <cstdint>

namespace drive_emulation
{

/// 2 to the power -23: the smallest difference that counts.
inline constexpr float epsilon = 1.1920929e-7F;

/// The farthest that a position can move at once: the last float below 2 to the power 31.
inline constexpr float farthest_step = 2147483520.0F;

/// A position in units; parameters marked as pairs point at one.
struct axis_position
{
    int32_t units;
    float fraction;
};
static_assert(sizeof(axis_position) == 8);

/// Returns the value cut off toward zero. Out of range it returns the nearest limit, and 0 for NaN, alike on every target.
inline int32_t truncate(float value)
{
    const uint32_t magnitude = std::bit_cast<uint32_t>(value) & 0x7FFFFFFFU;
    if (magnitude < 0x4F000000U) [[likely]] // below 2^31
        return static_cast<int32_t>(value);
    if (magnitude > 0x7F800000U)
        return 0;
    return value < 0 ? INT32_MIN : INT32_MAX;
}

inline int32_t truncate(double value)
{
    if (value >= 2147483648.0)
        return INT32_MAX;
    if (value <= -2147483649.0)
        return INT32_MIN;
    return value == value ? static_cast<int32_t>(value) : 0;
}

/// Moves a position on by a distance, and carries whole units out of its fraction.
inline void advance(axis_position& position, float distance)
{
    const float fraction = position.fraction + distance;
    const int32_t whole = truncate(fraction);
    position.units += whole;
    position.fraction = fraction - static_cast<float>(whole);
}

inline void advance(axis_position& position, const axis_position& distance)
{
    position.units += distance.units;
    advance(position, distance.fraction);
}

/// Returns the whole units of a value, toward zero and modulo 2^32, and its fraction. What is no number gives 0.
inline axis_position split_position(double value)
{
    constexpr double range = 4294967296.0;
    if (!(std::fabs(value) < range / 2)) [[unlikely]] {
        const double within = std::isfinite(value) ? std::fmod(value, range) : 0;
        const auto whole = static_cast<int64_t>(within);
        return {static_cast<int32_t>(whole), static_cast<float>(within - static_cast<double>(whole))};
    }
    axis_position position{static_cast<int32_t>(value), 0};
    advance(position, static_cast<float>(value - position.units)); // the fraction may be rounded up to a unit
    return position;
}

/// Returns the position that lies `distance` beyond `base`, for distances that single precision cannot hold.
inline axis_position shifted(const axis_position& base, double distance)
{
    axis_position position = split_position(distance + base.fraction);
    position.units += base.units;
    return position;
}

inline double as_double(const axis_position& position) { return position.units + double{position.fraction}; }

inline axis_position operator-(const axis_position& a, const axis_position& b)
{
    return {a.units - b.units, a.fraction - b.fraction};
}

/// Returns the way from one position to another that is near it: whole units are compared modulo 2^32.
inline float distance(const axis_position& from, const axis_position& to)
{
    return static_cast<float>(to.units - from.units) + (to.fraction - from.fraction);
}

inline bool operator==(const axis_position& a, const axis_position& b)
{
    return a.units == b.units && a.fraction == b.fraction;
}

} // namespace drive_emulation
