// The blocks whose job an emulated drive can't do, as `docs/blocks.md` marks them. Each says so with an error: none waits for
// ever, and none reports a success.

#include "coupled_axes.h"

#include "motion_blocks.h"

#include "error_numbers.h"

namespace basic_blocks
{

// Runs blocks one after the other on the real slave axis and compares the error that each ends
// with. `error_of` takes a filled-in block, sets its axis and trigger, waits for the error, takes
// the trigger away and waits until the block has come to rest. A block that hangs or succeeds
// gives 0 and so fails against the expected number. The calls of a test share one axis, so what a
// block leaves behind can disturb the next, and a movement to 100 at the end shows that the axis
// still works.
class BeyondTheEmulation : public CoupledAxes
{
protected:
    /// Triggers the block on the real axis. Returns its error, or 0 when it shows none within two seconds.
    template <class Block>
    int error_of(Block block)
    {
        // The reference points into the function's own copy of the block, the same object that the
        // program calls, so setting it is seen at the next call.
        bool& trigger = trigger_of(block);
        block.Axis = slave;
        trigger = true;
        const int program = use(block);
        // `ErrorID` is read while the trigger is still set, because the block is expected to drop
        // its error afterwards.
        const int error = until([&] { return block.Error; }, std::chrono::seconds(2)) ? block.ErrorID : 0;
        trigger = false;
        // A failure here must not leave the function early: the program still has to be ended
        // below.
        EXPECT_TRUE(until([&] { return !block.Busy && !block.Error; })) << Block::exported_name;
        // The program works on the local block, so it has to end before the function returns and
        // the block is gone.
        plc.end_program(program);
        return error;
    }

private:
    template <class Block>
    static bool& trigger_of(Block& block)
    {
        // Decided at compile time for each block type: the branch not taken is discarded, so a
        // block without `Enable` compiles too. A block that had both inputs would be started by
        // `Execute`.
        if constexpr (requires { block.Execute; })
            return block.Execute;
        else
            return block.Enable;
    }
};

TEST_F(BeyondTheEmulation, BlocksOnAnAxisThatIsReadyEndWithAnErrorAndLeaveItUsable)
{
    // The block gets only the address of this record, so the record lives in the test and not in
    // the temporary block.
    EndlessPosDrxEnc_typ record{};
    EXPECT_EQ(error_of(MC_ReadActualTorque_typ{}), error::parameter_list_failed);
    EXPECT_EQ(error_of(MC_KQ_InitEndlessPosDrxEnc_typ{.Encoder = 2, .DataAddress = &record}),
              error::axis_type_not_supported);
    EXPECT_EQ(error_of(MC_TorqueControl_typ{.Torque = 1, .Velocity = 100}), error::axis_type_not_supported);
    EXPECT_EQ(error_of(MC_KQ_TorqueControl_typ{.Torque = 1, .PosVelocityLimit = 100}),
              error::axis_type_not_supported);
    EXPECT_EQ(error_of(MC_KQ_VelocityControl_typ{
                  .Mode = velocity_control_mode::coefficient_c0, .Acceleration = 100, .Deceleration = 100}),
              error::axis_type_not_supported);
    EXPECT_EQ(error_of(MC_LimitLoad_typ{.Load = 1}), error::axis_type_not_supported);
    EXPECT_EQ(error_of(MC_KQ_LimitLoad_typ{}), error::axis_type_not_supported);
    EXPECT_EQ(error_of(MC_KQ_LimitLoadCam_typ{}), error::axis_type_not_supported);
    EXPECT_EQ(error_of(MC_KQ_BrakeControl_typ{.Command = brake_command::set_up_and_test, .TestTorque = 1}),
              error::input_parameter_invalid);
    EXPECT_EQ(
        error_of(MC_KQ_MechPosDeviationComp_typ{.Parameters = {.Mode = deviation_mode::backlash_by_speed,
                                                               .MaxFlangeChangeSpeed = 100,
                                                               .Backlash = 5}}),
        error::parameter_list_failed);
    EXPECT_EQ(error_of(MC_ReadDigitalInput_typ{.Slot = 2, .InputNumber = 1}), error::input_parameter_invalid);
    EXPECT_EQ(error_of(MC_ReadDigitalOutput_typ{.Slot = 2, .OutputNumber = 1}),
              error::input_parameter_invalid);
    EXPECT_EQ(error_of(MC_WriteDigitalOutput_typ{.Slot = 2, .OutputNumber = 1, .Value = true}),
              error::drive_error);
    EXPECT_EQ(error_of(MC_DigitalCamSwitch_typ{.Switches = {.FirstOnPosition = {10}, .LastOnPosition = {20}},
                                               .Outputs = {.Axis = slave, .Slot = 2, .OutputNumber = 1},
                                               .EnableMask = 1}),
              error::input_parameter_invalid);
    EXPECT_EQ(error_of(MC_KQ_PowerMeter_typ{.Mode = power_meter_mode::drive_mode_1, .IntervalTime = 100}),
              error::axis_type_not_supported);
    EXPECT_EQ(error_of(MC_KQ_InitReceiveNetworkEnc_typ{.Mode = network_encoder_mode::first_type,
                                                       .DeviceName = "Encoder",
                                                       .DataPoint = {"Position"}}),
              error::axis_type_not_supported);

    // No `make_ready` comes first: the axis has to take this movement in the state in which the
    // blocks above have left it.
    move_to(slave, 100);
    EXPECT_EQ(slave.position(), 100);
}

TEST_F(BeyondTheEmulation, SetUpFunctionsEndWithAnErrorAndLeaveTheAxisUsable)
{
    constexpr uint16_t start = setup_command::start;
    // The set-up blocks get an axis without power. The test waits until the axis shows this, since
    // taking `Enable` away is only the request.
    slave.power.Enable = false;
    ASSERT_TRUE(until([&] { return slave.axis->plcopen_state == plcopen_state::disabled; }));
    EXPECT_EQ(error_of(MC_KQ_SetupController_typ{.Command = start, .Parameters = {.Mode = 1}}),
              error::setup_failed);
    EXPECT_EQ(error_of(MC_KQ_SetupInductionMotor_typ{.Command = start, .Parameters = {.Mode = 1}}),
              error::setup_failed);
    EXPECT_EQ(error_of(MC_KQ_SetupSynchronMotor_typ{.Command = start, .Parameters = {.Mode = 1}}),
              error::setup_failed);
    EXPECT_EQ(error_of(MC_KQ_SetupMotorPhasing_typ{.Command = start, .Parameters = {.Mode = 34}}),
              error::setup_failed);
    EXPECT_EQ(error_of(MC_KQ_SetupIsqRipple_typ{.Command = start, .Parameters = {.Mode = 1}}),
              error::setup_failed);
    EXPECT_EQ(error_of(MC_KQ_ConfigPowerStageCheck_typ{}), error::axis_type_not_supported);

    // This test has switched the axis off itself, so it needs power again before it can move.
    make_ready(slave);
    move_to(slave, 100);
    EXPECT_EQ(slave.position(), 100);
}

} // namespace basic_blocks
