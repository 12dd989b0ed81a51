// Compensation gears: the curves by their properties, and the distances of each mode.

#include "automat_bench.h"

#include <random>

#include "cam/compensation_curve.h"

using namespace drive_emulation;

namespace
{

// So generous that neither the speed nor the accelerations can decide a case; only the lower speed
// bound of 0 still matters.
constexpr compensation_limits wide_limits{1e6, 0, 1e9, 1e9, 0};

/// Measures a curve by its values alone.
struct MeasuredCurve
{
    // Takes the mean speed of 50 equal steps, and the change between neighbouring steps as
    // acceleration. Such means never exceed the true extremes, so a curve within its limits passes
    // with nothing but a tolerance for rounding. Length and master speed must be positive, or the
    // time of a step is not.
    MeasuredCurve(const cubic_curve& curve, double length, double master_speed)
    {
        constexpr int steps = 50;
        const double time = length / master_speed / steps;
        double position = diff_poly_func(curve, 0).y;
        double speed = 0;
        for (int k = 1; k <= steps; k++) {
            const double next = diff_poly_func(curve, length * k / steps).y;
            const double next_speed = (next - position) / time;
            fastest = std::max(fastest, next_speed);
            slowest = std::min(slowest, next_speed);
            // The first step has no predecessor. Compared with the initial 0, a curve that starts
            // at 500 units/s would seem to jump.
            if (k > 1)
                hardest = std::max(hardest, std::fabs(next_speed - speed) / time);
            position = next;
            speed = next_speed;
        }
    }
    // The infinities let the first step set both values, also for a curve that runs backwards
    // throughout.
    double fastest = -INFINITY;
    double slowest = INFINITY;
    double hardest = 0;
};

// The two end positions are promised for every result, the end speeds and the limits only for
// within_limits. That is why the loop checks positions first and then leaves the other results
// alone.
TEST(Compensation, MeetsItsEndsAndKeepsItsLimitsOrSaysSo)
{
    // A fixed seed, and plain arithmetic instead of the library's distributions, give the same
    // numbers everywhere. The braces of the block matter too: they evaluate their values from left
    // to right, which the arguments of a call do not promise.
    std::mt19937 random(1);
    const auto between = [&](double low, double high) {
        return low + (high - low) * (random() % 10001) / 10000;
    };
    int kept = 0;
    for (int k = 0; k < 1500; k++) {
        // About a third of the speeds are exactly 0, because a standstill would hardly ever come
        // out of the range by chance.
        const auto speed = [&] { return random() % 3 == 0 ? 0 : between(-500, 1000); };
        const compensation_block block{between(100, 3000),
                                       between(-1000, 2000),
                                       speed(),
                                       speed(),
                                       1000,
                                       {between(500, 2000), random() % 2 ? 0 : between(-500, 100),
                                        between(500, 20000), between(500, 20000)}};
        cubic_curve curve;
        const compensation_result result = init_compgear(block, curve);
        const curve_point start = diff_poly_func(curve, 0);
        const curve_point end = diff_poly_func(curve, block.master_distance);
        ASSERT_EQ(start.y, 0) << k;
        ASSERT_NEAR(end.y, block.slave_distance, 1e-6) << k;
        if (result != compensation_result::within_limits)
            continue;
        kept++;
        // The slope is slave per master unit, so the master speed of 1000 makes it a speed in
        // units per second.
        ASSERT_NEAR(start.slope * 1000, block.start_speed, 1e-6) << k;
        ASSERT_NEAR(end.slope * 1000, block.end_speed, 1e-6) << k;
        const MeasuredCurve measured(curve, block.master_distance, 1000);
        const compensation_limits& limits = block.limits;
        ASSERT_LE(std::max(measured.fastest, -measured.slowest), limits.max_speed + 1e-6) << k;
        // The measurement does not tell which of the two accelerations applies to a step, so the
        // larger one is the bound. The tolerance is wider than for the speed because rounding is
        // divided by the time of a step twice.
        ASSERT_LE(measured.hardest, std::max(limits.acceleration1, limits.acceleration2) + 1e-3) << k;
        // A negative distance cannot be covered without going backwards, so the lower bound is
        // checked for the others. Even there it gives way to the end speeds: a curve that starts
        // at -500 is below a minimum of 0 from the outset.
        if (block.slave_distance >= 0) {
            ASSERT_GE(measured.slowest,
                      std::min({limits.min_speed, block.start_speed, block.end_speed}) - 1e-6)
                << k;
        }
    }
    // Without this count, a function that called every block impossible would pass the loop.
    EXPECT_GT(kept, 500);
}

// Most cases last one second, 1000 master units at 1000 per second, so a distance of 500 means a
// mean speed of 500. A limit of 600 leaves a sixth of a second for each ramp: 600 * 5/6 = 500.
// With 300 the distance cannot be covered, and the curve takes 750, which ramps over a third of
// the way at each end give.
TEST(Compensation, AtTheEdgesOfWhatIsPossible)
{
    using enum compensation_result;
    const struct
    {
        const char* what;
        compensation_block block;
        compensation_result result;
        double fastest;
    } cases[] = {
        {"cruises at the limit", {1000, 500, 0, 0, 1000, {600, 0, 1e9, 1e9}}, within_limits, 600},
        {"cannot keep the limit", {1000, 500, 0, 0, 1000, {300, 0, 1e9, 1e9}}, above_max_speed, 750},
        {"would need the limit all the way",
         {1000, 500, 0, 0, 1000, {500, 0, 1e9, 1e9}},
         acceleration_too_high,
         500},
        {"stays at rest", {1000, 0, 0, 0, 1000, wide_limits}, within_limits, 0},
        {"stays at rest behind a cam that ends almost at rest",
         {1000, 0, 0.01, 0, 1000, wide_limits},
         within_limits,
         0},
        {"equal gears", {1000, 100, 1000 * double{0.1F}, 100, 1000, wide_limits}, within_limits, 100},
        {"too fast already", {1000, 500, 500, 500, 1000, {400, 0, 1e9, 1e9}}, end_speed_too_high, 500},
        {"a microsecond", {1, 500, 0, 0, 1e6, {3e8, 0, 1e30, 1e30}}, above_max_speed, 7.5e8},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        cubic_curve curve;
        EXPECT_EQ(init_compgear(c.block, curve), c.result);
        EXPECT_NEAR(diff_poly_func(curve, c.block.master_distance).y, c.block.slave_distance, 1e-6);
        // The tolerance grows with the expected speed, and for 0 it is 0: behind the cam that ends
        // with 0.01 units/s the slave must not move forwards at all.
        EXPECT_NEAR(MeasuredCurve(curve, c.block.master_distance, c.block.master_speed).fastest, c.fastest,
                    1e-6 * c.fastest);
    }
}

// Each bound is tried one unit to either side, with the function that computes the curves as the
// judge. The two calculations therefore have to agree, and a change in one of them alone shows up
// here.
TEST(Compensation, TheBoundsOfTheDistancesAreJustPossible)
{
    for (double max_speed : {400.0, 5000.0}) { // with and without a constant speed
        // The minimum speed is the negative maximum, or the largest distance backwards could not
        // be driven.
        const compensation_block block{2000, 700, 100, 200, 1000, {max_speed, -max_speed, 1000, 3000}};
        const auto possible = [&](double master, double slave) {
            compensation_block tried = block;
            tried.master_distance = master;
            tried.slave_distance = slave;
            cubic_curve curve;
            return init_compgear(tried, curve) == compensation_result::within_limits;
        };
        const double shortest = sx_min_compgear(block).distance;
        EXPECT_TRUE(possible(shortest + 1, 700) && !possible(shortest - 1, 700)) << shortest;
        const double forwards = sy_pos_max_compgear(block).distance;
        EXPECT_TRUE(possible(2000, forwards - 1) && !possible(2000, forwards + 1)) << forwards;
        const double backwards = sy_neg_max_compgear(block).distance;
        EXPECT_TRUE(possible(2000, backwards + 1) && !possible(2000, backwards - 1)) << backwards;
    }
    // The end speed of 200 is above the limit of 150, so no distance helps. In the second block 10
    // units last 0.01 s, but going from 100 to 200 at 1000 units/s^2 takes 0.1 s.
    EXPECT_TRUE(sx_min_compgear({2000, 700, 100, 200, 1000, {150, 0, 1000, 1000}}).refused);
    EXPECT_TRUE(sy_pos_max_compgear({10, 0, 100, 200, 1000, {500, 0, 1000, 1000}}).refused);
}

/// From a gear with the slope 2 over 1000 into one with the slope 0.5 over 4000. The signal comes at master 400.
TEST(Compensation, EachModeLeadsSmoothlyToWhereItsCamBegins)
{
    constexpr int by_signal = 0;
    const struct
    {
        int mode;
        int attribute;
        int32_t master_value;
        int32_t slave_value;
        double master_start; ///< of the new cam
        double slave_start;
        int32_t lead_in = 0;
    } cases[] = {
        {30, at_end, 3000, 4000, 4000, 6000},
        {30, by_signal, 3000, 4000, 4000, 6000},
        {30, by_signal, 3000, 4000, 4000, 6000, 600},
        {31, at_end, 5000, 5000, 3500, 5000},
        {31, by_signal, 5000, 5000, 3500, 5000},
        {32, by_signal, 5000, 5000, 3400, 5000},
        {33, at_end, 3000, 5555, 4000, 5555},
        {33, by_signal, 3000, 5555, 4000, 5555},
        {34, by_signal, 5000, 5000, 3500, 4123},
        {35, at_end, 3000, 4000, 4000, 6000},
        {35, by_signal, 3000, 4000, 3400, 4800},
        {35, by_signal, 3000, 4000, 2800, 4500, 600},
        {36, at_end, 0, 0, 1000 + 750, 2000 + 937.5}, // 15000 units/s less, at 200000 units/s^2
        {37, by_signal, 3001, 0, 3401, 800 + 3751.25},
        {38, at_end, 0, 2501, 1000 + 2000.8, 4501},
        {40, by_signal, 3333, 4444, 3333, 4444},
        {40, at_end, 3333, 4444, 3333, 4444, 600},
        {41, at_end, 2500, 4444, 2700, 4444},
        {41, at_end, 700, 4444, 3900, 4444}, // has been passed: in the next interval
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.mode << ' ' << c.attribute << ' ' << c.lead_in);
        AutomatBench bench;
        // Mode 34 measures from this latched position: 4000 + 123 is the slave start it expects.
        // Mode 41 uses the start position and the interval below: 200 + 2500 = 2700, while 200 +
        // 700 = 900 is already behind and becomes 3900.
        bench.second = 123;
        bench.set(AUT(slave_latch_parid), bench.second_parid);
        bench.set(AUT(master_start_position), 200);
        bench.set(AUT(master_start_interval), 3000);
        bench.state(1, {gear, 1000, 2000, 0, 1, 0, {{on::signal1, 2, c.attribute}}});
        bench.state(2, {gear, 4000, 2000, c.mode, c.master_value, c.slave_value});
        // This and the two accelerations belong to the state written last, so they have to follow
        // state 2.
        bench.set(AUT(relative_entry_distance), c.lead_in);
        bench.set(AUT(compensation_max_acceleration1), 200000);
        bench.set(AUT(compensation_max_acceleration2), 200000);
        bench.start(1);
        bench.master_speed = 10;
        double position = bench.run_to(390);
        double step = 20;
        // The signal takes a cycle of its own and brings the master to 400; the first comparison
        // relies on that full step of 20. Later steps may differ from their predecessor by 0.2,
        // which is 200000 units/s^2 over cycles of a millisecond.
        for (bench.signal(1); bench.master < 5000; bench.drive.cycle()) {
            ASSERT_NEAR(bench.slave() - position, step, 0.2001) << bench.master;
            step = bench.slave() - position;
            position = bench.slave();
        }
        // At master 5000 the new gear has been running with its slope of 0.5 since its start. In
        // the first case that is 6000 + 1000 / 2 = 6500.
        EXPECT_NEAR(bench.slave(), c.slave_start + (5000 - c.master_start) / 2, 1e-4);
        EXPECT_EQ(bench.automat().master_offset, static_cast<int32_t>(c.master_start));
        EXPECT_EQ(bench.errors(), ReportedErrors{});
    }
}

