/*
 * Runs the movement blocks against a simulated manager and compares what they send, what they show
 * and which state the axis takes. A test sets up a block, calls it through `call_until` or
 * `start`, and reads the parameter list it handed over in `manager.lists`. From then on
 * `object.command` says which block owns the axis. `end_movement` or a change to `axis.movement`
 * plays the drive, and a further call lets the block notice. The order matters: a movement that is
 * ended before its list has passed is a case of its own, and several tests create exactly that.
 */
#include "actions.h"
#include "library_test.h"
#include "single_axis/moves/limits.h"

#include "parameter_ids.h"

#include <limits>

using namespace motion_library;

namespace
{

class MovesTest : public LibraryTest
{
protected:
    // `Execute` is set from the start, so the first call of a new block is already a rising edge.
    // Fields not listed, such as the token and the lock key, begin as zero.
    MC_MoveAbsolute_typ absolute(float position, uint8_t direction = 0)
    {
        return {.Axis = &axis,
                .Position = position,
                .Velocity = 1000,
                .Acceleration = 2000,
                .Deceleration = 2000,
                .Direction = direction,
                .Execute = true};
    }
    /// The axis has a period and stands somewhere.
    void set_period(uint32_t period, uint32_t units, int32_t actual)
    {
        // The period has to be in `modulo` before `ModuloInit` splits the position by it: 3600 and
        // 7100 give the second period, which begins at 3600, and 3500 inside it.
        set_period_and_units(object.modulo, period, units);
        ModuloInit(object.modulo, actual);
        axis.status.position = actual;
    }
    // Calls the block until the axis belongs to it. The token alone would not prove that: a new
    // block and an axis without a command both have token 0, so `fb_id` must be set as well.
    template <class Block>
    bool start(void (*function)(Block*), Block& block)
    {
        return call_until(function, block,
                          [&] { return object.command.fb_id != 0 && object.command.token == block.Token; });
    }
};

TEST_F(MovesTest, SendsOnlyChangedValuesAndTheTarget)
{
    MC_MoveAbsolute_typ move = absolute(5000);
    ASSERT_TRUE(start(MC_MoveAbsolute, move));
    const SentList first = manager.lists.back();
    EXPECT_EQ(first.par_ids(), (std::vector<uint16_t>{161, 162, 163, 164, 165, 166, 115}));
    // The velocity goes to 161 and 162, one for either direction, and the acceleration and
    // deceleration to 163 to 166.
    for (uint16_t par_id = 161; par_id <= 166; ++par_id)
        EXPECT_EQ(first.value<float>(par_id), par_id <= 162 ? 1000 : 2000) << par_id;
    // The target comes last and with the low byte first: 0x88 + 0x13 * 256 = 136 + 4864 = 5000.
    EXPECT_EQ(first.entries.back().value, (std::vector<uint8_t>{0x88, 0x13, 0, 0, 0, 0, 0, 0}));
    EXPECT_EQ(first.flag, 0x4000);
    EXPECT_EQ(first.mode, 255);
    EXPECT_EQ(first.action, 512);
    EXPECT_TRUE(move.Busy);
    EXPECT_EQ(object.axisState, state_discrete_motion);

    end_movement();
    EXPECT_TRUE(call_until(MC_MoveAbsolute, move, [&] { return move.Done; }));
    EXPECT_EQ(object.axisState, state_standstill);
    // `Done` stays until `Execute` falls. Without this call the block would see no new edge
    // further down.
    move.Execute = false;
    MC_MoveAbsolute(&move);
    EXPECT_FALSE(move.Done);

    move.Execute = true;
    // The position is the sole input that differs from the first movement, so 161 to 166 are left
    // out and the list shrinks from seven entries to one.
    move.Position = 6000;
    ASSERT_TRUE(start(MC_MoveAbsolute, move));
    EXPECT_EQ(manager.lists.back().par_ids(), (std::vector<uint16_t>{115}));
}

TEST_F(MovesTest, RefusesWhatIsNotPossible)
{
    // Comparisons with NaN are false, so a check that merely asks whether a value is too small or
    // too large would let it pass.
    const float nan = std::numeric_limits<float>::quiet_NaN();
    // A row spoils one condition of an otherwise possible movement. "Disabled" also has its
    // controller off but expects 29207, not 29206: the state of the axis is judged before the
    // controller. "Too far" is 3e9, beyond the 2147483647 that a signed 32-bit position can hold.
    struct
    {
        const char* what;
        std::function<void(MC_MoveAbsolute_typ&)> change;
        uint16_t error;
    } const cases[] = {
        {"not homed", [&](auto&) { axis.homing.homed = 0; }, 29205},
        {"disabled",
         [&](auto&) {
             object.axisState = state_disabled;
             axis.controller.on = 0;
         },
         29207},
        {"switched on by somebody else", [&](auto&) { object.poweredByLibrary = 0; }, 29207},
        {"controller off", [&](auto&) { axis.controller.on = 0; }, 29206},
        {"no number", [&](auto& move) { move.Position = nan; }, 29217},
        {"too far", [&](auto& move) { move.Position = 3e9F; }, 29217},
        {"no speed", [&](auto& move) { move.Velocity = nan; }, 29217},
        {"direction", [&](auto& move) { move.Direction = 109; }, 29217},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        // The rows share one axis, so what the row before has spoilt must be restored before the
        // next change.
        object.axisState = state_standstill;
        object.poweredByLibrary = axis.controller.on = axis.homing.homed = 1;
        MC_MoveAbsolute_typ move = absolute(5000);
        c.change(move);
        // The error may take more than one call to appear. The manager does not cycle in between,
        // so the refusal comes from the block and not from the drive.
        for (int i = 0; i < 3 && !move.Error; ++i)
            MC_MoveAbsolute(&move);
        EXPECT_EQ(move.ErrorID, c.error);
        EXPECT_TRUE(manager.lists.empty());
        EXPECT_EQ(manager.errors.back().number, c.error);
    }
}

TEST_F(MovesTest, ReachesTargetsOnAPeriodicAxis)
{
    // The axis stands at 7100, so its period begins at 3600. Direction 100 goes forward: 100
    // becomes 7200 + 100 = 7300, and 3400 becomes 10600. Direction 101 goes back to 3700.
    // Direction 103 takes the shorter way: 3400 becomes 7000, 100 units back instead of 3500
    // ahead. Direction 108 adds the position to the start of the present period, even if it is
    // longer than a period: 3600 + 5000 = 8600. With direction 0, the position inside the period
    // is sent as it is.
    struct
    {
        uint32_t units;
        float position;
        uint8_t direction;
        uint16_t par_id;
        int32_t value;
        // A row with an error has no parameter to look for. With 10 units, 359.9 is 3599 and still
        // inside the period, while 359.95 would be 3599.5 and is refused like -1.
        uint16_t error;
    } const cases[] = {
        {1, 100, 100, 623, 7300, 0}, // the actual position is 3500 in the second period
        {1, 100, 101, 623, 3700, 0},   {1, 100, 103, 623, 7300, 0},   {1, 3400, 103, 623, 7000, 0},
        {1, 3400, 100, 623, 10600, 0}, {1, 100, 0, 931, 100, 0},      {10, 359.9F, 0, 931, 3599, 0},
        {10, 359.95F, 0, 0, 0, 29225}, {1, -1, 0, 0, 0, 29225},       {1, 5000, 108, 623, 8600, 0},
        {1, 100, 4, 0, 0, 29217},      {1, 7100, 108, 623, 10700, 0}, // one turn further
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::to_string(c.position) + " " + std::to_string(c.direction));
        set_period(3600, c.units, 7100);
        object.axisState = state_standstill;
        // No row has this direction, so the value differs from what was sent last and 930 is in
        // the list again. Otherwise the second row with direction 0 could leave it out as
        // unchanged.
        object.startShadow.periodDirection = 0xFF;
        manager.lists.clear();
        MC_MoveAbsolute_typ move = absolute(c.position, c.direction);
        call_until(MC_MoveAbsolute, move, [&] { return move.Error || !manager.lists.empty(); });
        EXPECT_EQ(move.ErrorID, c.error);
        if (c.error == 0) {
            EXPECT_EQ(manager.lists.back().value<int32_t>(c.par_id), c.value);
            if (c.par_id == 931) {
                EXPECT_EQ(manager.lists.back().value<uint8_t>(930), c.direction);
                // The target has to be behind the direction in the list.
                EXPECT_EQ(manager.lists.back().par_ids().back(), 931);
            }
        }
        // The block may still hold the lock of the parameter array, which the new block of the
        // next row needs. It is called on until the test itself can take the lock, and the test
        // then gives it back.
        uint8_t key = 0;
        manager.cycle(2);
        call_until(MC_MoveAbsolute, move, [&] { return lockMcObjParArray(&axis, key); });
        unlockMcObjParArray(&axis, key);
    }
}

