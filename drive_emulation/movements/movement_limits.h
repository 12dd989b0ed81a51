#pragma once
// What a movement may do: the greatest speeds and accelerations, the software ends and the limit switches. The checks
// return true when they refuse, with the response error written.

#include "failed.h"
#include "profile/profile_generator.h"

namespace drive_emulation
{

/// These check the parameters of the basis movements, with an override, against the limits of the axis. Other parameter
/// sets have no limits.
Failed check_speed_limit(const spf_rec& record, float override_factor);
Failed check_acceleration_limit(const spf_rec& record, float override_factor);
/// Checks whether the parameters may take over a running movement.
bool check_move_para(const spf_rec& record, bool check_limits);

/// Checks a target against the software ends and the limit switches. A target that `wraps` lies the short way, which
/// may lead across the end of the number range.
Failed check_sw_hw_end_x_z(pxc_axis& axis, const spf_rec& record, const axis_position& target, bool wraps);
Failed check_sw_hw_end_v(pxc_axis& axis, const spf_rec& record, float direction);
/// Checks whether a running movement still stops at the software ends with these decelerations in units/s^2.
Failed check_b_sw_end(const spf_rec& record, float a_pos, float a_neg);

struct decelerations
{
    float pos;
    float neg;
};
/// Returns those that a parameter set has towards the software ends; the basis set of an axis has its own.
decelerations towards_sw_ends(const spf_rec& record, const move_para& set);

/// Returns the deceleration of a halt in units/s^2: the limit where the request is no sound value below it.
float limit_halt_a2(const spf_rec& record, float deceleration);
/// Returns the deceleration of a stop per cycle squared, raised when a software end is near.
float check_increase_b_sw_end(spf_rec& record, float deceleration, float time);

} // namespace drive_emulation
