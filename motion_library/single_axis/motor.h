/// The motor behind a real axis. A drive's torque and speed controllers count in its revolutions and in its own sense of
/// rotation, and not every product has them.
#pragma once

#include "axis_structure.h"

#include <cmath>

namespace motion_library
{

/// Values of `nc_hw_info::product_type`.
namespace product_type
{
inline constexpr uint8_t unknown = 0;
inline constexpr uint8_t servo = 1;
inline constexpr uint8_t without_brake = 2;
inline constexpr uint8_t simulated = 129;
} // namespace product_type

/// Returns whether the axis is a real one whose drive has a torque limiter.
inline bool has_torque_limiter(const DRX40AXIS_typ& axis)
{
    const uint8_t type = axis.hw_info.product_type;
    return axis.head.object_type == ncAXIS &&
           (type == product_type::servo || type == product_type::simulated);
}

/// Returns whether the drive also runs its speed and current controllers; of the simulations only the complete one does.
inline bool controls_motor(const DRX40AXIS_typ& axis)
{
    constexpr uint8_t complete_simulation = 2;
    return has_torque_limiter(axis) &&
           (axis.hw_info.product_type == product_type::servo || axis.simulation.mode == complete_simulation);
}

/// Returns whether the motor turns backwards when the axis moves forwards.
inline bool counts_inverted(const DRX40AXIS_typ& axis)
{
    constexpr uint8_t inverted = 255;
    return axis.encoder.count_direction == inverted;
}

/// Returns whether drive units and revolutions can be converted into each other.
inline bool has_scaling(const DRX40AXIS_typ& axis)
{
    return axis.encoder.units_per_load_revs != 0 && axis.encoder.encoder_revs_per_load_rev != 0;
}

/// Converts a distance, speed or acceleration in drive units into revolutions of the motor.
inline float to_revolutions(const DRX40AXIS_typ& axis, float drive_units)
{
    return static_cast<float>(static_cast<double>(drive_units) * axis.encoder.encoder_revs_per_load_rev /
                              axis.encoder.units_per_load_revs);
}

/// Converts revolutions of the motor into drive units.
inline float from_revolutions(const DRX40AXIS_typ& axis, float revolutions)
{
    return static_cast<float>(static_cast<double>(revolutions) * axis.encoder.units_per_load_revs /
                              axis.encoder.encoder_revs_per_load_rev);
}

/// Returns whether none of the values is NaN or infinite.
template <class... Floats>
bool all_finite(Floats... values)
{
    return (std::isfinite(values) && ...);
}

} // namespace motion_library
