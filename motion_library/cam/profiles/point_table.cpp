/*
 * Reads slopes, curvatures and joints straight from a table of points, whether its master
 * positions are stored or divide a period evenly. Distances go through getIpposition, so the rest
 * of the code need not know which kind of table it has. checkIpPos comes first: the other
 * functions divide by master distances and take for granted at least two points in rising order.
 */
#include "cam/profiles/point_table.h"

#include "cam/profiles/polynomials.h"

#include "error_numbers.h"

#include <algorithm>
#include <cmath>
#include <ranges>

namespace motion_library
{
namespace
{

double master_distance(const PointTable& points, int from, int to)
{
    return double{getIpposition(points, to)} - getIpposition(points, from);
}

double slave_distance(const PointTable& points, int from, int to)
{
    return double{points.slaves[to]} - points.slaves[from];
}

double chord_slope(const PointTable& points, int from, int to)
{
    return slave_distance(points, from, to) / master_distance(points, from, to);
}

/// Returns the length of the straight line from the point before.
double arc_to(const PointTable& points, int index)
{
    const double dx = master_distance(points, index - 1, index);
    const double dy = slave_distance(points, index - 1, index);
    return std::sqrt(dx * dx + dy * dy);
}

} // namespace

float equidistant_position(float period, int count, int index)
{
    // The last position is not computed, because the rounded product could miss the period.
    return index == count - 1 ? period : period / static_cast<float>(count - 1) * static_cast<float>(index);
}

uint16_t checkIpPos(const PointTable& points)
{
    if (points.count < 2)
        return error::too_few_curve_points;
    if (points.masters == nullptr)
        return points.period > 0 ? 0 : error::master_period_zero;
    // The comparisons are negated so that a position that is not a number ends in the error as
    // well.
    if (!(std::fabs(points.masters[0]) < least_cam_distance))
        return error::first_cam_point_not_zero;

    const float last = points.masters[points.count - 1];
    if (!(std::fabs(last - std::round(last)) < least_cam_distance))
        return error::last_cam_point_position_invalid;
    for (int i = 1; i < points.count; ++i)
        if (!(master_distance(points, i - 1, i) >= least_cam_distance))
            return error::master_positions_not_increasing;
    return 0;
}

float getIpposition(const PointTable& points, int index)
{
    // A stored first position may differ from 0 by less than least_cam_distance; it counts as
    // exactly 0 from here on.
    if (index == 0)
        return 0;
    return points.masters != nullptr
               ? points.masters[index]
               : equidistant_position(static_cast<float>(points.period), points.count, index);
}

int next(const PointTable& points, float x)
{
    const auto lies_left = [&](int index) { return getIpposition(points, index) < x; };
    const auto candidates = std::views::iota(1, points.count - 1);
    // The search leaves out both end points, so there is always a neighbour on either side, even
    // for an x outside the table. With positions 0, 10, 20 and x = 15, right is 2; the tie then
    // goes to the lower index, 1.
    const int right = 1 + (std::ranges::partition_point(candidates, lies_left) - candidates.begin());
    return x - getIpposition(points, right - 1) <= getIpposition(points, right) - x ? right - 1 : right;
}

float getSlope(const PointTable& points, int index)
{
    return to_coefficient(chord_slope(points, std::max(index - 1, 0), std::min(index + 1, points.count - 1)));
}

float getCurv(const PointTable& points, int index)
{
    if (index == 0 || index == points.count - 1)
        return 0;
    // The change of slope between the two chords, divided by the distance of their middles: (0,
    // 0), (1, 1), (2, 4) give (3 - 1) / 1 = 2.
    const double bend = chord_slope(points, index, index + 1) - chord_slope(points, index - 1, index);
    return to_coefficient(bend / (master_distance(points, index - 1, index + 1) / 2));
}

void insertBoundaries(const PointTable& points, int most_pieces, Knots& knots)
{
    const int last = points.count - 1;
    double share = 0; // of the polyline for each piece; with 0 every point becomes a knot
    if (last > most_pieces) {
        for (int i = 1; i <= last; ++i)
            share += arc_to(points, i);
        share /= most_pieces;
    }

    knots.point[0] = 0;
    knots.count = 1;
    double walked = 0;
    // Stops at most_pieces knots, which leaves a place for the last point. most_pieces must not
    // exceed most_cam_polynomials, or the array would overflow.
    for (int i = 1; i < last && knots.count < most_pieces; ++i) {
        walked += arc_to(points, i);
        // The threshold counts from the table's start, so a knot that comes late does not push
        // back the next ones. Four lines of length 1 for two pieces give share 2 and the knots 0,
        // 2, 4.
        if (walked >= knots.count * share - least_cam_distance)
            knots.point[knots.count++] = i;
    }
    knots.point[knots.count++] = last;
}

} // namespace motion_library
