/*
 * Exercises the holding brake of a drive through the motion blocks: configuring it, switching it,
 * testing it, and refusing commands that come in the wrong state. The first tests build their own
 * controller with an emulated or simulated drive; the later ones share a fixture with a servo
 * axis. There the test plays the part of the drive by setting the brake status, and compares the
 * entries the blocks have written with an expected list. Configuration needs the controller of the
 * axis off, while a brake test runs with it on and holds the axis in Homing.
 */
#include "servo_axis.h"

#include "support/polling_display.h"

#include "brake.h"
#include "drive_state.h"
#include "parid_access.h"

namespace torque_and_brake::brake
{

// Bits of the brake status. A test goes on while the first is set; the second without the first
// ends it with an error, and neither means that it passed.
constexpr uint32_t test_running = 0x8, test_failed = 0x10;

TEST(EmulatedBrake, IsConfiguredSwitchedAndRead)
{
    bench::Controller plc;
    DRX40AXIS_typ& axis = bench::emulated_axis(plc, "gAxis");
    plc.load({"DRX40MAN", "DRX40PXC", "DRX40_MC"});
    plc.start();
    ASSERT_TRUE(plc.run_until([&] { return axis.plcopen_state == plcopen_state::disabled; }, 10s));
    // Calls the block once with Execute at FALSE, so that a block used before gets a new edge. The
    // result is 0 when it is done, its error number when it fails, and -1 when neither comes
    // within 500 calls.
    const auto execute = [&](auto& block) {
        block.Execute = false;
        plc.in_cycle(2, [&] { plc.call(block); });
        block.Execute = true;
        for (int call = 0; call < 500 && !block.Done && !block.Error; ++call)
            plc.in_cycle(2, [&] { plc.call(block); });
        return block.Done ? 0 : block.Error ? block.ErrorID : -1;
    };

    MC_KQ_BrakeControl_typ control{.Axis = &axis, .Command = brake_command::configure};
    // The mode is 76, plus 1 if the first flag is set, plus 2 if the second is not. With TRUE and
    // FALSE this gives 79.
    const struct
    {
        bool follows_controller, locked_while_on;
        int mode;
    } configurations[] = {{false, true, 76}, {true, true, 77}, {false, false, 78}, {true, false, 79}};
    for (const auto& row : configurations) {
        control.BrakeConfig = {.Flag = {row.follows_controller, row.locked_while_on, true, true},
                               .FilterTime = 5};
        ASSERT_EQ(execute(control), 0);
        uint16_t mode = 0;
        MC_KQ_ReadParID_typ read{.Axis = &axis,
                                 .ParID = parid::motor_holding_brake_mode,
                                 .DataAddress = &mode,
                                 .DataType = any_data_type};
        ASSERT_EQ(execute(read), 0);
        EXPECT_EQ(mode, row.mode);
    }

    MC_KQ_BrakeOperation_typ operation{.Axis = &axis};
    control.Command = brake_command::read_status;
    for (const uint8_t command : {brake_command::release, brake_command::engage}) {
        operation.Command = command;
        ASSERT_EQ(execute(operation), 0);
        plc.run(1100ms); // the brake takes a second
        ASSERT_EQ(execute(control), 0);
        // The status is true for a released brake and false for an engaged one.
        EXPECT_EQ(control.BrakeStatus, command == brake_command::release);
    }
    control.Command = brake_command::set_up_test;
    EXPECT_EQ(execute(control), error::input_parameter_invalid);
    plc.stop();
}

/// A program sets its drives up in its first cycles, when none of them is up.
TEST(EmulatedBrake, IsConfiguredByABlockThatWaitsForTheDrive)
{
    bench::Controller plc;
    DRX40AXIS_typ& axis = bench::emulated_axis(plc, "gAxis");
    plc.load({"DRX40MAN", "DRX40PXC", "DRX40_MC"});
    // Execute is TRUE from the very first call and gives no second edge, so the block has to hold
    // the command until the drive is there.
    MC_KQ_BrakeControl_typ control{.Axis = &axis, .Command = brake_command::configure, .Execute = true};
    MC_KQ_Simulation_typ simulation{.Axis = &axis, .Mode = simulation_mode::on, .Execute = true};
    plc.program(1, [&] {
        plc.call(control);
        plc.call(simulation);
    });
    plc.start();
    // Both blocks are awaited together, as neither may keep the other from its turn.
    EXPECT_TRUE(plc.run_until([&] { return control.Done && simulation.Done; }, 10s))
        << control.ErrorID << ", " << simulation.ErrorID;
    plc.stop();
}

/// Nobody expects that a load falls when the errors are acknowledged.
TEST(HangingLoad, IsHeldWhenADriveComesUpWithAnError)
{
    // In the first pass the release is requested before the drive is up, in the second when the
    // drive already has its error.
    for (const bool in_first_cycle : {true, false}) {
        SCOPED_TRACE(in_first_cycle ? "released by a program that sets up its axes" : "released later");
        bench::Controller plc;
        bench::PlkBus& bus = plc.bus("IF1", 1ms);
        bench::SimulatedDrive& drive = bus.drive(3);
        DRX40AXIS_typ& axis = bench::powerlink_axis(plc, "gAxis", bus, 3);
        MC_KQ_BrakeOperation_typ operation{.Axis = &axis, .Command = brake_command::release};
        MC_KQ_BrakeControl_typ control{.Axis = &axis, .Command = brake_command::release};
        MC_Reset_typ reset{.Axis = &axis};
        plc.load({"DRX40MAN", "DRX40PXC", "DRX40_MC"});
        plc.program(2, [&] {
            plc.call(operation);
            plc.call(control);
            plc.call(reset);
        });
        plc.start();
        operation.Execute = control.Execute = in_first_cycle;
        ASSERT_TRUE(plc.run_until([&] { return axis.network.initialised != 0; }, 60s));
        drive.raise_error(4007);
        plc.run(100ms);
        // This is an edge in the second pass only; in the first the inputs have been TRUE since
        // the start.
        operation.Execute = control.Execute = true;
        plc.run(100ms);
        EXPECT_EQ(operation.ErrorID, error::axis_state_not_allowed);
        EXPECT_EQ(control.ErrorID, error::axis_state_not_allowed);
        reset.Execute = true;
        EXPECT_TRUE(plc.run_until([&] { return reset.Done; }, 5s)) << reset.ErrorID;
        plc.run(1s);
        // The second after the reset gives a command that was merely put off the time to come
        // through. The drive must not have received any.
        EXPECT_EQ(drive.written(parid::motor_holding_brake_command), 0);
        plc.stop();
    }
}

struct Brake : ServoAxis
{
    // Brings the axis into a running brake test. The status is set before the block starts, or its
    // first look at the drive would find the test finished.
    void start_test()
    {
        drive.set(parid::motor_holding_brake_status, test_running);
        test.Execute = false;
        // One call with Execute at FALSE makes the next TRUE an edge, also when the block has been
        // used before.
        calls(1);
        test.Execute = true;
        ASSERT_TRUE(until([&] { return axis.plcopen_state == plcopen_state::homing; })) << test.ErrorID;
    }
    // Waits for the end of the test: 0 if it passed, the error number if not, -1 if the block
    // stays busy.
    int result()
    {
        return until([&] { return !test.Busy; }) ? test.ErrorID : -1;
    }

