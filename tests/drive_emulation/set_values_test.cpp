// Movements of an emulated axis, cycle by cycle. The cycle time is 1/64 s, so that the values below are exact:
// 256 units/s are four units per cycle, 4096 units/s^2 are one unit per cycle squared.

#include "emulated_drive_bench.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "inputs/digital_inputs.h"
#include "profile/profile_generator.h"

using namespace drive_emulation;

namespace
{

using Positions = std::vector<int32_t>;

/// Stands at 1000, switched on; basis movements with 256 units/s and 4096 units/s^2 both ways.
class HomedAxis : public testing::Test
{
protected:
    // Homing comes last, when the axis is on and stands; during a movement it would be refused.
    HomedAxis()
    {
        drive.switch_on();
        for (uint16_t speed : {parid::move_speed_positive, parid::move_speed_negative})
            drive.write(speed, 256);
        for (uint16_t acceleration : {parid::move_acceleration_positive, parid::move_deceleration_positive,
                                      parid::move_acceleration_negative, parid::move_deceleration_negative})
            drive.write(acceleration, 4096);
        home(1000);
    }

    void home(int32_t position) { drive.write(parid::start_homing, {static_cast<double>(position), 0, 0}); }
    // Answers with the error code, 0 for an accepted start. The request itself takes a cycle, so
    // after a start from 1000 the axis is already at 1001.
    uint16_t move_to(double target) { return drive.write(parid::start_absolute_move, {target, 0}).error(); }
    bool moves() const { return (drive.status() & drive_status::MOVING) != 0; }
    /// Runs until the axis stands and answers where.
    int32_t come_to_rest(int most_cycles = 2000)
    {
        // An axis that already stands uses up no cycle. The limit must not be used up either: with
        // most_cycles = 100 the axis has to stand after 99 cycles at the latest.
        while (moves() && most_cycles-- > 0)
            drive.cycle();
        EXPECT_GT(most_cycles, 0) << "still moving";
        return drive.set_position();
    }
    /// The position in this cycle and the following ones.
    Positions next_positions(int count)
    {
        Positions positions;
        for (; count > 0; count--, drive.cycle())
            positions.push_back(drive.set_position());
        return positions;
    }

    EmulatedDriveBench drive;
};

TEST_F(HomedAxis, ReachesItsTargetExactly)
{
    EXPECT_EQ(drive.set_position(), 1000);
    EXPECT_EQ(drive.status(), 0x02180300U);

    EXPECT_EQ(move_to(1020), 0);
    // The steps are 1, 2, 3, 4, 4, 3, 2 and 1 units, together 20: one unit per cycle squared up to
    // four units per cycle, and the same way down.
    const Positions expected{1001, 1003, 1006, 1010, 1014, 1017, 1019, 1020, 1020, 1020};
    for (size_t cycle = 0; cycle < expected.size(); cycle++, drive.cycle()) {
        EXPECT_EQ(drive.set_position(), expected[cycle]) << "cycle " << cycle + 1;
        // The set position is at 1020 from the eighth cycle on, but the status changes only in the
        // tenth.
        EXPECT_EQ(drive.status(), cycle < 9 ? 0x02180B00U : 0x02180700U) << "cycle " << cycle + 1;
    }
}

TEST_F(HomedAxis, ReportsTheTargetAfterDelayAndWaitingTime)
{
    // Three cycles of waiting time. They follow the tenth cycle, in which the test above sees the
    // change of status, so the target is reported in the thirteenth: one for the start, eleven
    // here and one more below.
    drive.write(parid::in_position_time, 3.0 / 64);
    move_to(1020);
    drive.cycle(11); // without the waiting time the axis would have been there for three cycles
    EXPECT_TRUE(moves());
    drive.cycle();
    EXPECT_FALSE(moves());
    EXPECT_EQ(drive.read(parid::basis_movements_status_target_reached).u4(), drive_status::TARGET_REACHED);
}

// The refused homing is not without effect: HOMED falls although the command returns an error. The
// running movement goes on to its old target.
TEST_F(HomedAxis, HomingDuringAMovementLosesThePositionButNotTheMovement)
{
    move_to(1020);
    EXPECT_EQ(drive.write(parid::start_homing, {0, 0, 0}).error(), error::homing_movement_active);
    EXPECT_FALSE(drive.status() & drive_status::HOMED);
    EXPECT_EQ(come_to_rest(), 1020);
}

TEST_F(HomedAxis, RefusesMovementsThatItCannotMake)
{
    struct Case
    {
        const char* what;
        std::function<void()> prepare;
        std::function<Answer()> start;
        uint16_t error;
    };
    // The inner function copies target, because the parameter is gone when to() returns and the
    // movement starts later.
    const auto to = [&](double target) {
        return [=, this] { return drive.write(parid::start_absolute_move, {target, 0}); };
    };
    const auto forward = [&] { return drive.write(parid::start_positive_move, {100, 0}); };
    const auto backward = [&] { return drive.write(parid::start_negative_move, {100, 0}); };
    // The cases build on each other and must keep their order. The positive end of 2000 from the
    // first one still holds for the third, and the forced switches stay closed until a later case
    // opens them.
    const Case cases[] = {
        {"beyond the positive end", [&] { drive.write(parid::software_end_positive, 2000); }, to(2001),
         error::target_beyond_positive_sw_end},
        {"beyond the negative end", [&] { drive.write(parid::software_end_negative, 500); }, to(499),
         error::target_beyond_negative_sw_end},
        {"onto the end", [] {}, to(2000), 0},
        {"relative over the number range", [&] { come_to_rest(); },
         [&] {
             // From 2000 this would lead to 2147485000, which is 1353 above the largest int32. It
             // must be refused as beyond the positive end and not wrap to a negative target.
             return drive.write(parid::start_relative_move, {2147483000, 0});
         },
         error::target_beyond_positive_sw_end},
        {"unknown reaction to a trigger", [] {},
         [&] {
             return drive.write(parid::start_absolute_move, {1500, 3});
         },
         error::value_not_allowed},
        {"closed positive switch",
         [&] {
             // Ends the movement to 2000 and waits before the inputs are forced; then the
             // controller is switched on again. With input_force, 2 closes the positive switch and
             // 4 the negative one.
             drive.write(parid::quickstop, {});
             come_to_rest();
             drive.cycle(5);
             drive.write(parid::input_force_enable, 6);
             drive.write(parid::input_force, 2);
             drive.write(parid::controller_command, 258);
         },
         forward, error::move_positive_limit_switch_closed},
        {"away from the positive switch", [] {}, backward, 0},
        {"closed negative switch",
         [&] {
             drive.write(parid::halt_movement, {});
             come_to_rest();
             drive.write(parid::input_force, 4);
         },
         to(0), error::move_negative_limit_switch_closed},
        {"controller off",
         [&] {
             drive.write(parid::input_force, 0);
             drive.write(parid::controller_command, 259);
             drive.cycle(5);
         },
         to(1500), error::controller_not_on},
        {"not homed",
         [&] {
             // Leaving and entering the simulation loses the reference, so the absolute start is
             // refused. The next case shows that this refusal depends on the software ends: with
             // these ignored, the same start is accepted.
             drive.write(parid::simulation_command, 259);
             drive.write(parid::simulation_command, 258);
             drive.write(parid::controller_command, 258);
         },
         to(1500), error::move_axis_not_homed},
        {"not homed, without ends", [&] { drive.write(parid::limit_ignore_sw_ends, 1); }, to(1500), 0},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.what);
        // Runs before the start and not while the table is built, so each case meets the state its
        // predecessors left.
        c.prepare();
        EXPECT_EQ(c.start().error(), c.error);
    }
}

