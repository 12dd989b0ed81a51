// The promises of the frame, shown on a small coupling that does nothing else to keep them, and on the library's blocks.

#include "frame/block_frame.h"
#include "motion_library/library_test.h"

#include "parameter_ids.h"

using namespace motion_library;

namespace
{

// Inputs and outputs surround `Internal`, which keeps the state, the latched inputs, the claim and
// the lock keys from one call to the next. A block that starts out zeroed is ready for its first
// call.
struct Follow_typ
{
    DRX40AXIS_typ* Master;
    DRX40AXIS_typ* Slave;
    uint16_t MasterParID;
    uint16_t ErrorID;
    struct
    {
        DRX40AXIS_typ* MasterLatch;
        DRX40AXIS_typ* SlaveLatch;
        uint16_t MasterParIDLatch, ErrorNumber, DeferredError;
        uint8_t State, Token, ListLockKey, MasterSendLockKey;
        uint8_t AbortLatch;
        bool EnableFell;
    } Internal;
    bool Enable, InSync, InLeadIn, Busy, CommandAborted, Error;
};

// The order matters. A sent list leads to the state with the next number, and `must_halt` compares
// with `follow_started`. Counting starts at 1 because a fresh block has 0.
enum FollowState : uint8_t
{
    follow_claiming = 1,
    follow_starting,
    follow_started,
    follow_running,
    follow_halting,
    follow_halted
};

/// What a more urgent task does between the block's look at its claim and its list.
std::function<void()> before_follow_list;

// Handles one state of the coupling. States that depend on the axis first ask whether it still
// belongs to this block, since another one can take it between two calls.
Step follow_step(BlockCall<Follow_typ>& call, Follow_typ& block)
{
    switch (call.kept.State) {
    case idle_state:
        // Taken on the master's channel, so that the tests can see from its count whether every
        // way out gives it back.
        LockSemaphore(object_of(&call.master()).mcMod->sendLock, call.kept.MasterSendLockKey);
        return call.go(follow_claiming);
    case follow_claiming:
        // Ends the call after the claim, which leaves room for other blocks between the claim and
        // the first list.
        return call.try_claim(state_gear_coupling) ? call.go(follow_starting, Step::wait) : Step::wait;
    case follow_starting:
    case follow_halting: {
        if (!call.claimed())
            return call.aborted();
        // Emptied before it runs, so it acts once. It comes after the check above on purpose:
        // `call.list()` has to notice by itself that the axis has changed hands.
        if (before_follow_list)
            std::exchange(before_follow_list, {})();
        ParameterList list = call.list();
        // The state stays as it is, so the next call checks the claim anew and then tries again or
        // reports the abort.
        if (!list)
            return Step::wait;
        const bool starts = call.kept.State == follow_starting;
        list.set(par_id(call.object(), starts ? Slot::accel_pos : Slot::halt), 1.0F);
        // Leads from `follow_starting` (2) to `follow_started` (3), or from `follow_halting` (5)
        // to `follow_halted` (6).
        return call.send(list, ListKind::movement, call.kept.State + 1);
    }
    case follow_started:
        switch (call.take_start_answer(state_gear_coupling)) {
        case StartAnswer::pending: return Step::wait;
        case StartAnswer::confirmed: return call.go(follow_running);
        case StartAnswer::taken_over: return call.aborted();
        default: return call.fail(error::drive_error);
        }
    case follow_running:
        block.InSync = block.InLeadIn = true;
        if (!call.commands())
            return call.aborted();
        // A fallen `Enable` leads to the halt here, because the block asks for its own way in
        // `Follow`.
        return call.enabled() ? Step::wait : call.go(follow_halting);
    // Reached in `follow_halted`: the claim is given back after the halt has been answered, so
    // nobody else takes the axis earlier.
    default:
        if (call.take_answer() == ListAnswer::pending)
            return Step::wait;
        call.release(AxisLock(&call.axis()));
        return call.halted();
    }
}

void Follow(Follow_typ* block)
{
    // From `follow_started` on the start has been sent and the drive may move, so an error has to
    // go through `follow_halting`. Before that there is nothing to halt.
    run_block(*block,
              {.fb_id = 200,
               .on_disable = OnDisable::own_way,
               .halt_state = follow_halting,
               .must_halt = [](const Follow_typ& follow) { return follow.Internal.State >= follow_started; }},
              follow_step, block->InLeadIn);
}

// Slave and master sit on different drives, so that a test can lose one and keep the other.
class FramePromises : public testing::Test
{
protected:
    struct TwoDrives : FakeManager
    {
        TwoDrives() : FakeManager({{}, {}})
        {
            start_library();
            power_up();
        }
    };