/// The drive counts with 32 bits: a target behind their end would lie 4 billion units in the other direction.
TEST_F(MovesTest, RefusesATargetThatTheDriveCannotCount)
{
    // 2147483000 + 700 = 2147483700, which is 53 more than a signed 32-bit number can hold. With a
    // period of 0 there is nothing to wrap into.
    set_period(0, 1, 2147483000);
    MC_MoveAdditive_typ further = {.Axis = &axis, .Distance = 700, .Velocity = 1000, .Execute = true};
    MC_MoveAdditive(&further);
    EXPECT_EQ(further.ErrorID, 29217);
    EXPECT_TRUE(manager.lists.empty());
}

TEST_F(MovesTest, TargetOfAPeriodicAxisWraps)
{
    set_period(3600, 1, 2147483000); // 200 inside the period
    object.plcopen.swLimitsIgnored = 1;
    MC_MoveAbsolute_typ move = absolute(100, move_direction::with_automat);
    ASSERT_TRUE(start(MC_MoveAbsolute, move));
    // The present period begins at 2147482800 and the target lies in the next one: 2147482800 +
    // 3600 + 100 = 2147486500. As a signed 32-bit number this is 2147486500 - 4294967296 =
    // -2147480796, yet the way is just 3500 units.
    EXPECT_EQ(manager.lists.back().entries.back().as<int32_t>(), -2147480796);
    // The first block must have returned its lock before another block wants to send a list.
    EXPECT_TRUE(call_until(MC_MoveAbsolute, move, [&] { return move.ListLockKey == 0; }));

    // Behind a target that is far ahead already, the way would be 2^31 or more.
    object.commandedOffset = object.modulo.base + 1'800'000'000;
    // 1.8e9 units ahead and 4e8 more are about 2.2e9, above 2^31 = 2147483648. The distance alone
    // would be accepted, so the check has to include the way that is still to go.
    MC_MoveAdditive_typ further = {.Axis = &axis, .Distance = 4e8F, .Velocity = 1000, .Execute = true};
    MC_MoveAdditive(&further);
    EXPECT_EQ(further.ErrorID, 29217);
}

