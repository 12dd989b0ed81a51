/*
 * Evaluates normalised curves piece by piece in closed form, giving position, velocity and
 * acceleration together. The laws from rest to rest supply an accelerating half, which is
 * stretched to both sides of lambda; the others build on a rise to lambda and choose its peak so
 * that position and velocity also match there. The functions that return a lambda invert the
 * formulas for the acceleration at a reversal, so a change to a law's constants must be made in
 * its inverse as well. Lambda has to lie strictly between 0 and 1, since both sides are divided by
 * their lengths.
 */
#include "cam/profiles/motion_laws.h"

#include "cam/profiles/polynomials.h"

#include <cmath>
#include <numbers>

namespace motion_library
{
namespace
{

using std::cos;
using std::sin;
using std::numbers::pi;

/// The share of the stroke that a start velocity covers in a quarter and three quarters of a sine, for each lambda.
constexpr double velocity_share = 0.75 - 1 / pi;

// The trapezoid's acceleration at its reversal is -32 pi^2 / (constant - 2 linear lambda + square lambda^2).
constexpr double trapezoid_constant = 156.04406601634037;
constexpr double trapezoid_linear = 84.26006899544505;
constexpr double trapezoid_square = 12.476071974549729;

constexpr double no_lambda = 0;

/// Makes a law of its accelerating half, given for 0 to 1/2 with the turning point in the middle. The other half is
/// its mirror image, and each is stretched to its side of lambda.
LawPoint from_two_halves(LawPoint (*half)(double), double lambda, double xi)
{
    // Stretching position and argument alike leaves the velocity unchanged and puts the turning
    // point at (lambda, lambda). The parabola with lambda 0.25 at xi 0.125 is read at v = 0.25,
    // which gives 0.125, 1 and 4, and becomes 0.0625, 1 and 8.
    if (xi < lambda) {
        const LawPoint point = half(xi / (2 * lambda));
        return {2 * lambda * point.s, point.velocity, point.acceleration / (2 * lambda)};
    }
    const double rest = 1 - lambda;
    const LawPoint point = half((1 - xi) / (2 * rest));
    return {1 - 2 * rest * point.s, point.velocity, -point.acceleration / (2 * rest)};
}

// Like the other halves, it reaches s = 1/2 at v = 1/2; otherwise the two sides would not meet at
// lambda.
LawPoint half_parabola(double v) { return {2 * v * v, 4 * v, 4}; }

LawPoint half_simple_sine(double v)
{
    return {(1 - cos(pi * v)) / 2, pi / 2 * sin(pi * v), pi * pi / 2 * cos(pi * v)};
}

LawPoint half_inclined_sine(double v)
{
    const double phi = 2 * pi * v;
    return {v - sin(phi) / (2 * pi), 1 - cos(phi), 2 * pi * sin(phi)};
}

/// From rest to lambda: the acceleration rises as a sine for a quarter of the way, holds its peak, and falls as it rose.
LawPoint trapezoid_rise(double peak, double lambda, double xi)
{
    // With this time constant a quarter of the way is a quarter of a sine. At lambda the velocity
    // has become u * (pi + 2) and the position peak * lambda^2 * (pi + 2) / (4 pi), on which the
    // callers' peaks rest.
    const double t = lambda / (2 * pi);
    const double u = t * peak;
    const double phi = xi / t;
    if (xi < lambda / 4)
        return {u * (xi - t * sin(phi)), u * (1 - cos(phi)), peak * sin(phi)};
    if (xi < 3 * lambda / 4) {
        const double held = xi - lambda / 4;
        return {peak * (xi * t + held * held / 2 - t * t), peak * (held + t), peak};
    }
    const double psi = phi - 3 * pi / 2;
    return {u * ((pi + 1) * xi - pi / 2 * lambda - t * cos(psi)), u * (sin(psi) + pi + 1), peak * cos(psi)};
}

// The peak, about 4.89, is the one with which the rise covers 1/2 by v = 1/2.
LawPoint half_trapezoid(double v) { return trapezoid_rise(8 * pi / (pi + 2), 0.5, v); }

/// From a velocity to lambda: the acceleration rises as a sine for a quarter of the way, and falls three times slower.
LawPoint sine_rise(double peak, double velocity, double lambda, double xi)
{
    // The velocity gains u in the first quarter and 3 u in the rest, 4 u in all. The callers
    // derive their peaks from this gain.
    const double t = lambda / (2 * pi);
    const double u = t * peak;
    if (xi < lambda / 4) {
        const double phi = xi / t;
        return {velocity * xi + u * (xi - t * sin(phi)), velocity + u * (1 - cos(phi)), peak * sin(phi)};
    }
    const double phi = (xi - lambda / 4) / (3 * t);
    return {velocity * xi + u * (xi - 9 * t * cos(phi) + 8 * t), velocity + u * (1 + 3 * sin(phi)),
            peak * cos(phi)};
}

} // namespace

LawPoint quadratic_parabola(const LawShape& shape, double xi)
{
    return from_two_halves(half_parabola, shape.lambda, xi);
}

LawPoint simple_sine(const LawShape& shape, double xi)
{
    return from_two_halves(half_simple_sine, shape.lambda, xi);
}

LawPoint inclined_sine(const LawShape& shape, double xi)
{
    return from_two_halves(half_inclined_sine, shape.lambda, xi);
}

LawPoint modified_acceleration_trapezoid(const LawShape& shape, double xi)
{
    return from_two_halves(half_trapezoid, shape.lambda, xi);
}

LawPoint modified_sine(const LawShape& shape, double xi)
{
    const auto [lambda, start_velocity, end_velocity] = shape;
    const double rest = 1 - lambda;
    const double surplus = velocity_share * lambda * (start_velocity - end_velocity);
    // Follows from two conditions: both sides reach the same velocity at lambda, and their ways
    // add up to 1. From rest to rest with lambda 0.5, braking and peak are both about 5.53.
    const double braking = 2 * pi * pi * (1 - end_velocity - surplus) / (rest * (pi + 4));
    if (xi < lambda) {
        const double peak = (end_velocity - start_velocity) * pi / (2 * lambda) + braking * rest / lambda;
        return sine_rise(peak, start_velocity, lambda, xi);
    }
    // The braking side is a rise seen from the end: turning it round in both directions keeps the
    // velocity and changes the sign of the acceleration.
    const LawPoint from_end = sine_rise(braking, end_velocity, rest, 1 - xi);
    return {1 - from_end.s, from_end.velocity, -from_end.acceleration};
}

LawPoint ModAccTrapRUURNorm(const LawShape& shape, double xi)
{
    const double lambda = shape.lambda;
    const double rest = 1 - lambda;
    const double reversal =
        -32 * pi * pi /
        (trapezoid_constant - 2 * lambda * trapezoid_linear + lambda * lambda * trapezoid_square);
    // This peak gives the rise the velocity at lambda with which the braking side begins. With
    // lambda 0.5 the reversal is about -4.22 and the peak about 4.68.
    if (xi < lambda)
        return trapezoid_rise(-rest / lambda * (3 * pi + 2) / (2 * pi + 4) * reversal, lambda, xi);
    if (xi < lambda + rest / 4) {
        const double c = rest / (2 * pi);
        const double chi = (xi - lambda) / c;
        return {reversal * c * ((3 * pi / 4 - 0.5) * lambda - 3 * pi / 2 * xi - c * sin(chi)),
                -reversal * c * (cos(chi) + 3 * pi / 2), reversal * sin(chi)};
    }
    // The acceleration is constant for the last three quarters of the braking side, so this is a
    // parabola with its vertex at (1, 1).
    return {1 + reversal * (xi - 1) * (xi - 1) / 2, reversal * (xi - 1), reversal};
}

LawPoint harmonic_combination(const LawShape& shape, double xi)
{
    const double lambda = shape.lambda;
    const double velocity = shape.start_velocity;
    const double rest = 1 - lambda;
    const double reversal =
        -2 * pi * pi * (1 - velocity_share * velocity * lambda) / (rest * (8 - (4 - pi) * lambda));
    if (xi < lambda)
        return sine_rise((-rest * reversal - velocity * pi / 2) / lambda, velocity, lambda, xi);
    // Makes phi run from pi / 2 at lambda to 0 at the end, so the acceleration starts at 0 and is
    // greatest at the reversal.
    const double c = 2 * rest / pi;
    const double phi = (1 - xi) / c;
    return {1 + reversal * c * c * (1 - cos(phi)), -reversal * c * sin(phi), reversal * cos(phi)};
}

// Inverts the start acceleration pi^2 / (4 lambda); about 4.93 gives 0.5, and anything below about
// 2.47 gives more than 1.
double simple_sine_lambda(double acceleration) { return pi * pi / 4 / acceleration; }

double reversing_trapezoid_lambda(double acceleration)
{
    // Solves the quadratic equation for the reversal's acceleration. The vertex is about 6.75, so
    // the upper root is beyond 1 and the lower one alone can serve.
    const double vertex = trapezoid_linear / trapezoid_square;
    const double q = vertex * vertex - (trapezoid_constant - 32 * pi * pi / acceleration) / trapezoid_square;
    return q >= least_cam_distance ? vertex - std::sqrt(q) : no_lambda;
}

double harmonic_combination_lambda(double acceleration, double start_velocity)
{
    const double ratio = 2 * pi * pi / acceleration;
    const double vertex = (12 - pi - start_velocity * ratio * velocity_share) / (2 * (4 - pi));
    const double q = vertex * vertex - (8 - ratio) / (4 - pi);
    if (!(q >= least_cam_distance))
        return no_lambda;
    // A start velocity moves the vertex, so here the upper root can lie inside too, and is then
    // preferred. From rest the vertex is about 5.16 and the lower root is taken.
    const double upper = vertex + std::sqrt(q);
    return is_inner_lambda(upper) ? upper : vertex - std::sqrt(q);
}

bool is_inner_lambda(double lambda)
{
    return lambda >= least_cam_distance && lambda <= 1 - least_cam_distance;
}

// At this velocity the peak of the combination's rise is exactly 0, and above it negative. For
// lambda 0.5 it is about 1.22.
double highest_harmonic_velocity(double lambda) { return pi / (2 + (pi - 2) * lambda); }

} // namespace motion_library
