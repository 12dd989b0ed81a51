/*
 * Makes, evaluates and checks the polynomials of a profile, whose argument is the distance from
 * the piece's own start. CalcPoly works in double precision and passes its results through
 * to_coefficient; are_continuous then evaluates the stored pieces in single precision to see what
 * the rounding has done to their ends. write_head touches the head alone, so pieces already placed
 * behind it stay as they are.
 */
#include "cam/profiles/polynomials.h"

#include "frame/unit_conversion.h"

#include "error_numbers.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

namespace motion_library
{
namespace
{

/// The drive lets the end of a profile miss the slave period by one unit, and the period's rounding takes half of that.
constexpr float widest_gap = 0.45F;
/// Beyond this slave position the gap may grow with the curve, as the steps of single precision do.
constexpr float largest_exact_curve = 10'000.0F;

bool ends_at(const CamProfilePolynomial& piece, float length, float target)
{
    const float gap = std::fabs(value_at(piece, length) - target);
    if (gap <= widest_gap)
        return true;
    // The size is taken along the whole piece and not just at its end, because large values in
    // between also cost digits there.
    float size = std::fabs(target);
    for (const float part : {0.0F, 0.125F, 0.25F, 0.5F, 0.75F, 0.875F})
        size = std::max(size, std::fabs(value_at(piece, part * length)));
    // A curve that reaches 50 000 may miss its target by 5. Without the test for a finite size, an
    // infinite one would accept any gap.
    return std::isfinite(size) && size > largest_exact_curve && gap <= size / largest_exact_curve;
}

} // namespace

bool has_finite_polynomials(const CamProfileData& profile)
{
    return std::ranges::all_of(polynomials_of(profile), [](const CamProfilePolynomial& piece) {
        return std::isfinite(piece.x_end) &&
               std::ranges::all_of(piece.a, [](float a) { return std::isfinite(a); });
    });
}

float value_at(const CamProfilePolynomial& piece, float h)
{
    float y = piece.a[highest_cam_degree];
    for (int i = highest_cam_degree - 1; i >= 0; --i)
        y = y * h + piece.a[i];
    return y;
}

double evalPolyDerivative(const CamProfilePolynomial& piece, double h, int order)
{
    double sum = 0;
    // Horner's scheme over the differentiated terms: for order 2 the coefficient of h^5 gets the
    // factor 5 * 4 = 20. An order above the degree leaves the sum at 0.
    for (int i = highest_cam_degree; i >= order; --i) {
        int factor = 1;
        for (int step = 0; step < order; ++step)
            factor *= i - step;
        sum = sum * h + double{piece.a[i]} * factor;
    }
    return sum;
}

float to_coefficient(double value)
{
    // Below FLT_MIN single precision loses digits step by step.
    if (std::fabs(value) < FLT_MIN)
        return 0;
    // Converting a double outside the range of float is undefined, hence the limits. A value that
    // is not a number passes through.
    return static_cast<float>(std::clamp<double>(value, -FLT_MAX, FLT_MAX));
}

CamProfilePolynomial CalcPoly(const CamBoundary& start, const CamBoundary& end)
{
    // The boundaries must differ in x, as every higher coefficient is divided by a power of this
    // length.
    const double m = double{end.x} - start.x;
    const double m2 = m * m;
    const double m3 = m2 * m;
    const double m4 = m3 * m;
    // What the parabola through the start leaves open at the end.
    const double r = double{end.y} - start.y - start.slope * m - start.curvature * m2 / 2;
    const double u = double{end.slope} - start.slope - start.curvature * m;
    const double d = double{end.curvature} - start.curvature;
    // The second coefficient is half the curvature. From rest to rest over length 1 and stroke 1,
    // r is 1 and u and d are 0, which gives the coefficients 0, 0, 0, 10, -15, 6.
    return {.a = {to_coefficient(start.y), to_coefficient(start.slope), to_coefficient(start.curvature / 2.0),
                  to_coefficient(10 * r / m3 - 4 * u / m2 + d / (2 * m)),
                  to_coefficient(-15 * r / m4 + 7 * u / m3 - d / m2),
                  to_coefficient(6 * r / (m4 * m) - 3 * u / m4 + d / (2 * m3))},
            .x_end = end.x};
}

bool are_continuous(std::span<const CamProfilePolynomial> pieces, float start_x, float end_y)
{
    for (size_t k = 0; k < pieces.size(); ++k) {
        // A piece's a[0] is its value at its start, so it is what the piece before has to reach.
        // Slopes are not compared.
        const float target = k + 1 < pieces.size() ? pieces[k + 1].a[0] : end_y;
        if (!ends_at(pieces[k], pieces[k].x_end - start_x, target))
            return false;
        start_x = pieces[k].x_end;
    }
    return true;
}

bool is_whole_period(float master)
{
    const float whole = std::round(master);
    // A position near 0 is a whole number too, but no period.
    return whole >= 1 && std::fabs(master - whole) < least_cam_distance;
}

uint16_t write_head(CamProfileData& profile, uint32_t polynomial_count, float master_period,
                    float slave_distance)
{
    int32_t master = 0;
    int32_t slave = 0;
    if (!to_dint(std::round(master_period), master) || !to_dint(std::round(slave_distance), slave))
        return error::input_parameter_invalid;
    // Written after both conversions have succeeded, so an error leaves the head unchanged.
    profile = {static_cast<uint32_t>(master), slave, polynomial_count};
    return 0;
}

} // namespace motion_library
