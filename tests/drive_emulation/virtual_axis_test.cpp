// The virtual axis of an emulated drive, whose controller stays off. Cycle time 1/64 s: 256 units/s are four units
// per cycle, 4096 units/s^2 are one unit per cycle squared.

#include "emulated_drive_bench.h"

#include <gtest/gtest.h>

#include <cmath>

using namespace drive_emulation;

namespace
{

class VirtualAxis : public testing::Test
{
protected:
    VirtualAxis()
    {
        // Both directions get the same values, so a move either way is at full speed after 256 /
        // 4096 s, which is four cycles.
        for (uint16_t speed : {parid::vax_move_speed_positive, parid::vax_move_speed_negative})
            drive.write(speed, 256);
        for (uint16_t acceleration :
             {parid::vax_move_acceleration_positive, parid::vax_move_deceleration_positive,
              parid::vax_move_acceleration_negative, parid::vax_move_deceleration_negative})
            drive.write(acceleration, 4096);
    }
    bool moves() const { return (drive.status() & drive_status::VAX_MOVING) != 0; }
    bool has_arrived() const { return (drive.status() & drive_status::VAX_TARGET_REACHED) != 0; }
    double position()
    {
        return drive.virtual_position() + static_cast<double>(drive.read(parid::vax_position_fraction).r4());
    }
    int32_t come_to_rest()
    {
        // The bound turns a move that never ends into a failure instead of a hang. It must stay
        // above the longest move of the tests, 1000 units at 100 units/s, which takes about 640
        // cycles.
        for (int k = 0; k < 2000 && moves(); k++)
            drive.cycle();
        EXPECT_FALSE(moves());
        return drive.virtual_position();
    }