// A start is checked completely before anything is taken over. The refused 3000 must not appear in
// the target parameters, nor the refused 300000 in the speed parameter, and the axis still arrives
// at 1500.
TEST_F(HomedAxis, ARefusedStartChangesNothing)
{
    drive.write(parid::software_end_positive, 2000);
    move_to(1500);
    drive.cycle(10);
    EXPECT_EQ(move_to(3000), error::target_beyond_positive_sw_end);
    EXPECT_EQ(drive.read(parid::basis_movements_absolute_target_position).i4(), 1500);
    EXPECT_EQ(drive.read(parid::basis_movements_target_position).i4(), 1500);
    EXPECT_EQ(drive.write(parid::start_positive_move, {300000, 0}).error(), error::move_exceeds_speed_limit);
    EXPECT_EQ(drive.read(parid::move_speed_positive).r4(), 256.0F);
    EXPECT_EQ(come_to_rest(), 1500);
}

// The second command arrives when the axis has hardly left 1000. Counted from the target it leads
// to 1100 - 40 = 1060; counted from the position it would end near 960.
TEST_F(HomedAxis, RelativeDistancesCountFromTheRunningTarget)
{
    move_to(1100);
    drive.write(parid::start_relative_move, {-40, 0});
    EXPECT_EQ(come_to_rest(), 1060);
    drive.write(parid::start_relative_move, {-40, 0});
    EXPECT_EQ(come_to_rest(), 1020);
}

TEST_F(HomedAxis, MovesFurtherThanHalfTheNumberRange)
{
    // The limits are raised before the speeds and accelerations of the movement, because a value
    // above its limit would be refused.
    for (uint16_t speed : {parid::max_speed_positive, parid::move_speed_positive})
        EXPECT_EQ(drive.write(speed, 1e9).error(), 0);
    for (uint16_t acceleration : {parid::max_acceleration_positive, parid::max_deceleration_positive,
                                  parid::move_acceleration_positive, parid::move_deceleration_positive})
        EXPECT_EQ(drive.write(acceleration, 1e9).error(), 0);
    // The way is 3000000000 units, more than an int32 holds. A 32-bit difference would wrap to
    // -1294967296 and send the axis backwards, which the comparison with the last position would
    // catch.
    home(-1500000000);
    move_to(1500000000);
    int32_t last = -1500000000;
    while (moves()) {
        ASSERT_GE(drive.set_position(), last);
        last = drive.set_position();
        drive.cycle();
    }
    EXPECT_EQ(last, 1500000000);
}

