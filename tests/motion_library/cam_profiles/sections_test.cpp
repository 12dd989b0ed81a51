/*
 * Checks the building of cam profiles from sections, where the law at one point shapes the motion
 * up to the next. CalculateCamFromSections gets no length, so the list ends at a point whose law
 * is left at its default, or after 128 sections. The tests compare the pieces with known
 * coefficients, peaks and boundary values, and refused lists with the error and index returned.
 * The last two turn a profile back into sections with describe_as_sections and build it again.
 */
#include "cam_values.h"

#include "cam/profiles/descriptions.h"
#include "cam/profiles/sections.h"

#include "error_numbers.h"

#include <gtest/gtest.h>

#include <cstring>
#include <numbers>
#include <vector>

using namespace motion_library;

namespace
{

using enum CamSectionLaw;
using std::numbers::pi;

// Gives a start point at master 0 and slave 0; the next point in the list sets the end of the
// section.
CamSectionPoint start_with(CamSectionLaw law, float lambda = 0, float slope = 0, float curvature = 0)
{
    return {.firstDerivative = slope, .secondDerivative = curvature, .law = law, .lambda = lambda};
}

TEST(CamFromSections, WritesAParabolaAndNothingBehindIt)
{
    const CamSectionPoint points[] = {start_with(quadratic_parabola), {100, 50}};
    CamProfile_typ cam;
    // The pattern shows what the calculation writes: header and two pieces, 12 + 2 x 36 = 84
    // bytes, must match in full, and the third piece must keep the pattern.
    std::memset(&cam, 0xEE, sizeof cam);
    ASSERT_EQ(CalculateCamFromSections(points, cam.head), SectionResult{});
    // The halves meet at 0.01 x 50 x 50 = 25, and the second ends at 25 + 50 - 25 = 50.
    const CamProfile_typ expected = cam_of(100, 50, {{{0, 0, 0.01F}, 50}, {{25, 1, -0.01F}, 100}});
    EXPECT_EQ(std::memcmp(&cam, &expected, 84), 0);
    EXPECT_EQ(cam.polynomial[2].reserved_32, 0xEEEEEEEE);
}

/// The peaks are those of the laws' tables in any book on cams; the section is 100 long and 100 high.
TEST(CamFromSections, LawsFromRestToRestHaveTheirKnownPeaks)
{
    const struct
    {
        CamSectionLaw law;
        uint32_t pieces;
        double velocity, acceleration;
    } cases[] = {
        {quadratic_parabola, 2, 2, 4},
        {simple_sine, 4, pi / 2, pi * pi / 2},
        {fifth_order_polynomial, 1, 1.875, 5.7735},
        {inclined_sine, 4, 2, 2 * pi},
        {modified_acceleration_trapezoid, 10, 2, 4.8881},
        {modified_sine, 6, 1.7596, 5.5280},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(int(row.law));
        const CamSectionPoint points[] = {start_with(row.law), {100, 100}};
        CamProfile_typ cam{};
        ASSERT_EQ(CalculateCamFromSections(points, cam.head), SectionResult{});
        EXPECT_EQ(cam.head.polynomial_count, row.pieces);
        double acceleration = 0;
        // On a section of 100 by 100 the slope equals the dimensionless velocity, while the second
        // derivative is smaller than the dimensionless acceleration by 100 and is multiplied back.
        for (double x = 0; x <= 100; x += 0.5)
            acceleration = std::max(acceleration, 100 * cam_value(cam, x, 2));
        EXPECT_NEAR(cam_value(cam, 50), 50, 1e-4);
        EXPECT_NEAR(cam_value(cam, 50, 1), row.velocity, 1e-4);
        EXPECT_NEAR(acceleration, row.acceleration, 0.02);
    }
}

/// A wrong term in a law would not tear the profile, whose pieces are laid from sample to sample, but make it wobble.
TEST(CamFromSections, LawsMeetTheirBoundariesAndTurnOnce)
{
    // In the first row the turning point follows from the end curvatures, which are as 3 to 1: the
    // speeds of both parts meet where 3 x lambda = 100 - lambda, at 25. The two trapezoid rows
    // with a reversal mirror each other, hence 57.57 + 42.43 = 100.
    const struct
    {
        const char* name;
        CamSectionPoint start, end;
        uint32_t pieces;
        double turning_point; ///< 0 = not worked out
    } cases[] = {
        {"sine between reversals",
         start_with(simple_sine, 0, 0, pi * pi / 200),
         {100, 50, 0, -pi * pi / 600},
         4,
         25},
        {"inclined sine", start_with(inclined_sine, 30), {100, 50}, 4, 30},
        {"trapezoid", start_with(modified_acceleration_trapezoid, 70), {100, 50}, 10, 70},
        {"trapezoid into a reversal",
         start_with(modified_acceleration_trapezoid),
         {100, 50, 0, -0.025F},
         8,
         57.57},
        {"trapezoid out of one",
         start_with(modified_acceleration_trapezoid, 0, 0, 0.025F),
         {100, 50},
         8,
         42.43},
        {"modified sine", start_with(modified_sine, 20), {100, 50}, 6, 20},
        {"modified sine from a speed", start_with(modified_sine, 40, 0.3F), {100, 50}, 8, 40},
        {"modified sine to a speed", start_with(modified_sine, 40), {100, 50, 0.3F}, 8, 40},
        {"modified sine between speeds", start_with(modified_sine, 0, 0.1F), {100, 50, 0.3F}, 8, 50},
        {"harmonic into a reversal", start_with(harmonic_combination), {100, 50, 0, -0.025F}, 6},
        {"the same from a speed", start_with(harmonic_combination, 0, 0.2F), {100, 50, 0, -0.025F}, 6},
        {"harmonic out of a reversal", start_with(harmonic_combination, 0, 0, 0.025F), {100, 50}, 6},
        {"the same to a speed", start_with(harmonic_combination, 0, 0, 0.025F), {100, 50, 0.2F}, 6},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.name);
        const CamSectionPoint points[] = {row.start, row.end};
        CamProfile_typ cam{};
        ASSERT_EQ(CalculateCamFromSections(points, cam.head), SectionResult{});
        EXPECT_EQ(cam.head.polynomial_count, row.pieces);
        for (const CamSectionPoint& point : points) {
            EXPECT_NEAR(cam_value(cam, point.master), point.slave, 1e-4);
            EXPECT_NEAR(cam_value(cam, point.master, 1), point.firstDerivative, 1e-5);
            EXPECT_NEAR(cam_value(cam, point.master, 2), point.secondDerivative, 1e-5);
        }
        std::vector<double> turns;
        double steepest = 0;
        // The odd start keeps the samples off turning points such as 20 or 25: a sample exactly on
        // one would make the product 0, and the turn would not be counted. The very ends are left
        // out because the curvature may be zero there.
        for (double x = 0.505; x < 99.5; x += 0.05) {
            const double here = cam_value(cam, x, 2);
            const double ahead = cam_value(cam, x + 0.05, 2);
            // A jump of the second derivative by 0.00125 between two samples would already reach
            // the limit of 0.025.
            steepest = std::max(steepest, std::fabs(ahead - here) / 0.05);
            if (here * ahead < 0)
                turns.push_back(x + 0.025);
        }
        EXPECT_LT(steepest, 0.025);
        // Stops the row here unless there is one turn, since turns[0] is read next. Its value is
        // the middle of a step of 0.05, so at most 0.025 off.
        ASSERT_EQ(turns.size(), 1U);
        if (row.turning_point != 0) {
            EXPECT_NEAR(turns[0], row.turning_point, 0.05);
        }
    }
}

