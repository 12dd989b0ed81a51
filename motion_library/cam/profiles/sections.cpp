/*
 * Turns a list of points, with a motion law for the way from each to the next, into the
 * polynomials of one profile. For a section, the law and the derivatives that are not 0 select a
 * variant, the turning point is taken from the user or fitted, and the law is sampled at the
 * joints, between which quintics are laid. Sections are appended in order, since relative points
 * build on the position reached before. The head is written last, when the final position is known
 * and has passed its checks.
 */
#include "cam/profiles/sections.h"

#include "cam/profiles/motion_laws.h"
#include "cam/profiles/polynomials.h"

#include "error_numbers.h"

#include <algorithm>
#include <cmath>

namespace motion_library
{
namespace
{

using Law = CamSectionLaw;
using Pieces = std::span<CamProfilePolynomial>;

/// The boundary class of a section tells which derivatives at its ends are not 0.
enum BoundaryClass : uint8_t
{
    // The values other than 0 are single bits, which boundary_class combines: slopes at both ends
    // make 5.
    at_rest = 0,
    end_slope = 1,
    end_curvature = 2,
    start_slope = 4,
    start_curvature = 8
};

// Where the pieces of a law join: 0 to 1 is the way up to the turning point, 1 to 2 the way after it.
constexpr double parabola_joints[] = {1};
// The joints halve both sides of the sine.
constexpr double sine_joints[] = {0.5, 1, 1.5};
// 0.25, 0.75, 1.25 and 1.75 are where the acceleration changes between sine and constant, and have
// to be joints because the law changes its formula there. The others halve the sine parts.
constexpr double trapezoid_joints[] = {0.125, 0.25, 0.75, 0.875, 1, 1.125, 1.25, 1.75, 1.875};
// Nothing is needed after 1.25, because the rest is one parabola, which a quintic reproduces.
constexpr double reversing_trapezoid_joints[] = {0.125, 0.25, 0.75, 0.875, 1, 1.125, 1.25};
constexpr double modified_sine_joints[] = {0.125, 0.25, 1, 1.75, 1.875};
// Like the joints above, with the long flanks of the acceleration halved as well, at 0.625 and
// 1.375.
constexpr double moving_modified_sine_joints[] = {0.125, 0.25, 0.625, 1, 1.375, 1.75, 1.875};
constexpr double harmonic_joints[] = {0.125, 0.25, 0.625, 1, 1.5};

/// A law under boundary values that it can meet.
struct LawVariant
{
    Law law;
    uint8_t boundaries;
    MotionLaw* curve = nullptr; ///< 0 = one piece, made from the boundary values alone
    std::span<const double> joints = {};
    bool mirrored = false; ///< the curve is run backwards, so that its reversal lies at the start

    size_t piece_count() const { return joints.size() + 1; }
};

// Kept out of the table because a quintic takes any combination of boundary values.
constexpr LawVariant any_quintic = {Law::fifth_order_polynomial};
// A row must match the boundary class exactly. The simple sine, for instance, takes curvatures at
// both ends or at neither, and one alone finds no row.
constexpr LawVariant variants[] = {
    {Law::straight_line, at_rest},
    {Law::straight_line, start_slope | end_slope},
    {Law::quadratic_parabola, at_rest, quadratic_parabola, parabola_joints},
    {Law::simple_sine, at_rest, simple_sine, sine_joints},
    {Law::simple_sine, start_curvature | end_curvature, simple_sine, sine_joints},
    {Law::inclined_sine, at_rest, inclined_sine, sine_joints},
    {Law::modified_acceleration_trapezoid, at_rest, modified_acceleration_trapezoid, trapezoid_joints},
    {Law::modified_acceleration_trapezoid, end_curvature, ModAccTrapRUURNorm, reversing_trapezoid_joints},
    {Law::modified_acceleration_trapezoid, start_curvature, ModAccTrapRUURNorm, reversing_trapezoid_joints,
     true},
    {Law::modified_sine, at_rest, modified_sine, modified_sine_joints},
    {Law::modified_sine, end_slope, modified_sine, moving_modified_sine_joints},
    {Law::modified_sine, start_slope, modified_sine, moving_modified_sine_joints},
    {Law::modified_sine, start_slope | end_slope, modified_sine, moving_modified_sine_joints},
    {Law::harmonic_combination, end_curvature, harmonic_combination, harmonic_joints},
    {Law::harmonic_combination, start_slope | end_curvature, harmonic_combination, harmonic_joints},
    {Law::harmonic_combination, start_curvature, harmonic_combination, harmonic_joints, true},
    {Law::harmonic_combination, start_curvature | end_slope, harmonic_combination, harmonic_joints, true},
};

/// One section in absolute positions.
struct Section
{
    CamBoundary start;
    CamBoundary end;

