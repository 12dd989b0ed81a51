/*
 * Computes the polynomials of a cam from a table of points. The input is checked, some table
 * points are chosen as knots, and the high byte of the mode selects the method that lays one
 * polynomial between each two neighbouring knots. The ends are then given the requested or cyclic
 * derivatives by adding correction polynomials. All steps share one working record and one
 * equation area, so a solution must be read before the next system is set up. The pieces are
 * written straight into the caller's profile, but its head is replaced only after the last check.
 */
#include "cam/profiles/interpolation.h"

#include "cam/profiles/point_table.h"
#include "cam/profiles/polynomials.h"

#include "error_numbers.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace motion_library
{
namespace
{

/// Value, slope and curvature: what is continuous at a joint, and what can be asked of an end.
constexpr int orders = 3;
using Derivatives = std::array<double, orders>;

/// One interpolation at work. The pieces are those of the caller's profile.
struct TAip
{
    // Belongs to the lock that the caller holds. Rows, columns and solutions are numbered from 1.
    McEquSysArea& equations;
    PointTable points;
    // Holds indices into the table, not positions. Piece k runs from knot k to knot k + 1.
    Knots knots;
    std::span<CamProfilePolynomial> pieces;

    // Five knots bound four pieces, so the last one has index 3.
    int last_piece() const { return knots.count - 2; }
    float x(int knot) const { return getIpposition(points, knots.point[knot]); }
    float y(int knot) const { return points.slaves[knots.point[knot]]; }
    // Subtracts in double precision, as the difference of two large positions would otherwise be
    // rounded once more.
    double length(int piece) const { return double{x(piece + 1)} - x(piece); }
    double chord_slope(int piece) const { return (double{y(piece + 1)} - y(piece)) / length(piece); }

    double at_start(int piece, int order) const { return evalPolyDerivative(pieces[piece], 0, order); }
    double at_end(int piece, int order) const
    {
        return evalPolyDerivative(pieces[piece], length(piece), order);
    }
};

double lowpow(double x, int n)
{
    // An exponent of 0 gives 1 for every x, which the lowest term of each derivative needs.
    double power = 1;
    for (int i = 0; i < n; ++i)
        power *= x;
    return power;
}

// The largest argument here is 5, for a quintic, so an int is ample and the quotients of
// factorials divide without remainder.
int factorial(int n) { return n <= 1 ? 1 : n * factorial(n - 1); }

/// Gives the polynomial of degree 2 n - 1 that has these first n derivatives at 0 and at `length`.
uint16_t createPolynom(McEquSysArea& equations, const Derivatives& left, const Derivatives& right,
                       double length, int n, std::span<double> coefficients)
{
    // The derivatives at 0 give the lower n coefficients directly. Only the upper n are unknown,
    // and row j + 1 demands the derivative of order j at the far end. With n = 1, left 0, right 2
    // and length 4, the single row reads 4 c = 2, so the slope is 0.5.
    CMmaLinearEquationsInit(equations, n);
    for (int j = 0; j < n; ++j) {
        coefficients[j] = left[j] / factorial(j);
        double open = right[j];
        // Takes off what the lower coefficients already contribute at the far end.
        for (int m = j; m < n; ++m)
            open -= left[m] * lowpow(length, m - j) / factorial(m - j);
        CMmaSetRightHandSide(equations, j + 1, open);
        for (int m = 0; m < n; ++m)
            CMmaSetCoefficient(equations, j + 1, m + 1,
                               factorial(n + m) / factorial(n + m - j) * lowpow(length, n + m - j));
    }
    if (!CMmaCalculate(equations))
        return error::calculation_error;
    for (int m = 0; m < n; ++m)
        coefficients[n + m] = CMmaGetSolution(equations, m + 1);
    return 0;
}

/// Lowers the first n derivatives at the two ends of a piece by these amounts.
uint16_t modifyPolynom(TAip& aip, int piece, const Derivatives& left, const Derivatives& right, int n)
{
    double correction[2 * orders] = {};
    if (const uint16_t failure = createPolynom(aip.equations, left, right, aip.length(piece), n, correction))
        return failure;
    // The correction has degree 2 n - 1, so higher coefficients of the piece stay as they are.
    // After a failure above, the piece is unchanged.
    for (int i = 0; i < 2 * n; ++i)
        aip.pieces[piece].a[i] = to_coefficient(aip.pieces[piece].a[i] - correction[i]);
    return 0;
}

uint16_t lay_spline(TAip& aip)
{
    const int knots = aip.knots.count;
    if (knots < 3)
        return error::too_few_curve_points;

    // The unknown of row k + 1 is the slope at knot k.
    McEquSysArea& equations = aip.equations;
    // Each inner row makes the second derivatives of two neighbouring pieces equal at their knot.
    // The outer rows fix the end slopes to the chords for now; set_ends replaces them later. Two
    // pieces of length 10 with chord slopes 1 and 3 give 0.1 + 0.4 s + 0.3 = 1.2 for the middle
    // slope, so s = 2.
    CMmaLinearEquationsInit(equations, knots);
    CMmaSetCoefficient(equations, 1, 1, 1);
    CMmaSetRightHandSide(equations, 1, aip.chord_slope(0));
    CMmaSetCoefficient(equations, knots, knots, 1);
    CMmaSetRightHandSide(equations, knots, aip.chord_slope(aip.last_piece()));
    for (int k = 1; k < knots - 1; ++k) {
        const double before = 1 / aip.length(k - 1);
        const double after = 1 / aip.length(k);
        CMmaSetCoefficient(equations, k + 1, k, before);
        CMmaSetCoefficient(equations, k + 1, k + 1, 2 * (before + after));
        CMmaSetCoefficient(equations, k + 1, k + 2, after);
        CMmaSetRightHandSide(equations, k + 1,
                             3 * (aip.chord_slope(k - 1) * before + aip.chord_slope(k) * after));
    }
    if (!CMmaCalculate(equations))
        return error::calculation_error;

    // Turns two end slopes and the chord into a cubic. Length 10, chord 1 and slopes 1 and 2 give
    // the coefficients -0.1 and 0.01: at the end the piece has risen by 10 - 10 + 10 = 10, and its
    // slope is 1 - 2 + 3 = 2.
    for (int k = 0; k <= aip.last_piece(); ++k) {
        const double h = aip.length(k);
        const double chord = aip.chord_slope(k);
        const double start = CMmaGetSolution(equations, k + 1);
        const double end = CMmaGetSolution(equations, k + 2);
        aip.pieces[k] = {{aip.y(k), to_coefficient(start), to_coefficient((3 * chord - 2 * start - end) / h),
                          to_coefficient((start - 2 * chord + end) / (h * h))},
                         aip.x(k + 1)};
    }
    return 0;
}

/// Returns the mean of the table's curvatures at a knot and a quarter of a piece to either side of it.
float curvature_around(const TAip& aip, int knot)
{
    const float x = aip.x(knot);
    // Between knots at 1000 and 1400 this looks at 1100. At the last knot the neighbour is the
    // knot itself, so the position stays at that knot.
    const auto towards = [&](int other) {
        return getCurv(aip.points, next(aip.points, (3 * x + aip.x(other)) / 4));
    };
    const double sum = double{towards(knot - 1)} + getCurv(aip.points, aip.knots.point[knot]) +
                       towards(std::min(knot + 1, aip.knots.count - 1));
    return to_coefficient(sum / 3);
}

template <bool with_curvature>
uint16_t lay_quintics(TAip& aip)
{
    // Both pieces at a knot are given the same boundary, which is what makes them join. The first
    // knot has none before it to take a mean with, so its curvature is 0.
    const auto boundary = [&](int knot) {
        return CamBoundary{aip.x(knot), aip.y(knot), getSlope(aip.points, aip.knots.point[knot]),
                           with_curvature && knot > 0 ? curvature_around(aip, knot) : 0};
    };
    for (int k = 0; k <= aip.last_piece(); ++k)
        aip.pieces[k] = CalcPoly(boundary(k), boundary(k + 1));
    return 0;
}

// Indices into the table, both inclusive.
struct Window
{
    int first;
    int last;
};

/// Returns the points to which a piece is fitted: its own, a fifth of each neighbour's, and enough for the degree.
Window window_of(const TAip& aip, int piece, int degree)
{
    // Weighs the knot with 0.8 and its neighbour with 0.2, rounded to a whole index. For a piece
    // from point 10 to 20 with neighbouring knots at 0 and 30, the window is 8 to 22. At an outer
    // end the neighbour is the knot itself, so nothing is added.
    const auto reaching = [&](int knot, int neighbour) {
        const uint16_t* point = aip.knots.point;
        return (8 * point[knot] + 2 * point[std::clamp(neighbour, 0, aip.knots.count - 1)] + 5) / 10;
    };
    const Window window = {reaching(piece, piece - 1), reaching(piece + 1, piece + 2)};
    // A polynomial of degree n needs n + 1 points. For degree 5, a window from 8 to 10 lacks 3 and
    // becomes 7 to 12, or is shifted to stay inside the table. The table must have more points
    // than the degree, which lay_best_fit ensures.
    const int missing = degree - (window.last - window.first);
    if (missing <= 0)
        return window;
    const int first = std::clamp(window.first - missing / 2, 0, aip.points.count - 1 - degree);
    return {first, first + degree};
}

uint16_t createBestfitPolynom(TAip& aip, int piece, int degree)
{
    // Sums for the normal equations of least squares: the entry in row j and column k depends only
    // on j + k, so 2 degree + 1 sums fill the whole matrix.
    double power_sum[2 * highest_cam_degree + 1] = {};
    double value_sum[highest_cam_degree + 1] = {};
    const Window window = window_of(aip, piece, degree);
    const double start = aip.x(piece);
    for (int i = window.first; i <= window.last; ++i) {
        // Distances count from the piece's start, as its coefficients do. Points borrowed from the
        // piece before have negative ones.
        const double h = getIpposition(aip.points, i) - start;
        double power = 1;
        for (int k = 0; k <= 2 * degree; ++k, power *= h) {
            power_sum[k] += power;
            if (k <= degree)
                value_sum[k] += aip.points.slaves[i] * power;
        }
    }

    CMmaLinearEquationsInit(aip.equations, degree + 1);
    for (int j = 0; j <= degree; ++j) {
        CMmaSetRightHandSide(aip.equations, j + 1, value_sum[j]);
        for (int k = 0; k <= degree; ++k)
            CMmaSetCoefficient(aip.equations, j + 1, k + 1, power_sum[j + k]);
    }
    if (!CMmaCalculate(aip.equations))
        return error::calculation_error;
    // In a piece of millions of units the sixth power can be too small for single precision, and the others count on it.
    if (degree == highest_cam_degree && to_coefficient(CMmaGetSolution(aip.equations, degree + 1)) == 0)
        return createBestfitPolynom(aip, piece, degree - 1);
    // Also clears the coefficients above the degree, which may hold anything from the caller's
    // memory.
    aip.pieces[piece] = {.x_end = aip.x(piece + 1)};
    for (int k = 0; k <= degree; ++k)
        aip.pieces[piece].a[k] = to_coefficient(CMmaGetSolution(aip.equations, k + 1));
    return 0;
}

/// Brings a fitted piece half way to the one before and the whole way to the one after, which has come its half already.
/// The two outer ends are brought to their points.
uint16_t blend(TAip& aip, int piece)
{
    // Pieces must be blended from last to first. Where one ends at 10 and the next starts at 12,
    // the later piece is lowered by 1 to 11 first, and the earlier one then goes the whole way
    // from 10 to 11.
    Derivatives left = {aip.at_start(piece, 0) - aip.y(piece)};
    Derivatives right = {aip.at_end(piece, 0) - aip.y(piece + 1)};
    for (int order = 0; order < orders; ++order) {
        if (piece > 0)
            left[order] = (aip.at_start(piece, order) - aip.at_end(piece - 1, order)) / 2;
        if (piece < aip.last_piece())
            right[order] = aip.at_end(piece, order) - aip.at_start(piece + 1, order);
    }
    return modifyPolynom(aip, piece, left, right, orders);
}

template <int degree>
uint16_t lay_best_fit(TAip& aip)
{
    // All pieces are fitted before the first is blended, since blending reads the fit of the piece
    // before. A table of 4 points limits the degree to 3.
    for (int k = 0; k <= aip.last_piece(); ++k)
        if (const uint16_t failure = createBestfitPolynom(aip, k, std::min(degree, aip.points.count - 1)))
            return failure;
    for (int k = aip.last_piece(); k >= 0; --k)
        if (const uint16_t failure = blend(aip, k))
            return failure;
    return 0;
}

/// By the high byte of the mode.
constexpr uint16_t (*methods[])(TAip&) = {lay_spline,         lay_spline,      lay_quintics<false>,
                                          lay_quintics<true>, lay_best_fit<5>, lay_best_fit<6>};

// These two keep the lower derivatives at both ends of their piece, and this one at its other end.
uint16_t setLeftDerivative(TAip& aip, double value, int order)
{
    // A slope of 3 where 1 is wanted gives a mismatch of 2, which is taken off by a cubic; a
    // second derivative takes a quintic.
    Derivatives mismatch = {};
    mismatch[order] = aip.at_start(0, order) - value;
    return modifyPolynom(aip, 0, mismatch, {}, order + 1);
}

uint16_t setRightDerivative(TAip& aip, double value, int order)
{
    Derivatives mismatch = {};
    mismatch[order] = aip.at_end(aip.last_piece(), order) - value;
    return modifyPolynom(aip, aip.last_piece(), {}, mismatch, order + 1);
}

// When this holds, the four end derivatives in the options are neither checked nor used.
bool is_cyclic(const CamPointsOptions& options) { return options.cyclic == 1; }

/// Both slopes come before the curvatures: in a profile of one piece, a new slope changes the curvature at both ends.
uint16_t set_ends(TAip& aip, const CamPointsOptions& options)
{
    Derivatives left = {0, options.leftFirstDerivative, options.leftSecondDerivative};
    Derivatives right = {0, options.rightFirstDerivative, options.rightSecondDerivative};
    for (int order = 1; order < orders; ++order) {
        // The mean is taken before either end moves: slopes of 2 and 4 both become 3. The
        // curvatures are read only after the slopes have been set.
        if (is_cyclic(options))
            left[order] = right[order] = (aip.at_start(0, order) + aip.at_end(aip.last_piece(), order)) / 2;
        if (const uint16_t failure = setLeftDerivative(aip, left[order], order))
            return failure;
        if (const uint16_t failure = setRightDerivative(aip, right[order], order))
            return failure;
    }
    return 0;
}

bool are_finite(std::span<const float> values)
{
    return std::ranges::all_of(values, [](float value) { return std::isfinite(value); });
}

uint16_t check(const PointTable& points, const CamPointsOptions& options)
{
    if (const uint16_t failure = checkIpPos(points))
        return failure;
    if (points.slaves == nullptr)
        return error::data_address_invalid;
    // The high byte later indexes the table of methods without another check: 0x0400 selects entry
    // 4, and 0x0600 is refused.
    if (options.mode >> 8 >= std::ssize(methods))
        return error::interpolation_mode_invalid;
    if (options.numberOfPolynomials > most_cam_polynomials)
        return error::too_many_cam_polynomials;
    const float ends[] = {options.leftFirstDerivative, options.leftSecondDerivative,
                          options.rightFirstDerivative, options.rightSecondDerivative};
    if (!are_finite({points.slaves, static_cast<size_t>(points.count)}) ||
        !(is_cyclic(options) || are_finite(ends)))
        return error::input_parameter_invalid;
    return 0;
}

} // namespace

uint16_t CalculateCamFromPoints(const EquationLock& lock, const float* masters, const float* slaves,
                                uint16_t count, const CamPointsOptions& options, CamProfileData& profile)
{
    TAip aip = {lock.area(), {masters, slaves, count, options.masterPeriod}};
    if (const uint16_t failure = check(aip.points, options))
        return failure;

    // Must come before any use of x, y or length, which all read the knots. A requested number of
    // 0 stands for the most that a profile may have.
    insertBoundaries(aip.points,
                     options.numberOfPolynomials != 0 ? options.numberOfPolynomials : most_cam_polynomials,
                     aip.knots);
    const int last_knot = aip.knots.count - 1;
    // Built apart from the profile, so that a later failure does not put a new head in front of
    // unfinished pieces.
    CamProfileData head{};
    if (const uint16_t failure = write_head(head, last_knot, aip.x(last_knot), aip.y(last_knot) - aip.y(0)))
        return failure;

    aip.pieces = {room_for_polynomials(profile), head.polynomial_count};
    if (const uint16_t failure = methods[options.mode >> 8](aip))
        return failure;
    if (const uint16_t failure = set_ends(aip, options))
        return failure;
    // The corrections are rounded to single precision, so the start is set to the first point's
    // exact value again before the joints are checked.
    aip.pieces[0].a[0] = aip.y(0);
    if (!are_continuous(aip.pieces, 0, aip.y(last_knot)))
        return error::calculation_error;
    profile = head;
    return 0;
}

} // namespace motion_library