// The second piece begins and ends at 1000 and has the slope 0. Taken as the speed at the end of
// the cam it would make the compensation start from rest; with the slope 1 of the first piece,
// cam, compensation and gear form one straight line.
TEST(Compensation, BeginsWithTheSlopeOfTheLastPieceThatHasALength)
{
    AutomatBench bench;
    bench.load(1, {{1000, 1000, 2}, {{.a = {0, 1}, .x_end = 1000}, {.a = {1000}, .x_end = 1000}}});
    bench.state(1, {.cam = 1, .events = {{on::state_end, 2, at_end}}});
    bench.state(2, {gear, 1000, 1000, 30, 500, 500});
    bench.start(1);
    bench.master_speed = 10;
    for (int32_t master = 10; master <= 2000; master += 10)
        ASSERT_NEAR(bench.run_to(master), master, 1e-6);
}

// Wherever the signal falls, the slave arrives at the same sum: 700 from the first compensation,
// 480 from the cam and 200 from the second compensation. The signal is given one cycle ahead
// because it advances the master by 10 itself.
TEST(Compensation, OneThatIsLeftEarlyCountsAsIfItsStateHadEnded)
{
    for (int32_t signal_at : {100, 1490, 1700, 2490}) {
        AutomatBench bench;
        bench.load(1, curved_cam());
        bench.events(0, {{on::start_position, 1}});
        bench.state(1, {1, 10, 5, 30, 1220, 700, {{on::signal1, 2}}});
        bench.set(AUT(relative_entry_distance), 280);
        bench.state(2, {no_cam, 1, 0, 30, 500, 200, {{on::state_end, 0}}});
        bench.start();
        bench.master_speed = 10;
        bench.run_to(signal_at - 10);
        bench.signal(1);
        EXPECT_NEAR(bench.run_to(3000), 700 + 480 + 200, 1e-4) << signal_at;
        EXPECT_EQ(bench.errors(), ReportedErrors{});
    }
}