TEST_F(MovesTest, DriveTellsThePeriodOfTheTarget)
{
    set_period(3600, 1, 7100);
    // With direction 0 the drive chooses the period, so the library has to read the target back:
    // 7300 is position 100 in the period that begins at 7200.
    manager.parameters[parid::basis_movements_absolute_target_position] = 7300;
    MC_MoveAbsolute_typ move = absolute(100);
    ASSERT_TRUE(call_until(MC_MoveAbsolute, move, [&] { return object.commandedOffset == 7200; }));
    EXPECT_EQ(object.commandedPos, 100);

    // The next distance counts from the target, not from where the axis is.
    MC_MoveAdditive_typ further = {.Axis = &axis,
                                   .Distance = 3600,
                                   .Velocity = 1000,
                                   .Acceleration = 2000,
                                   .Deceleration = 2000,
                                   .Execute = true};
    ASSERT_TRUE(start(MC_MoveAdditive, further));
    // 7300 + 3600 = 10900. Counted from the actual position it would be 7100 + 3600 = 10700. One
    // whole period more moves the offset from 7200 to 10800 and leaves the position inside the
    // period at 100.
    EXPECT_EQ(manager.lists.back().value<int32_t>(115), 10900);
    EXPECT_EQ(object.commandedOffset, 10800);
    EXPECT_EQ(object.commandedPos, 100);
    // The first block learns that it has lost the axis when it is called again.
    MC_MoveAbsolute(&move);
    EXPECT_TRUE(move.CommandAborted);
}

