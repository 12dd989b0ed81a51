#include "cam/profiles/descriptions.h"

#include "cam/profiles/evaluation.h"
#include "cam/profiles/point_table.h"
#include "cam/profiles/polynomials.h"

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
    const double length = static_cast<double>(profile.master_period) - start_of(pieces, pieces.size() - 1);
    return to_coefficient(evalPolyDerivative(pieces.back(), length, order));
}

bool is_straight(const CamProfilePolynomial& piece)
{
    return std::all_of(std::begin(piece.a) + 2, std::end(piece.a), [](float a) { return a == 0; });
}

} // namespace

void describe_as_sections(const CamProfileData& profile, CamSectionPoint* points)
{
    const auto pieces = polynomials_of(profile);
    for (size_t k = 0; k < pieces.size(); ++k) {
        const CamProfilePolynomial& piece = pieces[k];
        points[k] = {start_of(pieces, k), piece.a[0], piece.a[1], 2 * piece.a[2]};
        points[k].law =
            is_straight(piece) ? CamSectionLaw::straight_line : CamSectionLaw::fifth_order_polynomial;
    }
    points[pieces.size()] = {pieces.back().x_end,
                             pieces.front().a[0] + static_cast<float>(profile.slave_period),
                             derivative_at_end(profile, 1), derivative_at_end(profile, 2)};
}

uint16_t check_sample_positions(std::span<const float> masters)
{
    if (masters.front() >= least_cam_distance ||
        masters.back() - std::trunc(masters.back()) >= least_cam_distance)
        return error::boundary_parameters_invalid;
    const bool falls = std::ranges::adjacent_find(masters, std::ranges::greater()) != masters.end();
    return falls ? error::master_positions_not_increasing : 0;
}

uint16_t describe_as_points(const CamProfileData& profile, const float* masters, std::span<float> slaves)
{
    const auto period = static_cast<float>(profile.master_period);
    const int count = static_cast<int>(slaves.size());
    for (int i = 0; i < count; ++i) {
        const float master = masters != nullptr ? masters[i] : equidistant_position(period, count, i);
        if (const uint16_t failure = camSlavePosition(&profile, master, 1, 1, slaves[i]))
            return failure;
    }
    slaves.back() = std::round(slaves.back());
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