TEST_F(HomedAxis, FindsTheWayToATargetWithinThePeriod)
{
    constexpr int32_t positive = 0, negative = 1, current = 2, shortest = 3, within = 8;
    struct Case
    {
        int32_t start;
        int32_t direction;
        int32_t target;
        int32_t reached;
    };
    // With a period of 1000, the position 1100 is 100 within its period. Target 600 is 500 away on
    // both sides, and the tie goes in the positive direction to 1600. For 601 the way back is 499
    // against 501, so it ends at 601. The direction within stays in the present period: 50 is
    // reached at 1050.
    const Case cases[] = {
        {1100, positive, 200, 1200},  {1100, positive, 50, 2050},   {1100, positive, 100, 1100},
        {1100, negative, 200, 200},   {1100, negative, 50, 1050},   {1100, current, 50, 2050}, // stands
        {1100, shortest, 600, 1600},  {1100, shortest, 601, 601},   {1600, shortest, 100, 2100},
        {1600, shortest, 101, 1101},  {1100, within, 50, 1050},     {-300, positive, 600, -400 + 1000},
        {-300, negative, 600, -400},  {-300, shortest, 600, -400},  {1000, positive, -1000, 2000},
        {1000, shortest, -900, 1100}, {1999, negative, 1000, 1000},
    };
    drive.write(parid::basis_movements_position_period, 1000);
    for (const Case& c : cases) {
        SCOPED_TRACE(testing::Message()
                     << "from " << c.start << " direction " << c.direction << " to " << c.target);
        // Each case gets its start by homing, which needs a standing axis; come_to_rest() at the
        // end of the case before sees to that.
        home(c.start);
        EXPECT_EQ(drive.write(parid::basis_movements_period_direction, c.direction).error(), 0);
        EXPECT_EQ(
            drive.write(parid::basis_movements_start_in_period, {static_cast<double>(c.target), 0}).error(),
            0);
        EXPECT_EQ(come_to_rest(), c.reached);
    }
    // The accepted directions are not one unbroken range: 8 was taken above, 4 is refused.
    EXPECT_EQ(drive.write(parid::basis_movements_period_direction, 4).error(), error::value_not_allowed);
    // Periods are counted downwards also below zero: -1 is 999 within the period that begins at
    // -1000, not within the one at 0.
    home(-1);
    drive.cycle();
    EXPECT_EQ(drive.read(parid::basis_movements_offset_actual_period).i4(), -1000);
}

/// 256 units/s are left with 4096 units/s^2: 3 + 2 + 1 units.
TEST_F(HomedAxis, HaltsWithItsOwnOrAGivenDeceleration)
{
    struct Case
    {
        const char* what;
        std::function<void()> halt;
        int32_t way;
    };
    // 8192 units/s^2 are two units per cycle squared, so four units per cycle fall to two and then
    // to zero, which leaves a way of 2. A value of 0 or NaN falls back to the limit, and the axis
    // stands in the same cycle.
    const Case cases[] = {
        {"own deceleration", [&] { drive.command(parid::halt_movement); }, 3 + 2 + 1},
        {"given", [&] { drive.write(parid::halt_with_deceleration, 8192); }, 2},
        {"none: the limit", [&] { drive.write(parid::halt_with_deceleration, 0); }, 0},
        {"no number: the limit", [&] { drive.write(parid::halt_with_deceleration, std::nan("")); }, 0},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.what);
        drive.write(parid::start_positive_move, {256, 0});
        // Ten cycles are enough to reach the four units per cycle from which the ways are counted.
        drive.cycle(10);
        const int32_t start = drive.set_position();
        c.halt();
        EXPECT_EQ(come_to_rest() - start, c.way);
        EXPECT_FALSE(drive.status() & drive_status::TARGET_REACHED);
    }
    EXPECT_EQ(drive.command(parid::halt_movement).error(), 0); // nothing to halt
}

TEST_F(HomedAxis, OverridesActAtOnceAndWithinTheLimits)
{
    for (double refused : {20001.0, -1.0})
        EXPECT_EQ(drive.write(parid::basis_movements_speed_override, refused).error(),
                  error::value_not_allowed);
    // An acceleration override of 0 is refused, as the axis could no longer change its speed. A
    // speed override of 0 is allowed and used below to make the axis wait.
    EXPECT_EQ(drive.write(parid::basis_movements_acceleration_override, 0).error(), error::value_not_allowed);

    drive.write(parid::max_speed_positive, 400);
    drive.write(parid::start_positive_move, {256, 0});
    drive.cycle(10);
    EXPECT_EQ(drive.set_speed(), 256.0F);
    // Overrides count in hundredths of a percent: 16000 would make 256 * 1.6 = 409.6 units/s,
    // above the limit of 400.
    EXPECT_EQ(drive.write(parid::basis_movements_speed_override, 16000).error(),
              error::move_exceeds_speed_limit);
    EXPECT_EQ(drive.write(parid::override, {5000, 20000}).error(), 0);
    EXPECT_EQ(drive.set_speed(), 128.0F); // two units per cycle less, with twice the deceleration
    drive.write(parid::basis_movements_speed_override, 0);
    drive.cycle(3);
    EXPECT_EQ(drive.set_speed(), 0.0F);
    EXPECT_TRUE(moves()); // waits for its speed
    drive.write(parid::override, {10000, 10000});
    drive.cycle(10);
    EXPECT_EQ(drive.set_speed(), 256.0F);
}