TEST(Compensation, AMovingSlaveIsTakenToAbsoluteTargets)
{
    for (int mode : {40, 41}) {
        AutomatBench bench;
        bench.set(AUT(master_start_position), 1000);
        bench.set(AUT(master_start_interval), 1000);
        bench.state(1, {gear, 10000, 10000, mode, 3000, 4000});
        bench.set(AUT(relative_start_distance), -1);
        bench.set(AUT(start_state), 1);
        bench.drive.write(parid::vax_start_positive_move, 5000);
        // The axis needs these cycles to reach its 5 units per cycle before the position is taken,
        // or the first step of the loop would not fit.
        bench.drive.cycle(20);
        bench.master_speed = 10;
        double position = bench.slave();
        double step = 5;
        for (bench.set(AUT(command), ncSTART); bench.master < 3500; bench.drive.cycle()) {
            ASSERT_NEAR(bench.slave() - position, step, 0.2) << bench.master;
            step = bench.slave() - position;
            position = bench.slave();
        }
        // Both modes reach slave 4000 at master 3000, and the 1:1 gear adds the remaining 500.
        EXPECT_NEAR(bench.slave(), 4500, 1e-4);
    }
}

// The acceleration may change by 0.1 / 20 = 0.005 per cycle and must not turn negative. Reaching 5
// units per cycle takes 50 cycles at 0.1 plus 20 for the rounding, so the compensation is over
// within the 74 cycles.
TEST(Compensation, AJoltTimeRoundsTheChangeOfSpeed)
{
    for (int mode : {36, 39}) {
        SCOPED_TRACE(mode);
        AutomatBench bench;
        bench.events(0, {{on::signal1, 1}});
        bench.state(1, {gear, 100000, 50000, mode});
        bench.set(AUT(compensation_max_acceleration1), 100000); // 0.1 in a cycle, reached in 20 cycles
        bench.set(AUT(compensation_jolt_time), 0.02);
        bench.start();
        bench.master_speed = 10;
        double position = 0, speed = 0, acceleration = 0;
        bench.signal(1);
        for (int cycle = 0; cycle < 74; cycle++, bench.drive.cycle()) {
            const double change = bench.slave() - position - speed;
            ASSERT_NEAR(change, acceleration, 0.0051) << cycle;
            ASSERT_TRUE(change > -1e-5 && change < 0.1001) << cycle;
            // Reads from right to left: the change becomes the acceleration, is added to the
            // speed, and the new speed to the position. The position then equals that of the slave
            // again, ready for the next cycle.
            position += speed += acceleration = change;
        }
        EXPECT_NEAR(speed, 5, 1e-5);
        EXPECT_FALSE(bench.compensates());
    }
}

