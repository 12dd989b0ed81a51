// The second encoder of an emulated drive. The library learns of its homing through a function block in the drive.

#include "homed_axis.h"
#include "servo_motor.h"

#include "parameter_ids.h"
#include "parid_access.h"

using namespace bench;

namespace
{

// Homes the second encoder of an emulated drive and reads its position back. A controller variable
// plays the encoder: a cyclic program copies life sign and time stamp from the motor's encoder
// into it, so it looks alive, while the test itself moves its reference pulse counter. Homing and
// reading use two blocks that share the axis, and both need Execute to fall before they start
// anew.
class SecondEmulatedEncoder : public HomedAxis
{
protected:
    SecondEmulatedEncoder() : HomedAxis({.simulation = "OFF", .parameters = set_motor_parameters})
    {
        AX_HwPv& hardware = plc.variable<AX_HwPv>("gAxis1_HW");
        hardware.EncIf2_Typ = ncPXC_ENC16;
        // Has to be the name of the variable that the member wheel refers to, as the library finds
        // the encoder by it.
        std::strcpy(hardware.EncIf2_PvName, "gWheel");
        wheel.status = 1;
        plc.program(
            1,
            [this] {
                wheel.life_sign = motor.encoder.life_sign;
                wheel.time_stamp = motor.encoder.time_stamp;
            },
            true);
    }

    void start_homing(uint8_t mode, float position)
    {
        // The cycles between let the block see Execute off. Without them the next setting would be
        // no new edge, and the block would keep its old result.
        home_wheel.Execute = false;
        plc.cycles(2, 2);
        home_wheel.HomingMode = mode;
        home_wheel.Position = position;
        home_wheel.Execute = true;
    }

    int32_t wheel_position()
    {
        read.Execute = false;
        plc.cycles(2, 2);
        read.Execute = true;
        // A read that fails is reported but does not end the test, and position_ then still has
        // its former value.
        EXPECT_TRUE(plc.run_until([&] { return read.Done; }, 1s)) << "error " << read.ErrorID;
        return position_;
    }

    ServoMotor motor{plc};
    pxc_encif16_pv& wheel = plc.variable<pxc_encif16_pv>("gWheel");
    MC_KQ_HomeDrxEncoder_typ home_wheel{.Axis = &axis, .Encoder = 2};
    int32_t position_ = 0;
    MC_KQ_ReadParID_typ read{.Axis = &axis,
                             .ParID = parid::encoder2_actual_position,
                             .DataAddress = &position_,
                             .DataType = any_data_type};
};

TEST_F(SecondEmulatedEncoder, IsHomedAtOnceOrAtItsReferencePulse)
{
    use(home_wheel);
    use(read);
    // In this mode the homing is done without any pulse, since the counter has not moved yet.
    start_homing(1, 1234);
    ASSERT_TRUE(done(home_wheel)) << "error " << home_wheel.ErrorID;
    EXPECT_EQ(wheel_position(), 1234);

    // This mode waits for the pulse. After 200 ms the block must still be busy, which shows that
    // the result of the first homing is not taken for it.
    start_homing(5, -500);
    plc.run(200ms);
    EXPECT_TRUE(home_wheel.Busy) << "the first homing does not count for the second";
    // The change of the counter is the pulse; the value itself does not matter.
    wheel.mark_counter++;
    ASSERT_TRUE(done(home_wheel)) << "error " << home_wheel.ErrorID;
    EXPECT_EQ(wheel_position(), -500);
    EXPECT_EQ(axis.message.errors + axis.message.warnings, 0);
}

} // namespace