TEST_F(HomedAxis, ChecksTheLimitsOnlyWhenTheCommandAsksForIt)
{
    // The limit is set below the stored speed of 256 units/s, so an ordinary movement is refused
    // from now on.
    drive.write(parid::max_speed_positive, 200);
    EXPECT_EQ(move_to(5000), error::move_exceeds_speed_limit);
    drive.write(parid::function_block_user_r4_variable1, 100);
    drive.write(parid::basis_movements_cyclic_speed_parid, parid::function_block_user_r4_variable1);
    EXPECT_EQ(drive.write(parid::basis_movements_start_cyclic_speed, 2).error(), 0);
    // The override acts on the 100 units/s from the source and gives 120. The stored 256 units/s,
    // which break the limit even without an override, must not lead to a refusal here.
    EXPECT_EQ(drive.write(parid::basis_movements_speed_override, 12000).error(), 0);
    drive.cycle(10);
    EXPECT_FLOAT_EQ(drive.set_speed(), 120);
}

TEST_F(HomedAxis, SlowsDownInFrontOfItsSoftwareEnds)
{
    struct Case
    {
        int mode;
        int32_t stands_at; ///< 0 = passes the end
        uint16_t error;
    };
    // Mode 0 stops at the end with an error and finishes the movement. Mode 2 waits at the end
    // without an error and still counts as moving. Mode 1 ignores the end.
    for (const Case& c : {Case{0, 1100, error::positive_sw_end_reached}, Case{2, 1100, 0}, Case{1, 0, 0}}) {
        SCOPED_TRACE(testing::Message() << "mode " << c.mode);
        home(1000);
        drive.write(parid::software_end_positive, 1100);
        // Set while the axis stands: during a movement a change of this mode is refused.
        EXPECT_EQ(drive.write(parid::limit_ignore_sw_ends, c.mode).error(), 0);
        EXPECT_EQ(drive.write(parid::start_positive_move, {256, 0}).error(), 0);
        int32_t last = drive.set_position();
        // Sixty cycles at four units are far more than the 100 units to the end. The limit on each
        // step shows that the axis is not thrown back or forward on its way.
        for (int k = 0; k < 60; k++, drive.cycle()) {
            EXPECT_LE(std::abs(drive.set_position() - last), 4);
            last = drive.set_position();
        }
        EXPECT_EQ(moves(), c.error == 0);
        if (c.stands_at != 0)
            EXPECT_EQ(last, c.stands_at);
        else
            EXPECT_GT(last, 1100);
        EXPECT_EQ(drive.read(parid::drive_error_record).u2(), c.error);
        // Needed in modes 2 and 1, in which the movement would otherwise go on and the next homing
        // would be refused.
        drive.command(parid::halt_movement);
        come_to_rest();
    }
}

TEST_F(HomedAxis, AnEndMayMoveDuringAMovementThatStaysAtIt)
{
    drive.write(parid::software_end_positive, 1100);
    drive.write(parid::limit_ignore_sw_ends, 2);
    drive.write(parid::start_positive_move, {256, 0});
    drive.cycle(60);
    EXPECT_EQ(drive.set_position(), 1100);
    // No new start is given. The waiting movement takes over the moved end and goes on to 1200.
    EXPECT_EQ(drive.write(parid::software_end_positive, 1200).error(), 0);
    drive.cycle(60);
    EXPECT_EQ(drive.set_position(), 1200);
    EXPECT_EQ(drive.write(parid::limit_ignore_sw_ends, 0).error(), error::movement_active);
}

TEST_F(HomedAxis, ALimitSwitchStopsTheAxis)
{
    // The controller is off while the forcing of the inputs is set up and is switched on again
    // afterwards.
    drive.command(parid::controller_power_off);
    drive.cycle(2);
    drive.write(parid::input_force_enable, 6);
    drive.write(parid::controller_command, 258);
    drive.write(parid::stop_min_time_drive_event_bit, 100000);
    drive.write(parid::start_positive_move, {256, 0});
    drive.cycle(10);
    drive.write(parid::input_force, 2);
    EXPECT_TRUE(drive.status() & drive_status::POSITIVE_LIMIT);
    come_to_rest();
    EXPECT_EQ(drive.read(parid::drive_error_record).u2(), error::positive_limit_switch_reached);
    // A closed switch blocks only the direction towards it; otherwise the axis could not be moved
    // off it.
    EXPECT_EQ(drive.write(parid::start_negative_move, {256, 0}).error(), 0); // it can leave the switch again
}

TEST_F(HomedAxis, AcrossTheEndOfTheNumberRangeOnlyTheSwitchAheadRefusesAStart)
{
    drive.command(parid::controller_power_off);
    drive.cycle(2);
    drive.write(parid::input_force_enable, 6);
    drive.write(parid::controller_command, 258);
    drive.write(parid::limit_ignore_sw_ends, 1);
    // Seven units above the smallest int32, -100 wraps: -2147483740 becomes 2147483556. Compared
    // as numbers, the target lies in front of the axis, yet the axis moves in the negative
    // direction. The start must therefore be judged by the sign of the distance and not by
    // comparing the positions.
    home(-2147483640);
    drive.write(parid::input_force, input_bit::negative_end);
    EXPECT_NE(drive.write(parid::start_relative_move, {-100, 0}).error(), 0);
    drive.write(parid::input_force, input_bit::positive_end);
    EXPECT_EQ(drive.write(parid::start_relative_move, {-100, 0}).error(), 0);
    EXPECT_EQ(come_to_rest(), 2147483556);
}

