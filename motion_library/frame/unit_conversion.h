/// Converts user units to drive units. Speeds and accelerations are floats in both; a position becomes a whole number,
/// rounded half away from zero. What does not fit, NaN included, is refused.
#pragma once

#include "state/periodic_position.h"

#include <cmath>
#include <cstdint>

namespace motion_library
{

/// Cuts a value off to a whole number. Returns false when that does not fit 32 bits; `out` is then unchanged.
inline bool to_dint(float value, int32_t& out)
{
    constexpr float limit = 2147483648.0F;
    if (!(value >= -limit && value < limit))
        return false;
    out = static_cast<int32_t>(value);
    return true;
}

/// Converts a position or a signed distance. Returns false when it does not fit the drive.
inline bool to_drive_position(const ModuloRecord& axis, float user, int32_t& drive)
{
    const float half = user >= 0 ? axis.halfReciprocal : -axis.halfReciprocal;
    return to_dint((user + half) * static_cast<float>(axis.units), drive);
}

/// Converts a distance that is not meant to be negative: the half unit is added whatever the sign. Returns false when
/// it does not fit the drive.
inline bool to_drive_distance(const ModuloRecord& axis, float user, int32_t& drive)
{
    return to_dint((user + axis.halfReciprocal) * static_cast<float>(axis.units), drive);
}

/// Returns a speed or an acceleration in drive units.
inline float to_drive_speed(const ModuloRecord& axis, float user)
{
    return user * static_cast<float>(axis.units);
}

} // namespace motion_library
