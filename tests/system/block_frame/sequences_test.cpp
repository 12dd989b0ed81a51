// What one block leaves behind must not mislead the next one.

#include "coupled_axes.h"
#include "homed_axis.h"
#include "parameter_lists.h"
#include "parid_access.h"

#include "actions.h"
#include "parameter_ids.h"

#include <array>
#include <cmath>

using namespace bench;

namespace
{

// Runs function blocks one after the other on a homed axis and checks that position, speed, units
// or hold on the axis left by one do not mislead the next. The tests hand the shared blocks to the
// PLC program with `use`, or call them by hand where the exact cycle matters. `execute` leaves
// `Execute` set, so a stop started with it keeps the axis until the test clears that input.
class BlockSequence : public HomedAxis
{
protected:
    using HomedAxis::HomedAxis;

    /// Gives the block an edge and waits for `Done`.
    template <class Block>
    void execute(Block& block)
    {
        // A block still set from its last run would see no edge, and its old `Done` would end the
        // wait below.
        block.Execute = false;
        plc.cycles(2, 2);
        block.Execute = true;
        // An error ends the wait too, so that a refused command fails at once and with its number.
        ASSERT_TRUE(plc.run_until([&] { return block.Done || block.Error; }, 10s));
        ASSERT_TRUE(block.Done) << "error " << block.ErrorID;
    }