TEST_F(MovesTest, VirtualAxisMovesWithoutAutomat)
{
    MC_MoveAbsolute_typ move = absolute(700, 100);
    move.Axis = &vax;
    // `start` cannot be used here, as it looks at `object`, which belongs to the real axis.
    ASSERT_TRUE(call_until(MC_MoveAbsolute, move, [&] { return !manager.lists.empty(); }));
    EXPECT_EQ(manager.lists.back().value<int32_t>(400), 700);
}

TEST_F(MovesTest, VelocityIsReachedWithinItsBand)
{
    MC_MoveVelocity_typ move = {.Axis = &axis,
                                .Velocity = 1000,
                                .Acceleration = 2000,
                                .Deceleration = 2000,
                                .Direction = move_direction::negative,
                                .Execute = true};
    // The velocity is given without a sign and the direction decides: the list carries 1000, while
    // the speed to be reached is -1000.
    ASSERT_TRUE(start(MC_MoveVelocity, move));
    EXPECT_EQ(manager.lists.back().value<float>(170), 1000);
    EXPECT_EQ(object.axisState, state_continuous_motion);
    // 0.6 away from -1000 is not yet there, 0.4 away is.
    axis.status.speed = -999.4F;
    MC_MoveVelocity(&move);
    EXPECT_FALSE(move.InVelocity);
    axis.status.speed = -999.6F;
    EXPECT_TRUE(call_until(MC_MoveVelocity, move, [&] { return move.InVelocity; }));

    // A new edge changes the speed.
    manager.cycle();
    move.Execute = false;
    MC_MoveVelocity(&move);
    EXPECT_FALSE(move.InVelocity);
    move.Execute = true;
    move.Velocity = 500;
    // The axis is moving in the negative direction, so "current" has to lead to the same parameter
    // 170 as before.
    move.Direction = move_direction::current;
    // The list of the first speed would fulfil the condition below at once.
    manager.lists.clear();
    ASSERT_TRUE(call_until(MC_MoveVelocity, move, [&] { return !manager.lists.empty(); }));
    EXPECT_EQ(manager.lists.back().value<float>(170), 500);
}

TEST_F(MovesTest, HaltTakesTheAxisOver)
{
    MC_MoveAbsolute_typ move = absolute(5000);
    ASSERT_TRUE(start(MC_MoveAbsolute, move));
    MC_Halt_typ halt = {.Axis = &axis, .Deceleration = 0, .Execute = true};
    ASSERT_TRUE(start(MC_Halt, halt));
    EXPECT_EQ(manager.lists.back().value<float>(1009), 1000000); // 0 is the limit
    // What starting the two blocks has reported is dropped, so that the comparison below sees the
    // abort alone.
    manager.events.clear();
    MC_MoveAbsolute(&move);
    EXPECT_TRUE(move.CommandAborted);
    EXPECT_FALSE(move.Busy || move.Error || move.Done);
    // The last number is the block that has taken the axis over. Being taken over is reported as
    // an event and not as an error.
    EXPECT_EQ(manager.events, (std::vector<BlockEvent>{{0xFFBF, 32, 30}}));
    EXPECT_TRUE(manager.errors.empty());
    axis.movement = {};
    EXPECT_TRUE(call_until(MC_Halt, halt, [&] { return halt.Done; }));
    EXPECT_EQ(object.axisState, state_standstill);
}