// The two targets are 4294967200 units apart on the number line, but only 96 across its end.
// Without a period the axis takes the long way; with one it takes the short way.
TEST_F(HomedAxis, WithAPeriodTakesTheShortWayToAnAbsoluteTargetAcrossTheEndOfTheNumberRange)
{
    drive.write(parid::limit_ignore_sw_ends, 1);
    home(2147483600);
    move_to(-2147483600);
    drive.cycle(3);
    EXPECT_LT(drive.set_speed(), 0) << "a linear axis goes all the way back";
    drive.command(parid::halt_movement);
    come_to_rest();

    // Set after the halt, when the axis stands. The next two targets then cross the end once in
    // each direction.
    drive.write(parid::basis_movements_position_period, 360000);
    for (int32_t target : {-2147483600, 2147483600}) {
        EXPECT_EQ(move_to(target), 0);
        // The limit of 100 cycles tells the ways apart: 96 units need about 30 cycles at four
        // units per cycle, the long way over a thousand million.
        EXPECT_EQ(come_to_rest(100), target);
    }
    EXPECT_EQ(drive.write(parid::automat_start_absolute, -2147483600.0).error(), 0);
    EXPECT_EQ(come_to_rest(100), -2147483600);

    drive.write(parid::vax_basis_movements_position_period, 360000);
    // Puts the virtual axis in its place directly. Output and profile must agree, or the next
    // cycle would continue from the old position.
    drive.axis().virtual_axis.profile.output = drive.axis().virtual_axis.profile.profile = {2147483600, 0};
    EXPECT_EQ(drive.write(parid::vax_start_absolute_move, -2147483600.0).error(), 0);
    drive.cycle(100);
    EXPECT_EQ(drive.virtual_position(), -2147483600);
}

// 4096 units/s^2 add 64 units/s per cycle, so after these cycles the axis is at about 1300 units/s
// and still accelerating towards 10000. The stop takes away 512 / 64 = 8 units/s per cycle, from
// its first cycle on.
TEST_F(HomedAxis, AStopWithoutJoltTimeEndsAnAccelerationAtOnce)
{
    for (uint16_t start : {parid::start_positive_move, parid::start_negative_move}) {
        drive.write(start, {10000, 0});
        drive.cycle(20);
        float speed = std::fabs(drive.set_speed());
        EXPECT_EQ(drive.write(parid::stop_with_deceleration, 512).error(), 0);
        // A hundred cycles take away 800 units/s, so the axis is still moving at the end and the
        // speed is compared on the slope alone.
        for (int k = 0; k < 100; k++, drive.cycle()) {
            speed -= 8;
            ASSERT_EQ(std::fabs(drive.set_speed()), speed) << k;
        }
        come_to_rest();
    }
}

// --- Trigger and event ---

TEST_F(HomedAxis, StopsSomeWayBehindATrigger)
{
    constexpr int trigger1_rising = 20;
    struct Case
    {
        const char* what;
        int mode;
        double target;   ///< 0 = speed movement
        double distance; ///< behind the trigger
        bool taken;
    };
    // The trigger comes at 1034: 1 + 2 + 3 units and seven cycles of 4. A distance of 100 then
    // ends at 1134, before the target. A distance of 500 would end at 1534, beyond 1200: mode 1
    // keeps the target, mode 2 goes further.
    const Case cases[] = {
        {"sooner", 1, 1500, 100, true},
        {"not further", 1, 1200, 500, false},
        {"further", 2, 1200, 500, true},
        {"speed movement", 1, 0, 100, true},
    };
    drive.command(parid::controller_power_off);
    drive.cycle(2);
    drive.write(parid::input_quickstop_enable, 0);
    drive.write(parid::input_force_enable, 8);
    drive.write(parid::controller_command, 258);
    for (const Case& c : cases) {
        SCOPED_TRACE(c.what);
        home(1000);
        // Opens the input again before the trigger is armed. Without this the later write of 8
        // would be no rising edge from the second case on.
        drive.write(parid::input_force, 0);
        EXPECT_EQ(drive.write(parid::stop_after_trigger, {c.distance, trigger1_rising}).error(), 0);
        if (c.target != 0)
            EXPECT_EQ(
                drive.write(parid::start_absolute_move, {c.target, static_cast<double>(c.mode)}).error(), 0);
        else
            EXPECT_EQ(drive.write(parid::start_positive_move, {256, static_cast<double>(c.mode)}).error(), 0);
        drive.cycle(9);
        const int32_t at_trigger = drive.set_position();
        drive.write(parid::input_force, 8); // served before the set position moves on
        EXPECT_EQ(come_to_rest(), c.taken ? at_trigger + c.distance : c.target);
        EXPECT_TRUE(drive.status() & drive_status::TARGET_REACHED);
    }
    // The refusal concerns the event alone. The distance of 50 from the same command has already
    // been taken over, while the event keeps its former value.
    EXPECT_EQ(drive.write(parid::stop_after_trigger, {50, 24}).error(), error::trigger_event_invalid);
    EXPECT_EQ(drive.read(parid::basis_movements_trigger_remaining_distance).i4(), 50);
    EXPECT_EQ(drive.read(parid::basis_movements_trigger_event).u1(), trigger1_rising);
}

