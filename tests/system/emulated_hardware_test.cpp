// An emulated drive with real outputs: the test is the servo motor behind the I/O variables.

#include "bench/controller.h"
#include "bench/emulated_axis.h"
#include "motion_blocks.h"
#include "servo_motor.h"

#include <gtest/gtest.h>

using namespace bench;

namespace
{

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

    static void prepare(DRX40AXIS_typ& axis)
    {
        for (uint16_t& setting : axis.digital_inputs.setting)
            setting = input_setting::active_level;
        axis.controller.pos_gain = 50;
        axis.limits.lag_stop = 500;
    }

    Controller plc;
    ServoMotor motor{plc};
    DRX40AXIS_typ& axis = emulated_axis(plc, "gAxis1", {.simulation = "OFF", .parameters = prepare});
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

TEST_F(HardwareAxis, StopsWhenItsModuleDies)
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
}

} // namespace