    // TestDuration is left at 0 here, for which the block puts in a value of its own.
    MC_KQ_BrakeControl_typ test{.Axis = &axis,
                                .Command = brake_command::set_up_and_test,
                                .TestTorque = 3,
                                .PositionErrorLimit = 0.5F,
                                .TestModeFlag = 1};
};

TEST_F(Brake, IsTestedUntilTheDriveIsDone)
{
    use(test);
    drive.set<uint16_t>(parid::motor_holding_brake_mode, 77);
    start_test();
    // The command in 86 comes last, after the values it depends on. The 0.1 in 1266 stands in for
    // the missing duration, and 512 is added to the mode 77 that the drive already had.
    EXPECT_EQ(written(), (Entries{{14, 3.F}, {15, 0.5F}, {1266, 0.1F}, {90, 512 + 77}, {86, 1}}));
    const size_t before = drive.requests().size();
    plc.run(1s);
    // Two requests make one look at the status, so the block asks every 50 to 100 ms and leaves
    // the channel free for others.
    const size_t polls = (drive.requests().size() - before) / 2;
    EXPECT_TRUE(polls >= 10 && polls <= 20) << polls;
    EXPECT_FALSE(takes_a_move());

    // The position error is set before the status clears, because the block may read it as soon as
    // it sees the end.
    drive.set(parid::motor_holding_brake_max_position_error, 2);
    drive.set(parid::motor_holding_brake_status, 0);
    ASSERT_EQ(result(), 0);
    EXPECT_TRUE(test.Done);
    EXPECT_EQ(test.MaxPositionError, 2);
    EXPECT_TRUE(takes_a_move());
}

TEST_F(Brake, ATestThatFailsOrIsInterruptedLeavesHoming)
{
    use(test);
    // Each row ends the test in another way. The state tells whether the axis is free again,
    // switched off or held by an error.
    const struct
    {
        const char* name;
        std::function<void()> event;
        int error, state;
    } cases[] = {
        {"slips", [&] { drive.set(parid::motor_holding_brake_status, test_failed); },
         error::brake_test_failed, plcopen_state::standstill},
        {"status refused", [&] { drive.refuse(parid::motor_holding_brake_status, value_refused, 0, 1); },
         error::parameter_list_failed, plcopen_state::standstill},
        {"stopped", [&] { execute(MC_Stop_typ{}); }, error::aborted_by_other_block,
         plcopen_state::standstill},
        {"switched off", [&] { switch_off(); }, error::aborted_by_other_block, plcopen_state::disabled},
        {"drive error", [&] { drive.raise_error(4007); }, error::drive_error, plcopen_state::error_stop},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.name);
        start_test();
        row.event();
        EXPECT_EQ(result(), row.error);
        EXPECT_EQ(state(), row.state);
        if (row.state == plcopen_state::error_stop) {
            // The error of the drive has not switched its controller off here, and the block names
            // that as its reason.
            EXPECT_EQ(execute(MC_KQ_BrakeOperation_typ{}), error::brake_controller_is_on);
        }
        // Reset and power bring the axis back to where the next row begins; for the rows that end
        // in Standstill they change little.
        execute(MC_Reset_typ{});
        switch_on();
        EXPECT_TRUE(takes_a_move());
    }
}