TEST(CamFromSections, JoinsRelativePointsAndDwells)
{
    // Relative points add to the point before: master 20 + 40 = 60, slave 10 + 0 - 30 = -20. The
    // lambda counts from the start of its section, so the parabola turns at 20 + 10 = 30. The
    // slave period is -20.5 - 10 = -30.5, rounded to -31.
    const CamSectionPoint points[] = {
        {.slave = 10, .law = straight_line},
        {.master = 20, .mode = cam_point_mode::relative, .law = quadratic_parabola, .lambda = 10},
        {.master = 40, .slave = -30, .mode = cam_point_mode::relative, .law = straight_line},
        {100, -20.5F}};
    CamProfile_typ cam{};
    ASSERT_EQ(CalculateCamFromSections(points, cam.head), SectionResult{});
    EXPECT_EQ(cam.head.master_period, 100U);
    EXPECT_EQ(cam.head.slave_period, -31);
    // One piece for each of the two lines and two for the parabola.
    ASSERT_EQ(cam.head.polynomial_count, 4U);
    EXPECT_EQ(cam.polynomial[1].x_end, 30);
    EXPECT_EQ(cam_value(cam, 15), 10);
    EXPECT_NEAR(cam_value(cam, 60), -20, 1e-5);
}

TEST(CamFromSections, NamesThePointOfWhatItRefuses)
{
    constexpr CamSectionPoint dwell = {.law = straight_line};
    // The index counts points from zero. A fault in a section is reported at the point where the
    // section starts: a third slave that is no number gives 1. A fault of the last point itself,
    // such as a master that is not whole, is reported at that point.
    const struct
    {
        const char* name;
        std::vector<CamSectionPoint> points;
        SectionResult result;
    } cases[] = {
        {"first master",
         {{.master = 1, .law = straight_line}, {100, 50}},
         {error::first_cam_point_not_zero, 0}},
        {"no section", {{}}, {error::too_few_curve_points, 0}},
        {"unknown law", {start_with(CamSectionLaw{9}), {100, 50}}, {error::cam_section_type_invalid, 0}},
        {"same master", {dwell, {0, 50}}, {error::master_positions_not_increasing, 0}},
        {"master no number", {dwell, {not_a_number, 50}}, {error::master_positions_not_increasing, 0}},
        {"slave no number",
         {dwell, {.master = 10, .law = straight_line}, {20, not_a_number}},
         {error::input_parameter_invalid, 1}},
        {"curve without a stroke",
         {start_with(quadratic_parabola), {100, 0}},
         {error::slave_boundaries_identical, 0}},
        {"parabola with a slope",
         {start_with(quadratic_parabola, 0, 0.1F), {100, 50}},
         {error::boundary_parameters_invalid, 0}},
        {"line with other slopes",
         {start_with(straight_line, 0, 0.5F), {100, 50, 0.56F}},
         {error::boundary_parameters_invalid, 0}},
        {"reversal too gentle",
         {start_with(modified_acceleration_trapezoid), {100, 50, 0, -0.005F}},
         {error::boundary_parameters_invalid, 0}},
        {"reversal the wrong way",
         {start_with(harmonic_combination), {100, 50, 0, 0.025F}},
         {error::boundary_parameters_invalid, 0}},
        {"too fast for its reversal",
         {start_with(harmonic_combination, 50, 0.7F), {100, 50, 0, -0.025F}},
         {error::boundary_parameters_invalid, 0}},
        {"too long for single precision",
         {start_with(fifth_order_polynomial), {2e9F, 50}},
         {error::boundary_parameters_invalid, 0}},
        {"turning point at the end",
         {start_with(quadratic_parabola, 100), {100, 50}},
         {error::turning_point_outside_section, 0}},
        {"turning point next to it",
         {start_with(inclined_sine, std::nextafter(100.0F, 0.0F)), {100, 50}},
         {error::turning_point_outside_section, 0}},
        {"last point relative",
         {dwell, {.master = 100, .mode = cam_point_mode::relative}},
         {error::last_cam_point_mode_invalid, 1}},
        {"last master not whole", {dwell, {100.5F, 50}}, {error::last_cam_point_position_invalid, 1}},
        {"period beyond 31 bits", {dwell, {3e9F, 50}}, {error::input_parameter_invalid, 1}},
    };
    for (const auto& row : cases) {
        CamProfile_typ cam{};
        const SectionResult result = CalculateCamFromSections(row.points.data(), cam.head);
        EXPECT_EQ(result.error, row.result.error) << row.name;
        EXPECT_EQ(result.index, row.result.index) << row.name;
    }
}