    template <class Block>
    void call(void (*function)(Block*), Block& block, int cycles = 1)
    {
        // Each call is followed by a cycle of the manager, so a list sent in one call can be
        // answered before the next.
        for (int i = 0; i < cycles; ++i) {
            function(&block);
            manager.cycle();
        }
    }
    // True when the newest list holds the halt parameter alone. At least one list must have been
    // sent before.
    bool halted() const { return manager.lists.back().par_ids() == std::vector<uint16_t>{1009}; }
    void expect_nothing_held()
    {
        EXPECT_EQ(object.parArrayLock.count, 0);
        EXPECT_EQ(manager.library_object(master).mcMod->sendLock.count, 0);
        EXPECT_EQ(follow.Internal.Token, 0);
    }
    void lose_drive_for_a_while(int channel)
    {
        // Down for 30 cycles, then up for 30. Both axes of the channel change together, as they
        // share the drive.
        for (const uint8_t up : {0, 1}) {
            manager.axis(channel).network.initialised = manager.virtual_axis(channel).network.initialised =
                up;
            manager.cycle(30);
        }
    }

    // Declared ahead of the references below, which are bound to its axes, and already powered up
    // when they are.
    TwoDrives manager;
    DRX40AXIS_typ& axis = manager.axis(0);
    DRX40AXIS_typ& master = manager.axis(1);
    McObj& object = manager.library_object(axis);
    Follow_typ follow = {.Master = &master, .Slave = &axis, .Enable = true};
    MC_MoveVelocity_typ move = {
        .Axis = &axis, .Velocity = 100, .Acceleration = 100, .Deceleration = 100, .Execute = true};
};

TEST_F(FramePromises, ErrorWaitsForTheAnswerAndThenForTheHalt)
{
    manager.list_end = FakeManager::ListEnd::none;
    // The first call claims the axis, the second sends the start, which stays unanswered.
    call(Follow, follow, 2);
    // Changing this input while the block works is the error; it has to wait because a list is
    // still on its way.
    follow.MasterParID = 111;
    call(Follow, follow, 5);
    EXPECT_TRUE(follow.Busy);
    EXPECT_EQ(object.parArrayLock.count, 1);
    EXPECT_EQ(manager.lists.size(), 1U);

    manager.list_end = FakeManager::ListEnd::done;
    // Answers the old list by hand, since the manager left it open when it came in.
    object.parArray.header.processed = object.parArray.header.done = 1;
    call(Follow, follow);
    EXPECT_TRUE(halted());
    EXPECT_FALSE(follow.Error);
    // The input falls before the error is shown. The error must still appear for one call and be
    // gone in the next.
    follow.Enable = false;
    call(Follow, follow);
    EXPECT_EQ(follow.ErrorID, 29266);
    EXPECT_EQ(object.axisState, state_standstill);
    expect_nothing_held();
    call(Follow, follow);
    EXPECT_FALSE(follow.Error);
}

TEST_F(FramePromises, SlaveIsHaltedWhenOnlyItsMasterIsLost)
{
    call(Follow, follow, 4);
    ASSERT_TRUE(follow.InSync);
    master.network.initialised = 0;
    call(Follow, follow, 3);
    EXPECT_TRUE(halted());
    EXPECT_EQ(follow.ErrorID, 29265);
    EXPECT_FALSE(follow.InSync || follow.InLeadIn || follow.Busy);
    expect_nothing_held();
}

TEST_F(FramePromises, AxisOfAnotherBlockIsNotHalted)
{
    call(Follow, follow, 4);
    call(MC_MoveVelocity, move, 2);
    // Makes the inputs wrong after the move has taken the axis. The block has passed
    // `follow_started`, but a halt would now stop the move.
    follow.Master = &axis;
    call(Follow, follow, 3);
    EXPECT_EQ(follow.ErrorID, 29208);
    EXPECT_FALSE(halted());
    EXPECT_EQ(object.axisState, state_continuous_motion);
    expect_nothing_held();
}

TEST_F(FramePromises, ClaimWaitsForAListThatIsOnItsWay)
{
    call(MC_MoveVelocity, move);
    // The move has not fetched its answer yet, so three attempts to claim the axis fail and its
    // state does not change.
    call(Follow, follow, 3);
    call(MC_MoveVelocity, move);
    EXPECT_TRUE(move.Busy);
    EXPECT_EQ(object.axisState, state_continuous_motion);
    call(Follow, follow, 3);
    call(MC_MoveVelocity, move);
    EXPECT_TRUE(move.CommandAborted);
    EXPECT_EQ(object.axisState, state_gear_coupling);
}

TEST_F(FramePromises, NoListFollowsACheckThatAnotherTaskHasMadeUntrue)
{
    call(Follow, follow);
    // The move comes in after the claim has been checked and before the list is built.
    before_follow_list = [&] { call(MC_MoveVelocity, move, 3); };
    call(Follow, follow, 3);
    EXPECT_TRUE(follow.CommandAborted);
    EXPECT_EQ(manager.lists.size(), 1U); // the move's
    EXPECT_EQ(object.axisState, state_continuous_motion);
}

TEST_F(FramePromises, HomingEndsAClaim)
{
    call(Follow, follow);
    MC_Home_typ home = {.Axis = &axis, .HomingMode = home_mode::direct, .Execute = true};
    call(MC_Home, home, 10);
    ASSERT_TRUE(home.Done);
    call(Follow, follow);
    EXPECT_TRUE(follow.CommandAborted);
    // The claim ended before a start was sent, so there must not be a halt either.
    EXPECT_TRUE(manager.lists.empty());
    expect_nothing_held();
}

TEST_F(FramePromises, SlaveIsItsOwnMasterOnlyWithAParameter)
{
    follow.Master = nullptr;
    // Copied before the first call, so its internal state is still fresh when it runs later.
    Follow_typ by_parameter = follow;
    by_parameter.MasterParID = 412;
    call(Follow, follow);
    EXPECT_EQ(follow.ErrorID, 29200);
    call(Follow, by_parameter, 4);
    EXPECT_TRUE(by_parameter.InSync) << by_parameter.ErrorID;
}

TEST_F(FramePromises, BlockThatSleptThroughALossDoesNotTakeAnothersAnswer)
{
    call(MC_MoveVelocity, move);
    lose_drive_for_a_while(0);
    // The loss has freed the lock that the move held, and somebody else takes it before the move
    // is called again.
    uint8_t key = 0;
    ASSERT_TRUE(lockMcObjParArray(&axis, key));
    call(MC_MoveVelocity, move);
    EXPECT_EQ(move.ErrorID, 29265);
    // The move must not free the lock with its old key, nor take the other holder's answer for its
    // own.
    EXPECT_TRUE(holds(object.parArrayLock, key));
}

TEST_F(FramePromises, StopThatTurnsToAnotherAxisLetsTheFirstGoWhenItStands)
{
    MC_Stop_typ stop = {.Axis = &axis, .Execute = true};
    // The first axis still moves, so its stop cannot end before the block turns to the other one.
    axis.movement = {ncSETUP, 0};
    MC_Stop(&stop);
    stop.Execute = false;
    MC_Stop(&stop);
    stop.Axis = &master;
    stop.Execute = true;
    MC_Stop(&stop);
    EXPECT_EQ(object.axisState, state_stopping);
    call(MC_Stop, stop, 3);
    EXPECT_TRUE(stop.Done);
    EXPECT_EQ(object.axisState, state_standstill);
}

TEST_F(FramePromises, DriveThatComesBackFindsNoLockHeld)
{
    McMod& channel = *object.mcMod;
    // Four locks of the axis and five of its channel; a loss of the drive has to free them all.
    KeyedLock* locks[] = {&object.parArrayLock,    &object.setupLock,       &object.dataObjectLock,
                          &object.phaseShift.lock, &channel.cyclicLock,     &channel.sendLock,
                          &channel.receiveLock,    &channel.powerMeterLock, &channel.velocityControlLock};
    uint8_t keys[std::size(locks)] = {};
    for (size_t i = 0; i < std::size(locks); ++i)
        ASSERT_TRUE(LockSemaphore(*locks[i], keys[i]));
    object.autParFbId = 27;
    axis.network.os_started = 1;
    manager.virtual_axis(0).message.errors = 1; // it comes up later
    lose_drive_for_a_while(0);
    EXPECT_EQ(object.autParFbId, 0);
    uint8_t new_keys[std::size(locks)] = {};
    for (size_t i = 0; i < std::size(locks); ++i) {
        EXPECT_TRUE(LockSemaphore(*locks[i], new_keys[i])) << i;
        // The old key must fail while the new one holds, or a block from before the loss could
        // come back in.
        EXPECT_FALSE(LockSemaphore(*locks[i], keys[i])) << i;
    }
    // The second axis gets ready later; this must not free the locks that were taken in the
    // meantime.
    manager.virtual_axis(0).message.errors = 0;
    manager.cycle(30);
    for (size_t i = 0; i < std::size(locks); ++i)
        EXPECT_TRUE(holds(*locks[i], new_keys[i])) << i;
}

TEST_F(FramePromises, PulseShowsItsResultForOneCall)
{
    const auto calls_with_done = [&]<class Block>(void (*function)(Block*), Block block) {
        int count = 0;
        for (int i = 0; i < 30; ++i) {
            // High for the first call alone, so `Done` comes after the input has fallen and must
            // still be seen, in exactly one of the 30 calls.
            block.Execute = i == 0;
            call(function, block);
            count += block.Done;
        }
        return count;
    };
    // Static, so the address given to the cyclic blocks stays valid after they return.
    static int32_t value;
    axis.message.errors = 1;
    EXPECT_EQ(calls_with_done(MC_Reset, {.Axis = &axis}), 1);
    EXPECT_EQ(calls_with_done(MC_Stop, {.Axis = &axis}), 1);
    EXPECT_EQ(calls_with_done(MC_Home, {.Axis = &axis, .HomingMode = home_mode::direct}), 1);
    EXPECT_EQ(calls_with_done(MC_KQ_InitCyclicRead, {&axis, parid::motor_torque, &value, any_data_type}), 1);
    EXPECT_EQ(calls_with_done(MC_KQ_InitCyclicWrite, {&axis, parid::speed_gain, &value, any_data_type}), 1);

    MC_Stop_typ stop = {.Axis = &axis, .Execute = true};
    axis.movement = {ncSETUP, 0};
    MC_Stop(&stop);
    stop.Execute = false;
    // The error comes after the pulse has ended, and must be shown nevertheless.
    axis.network.initialised = 0;
    call(MC_Stop, stop);
    EXPECT_EQ(stop.ErrorID, 29265);
}

TEST_F(FramePromises, PulseWhileAListIsOnItsWayIsServedAfterIt)
{
    manager.list_end = FakeManager::ListEnd::none;
    move.Velocity = 100;
    // Two pulses, the first with 100 and the second with 200, both while the first list is
    // unanswered.
    for (const bool execute : {true, false, true, false}) {
        move.Execute = execute;
        call(MC_MoveVelocity, move);
        move.Velocity = 200;
    }
    EXPECT_EQ(manager.lists.size(), 1U);
    object.parArray.header.processed = object.parArray.header.done = 1;
    // `Execute` is low by now, so the list with 200 can only come from the remembered second
    // pulse.
    call(MC_MoveVelocity, move);
    EXPECT_EQ(manager.lists.back().value<float>(parid::start_positive_move), 200);
}

TEST_F(FramePromises, InputsAreNeverWritten)
{
    MC_KQ_JogVelocity_typ jog = {.Axis = &axis, .Velocity = 100, .Enable = true, .JogPositive = true};
    // Clears the input while the block is still in its call. Were the block to write back an
    // earlier copy, it would be true again.
    manager.handlers[{ncPAR_LIST, ncINIT}] = [&](const SentCommand&) { jog.JogPositive = false; };
    MC_KQ_JogVelocity(&jog);
    EXPECT_FALSE(jog.JogPositive);
}

TEST_F(FramePromises, HolderOfTheListLockBuildsItsNextList)
{
    uint8_t key = 0;
    ASSERT_TRUE(lockMcObjParArray(&axis, key));
    {
        // Uses the lock that `key` already holds. The end of this scope must leave it held, which
        // the successful unlock below proves.
        ParameterList list(&axis, key);
        ASSERT_TRUE(list);
        list.set(parid::speed_gain, 1.0F);
        EXPECT_EQ(list.room(), list_capacity - 1);
    }
    EXPECT_TRUE(unlockMcObjParArray(&axis, key));
    EXPECT_EQ(object.parArrayLock.count, 0);
}

} // namespace
