// An emulated axis searches its home position; the test is the motor with its switches.

#include "bench/controller.h"
#include "bench/emulated_axis.h"
#include "motion_blocks.h"
#include "servo_motor.h"

#include <gtest/gtest.h>

using namespace bench;

namespace
{

// Homes an axis against a motor whose place decides which switches are closed, and checks where
// the home position ends up and which block may disturb a search. SetUp() installs one program
// that turns motor increments into switch inputs and another that calls the function blocks in
// each of its cycles. The tests therefore just set inputs of the blocks, let time pass and read
// outputs. A search block that is declared inside a test is outside that program and has to be
// called by the test itself.
constexpr double reference_switch_at = 25'000; ///< increments; it is closed from there on
constexpr double negative_limit_at = -40'000;
// Leads from units of the axis back to increments of the motor: 2500 units are 25000 increments.
constexpr float units_per_increment = 0.1F;

class HomingSearch : public testing::Test
{
protected:
    void SetUp() override
    {
        plc.load({"DRX40MAN", "DRX40PXC", "DRX40_MC"});
        plc.program(
            1,
            [&] {
                // The inputs are levels, worked out anew from the place of the motor in each
                // cycle. Between -40000 and 25000 increments both are open.
                motor.inputs.reference_switch = motor.increments() > reference_switch_at;
                motor.inputs.negative_limit = motor.increments() < negative_limit_at;
            },
            true);
        plc.program(2, [&] {
            plc.call(power);
            plc.call(home);
            plc.call(other);
            plc.call(stop);
        });
        plc.start();
        // The searches need an axis that is switched on, so a test does not begin before the power
        // block reports it.
        ASSERT_TRUE(plc.run_until([&] { return power.Status; }, 10s)) << power.ErrorID;
    }
    void TearDown() override { plc.stop(); }

    static void prepare(DRX40AXIS_typ& axis)
    {
        set_motor_parameters(axis);
        axis.homing.search_speed = 2000;
        axis.homing.trigger_speed = 200;
        axis.homing.accel = 20'000;
    }
    /// Returns the place of the motor when the axis has the home position.
    double home_place()
    {
        // The distance covered since the home position is taken off the place of the motor. With
        // the axis at 1600 and home at 1500, 100 units are 1000 increments; a motor at 26000 then
        // has its home at 25000. Blocks local to a test must use the same Position as home, 1500,
        // for this to hold.
        return motor.increments() - (axis.status.position - home.Position) / units_per_increment;
    }