TEST(CamFromSections, EndsAt128Polynomials)
{
    // 129 points make 128 lines of one piece each, the most a profile takes. The last point names
    // a law too, so here the number of sections ends the list.
    std::vector<CamSectionPoint> points;
    for (int i = 0; i <= 128; ++i)
        points.push_back({.master = 10.0F * i, .slave = float(i % 2), .law = straight_line});
    CamProfile_typ cam{};
    EXPECT_EQ(CalculateCamFromSections(points.data(), cam.head), SectionResult{});
    EXPECT_EQ(cam.head.master_period, 1280U);
    // The parabola takes two pieces instead of one, so 129 would be needed. The error names the
    // section that no longer fits, the last one, and not point 5.
    points[5].law = quadratic_parabola;
    EXPECT_EQ(CalculateCamFromSections(points.data(), cam.head),
              (SectionResult{error::too_many_cam_polynomials, 127}));
}

TEST(CamFromSections, RebuildsALineWhoseJointIsSmoothButForRounding)
{
    // A joint off by 1e-18 still counts as smooth. A curvature that jumps from 0 to 0.02, twice
    // the coefficient 0.01, does not.
    const struct
    {
        const char* name;
        CamProfile_typ cam;
        uint16_t error;
    } cases[] = {
        {"a trace of curvature", cam_of(200, 100, {{{0, 0.5F}, 100}, {{50, 0.5F, 1e-18F}, 200}}), 0},
        {"a trace of slope", cam_of(200, 0, {{{7}, 100}, {{7, 1e-18F}, 200}}), 0},
        {"a real step", cam_of(200, 100, {{{0}, 100}, {{0, 0, 0.01F}, 200}}),
         error::boundary_parameters_invalid},
    };
    for (const auto& row : cases) {
        CamSectionPoint points[3];
        describe_as_sections(row.cam.head, points);
        CamProfile_typ rebuilt{};
        EXPECT_EQ(CalculateCamFromSections(points, rebuilt.head).error, row.error) << row.name;
        // The condition skips the comparison for the row that is refused.
        for (double x = 0; x <= 200 && row.error == 0; x += 25)
            EXPECT_NEAR(cam_value(rebuilt, x), cam_value(row.cam, x), 1e-4) << row.name;
    }
}

