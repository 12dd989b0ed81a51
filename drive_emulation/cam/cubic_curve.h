#pragma once
// A movement that the drive plans itself: phases of acceleration and of constant speed, integrated to cubic
// pieces. It is planned in time and evaluated over the way of a master that has a known speed; with a master
// speed of 1 the argument is the time itself.
//
//     start_curve(curve, 0, master_speed);
//     add_phase(curve, shape_phase(t1, acceleration, limit));
//     add_constant_speed(curve, t2);
//     add_phase(curve, shape_phase(t1, -acceleration, limit));
//     position = diff_poly_func(curve, master_travel).y;

#include <cstdint>

#include "cam/cam_polynomials.h"
#include "state/running_curve.h"

namespace drive_emulation
{

/// A phase in which the acceleration rises to its peak, stays there and falls to 0 again.
struct acceleration_phase
{
    double duration;  ///< s, with both jerk parts
    double jerk_time; ///< s, of each jerk part; 0 = the acceleration is constant
    double peak;      ///< units/s^2, signed

    double jerk() const { return jerk_time > 0 ? peak / jerk_time : 0; }
};

/// Returns the gentlest phase with this mean acceleration whose peak keeps the limit: a triangle, else a
/// trapezoid. A mean above the limit gives a constant acceleration.
acceleration_phase shape_phase(double duration, double mean_acceleration, double limit);

/// Empties the curve. It begins at position 0 with `speed`; both speeds are in units/s.
void start_curve(cubic_curve& curve, double speed, double master_speed);
/// These continue the curve at its end. What takes no time adds nothing.
void add_phase(cubic_curve& curve, const acceleration_phase& phase);
void add_constant_speed(cubic_curve& curve, double duration);

/// Returns the curve at the master distance x. Before its start and behind its end it goes straight on.
curve_point diff_poly_func(const cubic_curve& curve, double x);

} // namespace drive_emulation