TEST_F(Brake, ConfigurationKeepsTheModeOfTheTest)
{
    MC_KQ_BrakeControl_typ configure{.Command = brake_command::configure, .BrakeConfig = {.FilterTime = 7}};
    // The controller is on at the start of the fixture, and the configuration may not be changed
    // then.
    EXPECT_EQ(execute(configure), error::axis_state_not_allowed);
    switch_off();
    // The last four flags do not lie in the order of their bits: 4 and 5 belong to bits 6 and 7,
    // and 6 and 7 to bits 4 and 5.
    const int bit_of_flag[] = {0, 1, 2, 3, 6, 7, 4, 5};
    for (int flag = 0; flag < 8; ++flag) {
        // Bits 0 to 7 are set beforehand to show that the block writes them anew. Of the two
        // above, 0x200 belongs to the test and has to stay, 0x400 has to go.
        drive.set<uint16_t>(parid::motor_holding_brake_mode, 0x6FF);
        configure.BrakeConfig = {.FilterTime = 7, .HighModeBits = 1};
        configure.BrakeConfig.Flag[flag] = true;
        ASSERT_EQ(execute(configure), 0);
        // 0x34E is the mode without any flag: 0x200 kept, 0x100 from HighModeBits and 0x4E below.
        // A single flag flips its bit, so flag 4 gives 0x34E ^ 0x40 = 0x30E.
        EXPECT_EQ(written(), (Entries{{211, 7}, {90, 0x34E ^ 1 << bit_of_flag[flag]}})) << flag;
    }
}

TEST_F(Brake, RefusesWhatIsNotValid)
{
    constexpr uint8_t set_up = brake_command::set_up_test;
    const std::pair<const char*, MC_KQ_BrakeControl_typ> cases[] = {
        {"unknown command", {.Command = 12}},
        {"negative torque", {.Command = set_up, .TestTorque = -1}},
        {"too short", {.Command = set_up, .TestDuration = 0.0005F}},
        {"no limit", {.Command = set_up, .PositionErrorLimit = not_a_number}},
    };
    // The blocks are refused for their inputs although the controller is on, so these are checked
    // before the state of the axis.
    for (const auto& [name, block] : cases)
        EXPECT_EQ(execute(block), error::input_parameter_invalid) << name;
    EXPECT_EQ(execute(MC_KQ_BrakeOperation_typ{.Command = 2}), error::input_parameter_invalid);
    EXPECT_EQ(execute(MC_KQ_BrakeOperation_typ{}), error::axis_state_not_allowed);
    // None of the refused commands has reached the drive.
    EXPECT_EQ(written(), Entries{});
    // This block passes the release on with the controller on, where the other one above was
    // refused.
    EXPECT_EQ(execute(MC_KQ_BrakeControl_typ{.Command = brake_command::release}), 0);
    EXPECT_EQ(written(), (Entries{{86, 259}}));
    axis.hw_info.product_type = 2;
    EXPECT_EQ(execute(MC_KQ_BrakeControl_typ{}), error::axis_type_not_supported);
}