/// The stop is over before the block hears of its list: the movement is over, too.
TEST_F(MovesTest, StopInASingleCycleEndsAStartingMovement)
{
    MC_MoveAbsolute_typ move = absolute(5000);
    // One call without a cycle: the list is on its way and the block does not yet own a running
    // movement.
    MC_MoveAbsolute(&move);
    MC_Stop_typ stop = {.Axis = &axis, .Execute = true};
    ASSERT_TRUE(call_until(MC_Stop, stop, [&] { return stop.Done; }));
    // `MC_Stop` holds the axis until `Execute` falls. The movement block is called after that,
    // when the state no longer shows that there was a stop.
    stop.Execute = false;
    MC_Stop(&stop);
    ASSERT_EQ(object.axisState, state_standstill);
    MC_MoveAbsolute(&move);
    EXPECT_TRUE(move.CommandAborted);
    // If the block took its finished list for a start, it would put the axis back into a movement
    // that nobody ends.
    EXPECT_EQ(object.axisState, state_standstill);
    MC_MoveAbsolute_typ next = absolute(3000);
    EXPECT_TRUE(start(MC_MoveAbsolute, next));
}

TEST_F(MovesTest, RefusedListFreesTheAxisForTheNextOne)
{
    // A refused list shows as `CommandAborted`, a faulty one as an error. Either way the claim on
    // the axis has to go, or the new block that follows could not start.
    manager.list_end = FakeManager::ListEnd::refused;
    MC_MoveAbsolute_typ move = absolute(5000);
    ASSERT_TRUE(call_until(MC_MoveAbsolute, move, [&] { return move.CommandAborted; }));
    manager.list_end = FakeManager::ListEnd::error;
    MC_MoveAbsolute_typ other = absolute(5000);
    ASSERT_TRUE(call_until(MC_MoveAbsolute, other, [&] { return other.Error; }));
    EXPECT_EQ(other.ErrorID, 29217);
    manager.list_end = FakeManager::ListEnd::done;
    MC_MoveAbsolute_typ third = absolute(5000);
    EXPECT_TRUE(start(MC_MoveAbsolute, third));
}

TEST_F(MovesTest, BusyManagerIsAskedAgain)
{
    manager.next_result = 10721; // refusals may be temporary
    MC_MoveAbsolute_typ move = absolute(5000);
    MC_MoveAbsolute(&move);
    EXPECT_TRUE(move.Busy);
    EXPECT_TRUE(manager.lists.empty());
    // No new edge is needed: the block has stayed busy and tries again by itself, and one list is
    // the result of both calls.
    MC_MoveAbsolute(&move);
    EXPECT_EQ(manager.lists.size(), 1U);
}

TEST_F(MovesTest, WrongNewCommandLetsTheRunningMovementEnd)
{
    MC_MoveAbsolute_typ move = absolute(5000);
    ASSERT_TRUE(start(MC_MoveAbsolute, move));
    move.Execute = false;
    MC_MoveAbsolute(&move);
    move.Execute = true;
    // The direction is wrong, so the new edge ends in an error before anything is sent, and the
    // drive goes on with the first movement.
    move.Direction = 120;
    MC_MoveAbsolute(&move);
    EXPECT_EQ(move.ErrorID, 29217);
    // The block is not called any more from here on. The cycle of the library has to notice the
    // end and set the state.
    manager.cycle();
    EXPECT_EQ(object.axisState, state_discrete_motion);
    end_movement();
    manager.cycle();
    EXPECT_EQ(object.axisState, state_standstill);
    EXPECT_EQ(object.command.unwatched, 0);
}