TEST_F(HomedAxis, StartsByItselfAfterAnEvent)
{
    constexpr int once = 1, after_each_movement = 2;
    // The event is the step from 0 to 1, so the variable is first set back each time.
    const auto raise_event = [&] {
        drive.write(parid::function_block_user_i4_variable1, 0);
        drive.write(parid::function_block_user_i4_variable1, 1);
    };
    drive.write(parid::function_block_user_i4_variable2, 20);
    drive.write(parid::basis_movements_event_start_parid_event, parid::function_block_user_i4_variable1);
    drive.write(parid::basis_movements_event_start_target_position, parid::function_block_user_i4_variable2);
    // Only certain commands may be started by an event; homing is not one of them.
    EXPECT_EQ(drive.write(parid::basis_movements_event_start_command_parid, parid::start_homing).error(),
              error::value_not_allowed);
    drive.write(parid::basis_movements_event_start_command_parid, parid::start_relative_move);
    EXPECT_EQ(drive.write(parid::basis_movements_event_start_mode, 4).error(), error::value_not_allowed);

    drive.write(parid::basis_movements_event_start_mode, once);
    EXPECT_EQ(drive.read(parid::basis_movements_event_start_status).u1(), 1);
    // The first event uses up the single start. If the second one counted as well, the axis would
    // end at 1040.
    raise_event();
    raise_event();
    EXPECT_EQ(come_to_rest(), 1020);

    drive.write(parid::basis_movements_event_start_mode, after_each_movement);
    // The second event falls into the running movement and is lost, not kept for later: the axis
    // stops at 1040 and needs a new event to go on to 1060.
    raise_event();
    raise_event();
    EXPECT_EQ(come_to_rest(), 1040);
    raise_event();
    EXPECT_EQ(come_to_rest(), 1060);

    // From 1060 the distance leads over the number range. There is no answer to a command here, so
    // the refusal appears in the error list, and the automatic start switches itself off.
    drive.write(parid::function_block_user_i4_variable2, 2147483000);
    raise_event();
    EXPECT_EQ(drive.read(parid::basis_movements_event_start_status).u1(), 0);
    EXPECT_EQ(drive.read(parid::drive_error_record).u2(), error::target_beyond_positive_sw_end);
}

// --- Cyclic set values ---

TEST_F(HomedAxis, FollowsAPositionWithItsSpeed)
{
    constexpr int with_speed = 2, without_speed = 1;
    // The virtual axis runs ahead with two units per cycle; what remains is the way of one cycle or none.
    for (int command : {with_speed, without_speed}) {
        SCOPED_TRACE(testing::Message() << "command " << command);
        // Both axes are set to 0 before they are coupled, so the following begins without a jump.
        home(0);
        drive.write(parid::vax_start_homing, 0);
        EXPECT_EQ(drive.write(parid::basis_movements_cyclic_position_parid, parid::vax_position).error(), 0);
        EXPECT_EQ(drive.write(parid::basis_movements_start_cyclic_position, command).error(), 0);
        drive.write(parid::vax_start_positive_move, 128);
        drive.cycle(50);
        EXPECT_EQ(drive.set_speed(), 128.0F);
        const int32_t behind = drive.virtual_position() - drive.set_position();
        // With its speed the source can be extrapolated, and the axis is level with it. Without it
        // the axis works on a position that is already old and stays behind while the source
        // moves.
        if (command == with_speed)
            EXPECT_EQ(behind, 0);
        else
            EXPECT_GT(behind, 0);
        drive.write(parid::vax_stop_movement, 0);
        // When the source stands, the remaining distance vanishes with either command. The
        // movement itself goes on, as it ends only with a halt.
        drive.cycle(50);
        EXPECT_EQ(drive.set_position(), drive.virtual_position());
        EXPECT_TRUE(moves());
        drive.command(parid::halt_movement);
        come_to_rest();
    }
}

TEST_F(HomedAxis, ASourceThatIsNoNumberDoesNotMoveTheAxis)
{
    // The virtual axis's speed is a float that nobody checks; the memory test writes any bits into it.
    spf_rec& profile = drive.axis().generator.profile;
    // Static, because the profile keeps a pointer to it beyond this line.
    static const float no_number = std::nanf("");
    drive.write(parid::basis_movements_start_cyclic_speed, 260);
    // Set after the start, which chooses its own source. A NaN passed on would spoil the position
    // for good, as each later sum with it is NaN again.
    profile.speed_source = &no_number;
    drive.cycle(5);
    EXPECT_EQ(drive.set_position(), 1000);
    drive.command(parid::halt_movement);
    come_to_rest();

    drive.write(parid::basis_movements_cyclic_position_parid, parid::position_controller_input_set_position);
    drive.write(parid::basis_movements_start_cyclic_position, 2);
    profile.target.fraction = &no_number;
    drive.cycle(5);
    EXPECT_EQ(drive.set_position(), 1000);
}

