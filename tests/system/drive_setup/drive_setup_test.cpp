// The blocks that tell a drive's state, start it, let it simulate and let it set itself up, in whole controllers.

#include "axis_errors.h"
#include "bench/controller.h"
#include "bench/emulated_axis.h"
#include "drive_setup.h"
#include "drive_state.h"
#include "homed_axis.h"
#include "parid_access.h"

#include "data_module.h"
#include "drive_status.h"
#include "error_numbers.h"
#include "parameter_ids.h"

#include <gtest/gtest.h>

#include <bit>
#include <cstring>

using namespace bench;

namespace
{

/// Gives a block an edge and calls it until it has a result. Returns its error.
template <class Block>
uint16_t execute(Controller& plc, Block& block, Usec limit = 5s)
{
    // One call without Execute, so that a block that was used before sees an edge again.
    block.Execute = false;
    plc.in_cycle(2, [&] { plc.call(block); });
    block.Execute = true;
    // This call has to come before the waiting: until the block has seen its edge, Busy is still
    // false, and the condition below would be met at once.
    plc.in_cycle(2, [&] { plc.call(block); });
    const int program = plc.program(2, [&] { plc.call(block); });
    EXPECT_TRUE(plc.run_until([&] { return !block.Busy; }, limit)) << Block::exported_name;
    // The program refers to the caller's block, so it must not outlive this function.
    plc.end_program(program);
    return block.ErrorID;
}

// Some inputs and results of the blocks are floats kept as their bit pattern in an integer: 1.5 is
// 0x3FC00000.
uint32_t bits(float value) { return std::bit_cast<uint32_t>(value); }

/// A drive whose set-up function runs from its start until the test or a stop ends it.
class SetupOfADrive : public testing::Test
{
protected:
    // Values of the drive's state bits. finish() writes 0 instead, which is an end with a result.
    static constexpr uint32_t runs = 1, ended_without_result = 4;

    SetupOfADrive()
    {
        using namespace platform::powerlink;
        // Any command but a start ends the function at once and without a result, so the tests
        // need finish() only for an end that the drive reaches by itself.
        drive.script(parid::identification_command, [&](const Request& request, Answer&) {
            const bool starts = request.value<uint16_t>() == ncSTART;
            drive.set(parid::identification_state_bits, starts ? runs : ended_without_result);
            return false;
        });
        // For the block that takes its inputs from a table. The 230 differs from the 400 that
        // `induction` writes to the same parameter, so the two can be told apart.
        plc.add({.name = "table",
                 .nc_type = data_module_type::parameter_table,
                 .sections = {
                     {2, R"(<DraxisParameters><Parameter ID="977" Value="230" /></DraxisParameters>)"}}});
        plc.load({"DRX40MAN", "DRX40PXC", "DRX40_MC"});
        plc.start();
        EXPECT_TRUE(plc.run_until([&] { return axis.plcopen_state == plcopen_state::disabled; }, 60s));
        plc.run(200ms);
    }
    ~SetupOfADrive() override { plc.stop(); }

    // Returns the number of the program that goes on calling the block; a test ends it when the
    // block shall be left alone or started anew. The writes of the command are counted from
    // before, so this works for a later start as well. The block must have seen Execute reset
    // since its last start, or there is no edge.
    template <class Block>
    int start(Block& block)
    {
        const int before = drive.written(parid::identification_command);
        block.Axis = &axis;
        block.Command = setup_command::start;
        block.Execute = true;
        const int program = plc.program(2, [&] { plc.call(block); });
        EXPECT_TRUE(plc.run_until([&] { return drive.written(parid::identification_command) > before; }, 5s))
            << block.ErrorID;
        plc.run(20ms);
        return program;
    }
    // The quality is set first, because the block may read it as soon as the state shows the end.
    // A quality of 0 makes the block fail with 29299.
    void finish(float quality)
    {
        drive.set(parid::identification_quality, quality);
        drive.set<uint32_t>(parid::identification_state_bits, 0);
        plc.run(400ms);
    }
    // Takes a block through start() and finish() and checks the axis on both sides: homing while
    // the function runs, disabled afterwards. The program is ended here, so the block may be a
    // local of the test.
    template <class Block>
    void run_to_its_end(Block& block)
    {
        SCOPED_TRACE(Block::exported_name);
        const int program = start(block);
        EXPECT_TRUE(block.Busy);
        EXPECT_EQ(axis.plcopen_state, plcopen_state::homing);
        finish(95);
        EXPECT_TRUE(block.Done) << block.ErrorID;
        EXPECT_EQ(axis.plcopen_state, plcopen_state::disabled);
        plc.end_program(program);
    }