    double length() const { return double{end.x} - start.x; }
    double distance() const { return double{end.y} - start.y; }
    // A stroke of nearly 0 is replaced by 1 below, so that the normalising divisions stay defined.
    bool is_dwell() const { return std::fabs(distance()) < least_cam_distance; }
    /// Returns the slave distance that is 1 in the normalised law.
    double stroke() const { return is_dwell() ? 1 : distance(); }

    // Slope 2 over length 100 and stroke 400 is a normalised velocity of 0.5, where 1 is the slope
    // of the straight line.
    double normalised_velocity(const CamBoundary& at) const { return at.slope * length() / stroke(); }
    double normalised_acceleration(const CamBoundary& at) const
    {
        return at.curvature * length() * length() / stroke();
    }

    uint8_t boundary_class() const
    {
        return (start.curvature != 0 ? start_curvature : 0) | (start.slope != 0 ? start_slope : 0) |
               (end.curvature != 0 ? end_curvature : 0) | (end.slope != 0 ? end_slope : 0);
    }
};

bool is_finite(const CamBoundary& at)
{
    return std::isfinite(at.x) && std::isfinite(at.y) && std::isfinite(at.slope) &&
           std::isfinite(at.curvature);
}

CamBoundary boundary_at(const CamSectionPoint& point, const CamBoundary& before)
{
    // Any mode but absolute counts as relative. The derivatives are taken as they are in both
    // cases.
    const bool relative = point.mode != cam_point_mode::absolute;
    return {relative ? before.x + point.master : point.master,
            relative ? before.y + point.slave : point.slave, point.firstDerivative, point.secondDerivative};
}

/// Returns 0 when the law cannot meet the boundary values.
const LawVariant* variant_for(Law law, uint8_t boundaries)
{
    if (law == Law::fifth_order_polynomial)
        return &any_quintic;
    const auto* found = std::ranges::find_if(
        variants, [&](const LawVariant& row) { return row.law == law && row.boundaries == boundaries; });
    return found != std::end(variants) ? found : nullptr;
}

/// Normalises the turning point that the user has given.
uint16_t GetLambda(const CamSectionPoint& point, const Section& section, double& lambda)
{
    // In absolute mode the turning point is a master position, else a distance from the section's
    // start. For a section from 100 to 300, an absolute 150 and a relative 50 both give lambda
    // 0.25.
    const double way =
        point.mode != cam_point_mode::absolute ? point.lambda : double{point.lambda} - section.start.x;
    if (!(way >= least_cam_distance && way <= section.length() - least_cam_distance))
        return error::turning_point_outside_section;
    lambda = way / section.length();
    return 0;
}

/// Works out the turning point at which the law has the acceleration that its boundary asks for.
uint16_t fit_lambda(const LawVariant& variant, const Section& section, LawShape& shape)
{
    // No boundary asks for an acceleration, so the turning point goes to the middle.
    if ((variant.boundaries & (start_curvature | end_curvature)) == 0) {
        shape.lambda = 0.5;
        return 0;
    }
    // The laws accelerate at the start and brake at the end, so the curvature at the end is
    // negated to get a positive size. When both are given, the one at the start decides.
    const double acceleration = (variant.boundaries & start_curvature) != 0
                                    ? section.normalised_acceleration(section.start)
                                    : -section.normalised_acceleration(section.end);
    if (!(acceleration >= least_cam_distance))
        return error::boundary_parameters_invalid;
    if (variant.law == Law::simple_sine)
        shape.lambda = simple_sine_lambda(acceleration);
    else if (variant.law == Law::harmonic_combination)
        shape.lambda = harmonic_combination_lambda(acceleration, shape.start_velocity);
    else
        shape.lambda = reversing_trapezoid_lambda(acceleration);
    // Also catches the 0 that the fitting functions return when they find no solution.
    return is_inner_lambda(shape.lambda) ? 0 : error::boundary_parameters_invalid;
}

/// Gives the shape as the law sees it, which for a mirrored one is from the section's end.
uint16_t find_shape(const LawVariant& variant, const CamSectionPoint& point, const Section& section,
                    LawShape& shape)
{
    // A mirrored law begins at the section's end, so the two velocities change places. Their signs
    // stay, because running backwards reverses both master and slave.
    shape = {.start_velocity = section.normalised_velocity(variant.mirrored ? section.end : section.start),
             .end_velocity = section.normalised_velocity(variant.mirrored ? section.start : section.end)};
    // 0 can stand for "not given" because sections start at 0 or later, so no turning point could
    // lie there. A given one takes precedence over a boundary curvature, which then merely selects
    // the variant.
    const bool given = point.lambda != 0;
    if (const uint16_t failure =
            given ? GetLambda(point, section, shape.lambda) : fit_lambda(variant, section, shape))
        return failure;
    // A given lambda counts from the section's start and is turned round here; a fitted one is
    // already in the law's view.
    if (given && variant.mirrored)
        shape.lambda = 1 - shape.lambda;
    if (variant.law == Law::harmonic_combination &&
        shape.start_velocity > highest_harmonic_velocity(shape.lambda))
        return error::boundary_parameters_invalid;
    return 0;
}

/// Returns the master position at which a piece ends.
float end_of_piece(const LawVariant& variant, const Section& section, double lambda, size_t piece)
{
    // Returned unchanged, so that the last piece ends exactly at the boundary and sample can
    // recognise it.
    if (piece == variant.joints.size())
        return section.end.x;
    // A mirrored law meets its joints in the opposite order, so they are read from the back.
    const double joint = variant.joints[variant.mirrored ? variant.joints.size() - 1 - piece : piece];
    // With lambda 0.25 the joint 1.5 lies at 0.25 + 0.5 * 0.75 = 0.625. On a section from 0 to 100
    // that is 62.5, or 37.5 for a mirrored law.
    const double xi = joint <= 1 ? joint * lambda : lambda + (joint - 1) * (1 - lambda);
    return static_cast<float>(section.start.x + section.length() * (variant.mirrored ? 1 - xi : xi));
}

/// The law is taken at the master position as it is stored, so that its rounding does not bend the pieces.
CamBoundary sample(const LawVariant& variant, const Section& section, const LawShape& shape, float x)
{
    const double length = section.length();
    const double xi = (double{x} - section.start.x) / length;
    LawPoint point = variant.curve(shape, variant.mirrored ? 1 - xi : xi);
    // Undoes the reversal of xi: the position is counted from the other end and the acceleration
    // changes its sign, while the velocity keeps it.
    if (variant.mirrored)
        point = {1 - point.s, point.velocity, -point.acceleration};
    const double stroke = section.stroke();
    // At the ends the slave position is copied from the boundary, so that sections join without
    // rounding. Slope and curvature come from the law even there.
    const float y = x == section.start.x ? section.start.y
                    : x == section.end.x ? section.end.y
                                         : to_coefficient(section.start.y + stroke * point.s);
    // Undoes the normalisation: a derivative by the master brings one division by the length, the
    // second derivative two.
    return {x, y, to_coefficient(stroke / length * point.velocity),
            to_coefficient(stroke / (length * length) * point.acceleration)};
}

uint16_t build_curve(const LawVariant& variant, const CamSectionPoint& point, const Section& section,
                     Pieces pieces)
{
    LawShape shape{};
    if (const uint16_t failure = find_shape(variant, point, section, shape))
        return failure;

    // All ends are placed before any curve is computed, since the parabola needs its rounded joint
    // first.
    float x = section.start.x;
    for (size_t k = 0; k < pieces.size(); ++k) {
        pieces[k].x_end = end_of_piece(variant, section, shape.lambda, k);
        // A turning point close to an end can make two joints round to the same float, and
        // CalcPoly would divide by a length of 0.
        if (!(pieces[k].x_end > x))
            return error::turning_point_outside_section;
        x = pieces[k].x_end;
    }

    // The acceleration of a parabola jumps at the turning point, which must therefore be the joint itself.
    const bool parabola = variant.law == Law::quadratic_parabola;
    // The same expression as in sample, so xi equals lambda exactly at the joint and the law
    // returns the braking acceleration, which the second piece needs from its start.
    if (parabola)
        shape.lambda = (double{pieces[0].x_end} - section.start.x) / section.length();

    CamBoundary from = sample(variant, section, shape, section.start.x);
    for (CamProfilePolynomial& piece : pieces) {
        const CamBoundary to = sample(variant, section, shape, piece.x_end);
        // For stroke 100 over length 100 and lambda 0.25, the first piece starts with curvature
        // 0.08 and gets 0.04 h^2, which is 25 at its end, h = 25.
        piece = parabola ? CamProfilePolynomial{{from.y, from.slope, from.curvature / 2}, to.x}
                         : CalcPoly(from, to);
        // Both pieces at a joint use the same sample, so they agree there in position, slope and
        // curvature.
        from = to;
    }
    return 0;
}

bool has_slopes_of_line(const Section& section)
{
    constexpr double slope_tolerance = 0.1;
    const auto fits = [&](const CamBoundary& at) {
        // A slope of 0 counts as not given. For a line that rises 100 over 50, with slope 2, a
        // boundary slope of 2.1 passes and 2.3 does not.
        return at.slope == 0 || std::fabs(section.normalised_velocity(at) - 1) <= slope_tolerance;
    };
    return fits(section.start) && fits(section.end);
}

uint16_t build_line(const Section& section, CamProfilePolynomial& piece)
{
    if (!has_slopes_of_line(section))
        return error::boundary_parameters_invalid;
    // The slope is that of the chord; boundary slopes within the tolerance do not change it.
    piece = {{section.start.y, to_coefficient(section.distance() / section.length())}, section.end.x};
    return 0;
}

uint16_t build(const LawVariant& variant, const CamSectionPoint& point, const Section& section, Pieces pieces)
{
    if (variant.curve != nullptr)
        return build_curve(variant, point, section, pieces);
    if (variant.law == Law::straight_line)
        return build_line(section, pieces[0]);
    pieces[0] = CalcPoly(section.start, section.end);
    return 0;
}

/// Puts the pieces of a section behind the `count` that the profile has.
uint16_t append(const CamSectionPoint& point, const Section& section, CamProfileData& profile,
                uint32_t& count)
{
    // The order of the checks decides which error is reported when several apply. They all come
    // before the first write into the profile.
    if (point.law > Law::harmonic_combination)
        return error::cam_section_type_invalid;
    if (!(section.length() > least_cam_distance))
        return error::master_positions_not_increasing;
    // The other laws scale with the stroke and have no shape without one.
    if (section.is_dwell() && point.law != Law::straight_line && point.law != Law::fifth_order_polynomial)
        return error::slave_boundaries_identical;
    const LawVariant* variant = variant_for(point.law, section.boundary_class());
    if (variant == nullptr)
        return error::boundary_parameters_invalid;
    // Guards the room behind the head. A variant has one piece more than joints, so the modified
    // acceleration trapezoid from rest to rest takes 10.
    if (count + variant->piece_count() > most_cam_polynomials)
        return error::too_many_cam_polynomials;
    if (!is_finite(section.start) || !is_finite(section.end))
        return error::input_parameter_invalid;

    const Pieces pieces(room_for_polynomials(profile) + count, variant->piece_count());
    if (const uint16_t failure = build(*variant, point, section, pieces))
        return failure;
    // Evaluates the stored coefficients, because single precision can spoil pieces whose
    // computation succeeded.
    if (!are_continuous(pieces, section.start.x, section.end.y))
        return error::boundary_parameters_invalid;
    // Counted last, so the pieces of a failed section never become part of the profile.
    count += pieces.size();
    return 0;
}

} // namespace

bool line_can_join(const CamSectionPoint& start, const CamSectionPoint& end)
{
    // Applies the two tests that a line also has to pass in a calculation, one for the combination
    // of slopes and curvatures and one for the size of the slopes.
    const Section section = {boundary_at(start, {}), boundary_at(end, {})};
    return variant_for(Law::straight_line, section.boundary_class()) != nullptr &&
           has_slopes_of_line(section);
}

SectionResult CalculateCamFromSections(const CamSectionPoint* points, CamProfileData& profile)
{
    if (points[0].master != 0)
        return {error::first_cam_point_not_zero, 0};
    if (points[0].law == Law::end_of_list)
        return {error::too_few_curve_points, 0};

    // There is no point before the first, so it is placed relative to 0 whatever its mode.
    CamBoundary reached = boundary_at(points[0], {});
    uint32_t count = 0;
    uint16_t index = 0;
    // A section makes at least one piece, so more sections than most_cam_polynomials could not
    // fit.
    for (; index < most_cam_polynomials && points[index].law != Law::end_of_list; ++index) {
        // The law, mode and turning point of a section are those of the point at its start; the
        // next point supplies the end.
        const Section section = {reached, boundary_at(points[index + 1], reached)};
        // The index returned with an error is that of the point at which the failing section
        // starts.
        if (const uint16_t failure = append(points[index], section, profile, count))
            return {failure, index};
        reached = section.end;
    }

    if (points[index].mode != cam_point_mode::absolute)
        return {error::last_cam_point_mode_invalid, index};
    if (!is_whole_period(reached.x))
        return {error::last_cam_point_position_invalid, index};
    // The head gets the slave distance between first and last point, not the last position: from
    // 10 to 370 it is 360.
    if (const uint16_t failure = write_head(profile, count, reached.x, reached.y - points[0].slave))
        return {failure, index};
    return {};
}

} // namespace motion_library
