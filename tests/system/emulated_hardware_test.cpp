// An emulated drive with real outputs: the test is the servo motor behind the I/O variables.

#include "bench/controller.h"
#include "bench/emulated_axis.h"
#include "emulation_hardware.h"
#include "motion_blocks.h"

#include <cstring>
#include <gtest/gtest.h>

using namespace bench;

namespace
{

constexpr double highest_speed = 100'000;  ///< units/s at the highest set value
constexpr double increments_per_unit = 10; ///< 10000 a revolution, which is 1000 units
constexpr double cycle = 0.001;            ///< s

/// A motor that turns as fast as its set value says, with the modules that connect it.
class ServoMotor
{
public:
    explicit ServoMotor(Controller& plc)
        : drive(plc.variable<pxc_drvif16_pv>("gDrive")), encoder(plc.variable<pxc_encif16_pv>("gEncoder")),
          inputs(plc.variable<pxc_didoif_pv>("gInputs")), clock_(plc.clock())
    {
        AX_HwPv& hardware = plc.variable<AX_HwPv>("gAxis1_HW");
        hardware = {.EncIf1_Typ = ncPXC_ENC16, .DrvIf_Typ = ncPXC_SERVO, .DiDoIf_Typ = ncPXC_DIDO};
        std::strcpy(hardware.EncIf1_PvName, "gEncoder");
        std::strcpy(hardware.DrvIf_PvName, "gDrive");
        std::strcpy(hardware.DiDoIf_PvName, "gInputs");
        drive.drive_ok = encoder.status = inputs.drive_ready = 1;
        plc.program(
            1, [this] { turn(); }, true);
    }

    pxc_drvif16_pv& drive;
    pxc_encif16_pv& encoder;
    pxc_didoif_pv& inputs;
    bool connected = true; ///< the drive's module is alive

private:
    void turn()
    {
        life_sign_++;
        if (connected)
            drive.life_sign = life_sign_;
        encoder.life_sign = life_sign_;
        std::memset(inputs.life_sign, life_sign_, sizeof inputs.life_sign);
        increments_ += drive.set_value / 32767.0 * highest_speed * cycle * increments_per_unit;
        encoder.counter = uint16_t(int64_t(increments_));
        encoder.time_stamp = uint16_t(clock_.io_time());
    }

    Clock& clock_;
    uint8_t life_sign_ = 0;
    double increments_ = 0;
};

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
