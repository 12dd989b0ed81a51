/*
 * Reads a finished cam profile back into data from which it can be computed again: section points
 * with their motion laws, or sampled slave positions with options for a spline through them. Both
 * ways rely on each polynomial counting from the start of its own piece, so that its first three
 * coefficients are the position, the slope and half the second derivative there. Nothing is kept
 * between calls, and the caller provides the arrays that are written.
 */
#include "cam/profiles/descriptions.h"

#include "cam/profiles/evaluation.h"
#include "cam/profiles/point_table.h"
#include "cam/profiles/polynomials.h"
#include "cam/profiles/sections.h"

#include "error_numbers.h"

#include <algorithm>
#include <cmath>

namespace motion_library
{
namespace
{

float derivative_at_end(const CamProfileData& profile, int order)
{
    const auto pieces = polynomials_of(profile);
    // The last polynomial takes the distance from its own start: with a period of 1000 and a last
    // piece that starts at 800, it is evaluated at 200.
    const double length = static_cast<double>(profile.master_period) - start_of(pieces, pieces.size() - 1);
    return to_coefficient(evalPolyDerivative(pieces.back(), length, order));
}

bool is_straight(const CamProfilePolynomial& piece)
{
    return std::all_of(std::begin(piece.a) + 2, std::end(piece.a), [](float a) { return a == 0; });
}

/// Returns whether the derivatives at the end of a line differ from its own by no more than rounding does.
bool ends_smoothly(const CamSectionPoint& start, const CamSectionPoint& end)
{
    constexpr double rounding = 1e-5;
    const double length = double{end.master} - start.master;
    // Both terms become slave units: a slope that is off by 0.001 over a length of 100 counts as
    // 0.1, while positions up to 1 allow only 0.00001.
    const double bend =
        (std::fabs(end.firstDerivative - start.firstDerivative) + std::fabs(end.secondDerivative) * length) *
        length;
    return bend <= rounding * std::max({1.0F, std::fabs(start.slave), std::fabs(end.slave)});
}

/// A line that would be refused for a trace of rounding is described as the quintic that is just as straight.
CamSectionLaw law_of(const CamProfilePolynomial& piece, const CamSectionPoint& start,
                     const CamSectionPoint& end)
{
    const bool is_line = is_straight(piece) && (line_can_join(start, end) || !ends_smoothly(start, end));
    return is_line ? CamSectionLaw::straight_line : CamSectionLaw::fifth_order_polynomial;
}

} // namespace

void describe_as_sections(const CamProfileData& profile, CamSectionPoint* points)
{
    const auto pieces = polynomials_of(profile);
    for (size_t k = 0; k < pieces.size(); ++k) {
        const CamProfilePolynomial& piece = pieces[k];
        points[k] = {start_of(pieces, k), piece.a[0], piece.a[1], 2 * piece.a[2]};
    }
    points[pieces.size()] = {pieces.back().x_end,
                             pieces.front().a[0] + static_cast<float>(profile.slave_period),
                             derivative_at_end(profile, 1), derivative_at_end(profile, 2)};
    // A law depends on the points at both ends of its piece, so this waits until the end point is
    // written too. The end point gets no law here.
    for (size_t k = 0; k < pieces.size(); ++k)
        points[k].law = law_of(pieces[k], points[k], points[k + 1]);
}

uint16_t check_sample_positions(std::span<const float> masters)
{
    // The span must not be empty. A last position counts by its distance from the whole number
    // below it.
    if (masters.front() >= least_cam_distance ||
        masters.back() - std::trunc(masters.back()) >= least_cam_distance)
        return error::boundary_parameters_invalid;
    // Equal neighbours pass, as only a fall such as from 20 to 10 is looked for.
    const bool falls = std::ranges::adjacent_find(masters, std::ranges::greater()) != masters.end();
    return falls ? error::master_positions_not_increasing : 0;
}

uint16_t describe_as_points(const CamProfileData& profile, const float* masters, std::span<float> slaves)
{
    const auto period = static_cast<float>(profile.master_period);
    const float first = polynomials_of(profile).front().a[0];
    const int count = static_cast<int>(slaves.size());
    for (int i = 0; i < count; ++i) {
        const float master = masters != nullptr ? masters[i] : equidistant_position(period, count, i);
        if (const uint16_t failure = camSlavePosition(&profile, master, 1, 1, slaves[i]))
            return failure;
        // At the period, that function gives the distance from the first position and not a position.
        if (double{master} == profile.master_period)
            slaves[i] += first;
    }
    // Puts the last point a whole number of units from the first: with a first position of 0.25, a
    // last one of 100.2499 becomes 100.25.
    slaves.back() = first + std::round(slaves.back() - first);
    return 0;
}

CamPointsOptions spline_options_of(const CamProfileData& profile)
{
    const CamProfilePolynomial& first = polynomials_of(profile).front();
    return {.mode = cam_interpolation::spline,
            .masterPeriod = static_cast<int32_t>(profile.master_period),
            .leftFirstDerivative = first.a[1],
            .leftSecondDerivative = 2 * first.a[2],
            .rightFirstDerivative = derivative_at_end(profile, 1),
            .rightSecondDerivative = derivative_at_end(profile, 2)};
}

} // namespace motion_library