    Controller plc;
    ServoMotor motor{plc};
    DRX40AXIS_typ& axis = emulated_axis(plc, "gAxis1", {.simulation = "OFF", .parameters = prepare});
    MC_Power_typ power{.Axis = &axis, .Enable = true};
    MC_Home_typ home{.Axis = &axis, .Position = 1500};
    // The rival: it would set the position directly, so it would finish at once if it were let in
    // during a search.
    MC_Home_typ other{.Axis = &axis, .HomingMode = home_mode::direct};
    MC_Stop_typ stop{.Axis = &axis, .Deceleration = 20'000};
};

TEST_F(HomingSearch, FindsTheReferenceSwitchUndisturbed)
{
    home.HomingMode = home_mode::switch_gate;
    home.Execute = true;
    plc.run(300ms);
    EXPECT_TRUE(home.Busy) << home.ErrorID;
    EXPECT_EQ(axis.plcopen_state, plcopen_state::homing);
    other.Execute = true;
    plc.run(20ms);
    EXPECT_EQ(other.ErrorID, 29207);
    EXPECT_EQ(axis.plcopen_state, plcopen_state::homing);
    // Any outcome ends the wait, so a failed search is reported at once and not after 60 s.
    ASSERT_TRUE(plc.run_until([&] { return home.Done || home.Error || home.CommandAborted; }, 60s));
    EXPECT_TRUE(home.Done) << home.ErrorID << " " << axis.message.shown.number;
    plc.run(10ms);
    EXPECT_EQ(axis.plcopen_state, plcopen_state::standstill);
    EXPECT_NEAR(home_place(), reference_switch_at, 30);
}

TEST_F(HomingSearch, BlockThatHasHomedBeforeDoesNotEndAnothersSearch)
{
    other.Execute = true;
    ASSERT_TRUE(plc.run_until([&] { return other.Done; }, 1s));
    // Execute has to fall, and be seen low by a later call, before its next rise counts as a new
    // command.
    other.Execute = false;
    home.HomingMode = home_mode::switch_gate;
    home.Execute = true;
    plc.run(300ms);
    other.Execute = true;
    plc.run(20ms);
    EXPECT_EQ(other.ErrorID, 29207);
    EXPECT_TRUE(home.Busy);
    EXPECT_EQ(axis.plcopen_state, plcopen_state::homing);
}

TEST_F(HomingSearch, AxisStaysInHomingUntilASearchThatNobodyWatchesHasEnded)
{
    MC_Home_typ search{.Axis = &axis, .Position = 1500, .HomingMode = home_mode::switch_gate};
    // The first pass starts the search, the second drops Execute while it runs, and the third asks
    // again and is refused with 29207. After that nobody calls the block, and the axis has to
    // leave the homing state by itself.
    for (const bool execute : {true, false, true}) {
        search.Execute = execute;
        plc.in_cycle(2, [&] { plc.call(search); });
        plc.run(100ms);
    }
    EXPECT_EQ(search.ErrorID, 29207);
    ASSERT_TRUE(plc.run_until([&] { return axis.plcopen_state != plcopen_state::homing; }, 60s));
    EXPECT_EQ(axis.plcopen_state, plcopen_state::standstill);
    EXPECT_EQ(axis.movement.subject, movement::none);
    EXPECT_NEAR(home_place(), reference_switch_at, 30);
}

TEST_F(HomingSearch, AxisStaysInHomingWhenTheBlockLosesItsAxisInput)
{
    MC_Home_typ search{
        .Axis = &axis, .Position = 1500, .HomingMode = home_mode::switch_gate, .Execute = true};
    const int program = plc.program(2, [&] { plc.call(search); });
    plc.run(100ms);
    search.Axis = nullptr;
    plc.run(100ms);
    // The program refers to the local block, so it must end before the test returns. It also
    // leaves the running search without a watcher.
    plc.end_program(program);
    EXPECT_EQ(search.ErrorID, 29208);
    ASSERT_TRUE(plc.run_until([&] { return axis.plcopen_state != plcopen_state::homing; }, 60s));
    EXPECT_EQ(axis.plcopen_state, plcopen_state::standstill);
    EXPECT_EQ(axis.movement.subject, movement::none);
}

TEST_F(HomingSearch, FindsALimitSwitch)
{
    axis.homing.mode_flag[0] = 1; // that on the negative side
    home.HomingMode = home_mode::limit_switch;
    home.Execute = true;
    ASSERT_TRUE(plc.run_until([&] { return home.Done || home.Error; }, 60s));
    EXPECT_TRUE(home.Done) << home.ErrorID << " " << axis.message.shown.number;
    EXPECT_NEAR(home_place(), negative_limit_at, 30);
}

TEST_F(HomingSearch, EndsWithAStop)
{
    home.HomingMode = home_mode::switch_gate;
    home.Execute = true;
    plc.run(300ms);
    stop.Execute = true;
    EXPECT_TRUE(plc.run_until([&] { return stop.Done; }, 5s)) << stop.ErrorID;
    EXPECT_TRUE(home.CommandAborted);
    // The stop holds the axis while its Execute is set, and home needs a new rising edge for the
    // second search.
    stop.Execute = home.Execute = false;
    plc.run(20ms);
    EXPECT_EQ(axis.plcopen_state, plcopen_state::standstill);
    EXPECT_EQ(axis.homing.homed, 0);
    home.Execute = true; // from where it stands
    EXPECT_TRUE(plc.run_until([&] { return home.Done; }, 60s)) << home.ErrorID;
}

} // namespace
