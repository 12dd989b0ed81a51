/// The motion laws of cam design, normalised: the master runs from 0 to 1, and so does the slave. A law is bent by its
/// turning point `lambda`, at which the acceleration changes its sign, and some take a velocity at their ends.
#pragma once

namespace motion_library
{

/// The slave at one master position.
struct LawPoint
{
    double s;
    double velocity;
    double acceleration;
};

struct LawShape
{
    double lambda;
    double start_velocity;
    double end_velocity;
};

using MotionLaw = LawPoint(const LawShape& shape, double xi);

// From rest to rest.
MotionLaw quadratic_parabola;
MotionLaw simple_sine;
MotionLaw inclined_sine;
MotionLaw modified_acceleration_trapezoid;

/// From a velocity to a velocity.
MotionLaw modified_sine;

// Into a reversal at the end: the trapezoid from rest, the combination from a velocity.
MotionLaw ModAccTrapRUURNorm;
MotionLaw harmonic_combination;

// These return the turning point that gives a law an acceleration of this size at its reversal. Where there is none, the
// result does not lie between 0 and 1.
double simple_sine_lambda(double acceleration);
double reversing_trapezoid_lambda(double acceleration);
double harmonic_combination_lambda(double acceleration, double start_velocity);

/// Tells whether a turning point lies inside its section, away from both ends.
bool is_inner_lambda(double lambda);

/// Returns the start velocity above which the harmonic combination would have to slow down at once.
double highest_harmonic_velocity(double lambda);

} // namespace motion_library