// The controller follows the parameter directly, without a profile that could slow down before an
// end. The start is refused until limit switches and software ends are both ignored, and info()
// names the parameter that is in the way.
TEST_F(HomedAxis, ThePositionControllerFollowsAParameterOnlyWithoutLimits)
{
    const auto start = [&] { return drive.write(parid::position_controller_start_cyclic_set_position, 260); };
    drive.write(parid::position_controller_cyclic_set_position_parid,
                parid::function_block_user_i4_variable1);
    EXPECT_EQ(start().info(), parid::digital_inputs_ignore_limit_switch);
    drive.command(parid::controller_power_off);
    drive.cycle(2);
    drive.write(parid::digital_inputs_ignore_limit_switch, 1);
    drive.write(parid::controller_command, 258);
    EXPECT_EQ(start().info(), parid::limit_ignore_sw_ends);
    drive.write(parid::limit_ignore_sw_ends, 1);
    // Equal to the present position, so the start itself causes no jump.
    drive.write(parid::function_block_user_i4_variable1, 1000);
    EXPECT_EQ(start().error(), 0);
    drive.write(parid::function_block_user_i4_variable1, 1234);
    // The whole 234 units are made at once.
    EXPECT_EQ(drive.set_position(), 1234);
    EXPECT_EQ(drive.command(parid::halt_movement).error(), error::not_a_basis_movement);
    EXPECT_EQ(start().error(), error::movement_active);
}

TEST_F(HomedAxis, BrakesHarderRatherThanTurnRound)
{
    drive.write(parid::start_positive_move, {256, 0});
    drive.cycle(10);
    // Three units away: 4 units per cycle cannot stop there with one unit per cycle squared.
    const int32_t target = drive.set_position() + 3;
    // Four units per cycle would need 3 + 2 + 1 = 6 units to stop, twice the way that is left. The
    // axis must brake harder than its parameter allows, not overshoot and come back.
    EXPECT_EQ(drive.write(parid::internal_1185, target).error(), 0);
    int32_t highest = 0;
    for (int k = 0; k < 10; k++, drive.cycle())
        highest = std::max(highest, drive.set_position());
    EXPECT_EQ(highest, target);
    EXPECT_EQ(come_to_rest(), target);
    // The harder braking belongs to this one movement and must not be written back to the
    // parameter.
    EXPECT_EQ(drive.read(parid::move_deceleration_positive).r4(), 4096.0F);
}

/// Speeds that fall by a whole step in each cycle: 4 + 3 + 2 + 1 = 10.
TEST(Braking, IsExactInWholeCycles)
{
    EXPECT_EQ(spf_vta(10, 1), 4.0F);
    EXPECT_EQ(spf_vta(-10, -1), -4.0F);
    // 4.2 + 3.2 + 2.2 + 1.2 + 0.2 = 11.
    EXPECT_EQ(spf_vta(11, 1), 4.2F); // the rest is spread over five cycles
    EXPECT_EQ(spf_a_ta2_jolt(-10, 1), 4.0F);
    // Counts the way after the present cycle, 3 + 2 + 1, whereas spf_vta above counts the first
    // step of 4 too.
    EXPECT_EQ(invspf_delta_x(4, 1), 6.0F);
    EXPECT_EQ(invspf_delta_x(-4, 1), -6.0F);
    // Below one step of deceleration the speed is gone in the next cycle, and no way is left.
    EXPECT_EQ(invspf_delta_x(0.5F, 1), 0.0F);
    EXPECT_EQ(invspf_b_ta(10, 4), 1.0F);
    EXPECT_EQ(invspf_b_ta(3, 4), 4.0F); // stops at once
}

TEST_F(HomedAxis, PositionsFromOutsideTheProfileEndAtTheSoftwareEnds)
{
    drive.write(parid::software_end_positive, 1010);
    drive.write(parid::start_absolute_move, {1000, 0}); // takes the decelerations over
    come_to_rest();
    spf_rec& record = drive.axis().generator.profile;
    // Each turn asks for six units and gets what still allows a stop at 1010: 4, 3, 2 and then 1.
    const int32_t expected[] = {1004, 1007, 1009, 1010};
    for (int32_t position : expected) {
        record.output.units += 6; // wants to go on with six units in each cycle
        record.output_speed = 6;
        // False as long as the position is still being braked; true comes below, when the end is
        // reached and the record still wants to go on. Only then is the error entered.
        EXPECT_FALSE(spf_sw_end(drive.axis(), record));
        EXPECT_EQ(record.output, (axis_position{position, 0}));
        // Stands in for the start of the next cycle, which continues from the position that was
        // put out.
        record.profile = record.output;
    }
    record.output_speed = 6;
    EXPECT_TRUE(spf_sw_end(drive.axis(), record));
    EXPECT_EQ(record.output, (axis_position{1010, 0}));
    EXPECT_EQ(drive.read(parid::drive_error_record).u2(), error::positive_sw_end_reached);
}

// --- Any course of commands ---

/// Watches a moving axis: no jump, no cycle above speed and acceleration.
struct MotionWatch
{
    // A reference to the living record: look() sees the newest output, and the record must outlive
    // the watch. It is declared before last, which is initialised from it.
    const spf_rec& record;
    double speed;        ///< highest, per cycle
    double acceleration; ///< highest, per cycle squared
    axis_position last = record.output;
    double last_step = 0;

    // A failed ASSERT leaves only this method, so the caller has to wrap it in
    // ASSERT_NO_FATAL_FAILURE to stop as well.
    void look()
    {
        constexpr double reserve = 1.011; // a late profile brakes by a hundredth harder
        // Whole units and fractions are subtracted separately in double, so neither the range of
        // an int32 nor the rounding of a float disturbs the step.
        const double step = static_cast<double>(record.output.units) - last.units +
                            static_cast<double>(record.output.fraction) - static_cast<double>(last.fraction);
        ASSERT_LE(std::fabs(step), speed * 1.0001);
        ASSERT_LE(std::fabs(step - last_step), acceleration * reserve);
        ASSERT_NEAR(step, static_cast<double>(record.output_speed), 1e-4);
        last = record.output;
        last_step = step;
    }
};