    // Such a step lasts about 110 ms: 10 ms and a distance of 5 for each ramp, and 90 ms for the
    // rest.
    MC_MoveAdditive_typ step{
        .Axis = &axis, .Distance = 100, .Velocity = 1000, .Acceleration = 1e5, .Deceleration = 1e5};
    MC_MoveVelocity_typ run{.Axis = &axis, .Velocity = 5000, .Acceleration = 1e5, .Deceleration = 1e5};
    MC_Stop_typ stop{.Axis = &axis};
};

TEST_F(BlockSequence, MoveOnTheDoneOfAHomingCountsFromTheNewPosition)
{
    use(move);
    move_to(3000);
    home.Execute = false;
    plc.cycles(2, 2);
    // `step` gets its edge in the very cycle in which `home.Done` appears. A distance counted from
    // the old position would end at 3100.
    plc.program(2, [&] {
        step.Execute = home.Done;
        plc.call(step);
    });
    home.Execute = true;
    ASSERT_TRUE(done(step)) << step.ErrorID;
    EXPECT_EQ(axis.status.position, 100);
}

/// Behind the edge, a program prepares its next command. The answer to another block's request is still awaited.
TEST_F(BlockSequence, AMoveThatWaitsForItsTurnHasTheInputsOfItsEdge)
{
    int32_t position = 0;
    MC_KQ_ReadParID_typ reader{.Axis = &axis,
                               .ParID = parid::position_controller_set_position,
                               .DataAddress = &position,
                               .DataType = any_data_type};
    // The request goes out one cycle before the edge of the block. `Execute` is up for a single
    // call, and the inputs change before the next one.
    const auto start_behind_a_request = [&](auto& block, auto prepare_next) {
        reader.Execute = true;
        plc.in_cycle(2, [&] { plc.call(reader); });
        block.Execute = true;
        plc.in_cycle(2, [&] { plc.call(block); });
        block.Execute = false;
        prepare_next();
        for (int call = 0; call < 50; ++call)
            plc.in_cycle(2, [&] { plc.call(reader), plc.call(block); });
        // Without this call the second use of `reader` would have no edge.
        reader.Execute = false;
        plc.in_cycle(2, [&] { plc.call(reader); });
    };
    start_behind_a_request(run, [&] {
        run.Velocity = 100;
        run.Direction = move_direction::negative;
    });
    EXPECT_NEAR(axis.status.speed, 5000, 1);
    MC_Halt_typ halt{.Axis = &axis, .Deceleration = 10'000};
    start_behind_a_request(halt, [&] { halt.Deceleration = 1e6F; });
    // In these 50 calls, about 100 ms, a deceleration of 10'000 takes 1000 off the 5000. With 1e6
    // the axis would stand after 5 ms.
    EXPECT_NEAR(axis.status.speed, 4000, 200);
}

/// The list of the halt is the last that the library has written itself.
TEST_F(BlockSequence, AListOfTheUserThatIsRefusedBehindAHaltStopsNothing)
{
    use(run);
    run.Execute = true;
    ASSERT_TRUE(plc.run_until([&] { return run.InVelocity; }, 5s)) << run.ErrorID;
    // From 5000 this takes a second, so the halt is still braking when the list is refused.
    MC_Halt_typ halt{.Axis = &axis, .Deceleration = 5000, .Execute = true};
    use(halt);
    plc.run(100ms);

    uint64_t value = 0; // the manager reads six bytes of a parameter that it does not know
    std::array<par_entry_address, 100> unknown;
    unknown.fill({.par_id = 9999, .value = &value});
    const ParList list{.length = sizeof unknown, .entries = &unknown, .mode = par_list_mode::address};
    MC_KQ_InitParList_typ writer{.Axis = &axis, .ParList = &list, .Execute = true};
    use(writer);
    ASSERT_TRUE(plc.run_until([&] { return writer.Error; }, 1s));
    EXPECT_NE(axis.movement.subject, ncMOVE_STOP);
    EXPECT_TRUE(done(halt)) << halt.ErrorID;
}

/// A recipe sets the period each time. The axis has it already, but its position has been set, or it has passed the end of its
/// counter.
TEST(BlockSequenceOfAPeriodicAxis, APeriodThatIsSetOnceMoreStaysWhereItIs)
{
    CoupledMachine machine({.master_axis = {.period = 1000}, .slave_axis = {.period = 1000}});
    machine.start();
    for (MachineAxis* const axis : {&machine.slave, &machine.master}) {
        MC_KQ_InitModPos_typ period{.Axis = *axis, .Period = 1000};
        MC_ReadActualPosition_typ actual{.Axis = *axis, .Enable = true};
        const int programs[] = {machine.use(period), machine.use(actual)};
        // The second position is 256 short of the end of the 32 bit counter and 392 within its
        // period, so that 900 lies 508 ahead, beyond that end.
        for (const auto& [mode, position] :
             {std::pair{home_mode::set_position, 300.0F}, {home_mode::direct, 0x1p31F - 256}}) {
            axis->home.HomingMode = mode;
            machine.make_ready(*axis, position);
            machine.move_to(*axis, 900);
            machine.raise(period.Execute);
            ASSERT_TRUE(machine.until([&] { return period.Done; })) << period.ErrorID;
            machine.move_to(*axis, 171);
            EXPECT_EQ(actual.Position, 171) << "homing mode " << int(mode);
        }
        // Both blocks are locals of the loop body, so their programs must end before they go out
        // of scope.
        for (const int program : programs)
            machine.plc.end_program(program);
    }
    machine.plc.stop();
}

/// Both commands come in one cycle, that for the units first.
TEST_F(BlockSequence, ACommandThatWaitsForNewUnitsIsMeantInThem)
{
    MC_KQ_InitModPos_typ units{.Axis = &axis};
    MC_Home_typ other{.Axis = &axis, .Position = 100, .HomingMode = home_mode::direct};
    use(units);
    use(other);
    use(move);
    // `units` has been registered before the commands. It loses its input at the end, as the
    // second change needs a new edge.
    const auto change_units = [&](uint32_t factor, auto& command) {
        units.Factor = factor;
        units.Execute = command.Execute = true;
        EXPECT_TRUE(done(command)) << command.ErrorID;
        EXPECT_TRUE(units.Done) << units.ErrorID;
        units.Execute = false;
        plc.cycles(2, 2);
    };
    change_units(10, other);
    EXPECT_EQ(axis.status.position, 1000);
    move.Position = 300;
    change_units(2, move);
    // With the factor before, 300 would have become 3000.
    EXPECT_EQ(axis.status.position, 600);
}

TEST_F(BlockSequence, SpeedOfAMoveThatWasStoppedAtOnceDoesNotStay)
{
    use(step);
    use(stop);
    use(run);
    // The stop comes one cycle later each time, to meet the start of `run` at different stages.
    for (int calls = 1; calls <= 8; ++calls) {
        execute(step);
        run.Execute = true;
        plc.cycles(calls, 2);
        stop.Execute = true;
        ASSERT_TRUE(done(stop));
        run.Execute = stop.Execute = step.Execute = false;
        plc.cycles(2, 2);
        step.Execute = true;
        // The 200 ms cover the whole step, so `Done` must be there afterwards. The speed of `run`,
        // 5000, would show at once.
        EXPECT_FALSE(plc.run_until([&] { return axis.status.speed > 1001; }, 200ms)) << calls;
        EXPECT_TRUE(step.Done);
    }
}

TEST_F(BlockSequence, StopOfEarlierTimesDoesNotReleaseTheAxisOfAnother)
{
    MC_Stop_typ other{.Axis = &axis};
    use(step);
    use(stop);
    use(other);
    for (int round = 0; round < 2; ++round) {
        execute(step);
        execute(stop);
        stop.Execute = false;
    }
    execute(step);
    execute(other);
    stop.Execute = true;
    plc.cycles(1, 2);
    EXPECT_EQ(stop.ErrorID, 29207);
    // This block was refused, so its falling edge must not end the stop that `other` still holds.
    stop.Execute = false;
    plc.run(20ms);
    EXPECT_EQ(state(), plcopen_state::stopping);
    EXPECT_TRUE(other.Done);
}

class IndexingTable : public BlockSequence
{
protected:
    IndexingTable() : BlockSequence({.attributes = R"(PLCopen_ModPos="360000,1")", .parameters = very_fast})
    {}

    // It is static because the base class needs it before this object exists. The limits lie above
    // the speed and acceleration that the test commands.
    static void very_fast(DRX40AXIS_typ& axis)
    {
        axis.limits.speed_pos = axis.limits.speed_neg = 2e9F;
        axis.limits.accel_pos = axis.limits.decel_pos = axis.limits.accel_neg = axis.limits.decel_neg = 1e11F;
        axis.limits.stop_accel = 1e12F;
    }
};

TEST_F(IndexingTable, GoesOnAcrossTheEndOfTheDrivesCounter)
{
    MC_ReadActualPosition_typ position{.Axis = &axis, .Enable = true};
    use(position);
    use(step);
    step.Velocity = 3e8F;
    step.Acceleration = step.Deceleration = 1e10F;
    // These are 2'145'600'000, whole turns that a float holds exactly. They take about 7.2 s,
    // within the ten of `execute`. From zero, 1'883'647 are left to the end of the counter, which
    // the 21st index of 90'000 passes.
    step.Distance = 5960 * 360'000.0F;
    execute(step);
    const float first = position.Position;
    step.Distance = 90'000;
    for (int index = 1; index <= 28; ++index) {
        ASSERT_NO_FATAL_FAILURE(execute(step)) << index;
        plc.cycles(2, 2);
        // The sums stay far below 2^24, where a float still holds each whole number, so they can
        // be compared exactly.
        ASSERT_EQ(position.Position, std::fmod(first + index * 90'000.0F, 360'000.0F)) << index;
    }
    EXPECT_LT(axis.status.position, 0);
}

} // namespace
