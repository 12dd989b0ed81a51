/*
 * Checks the blocks that switch an axis on and off, stop it, reset it and show its condition. The
 * tests set the fields that the drive would report, such as `controller.on` and `axis.movement`,
 * and then call a block or let the manager cycle. What comes out is read from the outputs, from
 * `object.axisState` and from the stop fields of the axis record. Blocks share the axis through
 * `object.command` and its token, so a test can play another block by changing these by hand.
 */
#include "actions.h"
#include "library_test.h"

#include <limits>

using namespace motion_library;

namespace
{

// Begins with an axis that is off, unlike the other fixtures, whose axis is on and at standstill.
class PowerTest : public LibraryTest
{
protected:
    // The three fields belong together: an axis whose controller is on without `poweredByLibrary`,
    // for example, is a case with a test of its own.
    PowerTest()
    {
        axis.controller.on = 0;
        object.poweredByLibrary = 0;
        object.axisState = state_disabled;
    }
    MC_Power_typ power = {.Axis = &axis, .Enable = true};
};

TEST_F(PowerTest, SwitchesOnAndOff)
{
    ASSERT_TRUE(call_until(MC_Power, power, [&] { return power.Status; }));
    EXPECT_EQ(manager.commands.back().subject, ncCONTROLLER);
    EXPECT_EQ(object.axisState, state_standstill);
    EXPECT_EQ(object.poweredByLibrary, 1);

    MC_Power_typ second = {.Axis = &axis, .Enable = true};
    // The first block still has `Enable` set, and a second one must not be able to switch the axis
    // as well.
    MC_Power(&second);
    EXPECT_EQ(second.ErrorID, 29238);

    power.Enable = false;
    ASSERT_TRUE(call_until(MC_Power, power, [&] { return !power.Busy; }));
    EXPECT_EQ(object.axisState, state_disabled);
    EXPECT_FALSE(power.Status);
    EXPECT_EQ(axis.controller.on, 0);
    uint8_t* lock = &manager.object(axis).axis_record->stop_lock;
    // Switching off must not leave the stop lock behind.
    EXPECT_EQ(*lock, 0);
}

TEST_F(PowerTest, AxisStopsBeforeItIsSwitchedOff)
{
    ASSERT_TRUE(call_until(MC_Power, power, [&] { return power.Status; }));
    // Makes the axis look as if it were moving; an empty `movement` means that it stands.
    axis.movement = {ncSETUP, 0};
    power.Enable = false;
    MC_Power(&power);
    EXPECT_EQ(object.axisState, state_stopping);
    // The controller is needed to brake, so it stays on and `Status` stays true until the axis
    // stands.
    EXPECT_TRUE(power.Status);
    EXPECT_EQ(manager.object(axis).axis_record->stop_mode, stop_mode::quickstop);

    axis.controller.on = 0; // a drive may show that before it shows that the axis stands
    MC_Power(&power);
    EXPECT_TRUE(power.Status) << "a command to the brake would be refused";
    EXPECT_TRUE(call_until(MC_Power, power, [&] { return !power.Status; }));
    EXPECT_EQ(object.axisState, state_disabled);
}

TEST_F(PowerTest, SwitchesOffAnAxisThatSomebodyElseHasSwitchedOn)
{
    axis.controller.on = 1;
    // This block has not switched the axis on and sees no falling `Enable` either. Its first call
    // with `Enable` off is enough.
    power.Enable = false;
    MC_Power(&power);
    manager.cycle();
    EXPECT_EQ(axis.controller.on, 0);
}

/// `Status` promises that the axis can move, whoever has switched its controller on.
TEST_F(PowerTest, TakesOverAnAxisThatIsOnAlready)
{
    axis.controller.on = 1;
    MC_Power(&power);
    EXPECT_TRUE(power.Status);
    EXPECT_TRUE(manager.commands.empty());
    EXPECT_EQ(object.axisState, state_standstill);
    // A movement is the proof: without `poweredByLibrary` it would be refused with 29207, even
    // though the controller is on.
    MC_MoveVelocity_typ move = {.Axis = &axis, .Velocity = 10, .Execute = true};
    MC_MoveVelocity(&move);
    EXPECT_EQ(move.ErrorID, 0);
    EXPECT_EQ(manager.lists.size(), 1U);
}

TEST_F(PowerTest, ReportsADriveThatIsNotReady)
{
    axis.controller.ready = 0;
    for (int i = 0; i < 7000; ++i) {
        MC_Power(&power);
        ASSERT_FALSE(power.Error);
        // The test moves the clock itself and runs no cycle. The last call in the loop sees
        // 6,999,000 since the first one and still waits; the call behind the loop sees 7,000,000
        // and gives up.
        manager.nc_list.cycle_time_stamp += 1000;
    }
    EXPECT_TRUE(manager.commands.empty());
    MC_Power(&power);
    EXPECT_EQ(power.ErrorID, 29203);
    EXPECT_EQ(manager.commands.size(), 1U); // the drive says why
    EXPECT_EQ(object.axisState, state_error_stop);
}

TEST_F(PowerTest, FallenControllerIsAnError)
{
    ASSERT_TRUE(call_until(MC_Power, power, [&] { return power.Status; }));
    axis.controller.on = 0;
    // The cycle notices that the controller has dropped and sets the state, before the block is
    // called and reports it.
    manager.cycle();
    EXPECT_EQ(object.axisState, state_error_stop);
    MC_Power(&power);
    EXPECT_EQ(power.ErrorID, 29209);
    EXPECT_FALSE(power.Status);
    // Taking `Enable` away does not clear the error stop; `MC_Reset` does, and it leads to
    // disabled because the controller is off.
    power.Enable = false;
    MC_Power(&power);
    EXPECT_EQ(object.axisState, state_error_stop);
    MC_Reset_typ reset = {.Axis = &axis, .Execute = true};
    ASSERT_TRUE(call_until(MC_Reset, reset, [&] { return reset.Done; }));
    EXPECT_EQ(object.axisState, state_disabled);
}

TEST_F(PowerTest, VirtualAxisNeedsNoDrive)
{
    // The constructor has prepared the real axis, so the virtual one has to be switched off here.
    vax.controller.on = 0;
    manager.library_object(vax).poweredByLibrary = 0;
    power.Axis = &vax;
    ASSERT_TRUE(call_until(MC_Power, power, [&] { return power.Status; }));
    power.Enable = false;
    ASSERT_TRUE(call_until(MC_Power, power, [&] { return !power.Busy; }));
    EXPECT_EQ(vax.controller.on, 0);
    // A real axis ends up disabled; the virtual one returns to standstill even with its controller
    // off.
    EXPECT_EQ(manager.library_object(vax).axisState, state_standstill);
}

/// Another block's movement was on its way when the stop was sent, and starts after it.
TEST_F(PowerTest, VirtualAxisIsSwitchedOffThoughAMovementStartsMeanwhile)
{
    McObj& virtual_object = manager.library_object(vax);
    power.Axis = &vax;
    ASSERT_TRUE(call_until(MC_Power, power, [&] { return power.Status; }));
    power.Enable = false;
    vax.movement = {ncSETUP, 0};
    MC_Power(&power);
    manager.cycle();
    // The first stop has been sent by now. The state and the block number of a movement are set by
    // hand, as if its list had arrived behind that stop.
    vax.movement = {ncSETUP, 0};
    virtual_object.axisState = state_continuous_motion;
    virtual_object.command.fb_id = 35;
    // The first stop must not be taken for the second one, which is what this test waits for.
    manager.commands.clear();
    ASSERT_TRUE(call_until(MC_Power, power, [&] { return !manager.commands.empty(); }));
    EXPECT_EQ(manager.commands.back().action, ncSTOP);
    EXPECT_EQ(virtual_object.axisState, state_stopping);
    vax.movement = {};
    ASSERT_TRUE(call_until(MC_Power, power, [&] { return !power.Busy; }));
    EXPECT_EQ(vax.controller.on, 0);
}

/// The drive stops the axis in the very cycle in which it is switched off, as in an emergency stop.
TEST_F(PowerTest, VirtualAxisIsNotLeftInStoppingByAnErrorOnItsWayOff)
{
    McObj& virtual_object = manager.library_object(vax);
    power.Axis = &vax;
    ASSERT_TRUE(call_until(MC_Power, power, [&] { return power.Status; }));
    power.Enable = false;
    vax.movement = {ncSETUP, 0};
    MC_Power(&power);
    // The error overwrites the stopping state while the block is still waiting for the axis to
    // stand.
    virtual_object.axisState = state_error_stop;
    vax.movement = {};
    ASSERT_TRUE(call_until(MC_Power, power, [&] { return !power.Busy; }));
    MC_Reset_typ reset = {.Axis = &vax, .Execute = true};
    ASSERT_TRUE(call_until(MC_Reset, reset, [&] { return reset.Done; }));
    // The reset would lead back to stopping if the power block had kept its hold on the axis, and
    // nobody would be left to release it.
    EXPECT_EQ(virtual_object.axisState, state_standstill);
}

class StopTest : public LibraryTest
{
protected:
    MC_Stop_typ stop = {.Axis = &axis, .Deceleration = 500, .Execute = true};
};

TEST_F(StopTest, HoldsTheAxisWhileExecuteIsSet)
{
    axis.movement = {ncSETUP, 0};
    MC_Stop(&stop);
    EXPECT_EQ(object.axisState, state_stopping);
    // A deceleration was given, so the stop uses it; compare the quick stop of `MC_Power`.
    EXPECT_EQ(manager.object(axis).axis_record->stop_mode, stop_mode::deceleration);
    EXPECT_EQ(manager.object(axis).axis_record->stop_decel, 500);
    ASSERT_TRUE(call_until(MC_Stop, stop, [&] { return stop.Done; }));
    // The axis stands by now, but `Execute` is still set: `Done` and the stopping state have to
    // last through further cycles.
    manager.cycle(3);
    MC_Stop(&stop);
    EXPECT_TRUE(stop.Done);
    EXPECT_EQ(object.axisState, state_stopping);

    MC_Stop_typ second = {.Axis = &axis, .Execute = true};
    MC_Stop(&second);
    EXPECT_EQ(second.ErrorID, 29207);
    // The values of the movement do not matter, since the state refuses it with 29207 first.
    MC_MoveAbsolute_typ move = {.Axis = &axis, .Execute = true};
    MC_MoveAbsolute(&move);
    EXPECT_EQ(move.ErrorID, 29207);

    stop.Execute = false;
    MC_Stop(&stop);
    EXPECT_FALSE(stop.Done);
    EXPECT_EQ(object.axisState, state_standstill);
    // The sum of the bits is 0 only if all four numbers are, so neither an owner nor a claim is
    // left.
    EXPECT_EQ(object.command.fb_id | object.command.token | object.claim.fb_id | object.claim.token, 0);
}

TEST_F(StopTest, SecondStopIsRefusedWhateverTheTokenIs)
{
    object.command.token = 255; // the next one is not 0, the token of a new block
    MC_Stop(&stop);
    // This block has token 0. If the running stop had wrapped from 255 to 0 as well, the second
    // one would take the stop for its own.
    MC_Stop_typ second = {.Axis = &axis, .Execute = true};
    MC_Stop(&second);
    EXPECT_EQ(second.ErrorID, 29207);
}

TEST_F(StopTest, DriveMaySwitchItsControllerOff)
{
    object.plcopen.stopMode = 2;
    // The stop mode selects this configuration, and it leaves the controller off after the stop.
    axis.stop.config[2].controller_after = 0;
    MC_Stop(&stop);
    EXPECT_EQ(axis.stop.config_index, 2);
    EXPECT_EQ(manager.object(axis).axis_record->stop_mode, stop_mode::configuration);
    manager.cycle(2);
    MC_Stop(&stop);
    // The axis stands, but the stop includes switching the controller off, and that has not
    // happened yet.
    EXPECT_FALSE(stop.Done);
    axis.controller.on = 0;
    MC_Stop(&stop);
    EXPECT_TRUE(stop.Done);
    stop.Execute = false;
    MC_Stop(&stop);
    // With the controller off, releasing the stop leads to disabled and not to standstill.
    EXPECT_EQ(object.axisState, state_disabled);
}

TEST_F(StopTest, SwitchingOffAbortsAStop)
{
    axis.movement = {ncSETUP, 0};
    MC_Stop(&stop);
    // Plays another block that takes the axis over; its number returns as the last one of the
    // event.
    object.command.fb_id = 37;
    ++object.command.token;
    MC_Stop(&stop);
    EXPECT_TRUE(stop.CommandAborted);
    EXPECT_EQ(manager.events.back(), (BlockEvent{0xFFBF, 49, 37}));

    object.command.fb_id = 31; // switched on again and homed: by chance with the token of the stop
    object.command.token = stop.Token;
    MC_Stop(&stop);
    // The abort has to be remembered. A fresh comparison with `object.command` would find the own
    // token again and show `Done`.
    EXPECT_TRUE(stop.CommandAborted);
    EXPECT_FALSE(stop.Done);
}

/// An error in the middle of a stop: after the reset, the axis belongs to `MC_Stop` again, unless it is off.
TEST_F(StopTest, HoldsTheAxisAfterAReset)
{
    // The round with the controller on comes first, since the other one leaves it off and a stop
    // could not begin the same way.
    for (const bool controller_on : {true, false}) {
        SCOPED_TRACE(controller_on);
        // The same block serves both rounds and has its `Execute` off after the first.
        stop.Execute = true;
        ASSERT_TRUE(call_until(MC_Stop, stop, [&] { return stop.Done; }));
        object.axisState = state_error_stop;
        axis.controller.on = controller_on;
        MC_Reset_typ reset = {.Axis = &axis, .Execute = true};
        ASSERT_TRUE(call_until(MC_Reset, reset, [&] { return reset.Done; }));
        EXPECT_EQ(object.axisState, controller_on ? state_stopping : state_disabled);
        MC_Stop(&stop);
        EXPECT_EQ(stop.Done, controller_on);
        // Without the controller nothing holds the axis, so the block has to admit that it has
        // lost it.
        EXPECT_EQ(stop.CommandAborted, !controller_on);
        stop.Execute = false;
        MC_Stop(&stop);
        EXPECT_EQ(object.axisState, controller_on ? state_standstill : state_disabled);
    }
}

class StatusTest : public LibraryTest
{};

TEST_F(StatusTest, OverrideIsWrittenWithinItsRange)
{
    // A factor of 1 is 10000 in the drive: 1.5 becomes 15000 and 0.0001 becomes 1. The factors go
    // up to 2. A velocity factor of 0 is accepted and holds the axis, while an acceleration factor
    // of 0 is refused.
    struct
    {
        float velocity, acceleration;
        uint16_t error, speed_word, accel_word;
    } const cases[] = {
        {1.5F, 0.5F, 0, 15000, 5000}, {0, 2, 0, 0, 20000},
        {2, 0.0001F, 0, 20000, 1},    {1, 0, 29217, 0, 0},
        {2.0001F, 1, 29217, 0, 0},    {std::numeric_limits<float>::quiet_NaN(), 1, 29217, 0, 0},
    };
    for (const auto& c : cases) {
        MC_SetOverride_typ override = {
            .Axis = &axis, .VelFactor = c.velocity, .AccFactor = c.acceleration, .Enable = true};
        MC_SetOverride(&override);
        EXPECT_EQ(override.ErrorID, c.error);
        EXPECT_EQ(override.Enabled, c.error == 0);
        if (c.error == 0) {
            EXPECT_EQ(axis.basis_move.speed_override, c.speed_word);
            EXPECT_EQ(axis.basis_move.accel_override, c.accel_word);
        }
    }
    object.axisState = state_cyclic_without_override;
    MC_SetOverride_typ override = {.Axis = &axis, .VelFactor = 0.5F, .AccFactor = 0.5F, .Enable = true};
    MC_SetOverride(&override);
    // In this state the drive gets the neutral 10000, and the factor of 0.5 is kept in the
    // library's own object.
    EXPECT_EQ(axis.basis_move.speed_override, 10000);
    EXPECT_FLOAT_EQ(object.velocityOverride, 0.5F);
}

TEST_F(StatusTest, UnknownStateIsAnErrorOnlyWhileItLasts)
{
    MC_ReadStatus_typ status = {.Axis = &axis, .Enable = true};
    MC_ReadStatus(&status);
    EXPECT_TRUE(status.Valid && status.StandStill);
    object.axisState = state_other;
    MC_ReadStatus(&status);
    EXPECT_EQ(status.ErrorID, 29218);
    EXPECT_FALSE(status.Valid || status.StandStill);
    object.axisState = state_cam_automat;
    // The error goes as soon as the state is known again, without a new edge of `Enable`.
    MC_ReadStatus(&status);
    EXPECT_TRUE(status.Valid && status.SynchronizedMotion);
    EXPECT_FALSE(status.Error);
}

TEST_F(StatusTest, ShowsPositionAndSpeedInUserUnits)
{
    set_period_and_units(object.modulo, 3600, 10);
    axis.status = {.position = 3650, .speed = -25};
    // The cycle takes the new position over into the library. 3650 is 50 inside the second period,
    // and with 10 units this is shown as 5.
    manager.cycle();
    MC_ReadActualPosition_typ position = {.Axis = &axis, .Enable = true};
    MC_ReadActualVelocity_typ velocity = {.Axis = &axis, .Enable = true};
    MC_ReadActualPosition(&position);
    MC_ReadActualVelocity(&velocity);
    EXPECT_FLOAT_EQ(position.Position, 5);
    EXPECT_FLOAT_EQ(velocity.Velocity, -2.5F);

    axis.network.initialised = 0;
    MC_ReadActualVelocity(&velocity);
    EXPECT_EQ(velocity.ErrorID, 29265);
    EXPECT_EQ(velocity.Velocity, 0);
    velocity.Enable = false;
    MC_ReadActualVelocity(&velocity);
    EXPECT_FALSE(velocity.Error);

    // This one is called again when the drive is back, before the library has its new position.
    manager.cycle(2);
    axis.network.initialised = 1;
    MC_ReadActualPosition(&position);
    EXPECT_FALSE(position.Valid);
}

TEST_F(StatusTest, TorqueComesWithTheCyclicData)
{
    MC_ReadActualTorque_typ torque = {.Axis = &axis, .Enable = true};
    // The first use has to ask the drive for the torque with a list, so it takes more than one
    // call.
    ASSERT_TRUE(call_until(MC_ReadActualTorque, torque, [&] { return torque.Valid; }));
    EXPECT_EQ(manager.lists.back().value<uint16_t>(236), 277);
    const float value = 2.5F;
    // The value lies at byte 2 of the cyclic data, where a float need not be aligned, so it is
    // copied byte by byte.
    std::memcpy(manager.node().cyclic[0].from_drive.data + 2, &value, sizeof(value));
    manager.cycle();
    MC_ReadActualTorque(&torque);
    EXPECT_EQ(torque.Torque, 2.5F);

    manager.lists.clear();
    torque.Enable = false;
    MC_ReadActualTorque(&torque);
    EXPECT_EQ(torque.Torque, 0);
    torque.Enable = true;
    MC_ReadActualTorque(&torque);
    // The drive still sends the torque from the first time, so the value is valid in the same call
    // and no second list goes out.
    EXPECT_TRUE(torque.Valid);
    EXPECT_TRUE(manager.lists.empty());

    MC_ReadActualTorque_typ on_virtual = {.Axis = &vax, .Enable = true};
    MC_ReadActualTorque(&on_virtual);
    EXPECT_EQ(on_virtual.ErrorID, 29235);
}

} // namespace
