/*
 * Checks the calculation of cam profiles from lists of points in several interpolation modes, and
 * the linear equation solver. calculate() hands the points to the library under an EquationLock
 * and leaves the profile in cam, from which the tests read coefficients or sampled values and
 * derivatives. Two tests go the other way and sample a profile into points; one of them feeds the
 * samples back. The last test works on the lock and the solver directly.
 */
#include "cam_values.h"
#include "motion_library/fake_manager.h"

#include "cam/profiles/descriptions.h"
#include "cam/profiles/interpolation.h"

#include "error_numbers.h"

#include <gtest/gtest.h>

#include <numbers>
#include <vector>

using namespace motion_library;

namespace
{

namespace mode = cam_interpolation;
using Values = std::vector<float>;

class CamFromPoints : public testing::Test
{
protected:
    CamFromPoints() { manager.start_library(); }

    // Empty masters are passed as null, and the points are then spread evenly over
    // options.masterPeriod. The temporary lock lives until the call has returned.
    uint16_t calculate(const Values& masters, const Values& slaves, const CamPointsOptions& options)
    {
        return CalculateCamFromPoints(EquationLock(), masters.empty() ? nullptr : masters.data(),
                                      slaves.data(), slaves.size(), options, cam.head);
    }

    void expect_piece(int piece, const Values& coefficients)
    {
        // Coefficient i is multiplied by x to the power i, so on a piece 100 long this tolerance
        // lets each term err by 1e-3 at the end.
        for (int i = 0; i < 7; ++i)
            EXPECT_NEAR(cam.polynomial[piece].a[i], coefficients[i], 1e-3 / std::pow(100, i))
                << piece << ": a" << i;
    }