TEST(CamFromSections, RebuildsAProfileFromItsOwnDescription)
{
    const CamSectionPoint points[] = {start_with(fifth_order_polynomial),
                                      {.master = 100, .slave = 100, .law = straight_line},
                                      {.master = 150, .slave = 100, .law = modified_sine},
                                      {300, 20, -0.5F}};
    CamProfile_typ cam{};
    ASSERT_EQ(CalculateCamFromSections(points, cam.head), SectionResult{});
    // With length and height 100 the coefficients are 10 x 100 / 100^3, -15 x 100 / 100^4 and 6 x
    // 100 / 100^5.
    EXPECT_FLOAT_EQ(cam.polynomial[0].a[3], 1e-3F);
    EXPECT_FLOAT_EQ(cam.polynomial[0].a[4], -1.5e-5F);
    EXPECT_FLOAT_EQ(cam.polynomial[0].a[5], 6e-8F);

    // There is one point more than pieces, for the end. The fields start with misleading values,
    // so that one which describe_as_sections leaves unset can spoil the rebuilt profile.
    std::vector<CamSectionPoint> described(cam.head.polynomial_count + 1,
                                           {.mode = 1, .law = simple_sine, .lambda = 1});
    describe_as_sections(cam.head, described.data());
    EXPECT_EQ(described[1].law, straight_line);
    CamProfile_typ again{};
    ASSERT_EQ(CalculateCamFromSections(described.data(), again.head), SectionResult{});
    // Header and the first two pieces must come back bit by bit; the modified sine behind them is
    // held to a tolerance only.
    EXPECT_EQ(std::memcmp(&again, &cam, 12 + 2 * 36), 0);
    for (double x = 0; x <= 300; x += 5)
        EXPECT_NEAR(cam_value(again, x), cam_value(cam, x), 1e-4);
}

} // namespace
