/*
 * Drives the torque control blocks against an emulated drive and judges them by the parameters
 * they write and the outputs they show. A script in the fixture turns the drive's start command
 * into a status, so a torque counts as running once the command has arrived, and show() overrides
 * that status afterwards. written() hands out the writes since the last look, which is why bare
 * calls of it come before the step under test. The lists are compared in order, so the sequence of
 * the parameters is part of what is checked.
 */
#include "servo_axis.h"

#include "event_moves.h"
#include "torque_control.h"

namespace torque_and_brake::torque
{

constexpr uint16_t active = 1, reached = 2, limited = 4, armed = 0x100;
constexpr uint16_t packed_status = 0xAAD7;
// Writes of a regular end, in order: both limits go to 200'000, 1015 disarms an event, 259 ends
// the torque, and 1180 and 1181 return to the values that a start sends.
const Entries end_list = {{1180, 200'000.F}, {1181, 200'000.F}, {1015, 0},
                          {1380, 259},       {1180, 300'000.F}, {1181, 250'000.F}};

// Both blocks run in one program and stay idle until a test raises Execute or Enable, so either
// can take the axis over from the other.
struct TorqueControl : ServoAxis
{
    /// The drive's status follows the command, as far as a test does not set it.
    void SetUp() override
    {
        ServoAxis::SetUp();
        // A command other than the start clears the whole status. Returning false still lets the
        // drive store the request, so tests can read 258 or 259 back from 1380.
        drive.script(parid::torque_control_command, [this](const powerlink::Request& request, auto&) {
            show(request.value<uint16_t>() == ncSWITCH_ON ? active : 0);
            return false;
        });
        use(plain, extended);
    }
    void show(uint16_t status)
    {
        // The two forms of the status are kept in step. armed lies above the low byte: show(armed)
        // gives 0 here and 0x100 in the packed word.
        drive.set<uint16_t>(parid::torque_control_status, status & 0xFF);
        drive.set(packed_status, status);
    }
    // Gives plain a rising edge and waits until it has started or refused. A wait that runs out is
    // not reported, so the caller has to check what it depends on.
    void new_edge()
    {
        // Execute may still be high from an earlier start; without this call at low level the
        // block would see no edge.
        plain.Execute = false;
        calls(1);
        plain.Execute = true;
        calls(1);
        until([&] { return plain.Error || (plain.Active && plain.State == 100); });
    }