TEST_F(Brake, IsConfiguredAndSetUpForATestInOneList)
{
    switch_off();
    // With every bit set in the drive, the expected mode shows which ones survive.
    drive.set<uint16_t>(parid::motor_holding_brake_mode, 0xFFFF);
    test.Command = brake_command::configure_and_set_up_test;
    test.TestDuration = 2;
    test.BrakeConfig = {.Flag = {true}, .FilterTime = 7};
    ASSERT_EQ(execute(test), 0);
    // The values of the test and the filter time go out in one list, with the mode at its end. Of
    // 0xFFFF only 512 is left above the low byte, and the first flag makes 0x4E into 79.
    EXPECT_EQ(written(), (Entries{{14, 3.F}, {15, 0.5F}, {1266, 2.F}, {211, 7}, {90, 512 + 79}}));
}

/// The second command comes while the first is on its way, or waits for its turn behind that of a display.
TEST_F(Brake, TheLastCommandCounts)
{
    switch_off();
    const PollingDisplay display(plc, &axis, 2, 1);
    // The block is taken by value, so its program has to end before the function returns.
    const auto press_twice = [&](auto block) {
        const int program = use(block);
        // The pause of 1 to 7 calls lets the second command meet the first at different stages of
        // its way.
        for (int pause = 1; pause < 8; ++pause) {
            block.Command = brake_command::release;
            pulse(block.Execute);
            calls(pause);
            block.Command = brake_command::engage;
            block.Execute = true;
            calls(1);
            EXPECT_TRUE(until([&] { return block.Done; })) << block.exported_name << " " << pause;
            // Done alone would not be enough: the drive must hold the second command, even if the
            // first was still waiting when it came.
            EXPECT_EQ(drive.get<uint16_t>(parid::motor_holding_brake_command), ncSWITCH_ON)
                << block.exported_name << " " << pause;
            block.Execute = false;
            calls(2);
        }
        plc.end_program(program);
    };
    press_twice(MC_KQ_BrakeOperation_typ{.Axis = &axis});
    press_twice(MC_KQ_BrakeControl_typ{.Axis = &axis});
}

/// An emergency stop has cut the drive's supply. Who presses a button then expects nothing to happen behind the next `MC_Reset`.
TEST_F(Brake, NoCommandWaitsForALostDrive)
{
    switch_off();
    drive.power_off();
    // The loss has to be noticed first; after that the blocks refuse at once and keep nothing for
    // later.
    ASSERT_TRUE(until([&] { return axis.plcopen_state == plcopen_state::error_stop; }));
    EXPECT_EQ(execute(MC_KQ_BrakeControl_typ{.Command = brake_command::release}),
              error::axis_state_not_allowed);
    EXPECT_EQ(execute(test), error::axis_state_not_allowed);
    EXPECT_EQ(execute(MC_KQ_Simulation_typ{.Mode = simulation_mode::on}), error::axis_state_not_allowed);
}

TEST_F(Brake, IsNotSwitchedWhenTheControllerHasComeOnWhileTheBlockWaited)
{
    switch_off();
    MC_KQ_BrakeControl_typ status{.Axis = &axis, .Command = brake_command::read_status, .Execute = true};
    // The axis is still off when this command is given, so at that moment it is allowed.
    MC_KQ_BrakeOperation_typ operation{.Axis = &axis, .Command = brake_command::engage, .Execute = true};
    plc.in_cycle(2, [&] { plc.call(status); }); // it keeps the list until its next call
    use(operation);
    // The operation is waiting for the list while the controller comes on, which changes what is
    // permitted.
    power.Enable = true;
    ASSERT_TRUE(until([&] { return power.Status; }));
    // With this call the status block can finish and let go of the list. The operation gets its
    // turn now and has to look at the state of the axis again before it writes.
    use(status);
    ASSERT_TRUE(until([&] { return !operation.Busy; }));
    EXPECT_EQ(operation.ErrorID, error::axis_state_not_allowed);
    EXPECT_EQ(drive.written(parid::motor_holding_brake_command), 0);
}

} // namespace torque_and_brake::brake
