// The event moves on an emulated axis, with its trigger inputs as the events.

#include "triggered_axes.h"

#include "automat_data.h"
#include "cam_in_out.h"
#include "event_moves.h"
#include "extended_cam_in.h"
#include "parameter_ids.h"
#include "parameter_lists.h"

namespace event_moves_test
{

// Arms event moves on an emulated axis, lets the event come and checks where the axis ends and
// what the block shows. A typical test registers its block with add(), which also gives it speed
// and ramps, raises Execute with arm() until the drive waits for the event, causes that by a
// trigger input or a parameter, and waits with done(). The order counts: an event before the
// arming is not seen, and inputs that differ from those of add() are set after it. Further tests
// disturb the time between edge, arming and event with other commands, errors or a restart.
constexpr EventInput_typ rising = {.SourceParID = parid::digital_inputs_status_trigger1};
constexpr EventInput_typ falling = {.SourceParID = parid::digital_inputs_status_trigger1,
                                    .Edge = trigger_edge::falling};

struct Armed : TriggeredMachine
{
    using TriggeredMachine::TriggeredMachine;

    /// Gives the block an input for the axis, a speed, ramps and a program.
    template <class Block>
    void add(Block& block, DRX40AXIS_typ* on = nullptr)
    {
        // Without an axis given, the block moves the machine's own axis; some tests pass the
        // master instead.
        block.Axis = on != nullptr ? on : axis.axis;
        block.Velocity = 5000;
        block.Acceleration = block.Deceleration = 100'000;
        use(block);
    }

    template <class Block>
    void arm(Block& block)
    {
        raise(block.Execute);
        // The wait also ends when the block gives up, and the second check of Active tells the two
        // apart. A failed assertion leaves this function but not the test that called it.
        ASSERT_TRUE(until([&] { return block.Active || !block.Busy; }) && block.Active)
            << "error " << block.ErrorID;
        plc.cycles(10);
    }