    FakeManager manager;
    CamProfile_typ cam{};
};

TEST_F(CamFromPoints, BendsTheEndsOfASplineOrLeavesThemCyclic)
{
    // With the end slopes left at 0 the spline has to bend: at 100 its first piece gives 250 - 300
    // + 100 = 50, with slope 7.5 - 12 + 5 = 0.5. With cyclic ends the same points stay on a
    // straight line.
    ASSERT_EQ(calculate({0, 100, 200}, {0, 50, 100}, {mode::spline}), 0);
    expect_piece(0, {0, 0, 0, 2.5e-4F, -3e-6F, 1e-8F, 0});
    expect_piece(1, {50, 0.5F, 0.005F, 5e-5F, -2e-6F, 1e-8F, 0});
    ASSERT_EQ(calculate({}, {0, 50, 100}, {.mode = 0x00FF, .cyclic = 1, .masterPeriod = 200}), 0);
    expect_piece(0, {0, 0.5F, 0, 0, 0, 0, 0});
    expect_piece(1, {50, 0.5F, 0, 0, 0, 0, 0});
}

TEST_F(CamFromPoints, EveryMethodFollowsASmoothCurve)
{
    const auto curve = [](double x) { return 100 * std::sin(x / 200) + x / 10; };
    Values masters, slaves;
    for (int i = 0; i <= 300; ++i) {
        // The points are unevenly spaced, from about 2.3 apart at the start to 4.3 at the end, yet
        // run from 0 to exactly 1000.
        masters.push_back(i * (i + 700) / 300.0F);
        slaves.push_back(curve(masters.back()));
    }
    const struct
    {
        uint16_t mode;
        double tolerance;
    } cases[] = {{mode::spline, 0.3},
                 {mode::slopes, 0.5},
                 {mode::slopes_and_curvatures, 0.05},
                 {mode::best_fit_degree_5, 0.001},
                 {mode::best_fit_degree_6, 0.001}};
    for (const auto& row : cases) {
        SCOPED_TRACE(row.mode);
        // The end slopes and curvatures are the derivatives of curve: 0.5 + 0.1 = 0.6 and 0 at the
        // left, and at the right those for x / 200 = 5.
        const CamPointsOptions options = {
            row.mode, 0, 16, 0, 0.6F, 0, float(0.5 * std::cos(5) + 0.1), float(-0.0025 * std::sin(5))};
        ASSERT_EQ(calculate(masters, slaves, options), 0);
        EXPECT_EQ(cam.head.master_period, 1000U);
        EXPECT_EQ(cam.head.slave_period, 4);
        EXPECT_EQ(cam.head.polynomial_count, 16U);
        for (double x = 0; x <= 1000; x += 8)
            ASSERT_NEAR(cam_value(cam, x), curve(x), row.tolerance) << x;
        EXPECT_LT(widest_jump(cam, 1), 1e-5);
        EXPECT_NEAR(cam_value(cam, 1000, 2), options.rightSecondDerivative, 1e-7);

        // The curve has different slopes at its ends, so for a cyclic cam only the match of both
        // ends is checked.
        ASSERT_EQ(calculate(masters, slaves, {row.mode, 1, 16}), 0);
        EXPECT_NEAR(cam_value(cam, 0, 1), cam_value(cam, 1000, 1), 1e-6);
        EXPECT_NEAR(cam_value(cam, 0, 2), cam_value(cam, 1000, 2), 1e-7);
    }
}

TEST_F(CamFromPoints, SpreadsTheKnotsAlongThePolyline)
{
    // Five level steps of 30, then three of 50: half of the way lies behind the fifth.
    ASSERT_EQ(calculate({}, {0, 0, 0, 0, 0, 0, 40, 80, 120}, {mode::slopes, 0, 2, 240}), 0);
    // Each of the last three steps is 30 by 40, hence 50 long, and the whole way is 300. By master
    // alone the knot would lie at 120.
    EXPECT_EQ(cam.polynomial[0].x_end, 150);
    EXPECT_EQ(cam.polynomial[1].x_end, 240);
}

TEST_F(CamFromPoints, ABestFitOfOnePieceMeetsAllThatIsAskedOfItsEnds)
{
    const Values step = {0, 0, 0, 0, 0, 1000, 1000, 1000, 1000, 1000, 1000};
    // Position, slope and curvature at both ends are six conditions, as many as a polynomial of
    // degree 5 has coefficients, so the points in between have no say.
    ASSERT_EQ(calculate({}, step, {mode::best_fit_degree_5, 0, 1, 1000, 0.5F, 0.001F, -0.25F, 0.002F}), 0);
    EXPECT_EQ(cam_value(cam, 0), 0);
    EXPECT_NEAR(cam_value(cam, 1000), 1000, 0.01);
    EXPECT_NEAR(cam_value(cam, 0, 1), 0.5, 1e-5);
    EXPECT_NEAR(cam_value(cam, 0, 2), 0.001, 1e-6);
    EXPECT_NEAR(cam_value(cam, 1000, 1), -0.25, 1e-4);
    EXPECT_NEAR(cam_value(cam, 1000, 2), 0.002, 1e-6);
}

TEST_F(CamFromPoints, ABestFitDoesWithoutASixthPowerThatSinglePrecisionCannotHold)
{
    const auto curve = [](double x) { return 10 * std::sin(x / 9e6 * 2 * std::numbers::pi); };
    Values slaves;
    for (int i = 0; i <= 30; ++i)
        slaves.push_back(curve(i * 3e5));
    // Both pieces are 4.5e6 long. The sixth power of that is about 8e39, beyond single precision,
    // and a coefficient to match it falls below the normal range.
    ASSERT_EQ(calculate({}, slaves, {mode::best_fit_degree_6, 1, 2, 9'000'000}), 0);
    for (double x = 0; x <= 9e6; x += 5e5)
        EXPECT_NEAR(cam_value(cam, x), curve(x), 0.5) << "at " << x;
}

TEST_F(CamFromPoints, RefusesWhatGivesNoProfile)
{
    // Rows without masters need a positive masterPeriod. A last master of 3.5 is refused because
    // the period is a whole number.
    const struct
    {
        const char* name;
        Values masters, slaves;
        CamPointsOptions options;
        uint16_t error;
    } cases[] = {
        {"one point", {0}, {0}, {}, error::too_few_curve_points},
        {"a spline through two", {0, 10}, {0, 5}, {}, error::too_few_curve_points},
        {"a best fit through two", {0, 10}, {0, 5}, {mode::best_fit_degree_5}, 0},
        {"no period", {}, {0, 1, 2}, {}, error::master_period_zero},
        {"negative period", {}, {0, 1, 2}, {.masterPeriod = -10}, error::master_period_zero},
        {"first master", {1, 2, 3}, {0, 1, 2}, {}, error::first_cam_point_not_zero},
        {"last master", {0, 2, 3.5F}, {0, 1, 2}, {}, error::last_cam_point_position_invalid},
        {"equal masters", {0, 3, 3}, {0, 1, 2}, {}, error::master_positions_not_increasing},
        {"master no number", {0, not_a_number, 3}, {0, 1, 2}, {}, error::master_positions_not_increasing},
        {"slave no number", {0, 1, 2}, {0, not_a_number, 2}, {}, error::input_parameter_invalid},
        {"slope no number",
         {0, 1, 2},
         {0, 1, 2},
         {.leftFirstDerivative = not_a_number},
         error::input_parameter_invalid},
        {"slave period beyond 31 bits", {0, 1, 2}, {0, 1, 3e9F}, {}, error::input_parameter_invalid},
        {"mode", {0, 1, 2}, {0, 1, 2}, {0x0600}, error::interpolation_mode_invalid},
        {"pieces", {0, 1, 2}, {0, 1, 2}, {.numberOfPolynomials = 129}, error::too_many_cam_polynomials},
        {"too long for single precision", {0, 1e9F, 2e9F}, {0, 50, 100}, {}, error::calculation_error},
    };
    for (const auto& row : cases)
        EXPECT_EQ(calculate(row.masters, row.slaves, row.options), row.error) << row.name;
}

TEST_F(CamFromPoints, SamplesAProfileUpToItsVeryEnd)
{
    const CamProfile_typ line = cam_of(1000, 1000, {{{0, 1}, 1000}});
    // The 13 intervals of 1000 / 13 have no exact float, yet the last sample must be 1000 itself.
    Values slaves(14);
    ASSERT_EQ(describe_as_points(line.head, nullptr, slaves), 0);
    EXPECT_EQ(slaves.back(), 1000);
    ASSERT_EQ(calculate({}, slaves, spline_options_of(line.head)), 0);
    for (double x = 0; x <= 1000; x += 25)
        EXPECT_NEAR(cam_value(cam, x), x, 1e-3);
}

TEST_F(CamFromPoints, TheSamplesOfARaisedProfileDoNotDropAtItsEnd)
{
    // The profile starts at 100.5 and its slave period is 50, so the last sample is 150.5; the
    // period alone would make it drop to 50.
    const CamProfile_typ raised = cam_of(1000, 50, {{{100.5F, 0.05F}, 1000}});
    Values slaves(3);
    ASSERT_EQ(describe_as_points(raised.head, nullptr, slaves), 0);
    EXPECT_EQ(slaves, (Values{100.5F, 125.5F, 150.5F}));
}

TEST_F(CamFromPoints, TheSolverPivotsAndKnowsASingularSystem)
{
    const EquationLock lock;
    ASSERT_TRUE(lock);
    // Tried twice, since the destructor of the first refused lock must not free the one held
    // above.
    EXPECT_FALSE(EquationLock());
    EXPECT_FALSE(EquationLock()) << "a refused lock gives nothing back";

    McEquSysArea& area = lock.area();
    const auto solve = [&](std::initializer_list<double> rows) {
        CMmaLinearEquationsInit(area, 3);
        const double* value = rows.begin();
        for (int i = 1; i <= 3; ++i) {
            for (int j = 1; j <= 3; ++j)
                CMmaSetCoefficient(area, i, j, *value++);
            CMmaSetRightHandSide(area, i, *value++);
        }
        return CMmaCalculate(area);
    };
    // The first row has 0 on the diagonal, so the solver has to exchange rows. The solution is 1,
    // 2, 3: row one reads 2 x 3 = 6.
    ASSERT_TRUE(solve({0, 0, 2, 6, /**/ 0, 3, 1, 9, /**/ 4, 1, -2, 0}));
    for (int i = 1; i <= 3; ++i)
        EXPECT_DOUBLE_EQ(CMmaGetSolution(area, i), i);
    EXPECT_FALSE(CMmaSetCoefficient(area, 4, 1, 1));
    EXPECT_FALSE(CMmaSetRightHandSide(area, 0, 1));
    EXPECT_EQ(CMmaGetCoefficient(area, 1, CMmaGetDimension(area) + 1), 0);

    EXPECT_FALSE(solve({1, 2, 3, 1, /**/ 0, 0, 0, 1, /**/ 1, 0, 1, 1})) << "a row of zeros";
    EXPECT_FALSE(solve({1, 2, 4, 1, /**/ 2, 4, 8, 1, /**/ 1, 0, 1, 1})) << "one row twice";
    // After a singular system the solution of the earlier one must not be left to read.
    EXPECT_EQ(CMmaGetSolution(area, 1), 0);
}

} // namespace
