// An emulated drive with real outputs: the test is the servo motor behind the I/O variables.

#include "bench/controller.h"
#include "bench/emulated_axis.h"
#include "motion_blocks.h"
#include "servo_motor.h"

#include <cstring>
#include <gtest/gtest.h>

using namespace bench;

namespace
{

void set_hardware_parameters(DRX40AXIS_typ& axis)
{
    for (uint16_t& setting : axis.digital_inputs.setting)
        setting = input_setting::active_level;
    axis.controller.pos_gain = 50;
    axis.limits.lag_stop = 500;
}

class HardwareAxis : public testing::Test
{
protected:
    void SetUp() override
    {
        plc.load({"DRX40MAN", "DRX40PXC", "DRX40_MC"});
        plc.program(2, [&] {
            plc.call(power);
            plc.call(home);
            plc.call(move);
        });
        plc.start();
        ASSERT_TRUE(plc.run_until([&] { return power.Status; }, 10s))
            << power.ErrorID << plc.logbook().text();
        home.Execute = true;
        ASSERT_TRUE(plc.run_until([&] { return home.Done; }, 10s)) << "error " << home.ErrorID;
    }

    Controller plc;
    ServoMotor motor{plc};
    DRX40AXIS_typ& axis =
        emulated_axis(plc, "gAxis1", {.simulation = "OFF", .parameters = set_hardware_parameters});
    MC_Power_typ power{.Axis = &axis, .Enable = true};
    MC_Home_typ home{.Axis = &axis};
    MC_MoveAbsolute_typ move{.Axis = &axis, .Velocity = 5000, .Acceleration = 20000, .Deceleration = 20000};
};

TEST_F(HardwareAxis, DrivesTheMotorToItsTarget)
{
    move.Position = 20000;
    move.Execute = true;
    ASSERT_TRUE(plc.run_until([&] { return move.Done; }, 20s)) << "error " << move.ErrorID;
    plc.run(200ms);
    EXPECT_EQ(axis.status.position, 20000);
    EXPECT_EQ(motor.drive.set_value, 0);
    EXPECT_NEAR(int16_t(motor.encoder.counter - uint16_t(20000 * 10)), 0, 10); // within a unit
    EXPECT_EQ(axis.message.errors + axis.message.warnings, 0);
}

TEST_F(HardwareAxis, StopsWhenItsModuleDiesAndComesBackWithIt)
{
    move.Position = 20000;
    move.Execute = true;
    plc.run(1s);
    EXPECT_GT(motor.drive.set_value, 0);
    motor.connected = false;
    plc.run(2s);
    EXPECT_EQ(motor.drive.set_value, 0);
    EXPECT_FALSE(power.Status);
    EXPECT_TRUE(move.Error || move.CommandAborted);
    EXPECT_EQ(axis.plcopen_state, plcopen_state::error_stop);
    EXPECT_GT(axis.message.errors, 0);

    // With the module back, it takes an acknowledgement and a new start.
    motor.connected = true;
    power.Enable = move.Execute = false;
    MC_Reset_typ reset{.Axis = &axis, .Execute = true};
    const int program = plc.program(2, [&] { plc.call(reset); });
    ASSERT_TRUE(plc.run_until([&] { return reset.Done; }, 10s)) << "error " << reset.ErrorID;
    plc.end_program(program);
    power.Enable = true;
    ASSERT_TRUE(plc.run_until([&] { return power.Status; }, 10s)) << "error " << power.ErrorID;
    move.Position = 3000;
    move.Execute = true;
    ASSERT_TRUE(plc.run_until([&] { return move.Done; }, 20s)) << "error " << move.ErrorID;
    plc.run(200ms);
    EXPECT_EQ(axis.status.position, 3000);
}

TEST_F(HardwareAxis, StopsAtALimitSwitchAndLeavesItAgain)
{
    plc.program(
        1, [&] { motor.inputs.positive_limit = motor.increments() > 100'000; }, true);
    move.Position = 50000;
    move.Execute = true;
    ASSERT_TRUE(plc.run_until([&] { return move.Error; }, 10s));
    plc.run(500ms);
    EXPECT_NEAR(axis.status.position, 10000, 200);
    EXPECT_EQ(axis.plcopen_state, plcopen_state::error_stop);
    EXPECT_TRUE(power.Status);

    move.Execute = false;
    MC_Reset_typ reset{.Axis = &axis, .Execute = true};
    const int program = plc.program(2, [&] { plc.call(reset); });
    ASSERT_TRUE(plc.run_until([&] { return reset.Done; }, 10s)) << "error " << reset.ErrorID;
    plc.end_program(program);
    move.Position = 2000;
    move.Execute = true;
    ASSERT_TRUE(plc.run_until([&] { return move.Done; }, 20s)) << "error " << move.ErrorID;
    EXPECT_EQ(axis.status.position, 2000);
}

/// A machine is tried out at the desk: its variables are there, the modules behind them are not.
TEST(SimulatedHardware, NeedsNoModules)
{
    Controller plc;
    AX_HwPv& hardware = plc.variable<AX_HwPv>("gAxis1_HW");
    hardware = {.EncIf1_Typ = ncPXC_ENC16, .DrvIf_Typ = ncPXC_SERVO, .DiDoIf_Typ = ncPXC_DIDO};
    std::strcpy(hardware.EncIf1_PvName, "gEncoder");
    std::strcpy(hardware.DrvIf_PvName, "gDrive");
    std::strcpy(hardware.DiDoIf_PvName, "gInputs");
    plc.variable<pxc_encif16_pv>("gEncoder");
    plc.variable<pxc_drvif16_pv>("gDrive");
    plc.variable<pxc_didoif_pv>("gInputs");
    DRX40AXIS_typ& axis = emulated_axis(plc, "gAxis1", {.parameters = set_hardware_parameters});
    MC_Power_typ power{.Axis = &axis, .Enable = true};
    MC_Home_typ home{.Axis = &axis};
    MC_MoveAbsolute_typ move{
        .Axis = &axis, .Position = 20000, .Velocity = 5000, .Acceleration = 20000, .Deceleration = 20000};
    plc.load({"DRX40MAN", "DRX40PXC", "DRX40_MC"});
    plc.program(2, [&] {
        plc.call(power);
        plc.call(home);
        plc.call(move);
    });
    plc.start();
    ASSERT_TRUE(plc.run_until([&] { return power.Status; }, 10s)) << plc.logbook().text();
    home.Execute = true;
    ASSERT_TRUE(plc.run_until([&] { return home.Done; }, 10s)) << "error " << home.ErrorID;
    move.Execute = true;
    ASSERT_TRUE(plc.run_until([&] { return move.Done; }, 20s)) << "error " << move.ErrorID;
    EXPECT_EQ(axis.status.position, 20000);
    EXPECT_EQ(axis.message.errors, 0);
}

} // namespace