    template <class Block>
    bool done(const Block& block)
    {
        // Done is looked at in every call because repeating modes show it briefly. A block that is
        // no longer busy without Done was aborted or refused, which gives false at once instead of
        // after three seconds.
        return until([&] { return block.Done || !block.Busy; }, std::chrono::seconds(3)) && block.Done;
    }
};

TEST(EventMoves, AxisWaitsForTheEventAndThenMovesToItsTarget)
{
    Armed machine;
    MC_KQ_EventMoveAbsolute_typ block{.EventInput = rising, .Position = 500, .Mode = event_move_mode::once};
    machine.add(block);
    machine.arm(block);
    // An armed event does not depend on Execute: after 50 cycles without it the block still waits,
    // and the axis counts as moving although it stands.
    block.Execute = false;
    machine.plc.cycles(50);
    EXPECT_TRUE(block.Active && block.Busy);
    EXPECT_EQ(machine.axis.position(), 0);
    EXPECT_EQ(machine.state_of(machine.axis), plcopen_state::discrete_motion);

    machine.pulse_trigger();
    // In this mode the event is used up as soon as it comes, so Active falls while Busy lasts
    // until the target.
    EXPECT_TRUE(block.Busy && !block.Active);
    ASSERT_TRUE(machine.done(block)) << block.ErrorID;
    EXPECT_EQ(machine.axis.position(), 500);
    EXPECT_EQ(machine.state_of(machine.axis), plcopen_state::standstill);

    // The second time the axis is already running. Arming must leave its speed alone, and the
    // event turns it round to 500.
    machine.run_at(machine.axis, -1000);
    machine.arm(block);
    EXPECT_NEAR(machine.axis.speed(), -1000, 0.1);
    machine.pulse_trigger();
    ASSERT_TRUE(machine.done(block)) << block.ErrorID;
    EXPECT_EQ(machine.axis.position(), 500);
    EXPECT_EQ(machine.state_of(machine.axis), plcopen_state::standstill);
}

/// Blocks send a speed only when the drive has another one, and the event gives it that of its movement.
TEST(EventMoves, MovesBehindAnEventHaveTheSpeedOfTheirInputs)
{
    Armed machine;
    MC_KQ_EventMoveVelocity_typ block{.EventInput = rising, .Mode = event_move_mode::once};
    machine.add(block);
    for (const uint8_t direction : {move_direction::positive, move_direction::negative}) {
        // This gives the drive a speed of 1000, which the event then replaces by 5000. The last
        // move asks for 1000 again: if the blocks still took that for the drive's speed, they
        // would not send it and the steps would be about 5 units instead of 1.
        machine.move_to(machine.axis, 0, 1000);
        block.Direction = direction;
        machine.arm(block);
        machine.pulse_trigger();
        ASSERT_TRUE(machine.until([&] { return block.InVelocity; })) << block.ErrorID;
        machine.stop(machine.axis);
        // The way goes in the direction of the event's movement, since the drive has a speed for
        // each direction.
        const int32_t way = direction == move_direction::positive ? 200 : -200;
        machine.axis.longest_step = 0;
        machine.move_to(machine.axis, static_cast<float>(machine.axis.position() + way), 1000);
        EXPECT_EQ(machine.axis.longest_step, 1);
    }
}

/// Behind the edge, the program prepares its next command. The answer to another block's request is still awaited.
TEST(EventMoves, AnEventThatWaitsToBeArmedHasTheInputsOfItsEdge)
{
    Armed machine;
    MC_KQ_EventMoveAbsolute_typ block{.EventInput = rising, .Position = 500, .Mode = event_move_mode::once};
    machine.add(block);
    float speed = 0;
    MC_KQ_ReadParID_typ reader{.Axis = machine.axis,
                               .ParID = parid::move_speed_positive,
                               .DataAddress = &speed,
                               .DataType = any_data_type,
                               .Execute = true};
    // The reader is called once here and regularly only after the position has changed. Its
    // request is thus still open when the edge of Execute comes, and the block has to wait with
    // its inputs.
    machine.plc.in_cycle(1, [&] { machine.plc.call(reader); });
    block.Execute = true;
    machine.plc.cycles(1);
    // This comes after the edge and must have no effect: the axis ends at 500.
    block.Position = 700;
    machine.use(reader);
    ASSERT_TRUE(machine.until([&] { return block.Active; })) << block.ErrorID;
    machine.pulse_trigger();
    ASSERT_TRUE(machine.done(block)) << block.ErrorID;
    EXPECT_EQ(machine.axis.position(), 500);
}

/// The units change while the axis is not armed yet.
TEST(EventMoves, AnEventThatWaitsToBeArmedIsMeantInNewUnits)
{
    Armed machine;
    MC_KQ_InitModPos_typ units{.Axis = machine.axis, .Factor = 2};
    MC_KQ_EventMoveAbsolute_typ block{.EventInput = rising, .Position = 500, .Mode = event_move_mode::once};
    machine.use(units);
    machine.add(block);
    // Half of what add() gives, so that the ramps are again 100000 in the drive once the factor is
    // 2.
    block.Acceleration = block.Deceleration = 50'000;
    // Both blocks get their edge before the next cycle, so the factor changes while the event is
    // being armed.
    units.Execute = true;
    machine.arm(block);
    EXPECT_TRUE(units.Done) << units.ErrorID;
    machine.pulse_trigger();
    ASSERT_TRUE(machine.done(block)) << block.ErrorID;
    // The drive's own position is compared, which is the 500 units of the block times the factor
    // 2.
    EXPECT_EQ(machine.axis.axis->status.position, 1000);
}

TEST(EventMoves, OnlyTheNextEdgeOfTheChosenKindCounts)
{
    Armed machine;
    MC_KQ_EventMoveAdditive_typ block{.EventInput = rising, .Distance = 10, .Mode = event_move_mode::once};
    machine.add(block, machine.master);
    // The input is high before the arming. Neither this level nor the falling edge that follows
    // may start the move, but the next rise does.
    machine.set_trigger(1, true);
    machine.arm(block);
    machine.set_trigger(1, false);
    EXPECT_TRUE(block.Active);
    machine.set_trigger(1, true);
    ASSERT_TRUE(machine.done(block)) << block.ErrorID;

    block.EventInput = falling;
    machine.arm(block);
    // The input is still high from the move before, and arming for the falling edge has not
    // started anything.
    EXPECT_EQ(machine.master.position(), 10);
    machine.set_trigger(1, false);
    ASSERT_TRUE(machine.done(block)) << block.ErrorID;
    EXPECT_EQ(machine.master.position(), 20);
}

TEST(EventMoves, RepeatingModesShowDoneAfterEachMovement)
{
    const struct
    {
        uint16_t mode;
        bool active_while_moving;
        // The second event comes during the first movement. A mode that arms again after the
        // movement misses it and goes 600; one that is always armed adds it to the running
        // movement and goes 1200.
        int way_after_two_quick_events;
    } cases[] = {{event_move_mode::after_each_movement, false, 600}, {event_move_mode::always, true, 1200}};
    for (const auto& row : cases) {
        SCOPED_TRACE(row.mode);
        Armed machine;
        MC_KQ_EventMoveAdditive_typ block{.EventInput = rising, .Distance = 600, .Mode = row.mode};
        machine.add(block);
        machine.arm(block);
        for (int round = 1; round <= 2; ++round) {
            machine.pulse_trigger();
            EXPECT_FALSE(block.Done);
            EXPECT_EQ(block.Active, row.active_while_moving);
            machine.pulse_trigger();
            ASSERT_TRUE(machine.done(block));
            // Done appears while the block is armed again, so a repeating block is never finished
            // by it.
            EXPECT_TRUE(block.Busy && block.Active);
            EXPECT_EQ(machine.axis.position(), round * row.way_after_two_quick_events);
        }
    }
}

TEST(EventMoves, TargetsOnAPeriodicAxisAndFromParameters)
{
    Armed machine({.period = 360});
    // The variable has to be created in the drive before a value can be written to it.
    machine.write(parid::function_block_create, drive_variable::whole);
    machine.write(drive_variable::whole, 400);
    MC_KQ_EventMoveAbsolute_typ absolute{.EventInput = rising,
                                         .Position = 300,
                                         .Direction = move_direction::negative,
                                         .Mode = event_move_mode::once};
    MC_KQ_EventMoveAdditive_typ additive{
        .EventInput = rising, .Distance = 500, .Mode = event_move_mode::once};
    machine.add(absolute);
    machine.add(additive);
    // Expectations are used here because an assertion cannot leave a function that returns a
    // value.
    const auto end_of = [&](auto& block) {
        machine.arm(block);
        machine.pulse_trigger();
        EXPECT_TRUE(machine.done(block)) << block.ErrorID;
        return machine.axis.position();
    };
    // Backwards from 0 to 300 on a period of 360 is 300 - 360 = -60, and 500 more make 440.
    EXPECT_EQ(end_of(absolute), -60);
    EXPECT_EQ(end_of(additive), 440);
    additive.DistanceParID = drive_variable::whole;
    // The parameter counts instead of Distance: 440 + 400 = 840.
    EXPECT_EQ(end_of(additive), 840);
    absolute.PositionParID = drive_variable::whole;
    // A position from a parameter is taken as it is, not as a place within the period. From 840
    // the axis goes to 400 itself and not to 760, the first place backwards that equals 40.
    EXPECT_EQ(end_of(absolute), 400);
}

TEST(EventMoves, AComparatorOfOnesOwnStartsAMoveAtAnotherAxisPosition)
{
    Armed machine;
    machine.write<uint16_t>(parid::function_block_create, 6656);
    machine.write<uint16_t>(6656, parid::vax_position);
    machine.write(6664, 2000.0F);
    machine.write<uint16_t>(6688, 4);
    MC_KQ_EventMoveAbsolute_typ block{
        .EventInput = {.SourceParID = 6696}, .Position = 300, .Mode = event_move_mode::once};
    machine.add(block);
    machine.arm(block);
    // One unit short of the 2000 written above nothing may happen; the move to 2001 passes it and
    // is the event.
    machine.move_to(machine.master, 1999);
    EXPECT_EQ(machine.axis.position(), 0);
    machine.move_to(machine.master, 2001);
    ASSERT_TRUE(machine.done(block)) << block.ErrorID;
    EXPECT_EQ(machine.axis.position(), 300);
}

/// Writes the automat of an axis from the moment on when another axis is so many units from where the event comes. At its limits the
/// axis would reach 2200 units/s on its way.
template <class Block>
void expect_slow_move_beside(const Block& inputs, bool Block::*trigger, bool is_virtual, int32_t before_event)
{
    SCOPED_TRACE(testing::Message() << Block::exported_name << ", virtual " << is_virtual << ", "
                                    << before_event);
    constexpr int32_t place = 1000;
    Armed machine;
    // The event always comes from the axis that does not make the move, so the roles change with
    // the kind of axis under test.
    MachineAxis& mover = is_virtual ? machine.master : machine.axis;
    MachineAxis& other = is_virtual ? machine.axis : machine.master;
    machine.write<uint16_t>(parid::function_block_create, 6656);
    machine.write<uint16_t>(6656,
                            is_virtual ? parid::position_controller_input_set_position : parid::vax_position);
    machine.write(6664, static_cast<float>(place));
    machine.write<uint16_t>(6688, 4);
    MC_KQ_EventMoveAdditive_typ move{
        .EventInput = {.SourceParID = 6696}, .Distance = 50, .Mode = event_move_mode::once};
    machine.add(move, mover);
    // Set after add(), which has given higher values. At 5000 units/s² the axis needs 25 units to
    // reach 500 and 25 to brake, just the distance of 50, so any wrong speed or ramp shows in the
    // highest speed.
    move.Velocity = 500;
    move.Acceleration = move.Deceleration = 5000;
    machine.arm(move);

    CamAutData_typ data = {.Common = {.Master = other, .MaxMasterSpeed = 1000}};
    Block writer = inputs;
    writer.Slave = mover;
    // One kind of block takes the master from a data structure, the other has an input for it.
    if constexpr (requires { writer.AutData; })
        writer.AutData = &data;
    else
        writer.Master = other;
    machine.use(writer);
    machine.run_at(other, 1000);
    // The other axis runs at 1000 units/s, so 60 units before the event means that writing begins
    // at 940, about 60 ms ahead; 0 means at the event itself.
    ASSERT_TRUE(machine.until([&] { return other.position() >= place - before_event; }));
    writer.*trigger = true;
    float highest = 0;
    // The condition doubles as a probe: it notes the highest speed each time it is asked.
    const auto arrives = [&] {
        highest = std::max(highest, mover.speed());
        return move.Done;
    };
    EXPECT_TRUE(machine.until(arrives, std::chrono::seconds(1))) << move.ErrorID;
    EXPECT_LE(highest, 501);
    EXPECT_EQ(mover.position(), 50);
}

TEST(EventMoves, AMoveStaysAsItIsWhileTheAutomatOfItsAxisIsWritten)
{
    for (const bool is_virtual : {false, true}) {
        // The distances spread the start of the writing from the event itself to well before it,
        // so that the two overlap in different ways.
        for (const int32_t before_event : {0, 5, 15, 60}) {
            expect_slow_move_beside<MC_KQ_InitAutData_typ>(
                {.StateSelect = automat_select::all, .EventSelect = automat_select::all},
                &MC_KQ_InitAutData_typ::Execute, is_virtual, before_event);
            expect_slow_move_beside<MC_KQ_CamIn_typ>({.CamTableID = cam_table_id::line,
                                                      .MasterFactor = 1000,
                                                      .SlaveFactor = 1000,
                                                      .LeadInMasterFactor = 1,
                                                      .LeadOutMasterFactor = 1,
                                                      .MaxMasterSpeed = 1000},
                                                     &MC_KQ_CamIn_typ::Enable, is_virtual, before_event);
        }
    }
}

TEST(EventMoves, AxisRunsAtItsSpeedFromTheEventOn)
{
    Armed machine;
    machine.write(parid::function_block_create, drive_variable::whole);
    machine.write(drive_variable::real, 9000.0F);
    MC_KQ_EventMoveVelocity_typ block{
        .EventInput = rising, .Direction = move_direction::negative, .Mode = event_move_mode::once};
    machine.add(block);
    machine.arm(block);
    EXPECT_FALSE(block.InVelocity);
    machine.pulse_trigger();
    ASSERT_TRUE(machine.until([&] { return block.InVelocity; }));
    EXPECT_NEAR(machine.axis.speed(), -5000, 0.5);
    // Without Execute the block shows InVelocity no longer, but it remains busy with the running
    // axis.
    block.Execute = false;
    machine.plc.cycles(2);
    EXPECT_TRUE(block.Busy && !block.InVelocity);

    // The parameter counts instead of Velocity, which is still 5000. The axis is armed while it
    // runs at -5000 and has to turn to 9000.
    block.VelocityParID = drive_variable::real;
    block.Direction = move_direction::positive;
    block.Mode = event_move_mode::always;
    machine.arm(block);
    EXPECT_FALSE(block.InVelocity);
    // Execute is gone before the event, so InVelocity is not held and has to be caught in the call
    // that shows it.
    block.Execute = false;
    machine.pulse_trigger();
    ASSERT_TRUE(machine.until([&] { return block.InVelocity; })) << "it shows for one call";
    EXPECT_TRUE(block.Active);
    EXPECT_NEAR(machine.axis.speed(), 9000, 0.5);
    machine.plc.cycles(2);
    EXPECT_TRUE(block.Busy && !block.InVelocity);

    // The next move sends its speed, although the block has sent the same one.
    machine.stop(machine.axis);
    machine.axis.longest_step = 0;
    // The drive has 9000 from the parameter, while the block's own input was 5000. Steps up to 6
    // prove that 5000 was sent; with the old speed they would be about 9.
    machine.move_to(machine.axis, static_cast<float>(machine.axis.position() + 3000), 5000);
    EXPECT_LE(machine.axis.longest_step, 6);
}

TEST(EventMoves, NoEventStaysArmedBehindItsBlock)
{
    using Block = MC_KQ_EventMoveAbsolute_typ;
    Armed machine;
    Block block{.EventInput = rising, .Position = 500, .Mode = event_move_mode::once};
    Block other{.EventInput = {.SourceParID = parid::digital_inputs_status_trigger2},
                .Mode = event_move_mode::once};
    MC_Halt_typ halt{.Axis = machine.axis};
    machine.add(block);
    machine.add(other);
    machine.use(halt);
    // Two of the cases change the axis or the mode, and each round begins by putting these back.
    const Block inputs = block;
    const struct
    {
        const char* name;
        std::function<void()> happens;
        int error; ///< 0 = aborted
    } cases[] = {
        {"move", [&] { machine.move_to(machine.axis, 0); }, 0},
        {"halt", [&] { machine.pulse(halt.Execute); }, 0},
        {"stop", [&] { machine.stop(machine.axis); }, 0},
        {"another event", [&] { machine.arm(other); }, 0},
        {"axis changed", [&] { block.Axis = machine.master; }, 29208},
        {"new edge refused", [&] { block.Mode = 4, machine.raise(block.Execute); }, 29217},
        {"another event that the drive refuses",
         [&] { other.EventInput.SourceParID = 0x7FFF, machine.raise(other.Execute); }, 0},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.name);
        block.Axis = inputs.Axis;
        block.Mode = inputs.Mode;
        machine.arm(block);
        row.happens();
        ASSERT_TRUE(machine.until([&] { return !block.Busy; }));
        EXPECT_EQ(block.ErrorID, row.error);
        // The block ends in one of two ways: aborted without an error number, or with an error and
        // not aborted.
        EXPECT_EQ(block.CommandAborted, row.error == 0);
        // The trigger would take the axis to 500 if the drive still had the event.
        machine.pulse_trigger();
        EXPECT_EQ(machine.axis.position(), 0);
    }
    EXPECT_EQ(machine.state_of(machine.axis), plcopen_state::standstill);
}

