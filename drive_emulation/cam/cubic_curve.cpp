/*
 * Builds a curve from phases of acceleration and evaluates it. Phases are given in time, but the
 * pieces are cubics over the master position, converted with the master speed that start_curve
 * stores, so start_curve has to come first. Each piece begins with the value and slope at which
 * the last one ended, which keeps position and speed continuous.
 */
#include "cam/cubic_curve.h"

#include <cmath>
#include <iterator>

#include "state/position.h"

namespace drive_emulation
{

namespace
{

curve_point point_of(const cubic_piece& piece, double u)
{
    const double* a = piece.a;
    return {((a[3] * u + a[2]) * u + a[1]) * u + a[0], (3 * a[3] * u + 2 * a[2]) * u + a[1]};
}

void add_piece(cubic_curve& curve, double duration, double acceleration, double jerk)
{
    // add_phase relies on this check: a phase without a jerk time or without a constant part
    // passes a duration of 0.
    if (!(duration > 0) || curve.count == std::size(curve.pieces))
        return;
    const double speed = curve.master_speed;
    const double length = duration * speed;
    curve.length += length;
    cubic_piece& piece = curve.pieces[curve.count++];
    // Time is replaced by x / speed. At a master speed of 10 an acceleration of 200 gives the
    // factor 1, so after 0.1 s both x and y are 1.
    piece = {{curve.end.y, curve.end.slope, acceleration / (2 * speed * speed),
              jerk / (6 * speed * speed * speed)},
             curve.length};
    curve.end = point_of(piece, length);
}

} // namespace

acceleration_phase shape_phase(double duration, double mean_acceleration, double limit)
{
    const double mean = std::fabs(mean_acceleration);
    // The change of speed is peak * (duration - jerk_time). For 0.2 s, a mean of 80 and a limit of
    // 100 the jerk time is 0.04 s, and 100 * 0.16 = 80 * 0.2.
    const acceleration_phase phase = 2 * mean < limit
                                         ? acceleration_phase{duration, duration / 2, 2 * mean_acceleration}
                                         : acceleration_phase{duration, duration * (1 - mean / limit),
                                                              std::copysign(limit, mean_acceleration)};
    // A mean above the limit makes the jerk time negative; the phase then runs at the constant
    // mean.
    return phase.jerk_time >= epsilon ? phase : acceleration_phase{duration, 0, mean_acceleration};
}

void start_curve(cubic_curve& curve, double speed, double master_speed)
{
    curve.count = 0;
    curve.master_speed = master_speed;
    curve.start_slope = speed / master_speed;
    curve.length = 0;
    curve.end = {0, curve.start_slope};
}

void add_phase(cubic_curve& curve, const acceleration_phase& phase)
{
    add_piece(curve, phase.jerk_time, 0, phase.jerk());
    add_piece(curve, phase.duration - 2 * phase.jerk_time, phase.peak, 0);
    add_piece(curve, phase.jerk_time, phase.peak, -phase.jerk());
}

void add_constant_speed(cubic_curve& curve, double duration) { add_piece(curve, duration, 0, 0); }

curve_point diff_poly_func(const cubic_curve& curve, double x)
{
    if (x < 0)
        return {curve.start_slope * x, curve.start_slope};
    // An empty curve also returns here, since find_piece needs at least one piece.
    if (!(x < curve.length))
        return {curve.end.y + curve.end.slope * (x - curve.length), curve.end.slope};
    const std::span pieces(curve.pieces, curve.count);
    const size_t index = find_piece(pieces, x);
    return point_of(pieces[index], x - start_of_piece(pieces, index));
}

} // namespace drive_emulation