TEST(Movements, StaySmoothWhateverChangesOnTheWay)
{
    for (uint32_t seed = 0; seed < 24; seed++) {
        SCOPED_TRACE(testing::Message() << "seed " << seed);
        std::mt19937 random(seed);
        // Includes from but not to. The range must not be empty, or the remainder would be taken
        // by zero.
        const auto pick = [&](int32_t from, int32_t to) {
            return from + static_cast<int32_t>(random() % static_cast<uint32_t>(to - from));
        };
        EmulatedDriveBench drive({.cycle_us = 1000});
        drive.switch_on();
        drive.write(parid::start_homing, {0, 0, 0});
        // The two remainders mix the cases: seed 0 has neither filter, seed 1 only the jolt time,
        // seed 3 only the second one and seed 2 both.
        drive.write(parid::jolt_time, seed % 3 == 0 ? 0 : pick(1, 60) * 0.001);
        drive.write(parid::set_value_generator_zero_vibration_t2, seed % 4 < 2 ? 0 : pick(1, 30) * 0.001);
        for (uint16_t speed : {parid::move_speed_positive, parid::move_speed_negative})
            drive.write(speed, 10000);
        for (uint16_t acceleration : {parid::move_acceleration_positive, parid::move_deceleration_positive,
                                      parid::move_acceleration_negative, parid::move_deceleration_negative})
            drive.write(acceleration, 50000);
        const spf_rec& record = drive.axis().generator.profile;
        // The limits per cycle of 1 ms: 10000 units/s are 10 units, 50000 units/s^2 are 0.05 units
        // per cycle squared. The overrides drawn below stay under 100 %, so these limits hold
        // throughout.
        MotionWatch watch{record, 10, 0.05};
        for (int k = 0; k < 3000; k++) {
            // A command comes in each 97th turn up to 1940, in place of the plain cycle. The
            // remaining turns let the last movement run on undisturbed.
            if (k % 97 != 0 || k > 2000)
                drive.cycle();
            else if (k % 5 == 0)
                drive.write(parid::override,
                            {static_cast<double>(pick(2000, 10000)), static_cast<double>(pick(7000, 10000))});
            else if (k % 5 == 1)
                drive.write(parid::start_relative_move, {static_cast<double>(pick(-500, 500)), 0});
            else if (k % 5 == 2)
                drive.write(k % 2 ? parid::start_positive_move : parid::start_negative_move,
                            {static_cast<double>(pick(0, 10000)), 0});
            else
                drive.write(parid::start_absolute_move, {static_cast<double>(pick(-3000, 3000)), 0});
            ASSERT_NO_FATAL_FAILURE(watch.look()) << "cycle " << k;
        }
        // Speeds and overrides are restored first. The random starts leave their own speed behind,
        // and a drawn speed of 0 would keep the axis from arriving.
        drive.write(parid::override, {10000, 10000});
        drive.write(parid::move_speed_positive, 10000);
        drive.write(parid::move_speed_negative, 10000);
        drive.write(parid::start_absolute_move, {777, 0});
        for (int k = 0; k < 8000 && record.state != profile_state::stopped; k++)
            drive.cycle();
        EXPECT_EQ(record.output, (axis_position{777, 0}));
    }
}

/// Controllers of different make must move alike: the same test with the same reference runs on each.
TEST(Movements, AreTheSameToTheBitOnEveryTarget)
{
    // Unlike in the tests above, a cycle of 800 us and these uneven values leave rounding in
    // nearly each step, which is what the comparison is about.
    EmulatedDriveBench drive({.cycle_us = 800});
    drive.switch_on();
    drive.write(parid::start_homing, {-17, 0, 0});
    drive.write(parid::jolt_time, 0.0123);
    drive.write(parid::set_value_generator_zero_vibration_t2, 0.0077);
    drive.write(parid::move_speed_positive, 12345.678);
    drive.write(parid::move_acceleration_positive, 98765.4);
    drive.write(parid::move_deceleration_positive, 54321.9);
    drive.write(parid::start_absolute_move, {10007, 0});
    const axis_position& position = drive.axis().generator.profile.output;
    uint32_t sum = 2166136261U;
    // A checksum in the manner of FNV-1a, taken over whole 32-bit words. The product wraps modulo
    // 2^32, and the order of the words matters.
    const auto add = [&](uint32_t word) { sum = (sum ^ word) * 16777619U; };
    int cycles = 0;
    for (; drive.status() & drive_status::MOVING; cycles++, drive.cycle()) {
        add(static_cast<uint32_t>(position.units));
        // The bits are added, not the value, so that a difference in the last place of the float
        // changes the sum.
        add(std::bit_cast<uint32_t>(position.fraction));
    }
    EXPECT_EQ(position, (axis_position{10007, 0}));
    // Counts the cycles until MOVING falls, about one second at 800 us. If only the sum differs,
    // the movement has the same length but other positions on the way.
    EXPECT_EQ(cycles, 1261);
    EXPECT_EQ(sum, 672332308U);
}

} // namespace