/// The manager is busy when the new edge comes, and the coupling claims the axis before the next call.
TEST(EventMoves, ANewEdgeIsServedUnlessTheBlockThatComesBetweenDoesStart)
{
    constexpr uint8_t cam_not_loaded = 9;
    // The first table makes the coupling fail, so the block's new edge has to be served. The
    // second lets it couple, which has to abort the block.
    for (const uint8_t cam_table : {cam_not_loaded, cam_in_table::line_periodic}) {
        SCOPED_TRACE(int{cam_table});
        Armed machine;
        machine.write(parid::function_block_create, drive_variable::whole);
        machine.write(drive_variable::real, 900.0F);
        MC_CamIn_typ cam{.Master = machine.master,
                         .Slave = machine.axis,
                         .MasterScaling = 1000,
                         .SlaveScaling = 1000,
                         .StartMode = cam_in_start::within_cam,
                         .CamTableID = cam_table};
        MC_KQ_EventMoveVelocity_typ block{
            .EventInput = rising, .Direction = move_direction::negative, .Mode = event_move_mode::once};
        machine.use(cam);
        machine.add(block);
        machine.arm(block);
        // Execute has to fall for a cycle, or the call below would see no new edge.
        block.Execute = false;
        machine.plc.cycles(1);

        block.VelocityParID = drive_variable::real;
        block.Direction = move_direction::positive;
        machine.plc.in_cycle(1, [&] {
            auto& busy = machine.axis.axis->head.nc_object->busy;
            // The block gets its edge while the manager looks busy and cannot start. The old value
            // is put back before the coupling is called, so that this one can claim the axis in
            // the same cycle.
            const auto was_busy = std::exchange(busy, 1);
            block.Execute = true;
            machine.plc.call(block);
            busy = was_busy;
            cam.Execute = true;
            machine.plc.call(cam);
        });
        ASSERT_TRUE(machine.until([&] { return cam.InSync || cam.Error; }));
        machine.plc.cycles(50);
        machine.pulse_trigger();
        const bool coupled = cam_table != cam_not_loaded;
        EXPECT_EQ(cam.InSync, coupled);
        EXPECT_EQ(block.CommandAborted, coupled);
        EXPECT_EQ(block.InVelocity, !coupled);
        // Coupled, the axis stands with its master and the event does nothing. Otherwise it runs
        // at the 900 of the new inputs, not at the -5000 of the first arming.
        EXPECT_NEAR(machine.axis.speed(), coupled ? 0 : 900, 0.5);
    }
}