/// The block has lost sight of its movement: the axis is free when it ends.
TEST_F(MovesTest, MovementEndsWithoutItsBlock)
{
    // With no axis or another one, the block cannot reach the object whose command it owns, so it
    // can neither watch the movement nor give it up.
    DRX40AXIS_typ* const wrong_axes[] = {nullptr, &vax};
    for (const bool new_edge : {false, true}) {
        for (DRX40AXIS_typ* wrong : wrong_axes) {
            SCOPED_TRACE(std::to_string(new_edge) + (wrong != nullptr ? " other axis" : " no axis"));
            MC_MoveAbsolute_typ move = absolute(5000);
            ASSERT_TRUE(start(MC_MoveAbsolute, move));
            // The axis may be lost while `Execute` stays set, or together with a new edge. For the
            // latter, the falling edge still goes to the right axis.
            if (new_edge) {
                move.Execute = false;
                MC_MoveAbsolute(&move);
                move.Execute = true;
            }
            move.Axis = wrong;
            MC_MoveAbsolute(&move);
            manager.cycle();
            // Losing the block does not end the movement: the state has to hold until the drive is
            // done.
            EXPECT_EQ(object.axisState, state_discrete_motion);
            end_movement();
            manager.cycle();
            EXPECT_EQ(object.axisState, state_standstill);
        }
    }
}

/// Whatever became of the command before.
TEST_F(MovesTest, NewEdgeNeverShowsTheEndOfTheOldCommand)
{
    for (const bool taken_over : {false, true}) {
        SCOPED_TRACE(taken_over);
        MC_MoveAbsolute_typ move = absolute(5000);
        MC_MoveAbsolute(&move);
        // `Execute` falls and rises again before the first list is done, so the block has to
        // remember an edge that it cannot serve yet.
        for (const bool execute : {false, true}) { // while the list is on its way
            move.Execute = execute;
            MC_MoveAbsolute(&move);
        }
        // The position changes after the edge was seen and 3000 is still expected: the inputs are
        // read when the movement is sent.
        move.Position = 3000;
        manager.cycle();
        end_movement();
        // A changed token makes the claim look like that of another block. Even then the pending
        // edge counts for more than the abort of the old command.
        if (taken_over)
            ++object.claim.token;
        MC_MoveAbsolute(&move);
        EXPECT_TRUE(move.Busy);
        EXPECT_FALSE(move.Done || move.CommandAborted);
        EXPECT_EQ(manager.lists.back().value<int32_t>(115), 3000);
        // The new list has to pass before its movement can end.
        manager.cycle(2);
        end_movement();
        ASSERT_TRUE(call_until(MC_MoveAbsolute, move, [&] { return move.Done; }));
    }
}

TEST_F(MovesTest, EdgeBeforeAnErrorStartsNothingAfterwards)
{
    // The list stays open until the test itself marks it as faulty, so the second edge is certain
    // to fall into that time.
    manager.list_end = FakeManager::ListEnd::none;
    MC_MoveAbsolute_typ move = absolute(5000);
    MC_MoveAbsolute(&move);
    for (const bool execute : {false, true}) { // a new edge while the list is on its way
        move.Execute = execute;
        MC_MoveAbsolute(&move);
    }
    object.parArray.header.error = 1;
    MC_MoveAbsolute(&move);
    ASSERT_EQ(move.ErrorID, 29217);
    // The remembered edge belongs to the time before the error. If it survived, one of these calls
    // would send a second list although `Execute` is off.
    move.Execute = false;
    for (int i = 0; i < 3; ++i)
        MC_MoveAbsolute(&move);
    EXPECT_FALSE(move.Busy || move.Error);
    EXPECT_EQ(manager.lists.size(), 1U);
}

