/*
 * Checks cam evaluation in both directions on small hand-made profiles: from a master position to
 * the slave, and from a slave target back to the master position where it is reached. Tables cover
 * factors, damaged profiles and the limits of float and double. At the end the search for the
 * master is compared with a plain search step by step on random profiles.
 */
#include "cam_values.h"

#include "cam/profiles/evaluation.h"
#include "cam/profiles/polynomials.h"

#include "error_numbers.h"

#include <gtest/gtest.h>

#include <random>

using namespace motion_library;

namespace
{

TEST(CamEvaluation, GivesTheSlavePosition)
{
    // The slave jumps from 50 to 60 at master 50, so the joint tells which piece is used. The
    // second piece ends at 60 + 2.8 x 50 = 200 while the slave period is 201, so master 100 tells
    // which of the two is returned. With factors, 600 / 10 = 60 gives 88, and times -2 that is
    // -176.
    const CamProfile_typ jumping = cam_of(100, 201, {{{0, 1}, 50}, {{60, 2.8F}, 100}});
    const struct
    {
        const char* name;
        float master;
        uint32_t master_factor;
        int32_t slave_factor;
        uint16_t error;
        float slave;
    } cases[] = {
        {"a joint belongs to the piece before it", 50, 1, 1, 0, 50},
        {"second piece", 60, 1, 1, 0, 88},
        {"the period gives the slave period", 100, 1, 1, 0, 201},
        {"factors", 600, 10, -2, 0, -176},
        {"behind the period", 101, 1, 1, error::input_parameter_invalid},
        {"before it", -1, 1, 1, error::input_parameter_invalid},
        {"no number", not_a_number, 1, 1, error::input_parameter_invalid},
        {"no factor", 50, 0, 1, error::input_parameter_invalid},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.name);
        float slave = 0;
        EXPECT_EQ(camSlavePosition(&jumping.head, row.master, row.master_factor, row.slave_factor, slave),
                  row.error);
        EXPECT_FLOAT_EQ(slave, row.slave);
    }
}

TEST(CamEvaluation, RefusesDamagedProfiles)
{
    float result = 0;
    EXPECT_EQ(camSlavePosition(nullptr, 0, 1, 1, result), error::data_address_invalid);
    // The last piece ends one float below the period, which is refused even for a master position
    // far from that end.
    CamProfile_typ cam = cam_of(100, 100, {{{0, 1}, std::nextafter(100.0F, 0.0F)}});
    EXPECT_EQ(camSlavePosition(&cam.head, 0, 1, 1, result), error::input_parameter_invalid);
    for (const uint32_t count : {0, 129}) {
        cam.head.polynomial_count = count;
        EXPECT_EQ(camMasterPosition(&cam.head, 0, 1, 1, 1, result),
                  error::cam_profile_polynomial_count_invalid);
    }
}

TEST(CamEvaluation, GivesNoPositionThatIsNoNumber)
{
    const CamProfile_typ half = cam_of(100, 100, {{{0, 1}, 50}, {{50, not_a_number}, 100}});
    float slave = 0;
    EXPECT_EQ(camSlavePosition(&half.head, 20, 1, 1, slave), 0);
    EXPECT_EQ(camSlavePosition(&half.head, 70, 1, 1, slave), error::input_parameter_invalid);
    // 70 x 1e36 still fits a float, but times 1000 it is 7e40, beyond its range.
    const CamProfile_typ steep = cam_of(100, 100, {{{0, 1e36F}, 100}});
    EXPECT_EQ(camSlavePosition(&steep.head, 70, 1, 1000, slave), error::input_parameter_invalid);
    // A refused call leaves the result as it was, here 20 from the first call.
    EXPECT_EQ(slave, 20);
}