TEST(EventMoves, AStopAtAnyMomentOfTheArmingLeavesNoEvent)
{
    Armed machine;
    MC_KQ_EventMoveAdditive_typ block{.EventInput = rising, .Mode = event_move_mode::always};
    machine.add(block);
    for (int delay = 0; delay < 25; ++delay) {
        // New values in each round make the block send them again, so the stop meets the whole
        // arming. They are never zero, so an event left behind would move the axis.
        block.Distance = block.Velocity = static_cast<float>(100 + delay);
        machine.raise(block.Execute);
        machine.plc.cycles(delay);
        machine.stop(machine.axis);
        machine.pulse_trigger();
        ASSERT_TRUE(block.CommandAborted) << delay;
        ASSERT_EQ(machine.axis.position(), 0) << delay;
    }
}

/// A display that asks for a parameter that the drive does not have leaves such an error: it says nothing about the event.
TEST(EventMoves, OnlyAStartThatTheDriveRefusesIsAnError)
{
    Armed machine;
    MC_KQ_EventMoveAbsolute_typ block{.EventInput = rising, .Position = 50, .Mode = event_move_mode::once};
    MC_KQ_ReadParID_typ reader{.Axis = machine.axis, .ParID = 0x7FFF, .DataType = any_data_type};
    int32_t value = 0;
    reader.DataAddress = &value;
    machine.add(block);
    machine.use(reader);
    // At 100 units/s the 50 units take about half a second, long enough for the third error to
    // come during the movement.
    block.Velocity = 100;
    const auto leave_error = [&] {
        machine.raise(reader.Execute);
        ASSERT_TRUE(machine.until([&] { return reader.Error; }));
    };
    // The foreign error is there before the arming, then while the event is awaited, then during
    // the movement. The block must finish in spite of each.
    leave_error();
    machine.arm(block);
    leave_error();
    machine.pulse_trigger();
    leave_error();
    EXPECT_TRUE(machine.done(block)) << block.ErrorID;
    EXPECT_EQ(machine.state_of(machine.axis), plcopen_state::standstill);

    // The target 500 lies beyond this limit. Arming still succeeds, and the refusal comes with the
    // event.
    machine.write(parid::software_end_positive, 100);
    block.Position = 500;
    machine.arm(block);
    machine.pulse_trigger();
    EXPECT_FALSE(machine.done(block));
    EXPECT_EQ(block.ErrorID, 29215);
    EXPECT_EQ(machine.state_of(machine.axis), plcopen_state::error_stop);
}

TEST(EventMoves, ArmsAnewAfterARestartOfTheDrive)
{
    Armed machine;
    MC_KQ_EventMoveAbsolute_typ block{
        .EventInput = {.SourceParID = drive_variable::whole}, .Position = 50, .Mode = event_move_mode::once};
    machine.add(block);
    machine.write(parid::function_block_create, drive_variable::whole);
    machine.arm(block);
    machine.restart_slave_drive();
    EXPECT_EQ(block.ErrorID, 29265);
    // The restart has taken the variable from the drive, so it is created again before the block
    // can be armed on it.
    machine.write(parid::function_block_create, drive_variable::whole);
    machine.arm(block);
    // Writing 1 is the event here, without any trigger input.
    machine.write(drive_variable::whole, 1);
    ASSERT_TRUE(machine.done(block));
    EXPECT_EQ(machine.axis.position(), 50);
}

} // namespace event_moves_test