    Controller plc;
    PlkBus& bus = plc.bus("IF1", 1ms);
    SimulatedDrive& drive = bus.drive(3);
    DRX40AXIS_typ& axis = powerlink_axis(plc, "gAxis1", bus, 3);
    // Has the same node as the real axis. The tests use it for commands that a virtual axis
    // refuses with 29235.
    DRX40AXIS_typ& virtual_axis =
        powerlink_axis(plc, "gVirtual", bus, 3, {.type = ncV_AXIS, .simulation = "OFF"});
    MC_KQ_SetupInductionMotor_typ induction{
        .Parameters = {.DataObjectName = "motor", .Mode = 1, .RatedVoltage = 400}};
};

TEST_F(SetupOfADrive, EachFunctionGetsItsInputsAndShowsItsResults)
{
    induction.Parameters.PolePairs = 2;
    induction.Parameters.InverterGain = bits(1.5F);
    run_to_its_end(induction);
    EXPECT_EQ(drive.get<float>(977), 400);
    EXPECT_EQ(drive.get<uint8_t>(976), 2);
    EXPECT_EQ(drive.get<float>(992), 1.5F);
    // The 95 that finish() has left as the quality.
    EXPECT_EQ(induction.SetupResult, bits(95));

    induction.Command = setup_command::save;
    EXPECT_EQ(execute(plc, induction), 0);
    EXPECT_EQ(induction.DataObjectIdent, plc.modules().find("motor")->handle);
    // Saving clears the result of the setup before it.
    EXPECT_EQ(induction.SetupResult, 0U);

    MC_KQ_SetupSynchronMotor_typ synchronous{
        .Parameters = {.Mode = 1, .PeakCurrent = bits(7), .PeakTorque = bits(9)}};
    run_to_its_end(synchronous);
    EXPECT_EQ(drive.get<float>(987), 7);
    EXPECT_EQ(drive.get<float>(983), 9);

    MC_KQ_SetupMotorPhasing_typ phasing{.Parameters = {.Mode = 34, .Current = bits(2.5F)}};
    // These results stand ready in the drive before the start, and the block shows them after the
    // end: one as a bit pattern, the other as a byte.
    drive.set(63, 0.75F);
    drive.set<uint8_t>(47, 4);
    run_to_its_end(phasing);
    EXPECT_EQ(drive.get<float>(275), 2.5F);
    EXPECT_EQ(phasing.PhasingResult, bits(0.75F));
    EXPECT_EQ(phasing.PhasingResultByte, 4);

    MC_KQ_SetupIsqRipple_typ ripple{.Parameters = {.Mode = 1, .Speed = bits(0.5F)}};
    run_to_its_end(ripple);
    EXPECT_EQ(drive.get<float>(878), 0.5F);

    MC_KQ_SetupController_typ controller{.Parameters = {.Mode = 1, .MaxCurrentPercent = bits(30)}};
    run_to_its_end(controller);
    EXPECT_EQ(drive.get<float>(1101), 30);

    // The only input is the name of the module from the constructor. Its 230 replaces the 400 that
    // the induction motor has left in the parameter.
    MC_KQ_SetupFromParTabObj_typ table{.DataObjectName = "table"};
    run_to_its_end(table);
    EXPECT_EQ(drive.get<float>(977), 230);
}

TEST_F(SetupOfADrive, WritingWaitsUntilAnotherInstanceHasStoppedIt)
{
    // The program goes on after this, so that the block can notice its own abort.
    start(induction);
    float value = 100;
    MC_KQ_WriteParID_typ write{.Axis = &axis,
                               .ParID = parid::lag_error_warning,
                               .DataAddress = &value,
                               .DataType = any_data_type,
                               .Execute = true};
    plc.program(2, [&] { plc.call(write); });
    float read_value = 0;
    MC_KQ_ReadParID_typ read{
        .Axis = &axis, .ParID = 977, .DataAddress = &read_value, .DataType = any_data_type};
    // Reading isn't held up by the running function, while the write has to wait.
    EXPECT_EQ(execute(plc, read), 0);
    EXPECT_TRUE(write.Busy);

    // An instance that has started nothing itself can stop the function of another.
    MC_KQ_SetupInductionMotor_typ stop{.Axis = &axis, .Command = setup_command::stop};
    EXPECT_EQ(execute(plc, stop), 0);
    plc.run(20ms);
    EXPECT_TRUE(induction.CommandAborted);
    EXPECT_TRUE(write.Done);
    EXPECT_EQ(axis.plcopen_state, plcopen_state::disabled);
}

TEST_F(SetupOfADrive, BarsNobodyAfterItsEndWhenItsProgramHasBeenLoadedAnew)
{
    // The block is no longer called from here on, while the drive goes on with the function.
    plc.end_program(start(induction));
    float value = 100;
    MC_KQ_WriteParID_typ write{.Axis = &axis,
                               .ParID = parid::lag_error_warning,
                               .DataAddress = &value,
                               .DataType = any_data_type,
                               .Execute = true};
    plc.program(2, [&] { plc.call(write); });
    // Nobody calls the block that started the function, so the write can be held back only by what
    // the drive tells.
    plc.run(6s);
    EXPECT_TRUE(write.Busy) << "the drive still sets itself up";
    finish(95);
    EXPECT_TRUE(write.Done) << write.ErrorID;
    plc.run(1s);
    EXPECT_EQ(axis.plcopen_state, plcopen_state::disabled) << "MC_Power would refuse the axis";
    MC_KQ_SetupIsqRipple_typ next{.Parameters = {.Mode = 1}};
    run_to_its_end(next);

    // The old instance has missed the end of its function, and another one has come and gone
    // since. It must not take that one's end for its own success.
    plc.in_cycle(2, [&] { plc.call(induction); });
    EXPECT_EQ(induction.ErrorID, error::aborted_by_other_block);
}

TEST_F(SetupOfADrive, AnEdgeFromBeforeTheStopDoesNotStartItAgain)
{
    start(induction);
    // Execute falls and rises while the function runs, and it is still set when the stop comes.
    // The stop has to use up this edge, or the function would start again.
    induction.Execute = false;
    plc.run(10ms);
    induction.Execute = true;
    plc.run(10ms);
    MC_KQ_SetupInductionMotor_typ stop{.Axis = &axis, .Command = setup_command::stop};
    EXPECT_EQ(execute(plc, stop), 0);
    plc.run(100ms);
    EXPECT_TRUE(induction.CommandAborted);
    EXPECT_EQ(axis.setup.active, 0);
    EXPECT_EQ(axis.plcopen_state, plcopen_state::disabled);
}

TEST_F(SetupOfADrive, AnEdgeWhileItRunsDoesNotRepeatIt)
{
    start(induction);
    induction.Execute = false;
    plc.run(10ms);
    induction.Execute = true;
    finish(95);
    EXPECT_TRUE(induction.Done);
    // One start in all: the second edge has sent no other command.
    EXPECT_EQ(drive.written(parid::identification_command), 1);
}

TEST_F(SetupOfADrive, AStopIsNoSuccessForABlockThatWasNotCalledMeanwhile)
{
    // The block isn't called during the stop and learns of it only from the single call below,
    // where it has to find an abort and not a result.
    plc.end_program(start(induction));
    MC_KQ_SetupInductionMotor_typ stop{.Axis = &axis, .Command = setup_command::stop};
    EXPECT_EQ(execute(plc, stop), 0);
    plc.in_cycle(2, [&] { plc.call(induction); });
    EXPECT_TRUE(induction.CommandAborted);
    MC_KQ_SetupIsqRipple_typ next{.Parameters = {.Mode = 1}};
    run_to_its_end(next);
}

TEST_F(SetupOfADrive, AStartOnCommandAbortedWaitsForTheEndOfTheOldFunction)
{
    start(induction);
    MC_KQ_SetupInductionMotor_typ next{&axis, setup_command::start, induction.Parameters};
    plc.program(2, [&] {
        // Execute follows the abort of the first block, so the new start is wanted as soon as the
        // stop is shown.
        next.Execute = induction.CommandAborted;
        plc.call(next);
    });
    MC_KQ_SetupInductionMotor_typ stop{.Axis = &axis, .Command = setup_command::stop};
    EXPECT_EQ(execute(plc, stop), 0);
    plc.run(300ms);
    // What the stop has left behind in the drive must not end the new function; its result is the
    // 80 that comes below.
    EXPECT_TRUE(next.Busy);
    finish(80);
    EXPECT_EQ(next.SetupResult, bits(80));
    // The program refers to `next`, which is gone before the fixture stops the controller, so it
    // is stopped here.
    plc.stop();
}

TEST_F(SetupOfADrive, AFunctionThatOutlivesAnErrorHasTheAxisAgainAfterTheReset)
{
    start(induction);
    drive.input().status_word |= drive_status::CONTROLLER_ON; // as the function does
    drive.raise_error(4007);
    ASSERT_TRUE(plc.run_until([&] { return axis.plcopen_state == plcopen_state::error_stop; }, 1s));
    MC_Reset_typ reset{.Axis = &axis};
    EXPECT_EQ(execute(plc, reset), 0);
    plc.run(10ms);
    // The reset gives the axis back to the function that still runs and doesn't make it disabled.
    EXPECT_EQ(axis.plcopen_state, plcopen_state::homing);
    // The controller goes off before the function ends, and the axis becomes disabled.
    drive.input().status_word &= ~drive_status::CONTROLLER_ON;
    finish(95);
    EXPECT_TRUE(induction.Done);
    EXPECT_EQ(axis.plcopen_state, plcopen_state::disabled);
}

/// The connection breaks for a moment, and the drive goes on feeding its motor.
TEST_F(SetupOfADrive, AFunctionThatOutlivesItsConnectionKeepsTheAxisUntilItEnds)
{
    for (const bool stopped : {false, true}) {
        SCOPED_TRACE(stopped ? "stopped by a block" : "ends by itself");
        const int program = start(induction);
        drive.faults.lost_frames = 100;
        ASSERT_TRUE(plc.run_until([&] { return induction.Error; }, 1s));
        EXPECT_EQ(induction.ErrorID, 29265);
        ASSERT_TRUE(plc.run_until([&] { return axis.network.initialised == 1; }, 10s));
        MC_Reset_typ reset{.Axis = &axis};
        EXPECT_EQ(execute(plc, reset), 0);

        // Another value in each round, 4 and then 3. With the same one, the check that nothing has
        // been written yet would fail in the second round on what the first has left.
        uint8_t pole_pairs = stopped ? 3 : 4;
        MC_KQ_WriteParID_typ write{&axis, parid::motor_pole_pairs, &pole_pairs, any_data_type};
        MC_Power_typ power{.Axis = &axis, .Enable = true};
        const int others = plc.program(2, [&] { plc.call(power), plc.call(write); });
        write.Execute = true;
        plc.run(500ms);
        // The block has given up with an error and the axis has been reset, yet it stays taken
        // because the drive still runs the function. The others wait and don't fail, so they can
        // go on by themselves later.
        EXPECT_EQ(axis.plcopen_state, plcopen_state::homing);
        EXPECT_TRUE(power.Busy && write.Busy) << power.ErrorID << " " << write.ErrorID;
        EXPECT_NE(drive.get<uint8_t>(parid::motor_pole_pairs), pole_pairs);

        if (stopped) {
            MC_KQ_SetupInductionMotor_typ stop{.Axis = &axis, .Command = setup_command::stop};
            EXPECT_EQ(execute(plc, stop), 0);
        } else {
            finish(95);
        }
        EXPECT_TRUE(plc.run_until([&] { return power.Status && write.Done; }, 5s)) << power.ErrorID;
        // The next round needs an axis without power and a fresh edge for `induction`.
        power.Enable = induction.Execute = false;
        plc.run(20ms);
        // Its blocks are locals of this round, so the program has to go before they do.
        plc.end_program(others);
        plc.end_program(program);
    }
}

TEST_F(SetupOfADrive, TheNextOneStartsAfterEveryKindOfEnd)
{
    // Each entry ends a function that the loop below has just started. Whatever it leaves behind
    // would show in the state of the axis or in the next start.
    const std::pair<const char*, std::function<void()>> ends[] = {
        {"failure",
         [&] {
             finish(0);
             EXPECT_EQ(induction.ErrorID, 29299);
         }},
        {"stop by the same instance",
         [&] {
             // The new command needs an edge of its own. start() sets the command back for the
             // next round.
             induction.Execute = false;
             plc.run(10ms);
             induction.Command = setup_command::stop;
             induction.Execute = true;
             EXPECT_TRUE(plc.run_until([&] { return induction.Done; }, 1s)) << induction.ErrorID;
         }},
        {"lost drive", [&] {
             drive.power_off();
             ASSERT_TRUE(plc.run_until([&] { return induction.Error; }, 5s));
             EXPECT_EQ(induction.ErrorID, 29265);
             // The drive has to come back without a running function.
             drive.set<uint32_t>(parid::identification_state_bits, 0);
             drive.power_on(platform::powerlink::boot_state::boot_loader);
             ASSERT_TRUE(plc.run_until([&] { return axis.network.initialised == 1; }, 60s));
             MC_Reset_typ reset{.Axis = &axis};
             EXPECT_EQ(execute(plc, reset), 0);
             plc.run(500ms);
         }}};
    for (const auto& [name, end] : ends) {
        SCOPED_TRACE(name);
        const int program = start(induction);
        end();
        // Reset while the program still calls the block, so that the next start is an edge.
        induction.Execute = false;
        plc.run(20ms);
        plc.end_program(program);
        EXPECT_EQ(axis.plcopen_state, plcopen_state::disabled);
    }
    run_to_its_end(induction);
}

TEST_F(SetupOfADrive, OnlySomeControllerFunctionsRunOnAPoweredAxis)
{
    MC_Power_typ power{.Axis = &axis, .Enable = true};
    plc.program(2, [&] { plc.call(power); });
    ASSERT_TRUE(plc.run_until([&] { return power.Status; }, 5s));
    MC_KQ_SetupController_typ tuning{
        .Axis = &axis, .Command = setup_command::start, .Parameters = {.Mode = 1}};
    // In mode 1 the function needs an axis without power.
    EXPECT_EQ(execute(plc, tuning), 29238);
    tuning.Command = setup_command::stop_controller_function;
    EXPECT_EQ(execute(plc, tuning), 29217) << "none runs";

    tuning.Command = setup_command::start;
    // This mode is taken under power, and the axis stays in standstill and isn't put into homing.
    // So MC_Home can work below while the function is active.
    tuning.Parameters.Mode = 37;
    EXPECT_EQ(execute(plc, tuning), 0);
    EXPECT_EQ(axis.setup.active, 1);
    EXPECT_EQ(axis.plcopen_state, plcopen_state::standstill);
    EXPECT_EQ(execute(plc, tuning), 29299) << "it runs already";
    MC_Home_typ home{.Axis = &axis};
    EXPECT_EQ(execute(plc, home), 0) << "the lock is free again";

    tuning.Command = setup_command::stop_controller_function;
    // Refused once. The function has to stay noted as running, or the second stop would get 29217
    // as above, where none runs.
    drive.refuse(parid::identification_command, 2, 0, 1);
    EXPECT_EQ(execute(plc, tuning), 29299);
    EXPECT_EQ(execute(plc, tuning), 0);
    EXPECT_TRUE(tuning.Done);
    EXPECT_EQ(axis.setup.active, 0);
}

TEST_F(SetupOfADrive, RefusesWhatCannotBeDone)
{
    const struct
    {
        const char* name;
        DRX40AXIS_typ* axis;
        uint16_t command;
        uint16_t error;
    } cases[] = {{"unknown command", &axis, 1, 29217},
                 {"command of the controller", &axis, setup_command::stop_controller_function, 29217},
                 {"save on a virtual axis", &virtual_axis, setup_command::save, 29235},
                 {"mode 0", &axis, setup_command::start, 29299}};
    for (const auto& c : cases) {
        MC_KQ_SetupIsqRipple_typ block{.Axis = c.axis, .Command = c.command};
        EXPECT_EQ(execute(plc, block), c.error) << c.name;
    }
    MC_KQ_SetupController_typ tuning{
        .Axis = &axis, .Command = setup_command::start, .Parameters = {.Mode = 1, .Option1 = 2}};
    EXPECT_EQ(execute(plc, tuning), 29217);
    // Twelve characters are too many for the name of the data object.
    MC_KQ_SetupInductionMotor_typ long_name{&axis, setup_command::save, {"twelve_chars"}};
    EXPECT_EQ(execute(plc, long_name), 29299);
}

TEST_F(SetupOfADrive, PowerStageCheckIsOneBitForEachSwitch)
{
    MC_KQ_ConfigPowerStageCheck_typ check{.Axis = &axis};
    // Switch n is bit n: 4 for index 2 and 512 for index 9 make 516.
    check.CheckConfig.Switch[2] = check.CheckConfig.Switch[9] = true;
    EXPECT_EQ(execute(plc, check), 0);
    EXPECT_EQ(drive.get<uint32_t>(parid::motor_test_mode), 516U);
    drive.refuse(parid::motor_test_mode, 2);
    EXPECT_EQ(execute(plc, check), 29230);
}

TEST_F(SetupOfADrive, TheSimulationModelIsWrittenAndAlsoUnderPowerReadBack)
{
    axis.simulation.model = 1;
    axis.simulation.inertia1 = 0.25F;
    MC_KQ_Simulation_typ simulation{.Axis = &axis, .Mode = simulation_mode::write_model};
    EXPECT_EQ(execute(plc, simulation), 0);
    EXPECT_EQ(drive.get<float>(parid::simulation_inertia1), 0.25F);

    MC_Power_typ power{.Axis = &axis, .Enable = true};
    plc.program(2, [&] { plc.call(power); });
    ASSERT_TRUE(plc.run_until([&] { return power.Status; }, 5s));
    // Differs from the 0.25 that was written, so the value read back can only come from the drive.
    drive.set(parid::simulation_inertia1, 0.5F);
    simulation.Mode = simulation_mode::read_model;
    EXPECT_EQ(execute(plc, simulation), 0);
    EXPECT_EQ(axis.simulation.inertia1, 0.5F);
    plc.stop();
}

TEST_F(SetupOfADrive, ARefusedSimulationModeIsNotInEffect)
{
    MC_KQ_Simulation_typ simulation{.Axis = &axis, .Mode = simulation_mode::special_on};
    const int before = drive.written(parid::simulation_command);
    drive.refuse(parid::simulation_command, 2, 0, 1);
    EXPECT_EQ(execute(plc, simulation), 29226);
    MC_Reset_typ reset{.Axis = &axis};
    EXPECT_EQ(execute(plc, reset), 0);
    EXPECT_EQ(execute(plc, simulation), 0);
    EXPECT_EQ(execute(plc, simulation), 0);
    // The refused command counts as written too: one refused, one taken and none for the last
    // call.
    EXPECT_EQ(drive.written(parid::simulation_command), before + 2) << "the third time it is in effect";
}

TEST_F(SetupOfADrive, WhatNeedsADisabledAxisIsNotSentToOneThatWasSwitchedOnMeanwhile)
{
    MC_KQ_WriteParID_typ holder{&axis, parid::lag_error_warning, &axis.limits.lag_warning, any_data_type};
    MC_KQ_Simulation_typ simulation{.Axis = &axis, .Mode = simulation_mode::on, .Execute = true};
    MC_KQ_ConfigPowerStageCheck_typ check{.Axis = &axis, .Execute = true};
    MC_Power_typ power{.Axis = &axis, .Enable = true};
    holder.Execute = true;
    // With this single call the other blocks find the lock taken and have to wait, though they got
    // their edge while the axis was disabled.
    plc.in_cycle(2, [&] { plc.call(holder); }); // it keeps the list lock until its next call
    // MC_Power doesn't wait for the lock, so it overtakes the blocks that are called before it.
    plc.program(2, [&] { plc.call(simulation), plc.call(check), plc.call(power); });
    ASSERT_TRUE(plc.run_until([&] { return power.Status; }, 5s));
    // This call frees the lock. The axis has power by now, so the waiting blocks have to look at
    // its state again before they send anything.
    plc.in_cycle(2, [&] { plc.call(holder); });
    plc.run(100ms);
    EXPECT_EQ(simulation.ErrorID, 29238);
    EXPECT_EQ(check.ErrorID, 29238);
    EXPECT_EQ(drive.written(parid::simulation_command) + drive.written(parid::motor_test_mode), 0);
    plc.stop();
}

TEST_F(SetupOfADrive, StatusAndHardwareAreShownAndTheDriveStartsAgain)
{
    DriveStatusData status{};
    MC_KQ_ReadDriveStatus_typ read{.Axis = &axis, .DataAddress = &status, .Enable = true};
    plc.program(2, [&] { plc.call(read); });
    drive.input().status_word |= drive_status::TRIGGER2 | drive_status::BRAKE_RELEASED;
    plc.run(10ms);
    // Comparing the whole structure also finds a flag that is set but not expected.
    // ControllerReady comes from the simulated drive without being set here.
    const DriveStatusData expected = {
        .NetworkInitialised = true, .Trigger2 = true, .ControllerReady = true, .BrakeReleased = true};
    EXPECT_TRUE(read.Valid);
    EXPECT_EQ(std::memcmp(&status, &expected, sizeof status), 0);

    MC_KQ_GetHardwareInfo_typ hardware{.Axis = &axis};
    EXPECT_EQ(execute(plc, hardware), 0);
    EXPECT_STREQ(hardware.HardwareInfo.Drive.revision, "A0");
    // A falling Execute empties the outputs again.
    hardware.Execute = false;
    plc.in_cycle(2, [&] { plc.call(hardware); });
    EXPECT_STREQ(hardware.HardwareInfo.Drive.revision, "");

    bool went_away = false;
    // Looks at the axis in its own program, because a restart is over by the time execute()
    // returns and only this flag still tells of it.
    plc.program(1, [&] { went_away |= axis.network.initialised == 0; });
    DRX40AXIS_typ* const all = all_axes();
    // A command without an error isn't always a restart: the first start of all succeeds and
    // leaves a drive alone that is already up. The refused commands must not disturb it either.
    const struct
    {
        const char* name;
        DRX40AXIS_typ* axis;
        int16_t command;
        uint16_t error;
        bool restarts;
    } cases[] = {{"one drive", &axis, network_command::start, 0, 1},
                 {"all drives", all, network_command::start, 0, 1},
                 {"first start, which has been", all, network_command::first_start, 0, 0},
                 {"first start of one", &axis, network_command::first_start, 29217, 0},
                 {"stop of all", all, network_command::stop, 29217, 0},
                 {"virtual axis", &virtual_axis, network_command::start, 29235, 0},
                 {"stop of a drive that runs", &axis, network_command::stop, 29282, 0}};
    for (const auto& c : cases) {
        went_away = false;
        MC_KQ_NetworkInit_typ init{.Axis = c.axis, .Command = c.command};
        EXPECT_EQ(execute(plc, init, 60s), c.error) << c.name;
        EXPECT_EQ(went_away, c.restarts) << c.name;
        EXPECT_EQ(axis.network.initialised, 1) << c.name;
    }

    drive.power_off();
    plc.run(1s);
    // Without the drive the block is busy and not valid, but it still fills in the data: the
    // network is down and the axis has an error.
    EXPECT_TRUE(read.Busy && !read.Valid && !status.NetworkInitialised && status.AxisError);
    // Disabling the block clears the data, although the drive is still off.
    read.Enable = false;
    plc.run(10ms);
    EXPECT_FALSE(status.AxisError);
    plc.stop();
}

TEST_F(SetupOfADrive, TypesOfParametersAreKnown)
{
    const struct
    {
        uint16_t par_id, error, type, length;
    } cases[] = {{119, 0, 8, 4}, {40, 0, 8202, 32}, {0, 29217, 0, 0}, {2999, 29217, 0, 0}, {185, 0, 5, 1}};
    MC_KQ_GetParIDInfo_typ info{};
    // One instance serves all rows, so an unknown number has to clear what the row before has
    // left: 0 comes after 40 with its type 8202 and length 32.
    for (const auto& c : cases) {
        info.ParID = c.par_id;
        EXPECT_EQ(execute(plc, info), c.error) << c.par_id;
        EXPECT_EQ(std::pair(info.DataType, info.DataLength), std::pair(c.type, c.length)) << c.par_id;
    }
}

// Takes its controller, axis and `power` from HomedAxis and changes only the start parameters:
// forcing is allowed for each digital input, and the other bits of its setting are kept.
class EmulatedDriveSettings : public HomedAxis
{
protected:
    EmulatedDriveSettings()
        : HomedAxis({.parameters = [](DRX40AXIS_typ& start) {
              for (uint16_t& setting : start.digital_inputs.setting)
                  setting |= input_setting::force_allowed;
          }})
    {}
};

TEST_F(EmulatedDriveSettings, InputsAreForcedOnceForEachChange)
{
    MC_KQ_SetHardwareInputs_typ inputs{.Axis = &axis, .Enable = true};
    int updates = 0;
    plc.program(2, [&] {
        plc.call(inputs);
        // Adds the flag in each call, so an update that is shown for longer than one call would be
        // counted more than once.
        updates += inputs.UpdateDone;
    });
    plc.run(50ms);
    EXPECT_TRUE(inputs.Valid);
    // Enabling the block brings an update although no input is set.
    EXPECT_EQ(updates, 1);
    inputs.Trigger2 = true;
    plc.cycles(1, 2);
    inputs.Trigger2 = false; // while the first change is on its way
    inputs.Trigger1 = true;
    plc.run(50ms);
    // Two changes have brought one more update, because the second came while the first was still
    // on its way. The levels checked below are those of the last change.
    EXPECT_EQ(updates, 2);
    inputs.Enable = false;
    plc.run(50ms);
    // The forced level stays when the block is disabled.
    EXPECT_EQ(axis.digital_inputs.trigger1, 1);
    EXPECT_EQ(axis.digital_inputs.trigger2, 0);
    plc.stop();
}

TEST_F(EmulatedDriveSettings, SimulationIsSwitchedOnlyWithoutPower)
{
    MC_KQ_Simulation_typ simulation{.Axis = &axis, .Mode = simulation_mode::off};
    // The axis has power from its fixture, so even switching off is refused.
    EXPECT_EQ(execute(plc, simulation), 29238);
    power.Enable = false;
    ASSERT_TRUE(plc.run_until([&] { return axis.plcopen_state == plcopen_state::disabled; }, 5s));
    simulation.Mode = simulation_mode::special_on;
    // The special mode, which the drive on POWERLINK takes, is refused here even without power.
    EXPECT_EQ(execute(plc, simulation), 29217);
    simulation.Mode = simulation_mode::on;
    EXPECT_EQ(execute(plc, simulation), 0) << "the deployment lets it simulate already";
}

TEST(SimulationOfADrive, IsSwitchedOnAndOff)
{
    Controller plc;
    // Begins without simulation, so that the first round of the loop is a real change.
    DRX40AXIS_typ& axis = emulated_axis(plc, "gAxis1", {.simulation = "OFF"});
    plc.load({"DRX40MAN", "DRX40PXC", "DRX40_MC"});
    plc.start();
    ASSERT_TRUE(plc.run_until([&] { return axis.plcopen_state == plcopen_state::disabled; }, 10s));
    MC_KQ_Simulation_typ simulation{.Axis = &axis};
    // The last round switches on from a state that the block itself has made, not from the one of
    // the start.
    for (const uint16_t mode : {simulation_mode::on, simulation_mode::off, simulation_mode::on}) {
        simulation.Mode = mode;
        EXPECT_EQ(execute(plc, simulation), 0);
        EXPECT_EQ(axis.simulation.on, mode == simulation_mode::on);
    }

    // `MC_Power` needs no list lock, and its command clears the answer that the block has not read yet.
    simulation = {.Axis = &axis, .Mode = simulation_mode::off};
    // The loop has ended with the simulation on, so it is switched off for the next attempt.
    ASSERT_EQ(execute(plc, simulation), 0);
    simulation = {.Axis = &axis, .Mode = simulation_mode::on, .Execute = true};
    // One call begins the switching and leaves the answer unread.
    plc.in_cycle(2, [&] { plc.call(simulation); });
    MC_Power_typ power{.Axis = &axis, .Enable = true};
    // Power is called first, so its command is out before the simulation block looks for its
    // answer. Both have to end all the same.
    plc.program(2, [&] { plc.call(power), plc.call(simulation); });
    EXPECT_TRUE(plc.run_until([&] { return simulation.Done && power.Status; }, 5s)) << simulation.ErrorID;
    plc.stop();
}

TEST(ADriveThatIsMissingAtTheStart, IsReportedAndStartedWhenItIsThere)
{
    Controller plc;
    PlkBus& bus = plc.bus("IF1", 1ms);
    DRX40AXIS_typ& axis = powerlink_axis(plc, "gAxis1", bus, 3);
    // Switched off before the controller starts, so that already the first start misses it.
    bus.drive(3).power_off();
    plc.load({"DRX40MAN", "DRX40PXC", "DRX40_MC"});
    plc.start();

    DriveStatusData status{};
    MC_KQ_ReadDriveStatus_typ read{.Axis = &axis, .DataAddress = &status, .Enable = true};
    MC_ReadAxisError_typ errors{.Axis = &axis, .Enable = true};
    plc.program(2, [&] { plc.call(read), plc.call(errors); });
    // Waits until the error is reported and the phase is back at 0, so that the command below
    // doesn't meet the first start.
    ASSERT_TRUE(plc.run_until([&] { return errors.AxisErrorID != 0 && axis.network.phase == 0; }, 120s));
    EXPECT_TRUE(read.Busy && !read.Valid && status.AxisError) << read.ErrorID;
    MC_KQ_NetworkInit_typ init{.Axis = &axis, .Command = network_command::start};
    EXPECT_EQ(execute(plc, init, 120s), 29226);

    bus.drive(3).power_on(platform::powerlink::boot_state::boot_loader);
    // The same block succeeds now that the drive is there, since execute() gives it a new edge.
    // The error of the axis still needs its own reset.
    EXPECT_EQ(execute(plc, init, 120s), 0);
    MC_Reset_typ reset{.Axis = &axis};
    EXPECT_EQ(execute(plc, reset), 0);
    EXPECT_TRUE(plc.run_until([&] { return read.Valid; }, 5s));
    EXPECT_EQ(errors.ErrorID, 0);
    plc.stop();
}

} // namespace