TEST(CamEvaluation, FindsTheMasterPosition)
{
    const CamProfile_typ line = cam_of(100, 200, {{{0, 2}, 100}});
    const CamProfile_typ hill = cam_of(100, 0, {{{0, 1}, 50}, {{50, -1}, 100}});
    const CamProfile_typ far = cam_of(20'000'000, 20'000'000, {{{0, 1}, 2e7F}});
    // Times 4'000'000'000 this makes 8e18 steps without movement, which a search trying them one
    // by one would not finish.
    const CamProfile_typ dwell = cam_of(2'000'000'000, 0, {{{50}, 2e9F}});
    const CamProfile_typ touching = cam_of(1 << 30, 0, {{{0, 0x1p-28F, -0x1p-58F}, 0x1p30F}}); // its top is 1
    // 9765 x 1024 = 9'999'360, and times the factor about 4.3e16, above the 2^53 up to which a
    // double holds all whole numbers.
    const CamProfile_typ long_line = cam_of(10'000'000, 9766, {{{0, 0x1p-10F}, 1e7F}});
    constexpr float untouched = -1;
    // The result is the last whole master step before the one that reaches the target: on line,
    // slave 20 is reached at 10, so 9 is expected, or 99 with master factor 10. The hill stands at
    // 30 when the search starts, above the target 20, so it passes the top and finds 80 - 1.
    const struct
    {
        const char* name;
        const CamProfile_typ& cam;
        float start, slave;
        uint32_t master_factor;
        int32_t slave_factor;
        uint16_t error;
        float master;
    } cases[] = {
        {"the step before", line, 0, 20, 1, 1, 0, 9},
        {"master factor", line, 0, 20, 10, 1, 0, 99},
        {"slave factor", line, 0, -60, 1, -3, 0, 9},
        {"never reached", line, 0, 300, 1, 1, error::cam_value_not_calculable, untouched},
        {"start at the period", line, 100, 200, 1, 1, error::cam_value_not_calculable, untouched},
        {"falling, behind the top", hill, 30, 20, 1, 1, 0, 79},
        {"slave at rest", line, 0, 0, 1, 0, 0, untouched},
        {"slave at rest elsewhere", line, 0, 1, 1, 0, error::input_parameter_invalid, untouched},
        {"no number", line, 0, not_a_number, 1, 1, error::input_parameter_invalid, untouched},
        {"beyond whole numbers in a float", far, 17e6F, 18e6F, 1, 1, 0, 18e6F},
        {"period beyond 32 bits", line, 0, 100, 4'000'000'000, 1, 0, 2e11F},
        {"steps beyond whole numbers in a double", long_line, 0, 9765, 4'294'967'295, 1, 0,
         9'999'360 * 4'294'967'295.F},
        {"a dwell just short, for ever", dwell, 0, 50.000004F, 4'000'000'000, 1,
         error::cam_value_not_calculable, untouched},
        {"a top just short", touching, 0, 1.0000005F, 1000, 1, error::cam_value_not_calculable, untouched},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.name);
        float master = untouched;
        EXPECT_EQ(camMasterPosition(&row.cam.head, row.start, row.slave, row.master_factor, row.slave_factor,
                                    master),
                  row.error);
        EXPECT_FLOAT_EQ(master, row.master);
    }
}

/// Returns -1 where the slave never gets there.
float master_by_single_steps(const CamProfile_typ& cam, float start, float target, float factor)
{
    const auto pieces = polynomials_of(cam.head);
    size_t k = 0;
    while (start / factor > pieces[k].x_end)
        ++k;
    const bool falling = target < value_at(pieces[k], start / factor - start_of(pieces, k));
    for (float m = start; m < factor * cam.head.master_period; ++m) {
        // At a joint the next step already lies in the following piece. At most one piece is
        // passed per step, so a piece shorter than a step still rules one.
        if (m >= factor * pieces[k].x_end)
            ++k;
        // Looks one step ahead of m, so that m is the step before the target.
        const float y = value_at(pieces[k], (double{m} - factor * start_of(pieces, k) + 1) / factor);
        if (falling ? y <= target : y >= target)
            return m;
    }
    return -1;
}

TEST(CamEvaluation, SkipsOnlyStepsThatCannotReachTheTarget)
{
    std::mt19937 random(1);
    const auto any = [&](int limit) { return float(int(random() % (2 * limit + 1)) - limit); };
    int found = 0;
    for (int round = 0; round < 300; ++round) {
        CamProfile_typ cam = {{0, 0, 6}};
        CamBoundary from = {};
        for (int k = 0; k < 6; ++k) {
            // The two half pieces are shorter than a step at factor 1; together they add 1, so the
            // period stays whole.
            const CamBoundary to = {from.x + (k == 2 || k == 3 ? 0.5F : 60 + any(50)), any(100), any(5),
                                    any(10) / 50};
            cam.polynomial[k] = CalcPoly(from, to);
            from = to;
        }
        cam.head.master_period = uint32_t(from.x);
        const uint32_t factor = 1 << random() % 3;
        const float start = 20 + any(20);
        const float target = any(150);
        float master = -1;
        found += camMasterPosition(&cam.head, start, target, factor, 1, master) == 0;
        ASSERT_EQ(master, master_by_single_steps(cam, start, target, factor)) << "round " << round;
    }
    // Guards against a run in which both searches merely agree on -1.
    EXPECT_GT(found, 100);
}

} // namespace
