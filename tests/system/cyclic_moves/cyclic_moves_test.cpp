// The cyclic moves on an emulated axis with a cycle of 1 ms.

#include "triggered_axes.h"

#include "cyclic_moves.h"
#include "event_moves.h"
#include "parameter_ids.h"
#include "parid_transfer.h"

#include <limits>
#include <utility>

namespace cyclic_moves_test
{

using namespace std::chrono_literals;
constexpr float not_a_number = std::numeric_limits<float>::quiet_NaN();

// A machine with the two steps that these tests share: enabling a block until it has its axis, and
// disabling it until it has let go of it. Both work on any block that has Enable, Active, Busy and
// ErrorID.
struct Fed : TriggeredMachine
{
    using TriggeredMachine::TriggeredMachine;

    template <class Block>
    void enable(Block& block)
    {
        raise(block.Enable);
        // The wait also ends when the block is no longer busy, so that a refused start is reported
        // at once with its error instead of after the time limit. The second look at Active then
        // tells success from refusal.
        ASSERT_TRUE(until([&] { return block.Active || !block.Busy; }) && block.Active)
            << "error " << block.ErrorID;
    }

    template <class Block>
    void disable(Block& block)
    {
        block.Enable = false;
        // Busy is what counts here, not Active: a block that is halting its axis has already lost
        // Active but stays busy until the axis is at rest.
        ASSERT_TRUE(until([&] { return !block.Busy; }));
        plc.cycles(2);
    }
};

TEST(CyclicMoves, AxisFollowsAPositionInFractionsOfAUnit)
{
    Fed machine({.units = 10});
    MC_KQ_MoveCyclicPosition_typ block{.Axis = machine.axis};
    machine.use(block);
    machine.enable(block);
    EXPECT_EQ(block.ParIDInUse, 542);
    EXPECT_EQ(machine.state_of(machine.axis), plcopen_state::continuous_motion);

    for (int quarters = 0; quarters <= 1002; ++quarters) {
        // The position is split into whole units and a fraction, as in 1002 quarters = {250, 0.5}.
        // With 10 axis units to one unit this is 2505, the position that is expected at the end.
        block.CyclicPosition = {quarters / 4, static_cast<float>(quarters % 4) / 4};
        machine.plc.cycles(1);
        if (quarters > 200) {
            // A quarter is 2.5 axis units, so the tolerance of 15 is a lag of six cycles. The
            // first 200 cycles are left out because the axis starts from rest and has to catch up.
            ASSERT_NEAR(machine.axis.position(), quarters * 2.5, 15);
        }
    }
    machine.plc.cycles(100);
    EXPECT_NEAR(machine.axis.position(), 2505, 1);
    // The set value advances by 2.5 in a cycle. Twice that leaves room for catching up, but not
    // for jumps.
    EXPECT_LE(machine.axis.longest_step, 5);

    machine.disable(block);
    EXPECT_EQ(block.ParIDInUse, 0);
    EXPECT_EQ(machine.state_of(machine.axis), plcopen_state::standstill);
    // An ordinary move has to work again once the cyclic block has given the axis back.
    machine.move_to(machine.axis, 200);
}

TEST(CyclicMoves, JumpOfThePositionIsFollowedWithinTheLimits)
{
    Fed machine;
    MC_KQ_MoveCyclicPosition_typ block{.Axis = machine.master, .CyclicPosition = {600}, .Velocity = 2000};
    machine.use(block);
    machine.enable(block);
    // 600 units at 2000 per second take 300 ms, and the other 100 cycles are for the ramps. One
    // cycle at that speed is a step of 2, so the limit of 3 below leaves one unit for rounding.
    machine.plc.cycles(400);
    EXPECT_EQ(machine.master.position(), 600);
    EXPECT_LE(machine.master.longest_step, 3);
}

TEST(CyclicMoves, NoInputTakesTheAxisBeyondItsLimits)
{
    constexpr float speed_limit = 10'000, acceleration_limit = 100'000;
    Fed machine({.speed_limit = speed_limit, .acceleration_limit = acceleration_limit});
    // The block is taken by value, so that one lambda serves both types. Its inputs ask for three
    // times the speed and five times the ramps that the axis allows.
    const auto follow = [&](auto block) {
        block.Axis = machine.axis;
        block.Velocity = 3 * speed_limit;
        block.Acceleration = block.Deceleration = 5 * acceleration_limit;
        const int program = machine.use(block);
        machine.enable(block);
        float last = machine.axis.speed(), fastest = 0, steepest = 0;
        for (int cycle = 0; cycle < 500; ++cycle) {
            machine.plc.cycles(1);
            const float speed = machine.axis.speed();
            fastest = std::max(fastest, speed);
            // The change of speed in one cycle of 1 ms, times 1000, is the acceleration: 100 units
            // per second more in a cycle are 100'000, just the limit. std::exchange hands out the
            // previous speed and keeps the present one for the next cycle.
            steepest = std::max(steepest, std::abs(speed - std::exchange(last, speed)) * 1000);
        }
        // The comparison works both ways: the axis must not exceed its limits, but it must also
        // reach them, or the test would pass with an axis that hardly moves.
        EXPECT_NEAR(fastest, speed_limit, 1) << block.exported_name;
        EXPECT_NEAR(steepest, acceleration_limit, 0.01F * acceleration_limit) << block.exported_name;
        machine.disable(block);
        // The program refers to the lambda's own copy of the block, so it has to end before that
        // copy goes out of scope.
        machine.plc.end_program(program);
    };
    follow(MC_KQ_MoveCyclicPosition_typ{.CyclicPosition = {20'000}});
    follow(MC_KQ_MoveCyclicVelocity_typ{});
}

TEST(CyclicMoves, PeriodicAxisGoesOnOverThePeriodsEndAndTheEndOfTheCounter)
{
    constexpr int period = 8'000'000;
    constexpr int step = 500'000;
    for (const int direction : {1, -1}) {
        Fed machine({.period = period, .speed_limit = 1e9F, .acceleration_limit = 2e10F});
        MC_KQ_MoveCyclicPosition_typ block{.Axis = machine.axis};
        machine.use(block);
        machine.enable(block);
        int64_t way = 0;
        for (int cycle = 0; cycle < 4500; ++cycle) {
            // The step grows for 100 cycles up to 500'000, stays there, and shrinks to 0 at the
            // end. The factors add up to 439'900, and times 5000 that makes 2'199'500'000, which
            // is more than 2^31 = 2'147'483'648.
            way += direction * std::min({cycle, 100, 4499 - cycle}) * (step / 100);
            // The remainder of a negative way is negative in C++, so a period is added and the
            // remainder taken again: -5000 becomes 7'995'000.
            block.CyclicPosition.Integer = static_cast<int32_t>((way % period + period) % period);
            machine.plc.cycles(1);
            // The axis counts in 32 bits and the way in 64. Cutting the difference down to 32 bits
            // removes the turn of the counter, so that only the true lag is left.
            const auto behind = static_cast<int32_t>(way - machine.axis.position());
            ASSERT_LE(std::abs(behind), 5 * step) << "in cycle " << cycle;
        }
        EXPECT_GT(std::abs(way), int64_t{1} << 31);
        machine.plc.cycles(300);
        // The counter has gone over its end by now: going forwards, 2'199'500'000 is read as
        // -2'095'467'296.
        EXPECT_NEAR(machine.axis.position(), static_cast<int32_t>(way), 1);
        EXPECT_FALSE(machine.axis.has_errors()) << machine.axis.first_error();
    }
}

TEST(CyclicMoves, PeriodicAxisKeepsItsTurnsHoweverFarItIsBehind)
{
    // The jolt time keeps the axis 50 ms behind: at 40 turns per second that is two turns.
    constexpr int turn = 3600;
    constexpr int fastest = 144; // units in each cycle
    Fed machine({.period = turn, .speed_limit = 2e5F, .acceleration_limit = 1e7F, .jolt_time = 0.1F});
    // The second block is a copy with the same axis, and feed() gives both the same position, so
    // the second one has a current set value whenever it takes over.
    MC_KQ_MoveCyclicPosition_typ first{.Axis = machine.axis}, second = first;
    machine.use(first);
    machine.use(second);
    machine.enable(first);
    int way = 0;
    const auto feed = [&](int step) {
        // The way adds up without the period, while the blocks get only its place within a turn. A
        // turn that is lost or gained therefore shows as a difference of 3600.
        way += step;
        first.CyclicPosition.Integer = second.CyclicPosition.Integer = (way % turn + turn) % turn;
        machine.plc.cycles(1);
    };
    const auto run = [&](int cycles, int step) {
        for (int cycle = 0; cycle < cycles; ++cycle)
            feed(step);
    };
    const auto expect_at_place = [&] {
        // With a step of 0 the set value stands still for 400 cycles, and the axis makes up its
        // lag before the positions are compared.
        run(400, 0);
        EXPECT_NEAR(machine.axis.position(), way, 1);
    };
    run(500, fastest);
    // The step falls from 144 to -136 in 36 cycles, a change of direction that is shorter than the
    // lag of 50 ms. The block thus has to keep count of turns while the axis and its set value
    // move in opposite directions.
    for (int step = fastest; step > -fastest;
         step -= 8) // while the axis turns round, it is at rest a turn behind
        feed(step);
    run(500, -fastest);
    expect_at_place();

    // Another block takes over at full speed.
    run(500, fastest);
    second.Enable = true;
    // The longest step is measured anew from here, so that the limit below speaks of the takeover
    // alone.
    machine.axis.longest_step = 0;
    float slowest = machine.axis.speed();
    for (int cycle = 0; cycle < 500; ++cycle) {
        feed(fastest);
        slowest = std::min(slowest, machine.axis.speed());
    }
    EXPECT_TRUE(first.CommandAborted && second.Active);
    // 144 units in a cycle of 1 ms are 144'000 per second. The slowest speed must stay there, so
    // the axis may neither dip at the takeover nor leap to catch up with a turn.
    EXPECT_NEAR(slowest, fastest * 1000, 10);
    EXPECT_LE(machine.axis.longest_step, fastest + 1);
    expect_at_place();

    // Whole turns that it misses at rest are not made up for.
    MC_SetOverride_typ factor{.Axis = machine.axis, .VelFactor = 0, .AccFactor = 1, .Enable = true};
    machine.use(factor);
    machine.plc.cycles(50);
    const int rest = machine.axis.position();
    // With a velocity factor of 0 the axis stays where it is while the set value goes on by 37'000
    // units, which are ten turns of 3600 and another 1000. Once the factor is 1 again, only those
    // 1000 are travelled.
    run(1000, 37);
    factor.VelFactor = 1;
    machine.plc.cycles(1000);
    EXPECT_EQ(machine.axis.position(), rest + 37'000 - 10 * turn);
}

TEST(CyclicMoves, PeriodicAxisThatIsBeingHaltedDoesNotComeBackForAnotherBlock)
{
    Fed machine({.period = 3600});
    MC_KQ_MoveCyclicPosition_typ first{.Axis = machine.axis, .Deceleration = 10'000};
    MC_KQ_MoveCyclicPosition_typ second{.Axis = machine.axis};
    machine.use(first);
    machine.use(second);
    machine.enable(first);
    for (int way = 0; way < 50'000; way += 40) {
        first.CyclicPosition.Integer = way % 3600;
        machine.plc.cycles(1);
    }
    // Enable is taken away directly, since disable() would wait until the axis is at rest, and the
    // second block has to come while it is still turning.
    first.Enable = false;
    // The feed ran at 40'000 units per second. At a deceleration of 10'000 the speed has only
    // fallen to about 35'000 after half a second, so the axis is still fast when the second block
    // takes over.
    machine.plc.cycles(500); // five turns further
    const int rest = machine.axis.position();
    machine.enable(second);
    machine.plc.cycles(1000);
    // The second block's position is left at 0, so its target is a whole number of turns. It must
    // be one that lies ahead, not the one that the axis has just passed.
    EXPECT_GT(machine.axis.position(), rest);
    EXPECT_EQ(machine.axis.position() % 3600, 0);
}

TEST(CyclicMoves, PositionOutsideThePeriodIsAbsoluteForOneStart)
{
    Fed machine({.period = 360});
    MC_KQ_MoveCyclicPosition_typ block{.Axis = machine.axis, .CyclicPosition = {1000}};
    machine.use(block);
    machine.enable(block);
    machine.plc.cycles(400);
    // 1000 lies outside the period of 360, and the axis goes there over two whole turns and 280,
    // instead of just to 280.
    EXPECT_EQ(machine.axis.position(), 1000);
    machine.disable(block);

    block.CyclicPosition = {300};
    machine.enable(block);
    machine.plc.cycles(100);
    // 300 lies within the period, so it now counts in the turn where the axis stands, which begins
    // at 720. The axis goes on by 20 and does not turn back to 300.
    EXPECT_EQ(machine.axis.position(), 720 + 300);
}

TEST(CyclicMoves, AxisFollowsASpeedFromRestAndHaltsWhenDisabled)
{
    Fed machine({.units = 10});
    MC_KQ_MoveCyclicVelocity_typ block{
        .Axis = machine.axis, .Direction = move_direction::negative, .Deceleration = 1000};
    machine.use(block);
    // The velocity is still 0 when the block starts, so the block has to become active on an axis
    // at rest and take the speed from the input later.
    machine.enable(block);
    block.Velocity = 100.25F;
    machine.plc.cycles(50);
    // 100.25 units times 10 axis units make 1002.5, with the sign from the direction.
    EXPECT_NEAR(machine.axis.speed(), -1002.5, 0.1);

    block.Enable = false;
    machine.plc.cycles(50);
    EXPECT_TRUE(block.Busy && !block.Active);
    // The deceleration of 1000 is 10'000 in axis units, or 10 in each cycle. After 50 cycles about
    // 500 of the 1002.5 are left, and the tolerance allows for a few cycles until the halt begins.
    EXPECT_NEAR(machine.axis.speed(), -540, 60);
    machine.disable(block);
    EXPECT_EQ(machine.axis.speed(), 0);
    EXPECT_EQ(machine.state_of(machine.axis), plcopen_state::standstill);

    // The direction "current" is that of the movement found at the start, so the axis first has to
    // be moving backwards. A positive velocity then keeps its negative sign.
    machine.run_at(machine.axis, -50);
    block.Direction = move_direction::current;
    machine.enable(block);
    machine.plc.cycles(50);
    EXPECT_NEAR(machine.axis.speed(), -1002.5, 0.1);
}

/// A speed that comes from the drive needs nobody.
TEST(CyclicMoves, AxisHaltsWhenNobodyGivesItsSpeedAnyMore)
{
    // With 0 the speed comes from the block's Velocity, otherwise from a variable in the drive.
    // Both are 500, so the two rounds differ only in who supplies the value.
    for (const uint16_t source : {uint16_t{0}, drive_variable::real}) {
        Fed machine;
        machine.write(parid::function_block_create, drive_variable::whole);
        machine.write(drive_variable::real, 500.0F);
        MC_KQ_MoveCyclicVelocity_typ block{.Axis = machine.axis, .Velocity = 500, .SetValueParID = source};
        const int program = machine.use(block);
        machine.enable(block);
        machine.plc.run(500ms);
        EXPECT_NEAR(machine.axis.speed(), 500, 1);
        // The block is no longer called from here on, although its Enable is still true. It cannot
        // halt the axis itself, so the halt after the silence must come about without it.
        machine.plc.end_program(program);
        machine.plc.run(3s);
        EXPECT_NEAR(machine.axis.speed(), source == 0 ? 0 : 500, 1);
    }
}

/// It comes back while the halt is on its way.
TEST(CyclicMoves, ABlockThatIsCalledAgainTooLateHasLostItsAxis)
{
    Fed machine;
    // The pauses go from 995 to 1009 ms in steps of one, so that the block comes back shortly
    // before, during and after the moment when it is given up.
    for (bench::Usec pause = 995ms; pause < 1010ms; pause += 1ms) {
        MC_KQ_MoveCyclicVelocity_typ block{.Axis = machine.axis, .Velocity = 500};
        int program = machine.use(block);
        machine.enable(block);
        machine.plc.end_program(program);
        machine.plc.run(pause);
        program = machine.use(block);
        machine.plc.run(100ms);
        // The test does not say which pause is too long, only that the outputs agree with the
        // axis: either the block is active and the axis turns, or the command is aborted and the
        // axis stands. Being active on a halted axis would be the mistake.
        EXPECT_EQ(block.Active, machine.axis.speed() != 0) << "after " << pause.count() << " us";
        EXPECT_NE(block.Active, block.CommandAborted);
        machine.disable(block);
        machine.plc.end_program(program);
    }
}

TEST(CyclicMoves, ValuesOfTheDriveServeAsSetValueOrAreAdded)
{
    Fed machine;
    machine.write(parid::function_block_create, drive_variable::whole);
    machine.write(drive_variable::whole, 70);
    machine.write(drive_variable::real, 500.0F);
    MC_KQ_MoveCyclicPositionExt_typ position{.Axis = machine.axis,
                                             .CyclicPosition = {30},
                                             .AdditiveParID = drive_variable::whole,
                                             .UseStopCommand = 1};
    MC_KQ_MoveCyclicVelocityExt_typ speed{.Axis = machine.axis,
                                          .Velocity = not_a_number,
                                          .SetValueParID = drive_variable::real,
                                          .AdditiveParID = drive_variable::whole,
                                          .StartVariant = cyclic_start::unfiltered};
    machine.use(position);
    machine.use(speed, 2); // without the network, any task class will do
    machine.enable(position);
    machine.plc.cycles(100);
    // The input of 30 and the drive's 70 add up to 100. The speed further down is the drive's 500
    // and the same 70, which makes 570.
    EXPECT_EQ(machine.axis.position(), 100);
    machine.disable(position);
    EXPECT_EQ(machine.state_of(machine.axis), plcopen_state::standstill);

    speed.Enable = true;
    // The wait ends on an error as well, so that a refusal shows at once.
    ASSERT_TRUE(machine.until([&] { return speed.Active || speed.Error; }));
    machine.plc.cycles(50);
    EXPECT_EQ(speed.ParIDInUse, drive_variable::real);
    EXPECT_NEAR(machine.axis.speed(), 570, 0.1);
}

TEST(CyclicMoves, DriveNeverTakesASpeedForAPositionOrAPositionForASpeed)
{
    Fed machine;
    machine.make_ready(machine.axis, 40'000);
    // The axis already stands at 40'000 and the speed is 0, so neither block has any reason to
    // move it. Were 40'000 taken for a speed, or 0 for a position, the axis would move.
    MC_KQ_MoveCyclicPosition_typ position{.Axis = machine.axis, .CyclicPosition = {40'000}};
    MC_KQ_MoveCyclicVelocity_typ speed{.Axis = machine.axis};
    machine.use(position);
    machine.use(speed);
    machine.enable(position);
    for (int round = 0; round < 20; ++round) { // more than there are channels and places
        machine.enable(speed);
        machine.plc.cycles(5);
        EXPECT_TRUE(position.CommandAborted);
        machine.enable(position);
        machine.plc.cycles(5);
        EXPECT_TRUE(speed.CommandAborted);
    }
    // After twenty changes the block still gets the same parameter as in its very first start, so
    // the changes have not used up what the drive has to offer.
    EXPECT_EQ(position.ParIDInUse, 542);

    // Arming an event takes the axis, but the drive goes on following the channel.
    MC_KQ_EventMoveAbsolute_typ event{.Axis = machine.axis,
                                      .EventInput = {.SourceParID = parid::digital_inputs_status_trigger1},
                                      .Velocity = 1000,
                                      .Acceleration = 1000,
                                      .Deceleration = 1000,
                                      .Mode = event_move_mode::once,
                                      .Execute = true};
    machine.use(event);
    ASSERT_TRUE(machine.until([&] { return event.Active; })) << "error " << event.ErrorID;
    machine.enable(speed);
    // One check at the end is enough, because the longest step would keep a trace of any movement
    // during the changes or after the event was armed.
    EXPECT_EQ(machine.axis.longest_step, 0);
}

TEST(CyclicMoves, SecondInstanceTakesOverWhileTheFirstIsDisabled)
{
    Fed machine;
    MC_KQ_MoveCyclicVelocity_typ first{.Axis = machine.axis, .Velocity = 1000};
    MC_KQ_MoveCyclicVelocity_typ second{.Axis = machine.axis, .Velocity = 2000};
    machine.use(second);
    machine.use(first);
    // The delay shifts the moment when the first block is disabled through the start of the
    // second: at 0 both happen together, at 57 cycles the second has long been under way. The
    // outcome must be the same.
    for (int delay = 0; delay < 60; delay += 3) {
        machine.enable(first);
        second.Enable = true;
        machine.plc.cycles(delay);
        first.Enable = false;
        machine.plc.cycles(120);
        ASSERT_TRUE(second.Active && !first.Busy) << "after " << delay << " cycles: " << second.ErrorID;
        ASSERT_NEAR(machine.axis.speed(), 2000, 0.1);
        // The second block is ended in each round, so that the next one begins again with the
        // first block alone.
        machine.disable(second);
    }
}

TEST(CyclicMoves, OverridesAreSuspendedUntilTheLastSuchBlockEnds)
{
    Fed machine;
    MC_SetOverride_typ override{.Axis = machine.axis, .VelFactor = 0.5F, .AccFactor = 0.25F, .Enable = true};
    const int program = machine.use(override);
    machine.plc.cycles(5);
    // The override block is no longer called, but the factors it has set remain in the drive.
    // These are what the cyclic blocks have to suspend and bring back.
    machine.plc.end_program(program);
    MC_KQ_MoveCyclicPositionExt_typ first{.Axis = machine.axis, .DisableOverride = 1};
    MC_KQ_MoveCyclicPositionExt_typ second = first;
    machine.use(second);
    machine.use(first);
    // This is a reference into the emulated drive, so the checks below read its present values.
    const axis_basis_move& move = machine.axis.axis->basis_move;
    machine.enable(first);
    // 10000 stands for a factor of 1. The block has thus put aside the 0.5, which would be 5000.
    EXPECT_EQ(move.speed_override, 10000);
    machine.enable(second);
    machine.plc.cycles(5);
    EXPECT_TRUE(first.CommandAborted);
    EXPECT_EQ(move.speed_override, 10000);

    // Another axis on a running block is an error, and this ends the last block that suspends the
    // overrides. The first was aborted before and did not bring them back, as the second still
    // needed them off.
    second.Axis = machine.master;
    ASSERT_TRUE(machine.until([&] { return second.Error; }));
    EXPECT_EQ(move.speed_override, 5000);
    EXPECT_EQ(move.accel_override, 2500);
}

TEST(CyclicMoves, DriveTakesADataPointWithoutTimeStampAfterwards)
{
    constexpr uint16_t whole_number = 4;
    Fed machine;
    MC_KQ_MoveCyclicVelocity_typ block{.Axis = machine.axis, .Velocity = 100};
    MC_KQ_InitReceiveNetworkData_typ receive{.Axis = machine.axis, .DataType = whole_number, .Channel = 2};
    machine.use(block);
    machine.use(receive);
    machine.enable(block);
    machine.raise(receive.Execute);
    // The wait is for the end of Busy and not for Done, so that a refusal appears with its error
    // in the next check.
    ASSERT_TRUE(machine.until([&] { return !receive.Busy; }));
    EXPECT_TRUE(receive.Done) << "error " << receive.ErrorID;
    machine.plc.cycles(50);
    EXPECT_NEAR(machine.axis.speed(), 100, 0.1);
}

TEST(CyclicMoves, RefusesWhatItCannotDo)
{
    using Block = MC_KQ_MoveCyclicVelocityExt_typ;
    // Each row changes one thing against inputs that are otherwise left at their defaults, so the
    // error can come only from that. The first row changes nothing but the task class.
    const struct
    {
        const char* name;
        Block inputs;
        int task_class;
        int error;
    } cases[] = {
        {"task class of no frame", {}, 2, 29226},
        {"direction", {.Direction = 3}, 1, 29217},
        {"interpolation", {.InterpolationMode = 5}, 1, 29217},
        {"interpolation that the drive lacks", {.InterpolationMode = 3}, 1, 29230},
        {"speed", {.Velocity = not_a_number}, 1, 29217},
        {"ramp", {.Acceleration = INFINITY}, 1, 29217},
    };
    Fed machine;
    for (const auto& row : cases) {
        Block block = row.inputs;
        block.Axis = machine.axis;
        block.Enable = true;
        const int program = machine.use(block, row.task_class);
        // An input that is wrongly accepted ends the wait through Active. The comparison below
        // then fails, as the expected errors are not 0.
        EXPECT_TRUE(machine.until([&] { return block.Error || block.Active; }));
        EXPECT_EQ(block.ErrorID, row.error) << row.name;
        // The program has to end before the block of this row goes out of scope, and before the
        // next row uses the same axis.
        machine.plc.end_program(program);
    }
}

TEST(CyclicMoves, SetValueThatIsNoNumberHaltsTheAxis)
{
    Fed machine;
    MC_KQ_MoveCyclicVelocity_typ block{.Axis = machine.axis, .Velocity = 3000};
    machine.use(block);
    machine.enable(block);
    machine.plc.cycles(50);
    block.Velocity = not_a_number;
    ASSERT_TRUE(machine.until([&] { return block.Error; }));
    EXPECT_EQ(block.ErrorID, 29217);
    // The speed is checked right after the error has appeared, so the block may report it only
    // when the axis has come to rest.
    EXPECT_EQ(machine.axis.speed(), 0);
    // 3000 units per second are 3 in a cycle. A step of at most 4 shows that the bad value never
    // reached the axis as a leap.
    EXPECT_LE(machine.axis.longest_step, 4);
    EXPECT_EQ(machine.state_of(machine.axis), plcopen_state::standstill);
}

TEST(CyclicMoves, StartsAnewAfterARestartOfTheDrive)
{
    Fed machine;
    MC_KQ_MoveCyclicVelocity_typ block{.Axis = machine.axis, .Velocity = 1000};
    machine.use(block);
    machine.enable(block);
    machine.restart_slave_drive();
    EXPECT_EQ(block.ErrorID, 29265);
    EXPECT_EQ(machine.axis.speed(), 0);
    // Enable has been true throughout the restart, so the new start depends on raise() giving the
    // block a fresh edge.
    machine.enable(block);
    machine.plc.cycles(50);
    EXPECT_NEAR(machine.axis.speed(), 1000, 0.1);
}

TEST(CyclicMoves, PeriodicAxisDoesNotRunAwayFromALargeAddedValue)
{
    Fed machine({.period = 3600});
    machine.write(parid::function_block_create, drive_variable::whole);
    MC_KQ_MoveCyclicPositionExt_typ block{
        .Axis = machine.axis, .Velocity = 5000, .AdditiveParID = drive_variable::whole};
    machine.use(block);
    machine.enable(block);
    // 2500 is more than half the period. A block that looked only for the nearest way to its set
    // value would take it for 1100 in the other direction and lose a turn.
    machine.write(drive_variable::whole, 2500);
    for (int way = 0; way <= 4000; way += 4) {
        block.CyclicPosition.Integer = way % 3600;
        machine.plc.cycles(1);
    }
    machine.plc.cycles(600);
    // The set value moves at 4000 units per second and the axis may go at 5000, so it can make up
    // the added 2500. For the whole 6500 it needs about 1300 of the 1600 cycles.
    EXPECT_EQ(machine.axis.position(), 4000 + 2500);
}

TEST(CyclicMoves, AnInstanceThatGivesUpItsStartLeavesTheRunningOneAsItWas)
{
    Fed machine;
    machine.write(parid::function_block_create, drive_variable::whole);
    machine.write(drive_variable::whole, 70);
    MC_KQ_MoveCyclicVelocityExt_typ first{
        .Axis = machine.axis, .Velocity = 1000, .AdditiveParID = drive_variable::whole};
    // The second block has the same speed but ramps of 1 and no added value. Anything of it that
    // stayed in the drive would show in the checks below.
    MC_KQ_MoveCyclicVelocity_typ second{
        .Axis = machine.axis, .Velocity = 1000, .Acceleration = 1, .Deceleration = 1};
    machine.use(first);
    machine.use(second);
    machine.enable(first);
    // Enable is only pulsed, so the second block withdraws before it has taken the axis, and the
    // first must remain active.
    machine.pulse(second.Enable);
    machine.plc.cycles(100);
    ASSERT_TRUE(first.Active && !second.Busy);
    EXPECT_NEAR(machine.axis.speed(), 1070, 0.1);
    first.Velocity = 2000;
    machine.plc.cycles(50);
    // With the ramp of 1 left behind by the other block, going from 1000 to 2000 would take 1000
    // seconds. Reaching 2070 within 50 cycles shows that the first block's own ramps still apply.
    EXPECT_NEAR(machine.axis.speed(), 2070, 0.1);
}

TEST(CyclicMoves, BothAxesOfADriveFollowTheirOwnSpeeds)
{
    Fed machine;
    // Both blocks have Enable set from the outset, so they start side by side on one drive and
    // must not take each other's channel.
    MC_KQ_MoveCyclicVelocity_typ real{.Axis = machine.axis, .Velocity = 1000, .Enable = true};
    MC_KQ_MoveCyclicVelocity_typ other{.Axis = machine.master, .Velocity = -300, .Enable = true};
    machine.use(real);
    machine.use(other);
    machine.plc.cycles(200);
    EXPECT_NEAR(machine.axis.speed(), 1000, 0.1);
    EXPECT_NEAR(machine.master.speed(), -300, 0.1);
}

} // namespace cyclic_moves_test