    EmulatedDriveBench drive;
};

TEST_F(VirtualAxis, ReachesItsTargetWithoutWaiting)
{
    drive.write(parid::vax_start_absolute_move, 20);
    EXPECT_EQ(drive.virtual_speed(), 64.0F);
    // Writing the command has already run cycle 1, so the loop checks first and cycles afterwards.
    // The steps are 1, 2, 3, 4, 4, 3, 2 and 1, together 20. The axis still counts as moving in the
    // cycle of the last step and reports its target one cycle later.
    const int32_t expected[] = {1, 3, 6, 10, 14, 17, 19, 20, 20};
    for (size_t cycle = 0; cycle < std::size(expected); cycle++, drive.cycle()) {
        EXPECT_EQ(drive.virtual_position(), expected[cycle]) << "cycle " << cycle + 1;
        EXPECT_EQ(moves(), cycle < 8) << "cycle " << cycle + 1;
        EXPECT_EQ(has_arrived(), cycle == 8) << "cycle " << cycle + 1;
    }
}

TEST_F(VirtualAxis, AveragesItsSpeedOverTheJoltTime)
{
    EXPECT_EQ(drive.write(parid::vax_jolt_time, 3.0 / 64).error(), 0);
    drive.write(parid::vax_start_absolute_move, 20);
    const axis_position& position = drive.axis().virtual_axis.profile.output;
    // A jolt time of three cycles averages the speed over four values, the present one and three
    // before it. The steps 1, 2, 3, 4 thus become 1/4, 3/4, 6/4 and 10/4, which add up to 5 in
    // cycle 4. The move takes three cycles longer, eleven instead of eight, and still ends at 20.
    const double expected[] = {0.25, 1, 2.5, 5, 8.25, 11.75, 15, 17.5, 19, 19.75, 20, 20};
    for (size_t cycle = 0; cycle < std::size(expected); cycle++, drive.cycle()) {
        EXPECT_EQ(position.units + static_cast<double>(position.fraction), expected[cycle])
            << "cycle " << cycle + 1;
        EXPECT_EQ(moves(), cycle < 11) << "cycle " << cycle + 1;
    }
}

/// Half of the profile comes two cycles later.
TEST_F(VirtualAxis, ShapesItsProfileAgainstVibration)
{
    EXPECT_EQ(drive.write(parid::vax_set_value_generator_zero_vibration_t2, 2.0 / 64).error(), 0);
    // Refused, so the later part keeps its share of one half, on which the expected positions
    // rest.
    EXPECT_EQ(drive.write(parid::vax_set_value_generator_zero_vibration_a2, 0.6).error(),
              error::r4_above_max);
    drive.write(parid::vax_start_absolute_move, 20);
    const axis_position& position = drive.axis().virtual_axis.profile.output;
    // Each value is the mean of the plain profile now and two cycles ago. In cycle 4 the plain
    // profile is at 10 and was at 3, which gives 6.5; in cycle 8 it is at 20 and was at 17, which
    // gives 18.5.
    const double expected[] = {0.5, 1.5, 3.5, 6.5, 10, 13.5, 16.5, 18.5, 19.5, 20, 20};
    for (size_t cycle = 0; cycle < std::size(expected); cycle++, drive.cycle())
        EXPECT_EQ(position.units + static_cast<double>(position.fraction), expected[cycle])
            << "cycle " << cycle + 1;
    EXPECT_EQ(come_to_rest(), 20);
}

TEST_F(VirtualAxis, StopsOnItsRamps)
{
    constexpr double limit_ramp = 20;
    struct Case
    {
        const char* what;
        std::function<void()> stop;
        int32_t way;
        bool event;
    };
    // From four units per cycle the basis deceleration leaves steps of 3, 2, 1 and 0, so the way
    // is 6. 8192 units/s^2 take off two units per cycle, which leaves 2 and 0. A deceleration that
    // is not a number falls back to the basis one. The error case has to be last, because its
    // event bit outlasts the stop and the others expect it clear.
    const Case cases[] = {
        {"basis deceleration", [&] { drive.write(parid::vax_stop_movement, 0); }, 3 + 2 + 1, false},
        {"given deceleration", [&] { drive.write(parid::vax_stop_with_deceleration, 8192); }, 2, false},
        {"no deceleration", [&] { drive.write(parid::vax_stop_with_deceleration, std::nan("")); }, 3 + 2 + 1,
         false},
        {"halt", [&] { drive.write(parid::vax_halt_with_deceleration, 8192); }, 2, false},
        {"error", [&] { drive.write(parid::vax_error_reaction, 2); }, 3 + 2 + 1, true},
    };
    drive.write(parid::stop_min_time_drive_event_bit, 100000);
    EXPECT_EQ(drive.write(parid::vax_stop_ramp, limit_ramp).error(), error::value_not_allowed);
    for (const Case& c : cases) {
        SCOPED_TRACE(c.what);
        drive.write(parid::vax_start_positive_move, 256);
        drive.cycle(10);
        // Taken before the stop, because writing that command already runs the first cycle of the
        // ramp.
        const int32_t start = drive.virtual_position();
        c.stop();
        EXPECT_EQ((drive.status() & drive_status::VAX_EVENT_STOP) != 0, c.event);
        EXPECT_EQ(come_to_rest() - start, c.way);
        EXPECT_FALSE(has_arrived());
    }
    EXPECT_EQ(drive.read(parid::vax_error_record).u2(), error::error_by_command);
    // The event bit is held for a minimum time and may fall only after the axis has come to rest.
    drive.cycle(7);
    EXPECT_FALSE(drive.status() & drive_status::VAX_EVENT_STOP);
}

/// The motion library names the command like that of the axis.
TEST_F(VirtualAxis, StartsByItselfAfterAnEvent)
{
    drive.write(parid::function_block_user_i4_variable2, 20);
    drive.write(parid::vax_basis_movements_event_start_parid_event, parid::function_block_user_i4_variable1);
    drive.write(parid::vax_basis_movements_event_start_target_position,
                parid::function_block_user_i4_variable2);
    // Homing cannot be started by an event, unlike the two relative moves below.
    EXPECT_EQ(drive.write(parid::vax_basis_movements_event_start_command_parid, parid::start_homing).error(),
              error::value_not_allowed);
    int32_t expected = 0;
    for (uint16_t command : {parid::start_relative_move, parid::vax_start_relative_move}) {
        EXPECT_EQ(drive.write(parid::vax_basis_movements_event_start_command_parid, command).error(), 0);
        drive.write(parid::vax_basis_movements_event_start_mode, 1);
        drive.write(parid::function_block_user_i4_variable1, 1);
        EXPECT_TRUE(moves());
        EXPECT_EQ(come_to_rest(), expected += 20);
        // Back to zero before the next round, or the event would already be present when the mode
        // is written again. The moves are relative, so the rounds end at 20 and 40.
        drive.write(parid::function_block_user_i4_variable1, 0);
    }
}

TEST_F(VirtualAxis, ContinuesAtItsSpeed)
{
    drive.write(parid::vax_start_absolute_move, 100000);
    drive.cycle(2);
    EXPECT_EQ(drive.command(parid::vax_basis_movements_start_current_speed).error(), 0);
    drive.cycle(20);
    // The write and two cycles have brought the axis to three units per cycle, which are 192
    // units/s. The command holds that speed for the rest of the move without changing the speed
    // parameter, as the next check shows.
    EXPECT_EQ(drive.virtual_speed(), 192.0F); // of the third cycle
    EXPECT_EQ(drive.read(parid::vax_move_speed_positive).r4(), 256.0F);
}

TEST_F(VirtualAxis, KeepsAPositionAtAnySpeed)
{
    // The ramps must be as extreme as the speed. With the fixture's 4096 units/s^2 the axis would
    // gain only one unit per cycle and stay far from the range under test.
    for (uint16_t acceleration :
         {parid::vax_move_acceleration_negative, parid::vax_move_deceleration_negative})
        drive.write(acceleration, 3e38);
    EXPECT_EQ(drive.write(parid::vax_start_negative_move, 3e38).error(), 0);
    // Whole units and fraction are kept apart, and the fraction must stay below one in magnitude
    // even when a single step is far larger than an int32_t can hold.
    for (int k = 0; k < 50; k++, drive.cycle())
        EXPECT_LT(std::fabs(drive.axis().virtual_axis.profile.output.fraction), 1);
    drive.write(parid::vax_stop_movement, 0);
    come_to_rest();
    EXPECT_EQ(drive.virtual_speed(), 0.0F);
}

TEST_F(VirtualAxis, RefusesCommandsThatDoNotFitItsState)
{
    // At rest, homing sets the position at once and without a movement.
    EXPECT_EQ(drive.write(parid::vax_start_homing, 500).error(), 0);
    EXPECT_EQ(drive.virtual_position(), 500);
    drive.write(parid::vax_start_positive_move, 256);
    drive.cycle(5);
    EXPECT_EQ(drive.write(parid::vax_start_homing, 0).error(), error::homing_movement_active);
    EXPECT_EQ(drive.write(parid::vax_jolt_time, 0).error(), error::movement_active);
    drive.write(parid::vax_stop_movement, 0);
    // The ramp from 256 units/s takes four cycles and the stop has used the first, so this command
    // meets an axis that is still braking.
    EXPECT_EQ(drive.write(parid::vax_start_absolute_move, 0).error(), error::move_stop_ramp_active);
}

TEST_F(VirtualAxis, HasLimitsOnlyAfterItsConfiguration)
{
    drive.write(parid::vax_limit_max_speed_positive, 100);
    drive.write(parid::vax_limit_positive_sw_end, 1000);
    // Before the configuration the limit values can be written, but the software ends cannot be
    // switched on. The move below therefore runs at 256 units/s and on to 2000, past both limits.
    EXPECT_EQ(drive.write(parid::vax_limit_ignore_sw_ends, 0).error(), error::value_not_allowed);
    EXPECT_EQ(drive.write(parid::vax_start_absolute_move, 2000).error(), 0);
    EXPECT_EQ(come_to_rest(), 2000);

    EXPECT_EQ(drive.write(parid::vax_configuration, 0).error(), error::value_not_allowed);
    EXPECT_EQ(drive.write(parid::vax_configuration, 1).error(), 0);
    EXPECT_EQ(drive.write(parid::vax_limit_ignore_sw_ends, 0).error(), 0);
    // The axis stands at 2000, beyond the end at 1000 that now applies, so homing brings it back
    // inside first.
    drive.write(parid::vax_start_homing, 0);
    // The target lies within the ends, so only the speed of 256 against the limit of 100 can be
    // the reason.
    EXPECT_EQ(drive.write(parid::vax_start_absolute_move, 500).error(), error::move_exceeds_speed_limit);
    drive.write(parid::vax_move_speed_positive, 100);
    // Both limits include their own value: a speed of 100 is accepted, 1001 is the first whole
    // target to be refused, and 1000 can be reached.
    EXPECT_EQ(drive.write(parid::vax_start_absolute_move, 1001).error(),
              error::target_beyond_positive_sw_end);
    EXPECT_EQ(drive.write(parid::vax_start_absolute_move, 1000).error(), 0);
    EXPECT_EQ(come_to_rest(), 1000);
}

} // namespace
