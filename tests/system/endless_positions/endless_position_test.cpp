// A machine is switched off and on again: its axis knows where it is, without a homing movement.

#include "endless_machine.h"
#include "support/test_tool.h"

#include "error_numbers.h"

#include <vector>

namespace endless_positions
{
namespace
{

// Checks that a position survives in an EndlessPosition_typ record, together with the motor's
// increments, after the machine that wrote it is gone. Most tests keep both outside a block: the
// machine inside homes and moves, and a second one is built from the same two and homed with
// home_mode::restore. Others restore on a running machine, while a command ends, a homing is under
// way or the drive is lost. The outcome is either the position of the last homing plus the way
// since, or permanent_variable_invalid where the record no longer describes the axis.
struct Way
{
    // 0 is an axis without a period, whose expected position is not wrapped.
    uint32_t period;
    std::vector<float> targets; ///< over more than one range of the encoder
};

class EndlessPosition : public testing::TestWithParam<Way>
{};

TEST_P(EndlessPosition, IsThereAgainAfterAPowerCycle)
{
    constexpr int turned_by_hand = -2; // revolutions, while it is off
    const Axis kind{.period = GetParam().period};
    // The record and the increments are declared outside the block, because the second machine
    // needs what the first one leaves behind.
    EndlessPosition_typ record = {};
    double increments = 30'000;
    {
        EndlessMachine machine(kind, record, increments);
        ASSERT_EQ(machine.home_axis(home_mode::direct, 100), 0);
        EXPECT_NEAR(machine.actual.Position, 100, 1);
        for (const float target : GetParam().targets)
            machine.go_to(target);
        increments = machine.motor.increments();
    }
    increments += turned_by_hand * double(EndlessMachine::increments_per_revolution);

    EndlessMachine machine(kind, record, increments);
    ASSERT_EQ(machine.home_axis(home_mode::restore), 0);
    EXPECT_TRUE(machine.actual.Valid);
    // A revolution is 1000 units here. The linear axis is expected at 32000 - 2000 = 30000; the
    // periodic one gets 1500 - 2000 = -500 and, one period of 3600 added, 3100.
    float expected = GetParam().targets.back() + turned_by_hand * 1000.0F;
    if (expected < 0 && kind.period != 0)
        expected += kind.period;
    EXPECT_NEAR(machine.actual.Position, expected, 2);
    // A right display is not enough: absolute targets have to fit the restored position too.
    machine.go_to(500);
    EXPECT_NEAR(machine.actual.Position, 500, 1);
}

INSTANTIATE_TEST_SUITE_P(Axes, EndlessPosition,
                         testing::Values(Way{0, {3000, 32'000}}, Way{3600, {3000, 2000, 900, 300, 1500}}));

/// Its program sets the period of the format after each start.
TEST(EndlessPositionOfAFormat, OutlivesANewPeriodAndAPositionThatIsSet)
{
    for (const bool sets_position : {false, true}) {
        SCOPED_TRACE(sets_position);
        // Each round changes one thing. Without a set position the period becomes 2500; with one
        // it stays 3600, so that set_period repeats the value the axis has.
        const uint32_t period = sets_position ? 3600 : 2500;
        EndlessPosition_typ record = {};
        double increments = 30'000;
        {
            EndlessMachine machine({.period = 3600}, record, increments);
            ASSERT_EQ(machine.home_axis(home_mode::direct, 100), 0);
            machine.go_to(3000);
            machine.set_period(period);
            if (sets_position) {
                EXPECT_EQ(machine.home_axis(home_mode::set_position, 700), 0);
            }
            for (const float position : {2000, 1500, 1000, 500, 900})
                machine.go_to(position);
            increments = machine.motor.increments();
        }
        EndlessMachine machine({.period = 3600}, record, increments);
        // The new machine starts with 3600 again, so the period has to be set before the restore,
        // as the program does after each start.
        machine.set_period(period);
        ASSERT_EQ(machine.home_axis(home_mode::restore), 0);
        EXPECT_NEAR(machine.actual.Position, 900, 2);
    }
}

/// The restore begins in the very cycle that ends the other command.
TEST(EndlessPositionOfAFormat, IsRestoredAsItHasJustBecome)
{
    EndlessPosition_typ record = {};
    EndlessMachine machine({.period = 3600}, record, 30'000);
    MC_Home_typ restore{.Axis = &machine.axis, .HomingMode = home_mode::restore};
    bool follows = false;
    machine.plc.program(2, [&] {
        // Execute rises in the cycle that shows Done of the homing or of the new period. Busy then
        // holds it until the restore has ended, even if that Done has gone before. The flag keeps
        // the first homing out of this.
        restore.Execute = follows && (restore.Busy || machine.home.Done || machine.period.Done);
        machine.plc.call(restore);
    });
    ASSERT_EQ(machine.home_axis(home_mode::direct, 100), 0);
    machine.go_to(3000);
    follows = true;
    ASSERT_EQ(machine.home_axis(home_mode::set_position, 700), 0);
    machine.plc.run(200ms);
    EXPECT_NEAR(machine.actual.Position, 700, 1);
    // Read before the period changes, since the position afterwards is expected to be the
    // remainder of this value by 2500.
    const int before = machine.axis.status.position;
    machine.set_period(2500);
    machine.plc.run(200ms);
    EXPECT_NEAR(machine.actual.Position, before % 2500, 1);
}

/// A restore may come at any moment of a homing. The axis never goes back to where it was before that.
TEST(EndlessPositionOfAnAxisThatIsHomed, IsTheNewOne)
{
    EndlessPosition_typ record = {};
    EndlessMachine machine({.period = 3600}, record, 30'000);
    MC_Home_typ restore{.Axis = &machine.axis, .HomingMode = home_mode::restore};
    machine.plc.program(2, [&] { machine.plc.call(restore); });
    ASSERT_EQ(machine.home_axis(home_mode::direct, 100), 0);
    // The restore comes 1 to 39 cycles after the homing begins. Each round homes to a position 10
    // units further, 110 up to 490, so with a tolerance of 1 the position of the round before
    // cannot pass for the new one.
    for (int delay = 1; delay < 40; ++delay) {
        machine.home.Position = 100.0F + 10 * delay;
        machine.home.Execute = true;
        machine.plc.cycles(delay, 2);
        restore.Execute = true;
        machine.plc.run(200ms);
        EXPECT_TRUE(machine.home.Done) << machine.home.ErrorID;
        EXPECT_NEAR(machine.actual.Position, machine.home.Position, 1) << "after " << delay << " cycles";
        // Both inputs fall and the blocks get 20 ms to see it; without that, the next round would
        // have no rising edge.
        machine.home.Execute = restore.Execute = false;
        machine.plc.run(20ms);
    }
}

/// Only `MC_Home` can tell how the axis lies to its encoder.
TEST(EndlessPositionOfAnAxisThatTheTestToolHomes, CanNotBeRestored)
{
    for (const Axis& kind : {Axis{}, Axis{.period = 3600}}) {
        EndlessPosition_typ record = {};
        {
            EndlessMachine friday(kind, record, 30'000);
            ASSERT_EQ(friday.home_axis(home_mode::direct, 100), 0);
            test_support::TestTool tool(friday.plc, friday.axis);
            ASSERT_NO_FATAL_FAILURE(tool.take());
            tool.copy().homing.mode = homing_mode::direct;
            tool.copy().homing.position = 1500;
            ASSERT_EQ(tool.act(ncHOMING, ncINIT_AND_START), action_status::accepted);
            friday.plc.run(100ms);
            ASSERT_NO_FATAL_FAILURE(tool.give_back());
            friday.plc.run(20ms);
            EXPECT_TRUE(friday.actual.Valid);
            EXPECT_EQ(friday.actual.Position, 1500);
        }
        EndlessMachine monday(kind, record, 30'000);
        // MC_Home left 100 in this axis and the test tool then made it 1500. The record has to be
        // refused, as a restore from it would be wrong by 1400 units.
        EXPECT_EQ(monday.home_axis(home_mode::restore), error::permanent_variable_invalid);
    }
}

/// The program writes the command as a parameter, and the drive remains homed.
TEST(EndlessPositionOfAnAxisThatIsHomedByNumber, CanNotBeRestored)
{
    EndlessPosition_typ record = {};
    {
        EndlessMachine today({.period = 3600}, record, 30'000);
        // The first byte is 250 and the other five are zero. The array has to outlive the write,
        // which gets its address.
        uint8_t command[6] = {250}; // the axis stands there
        MC_KQ_WriteParID_typ write{.Axis = &today.axis,
                                   .ParID = parid::start_homing,
                                   .DataAddress = command,
                                   .DataType = any_data_type};
        today.plc.program(2, [&] { today.plc.call(write); });
        ASSERT_EQ(today.home_axis(home_mode::direct, 100), 0);
        // Two homings by MC_Home come first, so the refusal tomorrow is due to the written command
        // and not to a record that was never filled.
        ASSERT_EQ(today.home_axis(home_mode::set_position, 700), 0);
        write.Execute = true;
        today.plc.run(200ms);
        EXPECT_TRUE(write.Done) << write.ErrorID;
        EXPECT_EQ(today.actual.Position, 250);
        today.go_to(1000);
        EXPECT_NEAR(today.actual.Position, 1000, 1);
    }
    EndlessMachine tomorrow({.period = 3600}, record, 30'000);
    EXPECT_EQ(tomorrow.home_axis(home_mode::restore), error::permanent_variable_invalid);
}

/// Gear, units or direction have been corrected since.
TEST(EndlessPositionOfAnotherEncoder, IsRefused)
{
    EndlessPosition_typ record = {};
    {
        EndlessMachine today({}, record, 30'000);
        ASSERT_EQ(today.home_axis(home_mode::direct, 100), 0);
    }
    for (const Axis& kind : {Axis{.units = 2000}, Axis{.revolutions = 3}, Axis{.inverted = true}}) {
        // Each kind differs from the first axis in one property and gets a copy of its own,
        // because the direct homing below may write to the record.
        EndlessPosition_typ stored = record;
        EndlessMachine tomorrow(kind, stored, 30'000);
        EXPECT_EQ(tomorrow.home_axis(home_mode::restore), error::permanent_variable_invalid);
        EXPECT_EQ(tomorrow.home_axis(home_mode::direct, 5), 0);
    }
}

/// The drive had begun to tell where its encoder stands.
TEST(EndlessPositionOfALostDrive, CanBeRestoredAgain)
{
    EndlessPosition_typ record = {};
    EndlessMachine machine({.period = 3600}, record, 30'000);
    MC_KQ_NetworkInit_typ network{.Axis = &machine.axis, .Command = network_command::start};
    MC_Reset_typ reset{.Axis = &machine.axis};
    machine.plc.program(2, [&] {
        machine.plc.call(network);
        machine.plc.call(reset);
    });
    ASSERT_EQ(machine.home_axis(home_mode::direct, 100), 0);
    // The connection is started anew 1 to 11 cycles after the restore begins. All rounds share one
    // record, so damage from any interruption shows in the restore that ends the round.
    for (int cycles = 1; cycles < 12; ++cycles) {
        machine.home.HomingMode = home_mode::restore;
        machine.home.Execute = true;
        machine.plc.cycles(cycles);
        network.Execute = true;
        ASSERT_TRUE(machine.plc.run_until([&] { return network.Done; }, 60s)) << network.ErrorID;
        machine.home.Execute = network.Execute = false;
        machine.plc.run(500ms);
        // The lost connection leaves errors behind, which are acknowledged before the axis is
        // homed again.
        reset.Execute = true;
        ASSERT_TRUE(machine.plc.run_until([&] { return reset.Done; }, 5s)) << reset.ErrorID;
        reset.Execute = false;
        machine.plc.run(20ms);
        EXPECT_EQ(machine.home_axis(home_mode::restore), 0) << "lost after " << cycles << " cycles";
    }
}

} // namespace
} // namespace endless_positions
