/// Speeds and accelerations of a movement where the user program gives none, or too much.
#pragma once

#include "axis_parameters.h"

#include <cstdint>

struct DRX40AXIS_typ;

namespace motion_library
{

class ParameterList;

/// The speeds and ramps of a movement in drive units, in the order of the axis structure and of the shadows.
struct MovementValues
{
    float speedPos;
    float speedNeg;
    float accelPos;
    float decelPos;
    float accelNeg;
    float decelNeg;
};

/// Returns the values of a movement that is alike in both directions.
constexpr MovementValues in_both_directions(float speed, float acceleration, float deceleration)
{
    return {speed, speed, acceleration, deceleration, acceleration, deceleration};
}

/// Returns the limits that a `limit_set` other than `none` stands for. The values of the basis movements stay when somebody lowers
/// the limits of the axis, but the drive refuses a movement that is above those.
MovementValues limits_of(const DRX40AXIS_typ&, uint8_t set);
/// Lowers what is above the limits of a real axis.
void keep_within_limits(const DRX40AXIS_typ&, MovementValues&);
/// Returns the limits of a real axis, or the values of the basis movements, which are the limits of a virtual one.
MovementValues limits_by_type(const DRX40AXIS_typ&);
/// Returns the speed that a master may come to. Somebody may have lowered its limit, and raise it again while slaves follow it.
float highest_speed(const DRX40AXIS_typ& master);
/// Returns the limits that the axis is set to; with `limit_set::none` those of its type.
MovementValues limits_in_force(const DRX40AXIS_typ&);

/// Inputs below these are taken as "not given". Compared as doubles.
inline constexpr double least_speed = 0.5;
inline constexpr double least_acceleration = 0.1;

/// Replaces the values that are too small by those of `limits`.
void replace_small_values(MovementValues&, const MovementValues& limits, bool speeds_too);
/// Replaces them by the limits that the axis is set to. With `limit_set::none` they stay.
void replace_small_values(const DRX40AXIS_typ&, MovementValues&, bool speeds_too);

/// Keeps a deceleration for stopping within the axis's limit, which also stands in for a value that is too small or
/// none. Always returns 1.
uint8_t CopyDecelLimit(const DRX40AXIS_typ* axis, float& deceleration);

/// Adds the entries that end torque control, in front of those of the next movement.
void leave_torque_control(ParameterList&, const DRX40AXIS_typ&, float deceleration);

} // namespace motion_library