    // The velocity limits the side to which the torque pushes, here -10, and the other side gets
    // the axis limit of 50.
    MC_TorqueControl_typ plain{.Axis = &axis, .Torque = -2.5F, .Velocity = 10};
    // With Start already set, Enable alone starts the torque; tests of the waiting state clear
    // Start first.
    MC_KQ_TorqueControl_typ extended{
        .Axis = &axis, .Torque = 2, .PosVelocityLimit = 10, .NegVelocityLimit = -4, .Start = true};
};

TEST_F(TorqueControl, SendsItsValuesOnceAndShowsTheDrivesStatus)
{
    new_edge();
    // The start command comes last, when torque and speed window are in the drive; the torque
    // would otherwise begin with old values.
    EXPECT_EQ(written(), (Entries{{1180, 300'000.F},
                                  {1181, 250'000.F},
                                  {1381, 1382},
                                  {1383, 1e37F},
                                  {1382, -2.5F},
                                  {1385, 50.F},
                                  {1384, -10.F},
                                  {1386, 200.F},
                                  {1380, 258}}));
    EXPECT_EQ(state(), plcopen_state::continuous_motion);
    EXPECT_FALSE(plain.InTorque);
    show(active | reached | limited);
    ASSERT_TRUE(until([&] { return plain.InTorque && plain.LimitActive; }));
    // The inputs are unchanged and the torque is running, so not even 258 is repeated.
    new_edge();
    EXPECT_EQ(written(), Entries{});

    // The status of the old torque does not count for the new one.
    drive.script(parid::torque_control_set_value, [this](auto&, auto&) { return show(active), false; });
    plain.Torque = -3;
    plain.Execute = false;
    calls(1);
    // Execute is low again after the pulse, so InTorque will last for one call, while Active and
    // Busy stay on with the torque.
    pulse(plain.Execute);
    for (int call = 0; call < 20; ++call, calls(1))
        ASSERT_FALSE(plain.InTorque);
    EXPECT_EQ(written(), (Entries{{1382, -3.F}}));
    show(active | reached);
    ASSERT_TRUE(until([&] { return plain.InTorque; }));
    calls(1);
    EXPECT_TRUE(!plain.InTorque && plain.Active && plain.Busy);

    plain.Execute = true;
    calls(5);
    EXPECT_TRUE(takes_a_move());
    EXPECT_TRUE(plain.CommandAborted);
    EXPECT_EQ(drive.get<uint16_t>(1380), 259);
}

TEST_F(TorqueControl, MayTakeTheAxisLimitsAndAnAxisThatIsNotHomed)
{
    drive.power_off();
    // The loss has to be seen before the drive is powered again, or the wait for 1 further down
    // would be met by the old value.
    ASSERT_TRUE(until([&] { return axis.network.initialised == 0; }));
    disable(power);
    drive.power_on(powerlink::boot_state::boot_loader);
    ASSERT_TRUE(plc.run_until([&] { return axis.network.initialised == 1; }, 60s));
    ASSERT_EQ(execute(MC_Reset_typ{}), 0);
    power.Enable = true;
    ASSERT_TRUE(plc.run_until([&] { return power.Status; }, 60s));
    EXPECT_GT(enable(extended), 0);
    disable(extended);

    // The modes are bits and can be combined. The first enable was refused for the missing homing;
    // this one waives it, and the window becomes the axis's -50 to 50 in place of the block's -4
    // to 10.
    extended.Mode = torque_mode::without_homing | torque_mode::axis_speed_limits;
    ASSERT_EQ(enable(extended), 0);
    EXPECT_EQ(drive.get<float>(parid::torque_control_speed_min), -50);
    EXPECT_EQ(drive.get<float>(parid::torque_control_speed_max), 50);
    EXPECT_EQ(execute(MC_Halt_typ{}), 0);
    EXPECT_TRUE(until([&] { return extended.CommandAborted; }));
}

TEST_F(TorqueControl, StartsAlthoughTheStatusStillTellsOfTheLastTorque)
{
    // Looks like the remains of an earlier torque. A block that took it for its own would leave
    // out the start command.
    drive.set(parid::torque_control_status, active);
    new_edge();
    EXPECT_EQ(drive.get<uint16_t>(1380), 258);
}

TEST_F(TorqueControl, ARefusedEdgeEndsTheRunningTorque)
{
    new_edge();
    written();
    // Makes the next edge invalid while the first torque still runs; the block has to end that
    // torque and not merely report the error.
    plain.Velocity = not_a_number;
    new_edge();
    EXPECT_EQ(plain.ErrorID, error::input_parameter_invalid);
    EXPECT_EQ(written(), end_list);
    EXPECT_EQ(state(), plcopen_state::standstill);
}

TEST_F(TorqueControl, AStopSendsNoEndAndARestartedDriveGetsEverythingAnew)
{
    new_edge();
    const Entries first_start = written();
    EXPECT_EQ(execute(MC_Stop_typ{}), 0);
    EXPECT_TRUE(plain.CommandAborted);
    // 258 is still there, so the block has sent no 259 behind the stop.
    EXPECT_EQ(drive.get<uint16_t>(1380), 258);
    new_edge();
    lose_drive(true);
    EXPECT_EQ(plain.ErrorID, error::connection_lost);
    // The inputs are those of the first start. A block that compared them with what it sent before
    // the loss would send nothing to a drive that no longer has the values.
    new_edge();
    EXPECT_EQ(written(), first_start);
}

TEST_F(TorqueControl, WaitsForStartTakesUpdatesAndEndsWithEnable)
{
    extended.Start = false;
    extended.Enable = true;
    ASSERT_TRUE(until([&] { return extended.ReadyToStart; })) << extended.ErrorID;
    // 1380 is missing because the command waits for Start. 1381 names the parameter that supplies
    // the torque, by default 1382, which the block fills from Torque.
    EXPECT_EQ(written(), (Entries{{777, 0xAA07},
                                  {0xAA8F, 1387},
                                  {0xAA97, 1020},
                                  {0xAA0F, 7},
                                  {0xAA17, 1},
                                  {0xAA4F, 0},
                                  {0xAA57, 8},
                                  {0xAA07, 4},
                                  {1381, 1382},
                                  {1382, 2.F},
                                  {1383, 1e37F},
                                  {1384, -4.F},
                                  {1385, 10.F},
                                  {1386, 200.F},
                                  {1180, 300'000.F},
                                  {1181, 250'000.F}}));
    pulse(extended.Start);
    ASSERT_TRUE(until([&] { return extended.Active; }));
    EXPECT_FALSE(extended.ReadyToStart);
    EXPECT_EQ(written(), (Entries{{1380, 258}}));

    // The window moves from -4..10 to 20..30, and the upper limit must be written first: a lower
    // limit of 20 beside the old upper one of 10 would leave an empty window in between.
    extended.NegVelocityLimit = 20;
    extended.PosVelocityLimit = 30;
    extended.TorqueParID = 277;
    pulse(extended.Update);
    ASSERT_TRUE(until([&] { return extended.UpdateDone; }));
    calls(1);
    EXPECT_FALSE(extended.UpdateDone);
    EXPECT_EQ(written(), (Entries{{1381, 277}, {1385, 30.F}, {1384, 20.F}}));

    extended.Torque = extended.TorqueRamp = 1;
    pulse(extended.Update); // `Enable` falls while the update is on its way
    disable(extended);
    // The ramp is sent before the block sees Enable fall. The new torque of 1 is dropped, and the
    // end list follows the ramp directly.
    Entries expected = end_list;
    expected.insert(expected.begin(), {1383, 1.F});
    EXPECT_EQ(written(), expected);
    EXPECT_EQ(state(), plcopen_state::standstill);
}

TEST_F(TorqueControl, ArmsAnEventAndHaltsTheMovementThatItNeverReplaced)
{
    MC_MoveVelocity_typ run{
        .Axis = &axis, .Velocity = 1, .Acceleration = 1, .Deceleration = 1, .Execute = true};
    use(run);
    ASSERT_TRUE(until([&] { return moves(); }));
    extended.Start = false;
    extended.EventParID = 463;
    extended.Enable = true;
    ASSERT_TRUE(until([&] { return run.CommandAborted; }));
    const Entries start = written();
    // 1016 takes the source of the event and 1019 its target, the command parameter. 1015 arms it
    // last, since the event could otherwise fire with a source or target not yet set.
    EXPECT_EQ(Entries(start.end() - 3, start.end()), (Entries{{1016, 463}, {1019, 1380}, {1015, 1}}));
    // Writing 1 to 1015 is not enough; ReadyToStart waits for the armed bit in the drive's status.
    EXPECT_FALSE(extended.ReadyToStart);
    show(armed);
    ASSERT_TRUE(until([&] { return extended.ReadyToStart; }));

    extended.EventParID = 0;
    pulse(extended.Update);
    ASSERT_TRUE(until([&] { return extended.UpdateDone; }));
    EXPECT_EQ(written(), (Entries{{1015, 0}}));
    disable(extended);
    // The event has not come, so the axis still runs with the old movement, and the block that
    // took it over has to halt it.
    EXPECT_EQ(written().back(), Entry(parid::halt_with_deceleration, 200'000.F));
}

TEST_F(TorqueControl, NarrowsTheWindowOfAnInvertedAxis)
{
    // 255 inverts the axis. The torque of 2 becomes -2, and the window -4..10 becomes -10..4, then
    // loses 1 on either side, which gives -9..3.
    axis.encoder.count_direction = 255;
    axis.controller.speed_gain = 2;
    extended.Mode = torque_mode::narrowed_window;
    EXPECT_EQ(enable(extended), error::internal_error);
    disable(extended);
    drive.set(parid::motor_torque_constant, 1.4142135F);
    ASSERT_EQ(enable(extended), 0);
    EXPECT_EQ(drive.get<float>(1382), -2);
    EXPECT_FLOAT_EQ(drive.get<float>(1384), -9);
    EXPECT_FLOAT_EQ(drive.get<float>(1385), 3);

    written();
    // At the same ratio 15 takes 7.5 off either side, so -10..4 would become -2.5..-3.5.
    extended.Torque = 15; // leaves no window
    pulse(extended.Update);
    ASSERT_TRUE(until([&] { return extended.Error; }));
    EXPECT_EQ(extended.ErrorID, error::input_parameter_invalid);
    EXPECT_EQ(written(), end_list);
}

TEST_F(TorqueControl, EndsWhenALimitLastsTooLong)
{
    extended.Mode = torque_mode::time_limit;
    extended.TimeLimit = 0.3F;
    ASSERT_EQ(enable(extended), 0);
    // The pause in the middle restarts the count; added up, the two limited steps of 250 ms would
    // exceed 0.3 s. The plus makes active an int like its neighbours, as a braced list in a for
    // loop needs a single type.
    for (const uint16_t status : {active | limited, +active, active | limited}) {
        show(status);
        plc.run(250ms);
        ASSERT_FALSE(extended.Error);
    }
    written();
    // Together with the last step the limit has now lasted 450 ms without a pause.
    plc.run(200ms);
    EXPECT_EQ(extended.ErrorID, error::maximum_time_exceeded);
    EXPECT_FALSE(extended.Active || extended.LimitActive);
    EXPECT_EQ(written(), end_list);
}

TEST_F(TorqueControl, RefusesInputsAtTheStartAndInAnUpdate)
{
    using Block = MC_KQ_TorqueControl_typ;
    // Rows without an error of their own expect input_parameter_invalid. The empty window has its
    // lower limit equal to the upper one of 10, so equal limits are refused too.
    const struct
    {
        const char* name;
        void (*change)(Block&);
        uint16_t error = error::input_parameter_invalid;
    } cases[] = {
        {"negative ramp", [](Block& block) { block.TorqueRamp = -1; }},
        {"no torque", [](Block& block) { block.Torque = not_a_number; }},
        {"empty window", [](Block& block) { block.NegVelocityLimit = 10; }},
        {"endless window", [](Block& block) { block.PosVelocityLimit = 3e38F; }},
        {"unknown mode", [](Block& block) { block.Mode = 16; }},
        {"two windows",
         [](Block& block) { block.Mode = torque_mode::axis_speed_limits | torque_mode::narrowed_window; }},
        {"time too long", [](Block& block) { block.TimeLimit = 3601; }},
        {"narrowed later", [](Block& block) { block.Mode = torque_mode::narrowed_window; },
         error::input_changed_while_enabled},
    };
    const Block valid = extended;
    for (const auto& row : cases) {
        SCOPED_TRACE(row.name);
        extended = valid;
        ASSERT_EQ(enable(extended), 0);
        written();
        row.change(extended);
        pulse(extended.Update);
        ASSERT_TRUE(until([&] { return extended.Error; }));
        EXPECT_EQ(extended.ErrorID, row.error);
        EXPECT_EQ(written(), end_list);
        disable(extended);
        // A later change of mode is wrong merely because the block is enabled, so that row has no
        // refusal at a start to check.
        if (row.error == error::input_parameter_invalid) {
            EXPECT_EQ(enable(extended), row.error);
            disable(extended);
        }
    }
    extended = valid;
    axis.encoder.units_per_load_revs = 0;
    EXPECT_EQ(enable(extended), error::input_parameter_invalid);
    disable(extended);
    axis.hw_info.product_type = 129; // a simulation that is not complete
    EXPECT_EQ(enable(extended), error::axis_type_not_supported);
    EXPECT_EQ(written(), Entries{});
}

TEST_F(TorqueControl, TakenOverWithoutStartTheTorqueEndsAndAnErrorOfTheDriveSendsNothing)
{
    new_edge();
    extended.Start = false;
    extended.Enable = true;
    ASSERT_TRUE(until([&] { return extended.ReadyToStart && plain.CommandAborted; }));
    // Taking over ends the old torque although the new block still waits for its Start.
    EXPECT_EQ(drive.get<uint16_t>(1380), 259);
    EXPECT_EQ(drive.get<float>(1180), 300'000);
    written();
    drive.raise_error(4007);
    ASSERT_TRUE(until([&] { return extended.Error; }));
    EXPECT_EQ(extended.ErrorID, error::continuous_movement_not_possible);
    EXPECT_EQ(written(), Entries{});
}

TEST_F(TorqueControl, SpeedsOfAnInvertedAxisKeepTheirDirections)
{
    axis.encoder.count_direction = 255;
    axis.limits.speed_pos = 20'000;
    // The window is -10..20, with the axis's 20'000 read as 20, and turns round to -20..10. The
    // axis limits further down, -50..20, turn round to -20..50.
    plain.Velocity = -10; // backwards, as the torque
    new_edge();
    EXPECT_EQ(drive.get<float>(1382), 2.5F);
    EXPECT_EQ(drive.get<float>(1384), -20);
    EXPECT_EQ(drive.get<float>(1385), 10);

    extended.Mode = torque_mode::axis_speed_limits;
    ASSERT_EQ(enable(extended), 0);
    EXPECT_EQ(drive.get<float>(1384), -20);
    EXPECT_EQ(drive.get<float>(1385), 50);
}

TEST_F(TorqueControl, AStatusFromBeforeItsListDoesNotCount)
{
    fill_cyclic_records();
    MC_KQ_TorqueControl_typ first = extended, second = extended;
    plc.program(1, [&] { plc.call(first), plc.call(second); });
    second.Start = false;
    // The varying delay shifts the rise of Start against the data exchange: a status still on its
    // way shows the torque of first, and second must not take it for its own.
    for (int delay = 1; delay < 20; delay += 2) {
        SCOPED_TRACE(delay);
        first.Enable = first.Start = true;
        plc.cycles(1);
        first.Start = false;
        ASSERT_TRUE(plc.run_until([&] { return first.Active || first.ReadyToStart; }, 1s));
        EXPECT_FALSE(first.ReadyToStart) << "it has started";

        second.Enable = true;
        plc.cycles(delay);
        EXPECT_FALSE(second.Active) << "it has ended the other block's torque";
        second.Start = true;
        plc.cycles(40);
        ASSERT_TRUE(second.Active && moves());
        first.Enable = second.Start = false;
        disable(second);
    }
    // The program refers to first and second, which end with this function, so it must not run any
    // longer.
    plc.stop();
}

TEST_F(TorqueControl, TheEventOfABlockThatIsTakenOverIsDisarmed)
{
    extended.Start = false;
    // Copied before an EventParID is set, so second brings no event and has to disarm the one it
    // finds.
    MC_KQ_TorqueControl_typ second = extended;
    MC_KQ_EventMoveVelocity_typ move{.Axis = &axis,
                                     .EventInput = {.SourceParID = 463},
                                     .Velocity = 1,
                                     .Acceleration = 1,
                                     .Deceleration = 1,
                                     .Mode = event_move_mode::once,
                                     .Execute = true};
    const int program = use(second, move);
    ASSERT_TRUE(until([&] { return drive.get<uint16_t>(1015) == 1; })) << move.ErrorID;
    extended.Enable = true;
    ASSERT_TRUE(until([&] { return extended.ReadyToStart; }));
    EXPECT_EQ(drive.get<uint16_t>(1015), 0);

    extended.EventParID = 463;
    pulse(extended.Update);
    ASSERT_TRUE(until([&] { return extended.UpdateDone; }));
    second.Enable = true;
    ASSERT_TRUE(until([&] { return second.ReadyToStart; }));
    EXPECT_EQ(drive.get<uint16_t>(1015), 0);
    plc.end_program(program);
}

TEST_F(TorqueControl, UpdateDoneTellsOfTheLastUpdate)
{
    ASSERT_EQ(enable(extended), 0);
    calls(10);
    extended.Torque = extended.TorqueRamp = extended.Acceleration = 3;
    extended.PosVelocityLimit = 20;
    // Slow answers keep the first update on its way while the second one rises.
    drive.faults.answer_cycles = 20;
    update_twice(extended.Update, extended.UpdateDone, [&] { extended.Torque = 4; });
    EXPECT_EQ(drive.get<float>(1382), 4);

    // Before the start, the next one comes just behind the answer to the one before, and while the status is still older.
    disable(extended);
    fill_cyclic_records();
    extended.Start = extended.Update = false;
    extended.Enable = true;
    ASSERT_TRUE(until([&] { return extended.ReadyToStart; }));
    extended.Torque = 5;
    pulse(extended.Update);
    ASSERT_TRUE(until([&] { return extended.UpdateDone; }));
    extended.Torque = 6;
    extended.Update = true;
    calls(1);
    EXPECT_FALSE(extended.UpdateDone);
}

/// The update waits for the answer to another block's request.
TEST_F(TorqueControl, InTorqueNeverSpeaksOfTheTorqueBefore)
{
    ASSERT_EQ(enable(extended), 0);
    show(active | reached);
    ASSERT_TRUE(until([&] { return extended.InTorque; }));
    float torque = 0;
    MC_KQ_ReadParID_typ reader{.Axis = &axis,
                               .ParID = parid::torque_control_set_value,
                               .DataAddress = &torque,
                               .DataType = any_data_type,
                               .Execute = true};
    // One call sends the request, and its answer is not fetched until the reader is called again
    // below, so the update is held up until then.
    plc.in_cycle(2, [&] { plc.call(reader); });
    extended.Torque = 4;
    extended.Update = true;
    calls(1);
    // The drive has not got the new torque and still reports the old one as reached, so the block
    // must drop InTorque by itself.
    EXPECT_FALSE(extended.InTorque);
    use(reader);
    EXPECT_TRUE(until([&] { return extended.UpdateDone && extended.InTorque; }));

    extended.Update = false;
    calls(1);
    extended.TorqueRamp = 7; // leaves the torque alone
    pulse(extended.Update);
    calls(1);
    EXPECT_TRUE(extended.InTorque);
    extended.Torque = 5;
    extended.Update = true;
    calls(1);
    EXPECT_FALSE(extended.InTorque);
}

TEST_F(TorqueControl, ATimeLimitCountsFromTheUpdateThatSetsIt)
{
    ASSERT_EQ(enable(extended), 0);
    show(active | limited);
    // These 400 ms already exceed the 0.3 s that the update sets. Counted from here the error
    // would come at once; counted from the update, 250 ms pass without it and 450 ms do not.
    plc.run(400ms);
    extended.Mode = torque_mode::time_limit;
    extended.TimeLimit = 0.3F;
    extended.Update = true;
    plc.run(250ms);
    EXPECT_FALSE(extended.Error);
    plc.run(200ms);
    EXPECT_EQ(extended.ErrorID, error::maximum_time_exceeded);
}

TEST_F(TorqueControl, AnEnableThatReturnsDuringTheEndStartsNoTorque)
{
    ASSERT_EQ(enable(extended), 0);
    calls(10);
    written();
    extended.Enable = false;
    calls(1);
    extended.Enable = true;
    calls(30);
    // The returning Enable is answered by CommandAborted, and no 258 follows the end list.
    EXPECT_TRUE(extended.CommandAborted);
    EXPECT_EQ(written(), end_list);
}

TEST_F(TorqueControl, AValueWhoseAnswerWasLostWithTheConnectionIsSentAgain)
{
    new_edge();
    drive.script(parid::torque_control_set_value, [this](const powerlink::Request& request, auto&) {
        // The drive stores -9, but the connection fails before the block learns of it.
        if (request.value<float>() == -9) {
            drive.faults.lost_frames = 20;
            drive.force_state(powerlink::node_state::absent);
        }
        return false;
    });
    plain.Torque = -9;
    new_edge();
    ASSERT_EQ(drive.get<float>(1382), -9);
    lose_drive(false);
    // This is the last value the drive has confirmed. Compared with that alone it would seem
    // unchanged, and the drive would keep -9.
    plain.Torque = -2.5F;
    new_edge();
    EXPECT_EQ(drive.get<float>(1382), -2.5F);
}

} // namespace torque_and_brake::torque