// State 4 repeats for three periods, yet a single report is expected. A bound on a distance
// replaces the distance, as with 1500 master units instead of 1000, while speed and acceleration
// limits are exceeded and the distance of 500 is kept.
TEST(Compensation, WhatExceedsABoundIsReportedOnceAndRunsAllTheSame)
{
    const struct
    {
        int mode;
        AutomatParameter parameter;
        double value;
        uint16_t error;
        double slave_per_period;
        int32_t master_per_period = 1000;
    } cases[] = {
        {30, AUT(min_master_compensation), 1500, error::master_compensation_limited_to_minimum, 500, 1500},
        {30, AUT(min_slave_compensation), 600, error::slave_compensation_limited_to_minimum, 600},
        {30, AUT(max_slave_compensation), 400, error::slave_compensation_limited_to_maximum, 400},
        {30, AUT(compensation_max_speed), 3000, error::compensation_limits_exceeded, 500},
        {30, AUT(compensation_max_acceleration1), 1000, error::compensation_limits_exceeded, 500},
        {37, AUT(min_slave_compensation), 600, error::slave_compensation_limited_to_minimum, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.error);
        AutomatBench bench;
        bench.events(0, {{on::start_position, 4}});
        bench.state(4, {no_cam, 1, 0, c.mode, 1000, 500});
        bench.set(c.parameter, c.value);
        bench.start();
        bench.master_speed = 10;
        EXPECT_NEAR(bench.run_to(3 * c.master_per_period), 3 * c.slave_per_period, 1e-4);
        EXPECT_EQ(bench.errors(), (ReportedErrors{{c.error, 4}}));
    }

    // Between two standstills no change of speed covers a distance.
    AutomatBench bench;
    bench.set(AUT(message_mode), 2);
    bench.events(0, {{on::start_position, 1}});
    bench.state(1, {gear, 1000, 0, 38, 1, 500});
    bench.set(AUT(min_master_compensation), 0);
    bench.start();
    // The master stands still and three cycles pass; the report still comes once.
    bench.drive.cycle(3);
    EXPECT_EQ(bench.errors(), (ReportedErrors{{error::compensation_limits_exceeded_warning, 1}}));
}

} // namespace
