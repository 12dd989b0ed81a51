// An emulated drive with real outputs: the test is the servo motor behind the I/O variables.

#include "homed_axis.h"
#include "servo_motor.h"

using namespace bench;

namespace
{

class AxisWithIo : public HomedAxis
{
protected:
    explicit AxisWithIo(const char* simulation)
        : HomedAxis({.simulation = simulation, .parameters = set_motor_parameters})
    {
        move.Velocity = 5000;
        move.Acceleration = move.Deceleration = 20'000;
    }

    void SetUp() override
    {
        HomedAxis::SetUp();
        use(move);
    }
};

class HardwareAxis : public AxisWithIo
{
protected:
    HardwareAxis() : AxisWithIo("OFF") {}

    ServoMotor motor{plc};
};

TEST_F(HardwareAxis, DrivesTheMotorToItsTarget)
{
    move_to(20000);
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
    acknowledge_errors();
    power.Enable = true;
    ASSERT_TRUE(plc.run_until([&] { return power.Status; }, 10s)) << "error " << power.ErrorID;
    move_to(3000);
    plc.run(200ms);
    EXPECT_EQ(axis.status.position, 3000);
}

/// The main contactor is still off, and the operator acknowledges the error before he switches on anew.
TEST_F(HardwareAxis, SwitchesOnAnewBehindAnAcknowledgedError)
{
    power.Enable = false;
    plc.run(100ms);
    motor.inputs.drive_ready = 0;
    power.Enable = true;
    ASSERT_TRUE(plc.run_until([&] { return axis.message.errors != 0; }, 10s));
    motor.inputs.drive_ready = 1;
    acknowledge_errors();
    power.Enable = false;
    EXPECT_FALSE(plc.run_until([&] { return power.Status; }, 100ms)) << "a homing would start on it";
    power.Enable = true;
    EXPECT_TRUE(plc.run_until([&] { return power.Status; }, 1s)) << "error " << power.ErrorID;
}

/// The main contactor closes when the operator has switched off again.
TEST_F(HardwareAxis, StaysOffWhenItsPowerComesTooLate)
{
    power.Enable = false;
    plc.run(100ms);
    motor.inputs.drive_ready = 0;
    power.Enable = true;
    plc.run(100ms);
    power.Enable = false;
    EXPECT_FALSE(plc.run_until([&] { return power.Status; }, 100ms)) << "a homing would start on it";
    motor.inputs.drive_ready = 1;
    EXPECT_FALSE(plc.run_until([&] { return axis.controller.on != 0; }, 100ms)) << "its brake would open";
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
    acknowledge_errors();
    move_to(2000);
    EXPECT_EQ(axis.status.position, 2000);
}

/// A machine is tried out at the desk: its variables are there, the modules behind them are not.
class SimulatedHardware : public AxisWithIo
{
protected:
    SimulatedHardware() : AxisWithIo("STANDARD")
    {
        assign_io_variables(plc);
        plc.variable<pxc_encif16_pv>("gAxis1Encoder");
        plc.variable<pxc_drvif16_pv>("gAxis1Drive");
        plc.variable<pxc_didoif_pv>("gAxis1Inputs");
        home.HomingMode = home_mode::from_axis_structure;
    }
};

TEST_F(SimulatedHardware, NeedsNoModules)
{
    move_to(20000);
    EXPECT_EQ(axis.status.position, 20000);
    EXPECT_EQ(axis.message.errors, 0);
}

} // namespace
