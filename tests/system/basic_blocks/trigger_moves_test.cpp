// Movements that end a distance behind an edge of a trigger input.

#include "triggered_axes.h"

#include <climits>

namespace basic_blocks
{

constexpr float speed = 1000;
// From 1000 the axis stops within 1000 * 1000 / (2 * 20000) = 25 units, so a way of 300 behind the
// trigger is long enough.
constexpr float ramp = 20'000;
constexpr TriggerInput_typ second_trigger = {trigger_source::trigger2, trigger_edge::rising};

/// Units that the axis travels while the forced input is on its way to the drive.
constexpr int way_of_the_trigger = 10;

// Stands for no edge at all. It has to be ruled out before a difference to the position is formed,
// which could overflow with it.
constexpr int32_t no_trigger = INT32_MIN;

/// Starts the block at position 1000, and gives the trigger when the axis passes `trigger_at`. The other trigger input, which
/// must not count, has an edge before that. Returns where the axis stands when the block is `Done`.
template <class Block>
int32_t end_of_move(Block block, int32_t trigger_at)
{
    // Every call has a machine of its own, so no state passes from one row to the next. `block` is
    // a copy whose common inputs are filled in here.
    TriggeredMachine machine;
    machine.make_ready(machine.axis, 1000);
    block.Axis = machine.axis;
    block.TriggerInput = second_trigger;
    block.Velocity = speed;
    block.Acceleration = block.Deceleration = ramp;
    machine.use(block);
    machine.raise(block.Execute);
    EXPECT_TRUE(machine.until([&] { return machine.axis.speed() != 0; })) << block.ErrorID;
    machine.pulse_trigger(1);
    if (trigger_at != no_trigger) {
        // At 1000 units per second the position may skip a value between two looks, hence the
        // window of one unit on either side.
        EXPECT_TRUE(machine.until([&] { return std::abs(machine.axis.position() - trigger_at) <= 1; }));
        machine.set_trigger(2, true);
    }
    // An error also ends the wait, and then the missing `Done` makes the check fail.
    EXPECT_TRUE(machine.until([&] { return !block.Busy; }) && block.Done) << block.ErrorID;
    EXPECT_EQ(machine.state_of(machine.axis), plcopen_state::standstill);
    return machine.axis.position();
}

TEST(TriggerMoves, APositioningIsShortenedByItsTriggerAndLengthenedOnlyOnRequest)
{
    // An edge at 1400 ends the move at 1400 + 300 = 1700, short of 2000. One at 1900 would lead to
    // 2200, which counts only if the move may be lengthened; otherwise the target of 2000 is met
    // exactly.
    const struct
    {
        const char* name;
        int32_t trigger_at;
        bool may_lengthen;
        int32_t end;
        int tolerance;
    } rows[] = {{"no trigger", no_trigger, true, 2000, 0},
                {"early trigger", 1400, false, 1700, way_of_the_trigger},
                {"late trigger", 1900, false, 2000, 0},
                {"late trigger that may lengthen", 1900, true, 2200, way_of_the_trigger}};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.name);
        const MC_KQ_MoveAbsoluteTriggStop_typ to_position{
            .Position = 2000, .TriggerDistance = 300, .TriggerMode = row.may_lengthen};
        // From 1000 this leads to 2000 too, so both blocks share the expected ends.
        const MC_KQ_MoveAdditiveTriggStop_typ by_distance{
            .Distance = 1000, .TriggerDistance = 300, .TriggerMode = row.may_lengthen};
        EXPECT_NEAR(end_of_move(to_position, row.trigger_at), row.end, row.tolerance);
        EXPECT_NEAR(end_of_move(by_distance, row.trigger_at), row.end, row.tolerance);
    }
}

TEST(TriggerMoves, AMovementAtASpeedRunsUntilItsTrigger)
{
    MC_KQ_MoveVelocityTriggStop_typ run{.Direction = move_direction::positive, .TriggerDistance = 300};
    EXPECT_NEAR(end_of_move(run, 1500), 1800, way_of_the_trigger);
    run.Direction = move_direction::negative;
    // The distance has a sign: 500 - 300 = 200.
    run.TriggerDistance = -300;
    EXPECT_NEAR(end_of_move(run, 500), 200, way_of_the_trigger);
}

TEST(TriggerMoves, AnAxisIsFreeBehindItsTriggerAlsoWhenTheBlockIsNoLongerCalled)
{
    TriggeredMachine machine;
    machine.make_ready(machine.axis, 1000);
    MC_KQ_MoveVelocityTriggStop_typ run{.Axis = machine.axis,
                                        .TriggerInput = second_trigger,
                                        .Velocity = speed,
                                        .Acceleration = ramp,
                                        .Deceleration = ramp};
    const int program = machine.use(run);
    machine.raise(run.Execute);
    ASSERT_TRUE(machine.until([&] { return machine.axis.speed() != 0; })) << run.ErrorID;
    // The block is no longer called when the edge comes, so the movement has to end and the axis
    // has to become free without it.
    machine.plc.end_program(program);
    machine.set_trigger(2, true);
    machine.plc.run(std::chrono::seconds(3));
    EXPECT_EQ(machine.state_of(machine.axis), plcopen_state::standstill);
}

} // namespace basic_blocks