TEST_F(MovesTest, TriggerEndsAMovement)
{
    MC_KQ_MoveAdditiveTriggStop_typ move = {
        .Axis = &axis,
        .TriggerInput = {.EventSource = trigger_source::trigger2, .Edge = 1},
        .Distance = -50,
        .Velocity = 1000,
        .Acceleration = 2000,
        .Deceleration = 2000,
        .TriggerDistance = 30,
        .Execute = true,
        .TriggerMode = true};
    ASSERT_TRUE(start(MC_KQ_MoveAdditiveTriggStop, move));
    const SentList& list = manager.lists.back();
    EXPECT_EQ(list.value<int32_t>(416), 30);
    EXPECT_EQ(list.entries[list.entries.size() - 2].value[4], 23);
    EXPECT_EQ(list.value<int32_t>(115), -50);
    // The byte behind the four bytes of the target is 2 here and 0 in a plain absolute movement,
    // though both use parameter 115.
    EXPECT_EQ(list.entries.back().value[4], 2);

    MC_KQ_MoveVelocityTriggStop_typ wrong = {
        .Axis = &axis, .TriggerInput = {.EventSource = 21}, .Execute = true};
    MC_KQ_MoveVelocityTriggStop(&wrong);
    EXPECT_EQ(wrong.ErrorID, 29237);
    // Assigning the whole block also clears what it remembers of `Execute`, so the next call is a
    // new edge.
    wrong = {.Axis = &vax, .TriggerInput = {.EventSource = trigger_source::trigger1}, .Execute = true};
    MC_KQ_MoveVelocityTriggStop(&wrong);
    EXPECT_EQ(wrong.ErrorID, 29235);
}

TEST_F(MovesTest, DecelerationStaysWithinTheLimits)
{
    axis.limits.decel_pos = 100;
    axis.limits.decel_neg = 200;
    axis.basis_move.decel_pos = 10;
    axis.basis_move.decel_neg = 20;
    vax.basis_move.decel_pos = 30;
    // The sign of the last speed selects the positive or negative value. Mode 1 replaces 0 by the
    // limit and cuts 250 to 200 or 100. Mode 2 replaces 0 by the value of the basis movement, 10
    // or 20, but still cuts to the limit. With 255, 150 becomes 100 even at a negative speed,
    // where mode 1 would allow 200; 0.05 counts as no value. The virtual axis takes 30 for 0 and
    // keeps 5e6. Mode 7 leaves 0 as it is.
    struct
    {
        bool real;
        uint8_t set;
        float last_speed, value, expected;
    } const cases[] = {
        {true, 255, 1, 0.05F, 100},
        {true, 255, -1, 150, 100},
        {true, 255, 1, 50, 50},
        {true, 1, -1, 0, 200},
        {true, 1, -1, 250, 200},
        {true, 1, 1, 250, 100},
        {true, 2, 1, 0, 10},
        {true, 2, -1, 0, 20},
        {true, 2, -1, 250, 200},
        {false, 255, 1, 0, 30},
        {false, 255, 1, 5e6F, 5e6F},
        {true, 7, 1, 0, 0},
        {true, 255, 1, std::numeric_limits<float>::quiet_NaN(), 100},
    };
    for (const auto& c : cases) {
        const DRX40AXIS_typ& of = c.real ? axis : vax;
        object_of(&of).plcopen.stopConfigMode = c.set;
        object_of(&of).lastSpeed = c.last_speed;
        float deceleration = c.value;
        CopyDecelLimit(&of, deceleration);
        EXPECT_EQ(deceleration, c.expected) << int(c.set) << " " << c.last_speed << " " << c.value;
    }
}

TEST_F(MovesTest, EndsTorqueControlFirst)
{
    object.axisState = state_torque_control;
    MC_Halt_typ halt = {.Axis = &axis, .Deceleration = 500, .Execute = true};
    ASSERT_TRUE(call_until(MC_Halt, halt, [&] { return !manager.lists.empty(); }));
    const SentList& list = manager.lists.back();
    // The order in the list is the order of the work: 1180 and 1181 get the deceleration of the
    // halt, 1380 follows, then both get their limit of 1000000 back, and 1009 comes last.
    EXPECT_EQ(list.par_ids(), (std::vector<uint16_t>{1180, 1181, 1380, 1180, 1181, 1009}));
    EXPECT_EQ(list.value<uint16_t>(1380), 259);
    // 1180 and 1181 are in the list twice, so their values are picked by place and not by number.
    EXPECT_EQ(list.entries[0].as<float>(), 500);
    EXPECT_EQ(list.entries[4].as<float>(), 1000000);
}

} // namespace
