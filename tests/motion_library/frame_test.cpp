/*
 * Tests the groundwork that the function blocks share: axis and condition checks, locks with keys,
 * booking of drive blocks, parameter lists, event reports and the checksum. Most tests put the
 * library's or the manager's records into a state by hand, call one of the functions directly and
 * compare error numbers or what the fake manager has recorded. Lists that were accepted need a
 * `manager.cycle()` before their answer can be seen.
 */
#include "actions.h"
#include "frame/axis_checks.h"
#include "frame/block_events.h"
#include "frame/parameter_list.h"
#include "library_test.h"
#include "state/drive_block_pool.h"

#include "function_block_ids.h"

#include <set>

using namespace motion_library;

namespace
{

class FrameTest : public LibraryTest
{};

TEST_F(FrameTest, ChecksTheAxisInput)
{
    uint16_t error = 0;
    EXPECT_FALSE(axisValid(nullptr, nullptr, error));
    EXPECT_EQ(error, 29200);
    // An empty record that no node knows gets another error than a null pointer.
    DRX40AXIS_typ stranger = {};
    EXPECT_FALSE(axisValid(&stranger, nullptr, error));
    EXPECT_EQ(error, 29489);

    manager.object(axis).kind = 0;
    EXPECT_FALSE(axisValid(&axis, nullptr, error));
    EXPECT_EQ(error, 29200);
    EXPECT_TRUE(axisValid(&axis, &axis, error)); // latched: no further checks
    // The variable still held 29200 from the call before, so the zero shows that success clears
    // it.
    EXPECT_EQ(error, 0);
}

// Each step leaves its changes in place for the next ones, so the order of the lines matters.
TEST_F(FrameTest, ChecksConditionsInOrder)
{
    const auto result = [&](DRX40AXIS_typ& of, uint32_t flags) {
        CheckFunctRequest request = {.axis = &of, .latchedAxis = &of, .newValue1 = 1, .flags = flags};
        // True means that the check came to a result, which may well be an error.
        EXPECT_TRUE(CheckFunctSingle(request));
        return request.errorId;
    };
    EXPECT_EQ(result(axis, check::ready_to_move), 0);
    axis.controller.on = 0;
    axis.homing.homed = 0;
    // The controller is off and the homing is missing too; the controller is what gets reported.
    EXPECT_EQ(result(axis, check::ready_to_move), 29206);
    EXPECT_EQ(result(axis, check::homed), 29205);
    EXPECT_EQ(result(vax, check::ready_to_move), 0);
    // Without software limits the axis passes as homed, though `homed` is still 0.
    object.plcopen.swLimitsIgnored = 1;
    EXPECT_EQ(result(axis, check::homed), 0);
    // `controller.on` is 0 here, so the error follows from the axis state and not from that flag.
    EXPECT_EQ(result(axis, check::not_switched_on), 29238); // StandStill
    EXPECT_EQ(result(vax, check::not_switched_on), 0);
    EXPECT_EQ(result(vax, check::not_virtual), 29235);
    EXPECT_EQ(result(axis, check::input1_unchanged), 29275);
    EXPECT_EQ(result(axis, check::send_channel_active), 29315);

    // The axis input differs from the one latched at the start, which is an error of its own.
    CheckFunctRequest other = {.axis = &vax, .latchedAxis = &axis, .flags = check::ready};
    EXPECT_TRUE(CheckFunctSingle(other));
    EXPECT_EQ(other.errorId, 29208);
    object.initDone = 0;
    object.initState = 0;
    CheckFunctRequest early = {.axis = &axis, .latchedAxis = &axis, .flags = check::initialised};
    // An axis that is still initialising is no error: false with error 0 tells the block to ask
    // again.
    EXPECT_FALSE(CheckFunctSingle(early));
    EXPECT_EQ(early.errorId, 0);
}

// With a null master the latched master is compared with the slave. Both are `axis` here, so the
// master counts as unchanged.
TEST_F(FrameTest, SlaveStandsForTheMasterWhenOnlyAParameterIsGiven)
{
    CheckFunctMultiRequest request = {.slave = &axis,
                                      .latchedSlave = &axis,
                                      .master = nullptr,
                                      .latchedMaster = &axis,
                                      .flags = check::master_unchanged | check::slave_unchanged |
                                               check::master_initialised | check::send_channel_active};
    EXPECT_TRUE(CheckFunctMulti(request));
    EXPECT_EQ(request.errorId, 0);
    request.master = &vax;
    EXPECT_TRUE(CheckFunctMulti(request));
    EXPECT_EQ(request.errorId, 29208);
    // A master axis and a master parameter together are refused, and this is reported ahead of the
    // changed master.
    request.masterParId = 111;
    EXPECT_TRUE(CheckFunctMulti(request));
    EXPECT_EQ(request.errorId, 29266);
}

TEST_F(FrameTest, OldKeyDoesNotOpenALockThatHasPassedOn)
{
    uint8_t first = 0;
    uint8_t second = 0;
    ASSERT_TRUE(lockMcObjParArray(&axis, first));
    EXPECT_FALSE(lockMcObjParArray(&axis, second));
    EXPECT_TRUE(unlockMcObjParArray(&axis, first));
    ASSERT_TRUE(lockMcObjParArray(&axis, second));
    // `first` was given back before `second` took the lock, so it must neither open the lock nor
    // get it again.
    EXPECT_FALSE(unlockMcObjParArray(&axis, first));
    EXPECT_FALSE(lockMcObjParArray(&axis, first));
    EXPECT_TRUE(unlockMcObjParArray(&axis, second));

    // A lock that the begin hook has opened meanwhile stays usable.
    unlockMcObj(&axis);
    EXPECT_TRUE(lockMcObj(&axis));
}

/// Keys come round after 253 locks. A block that ends with an error gives back what it holds, and nothing else.
TEST_F(FrameTest, BlockWithoutALockOpensNone)
{
    uint8_t holder = 0;
    uint8_t earlier = 0;
    uint8_t never = 0;
    ASSERT_TRUE(lockMcObjParArray(&axis, earlier));
    unlockMcObjParArray(&axis, earlier);
    // 300 rounds go past the 253 keys, so the number that `earlier` once held is handed out again
    // on the way. It must not open the lock in that round either.
    for (int i = 0; i < 300; ++i) {
        ASSERT_TRUE(lockMcObjParArray(&axis, holder));
        ASSERT_FALSE(unlockMcObjParArray(&axis, never)) << i;
        ASSERT_FALSE(unlockMcObjParArray(&axis, earlier)) << i;
        ASSERT_TRUE(unlockMcObjParArray(&axis, holder));
    }
}

TEST_F(FrameTest, PhasingBlocksShareOneShiftChannel)
{
    uint8_t key = 0;
    uint8_t other = 0;
    ASSERT_TRUE(lockShiftFB(&axis, key, fb_id::MC_Phasing));
    EXPECT_FALSE(lockShiftFB(&axis, other, fb_id::MC_KQ_Phasing));
    // The offset has a lock of its own and is free while the phasing is held.
    EXPECT_TRUE(lockShiftFB(&axis, other, fb_id::MC_KQ_Offset));
    object.phaseShift.activeKind = 36;
    // Giving back the lock also ends the active shift, so the next holder starts without one.
    unlock(object.phaseShift, key);
    EXPECT_EQ(object.phaseShift.activeKind, 0);
}

TEST_F(FrameTest, StopSettingsAreNotTouchedWhileAStopIsServed)
{
    // The manager clears this flag when it has carried out a stop; here the test does so itself.
    manager.object(axis).axis_record->stop_busy = 1;
    EXPECT_FALSE(LockStopConfig(&axis));
    manager.object(axis).axis_record->stop_busy = 0;
    EXPECT_TRUE(LockStopConfig(&axis));
}

// Two owners book blocks of the same kind: number 3 leads to index 5 and number 2 to index 3.
TEST_F(FrameTest, DriveBlocksBelongToTheirOwner)
{
    uint8_t first = 0;
    uint8_t second = 0;
    uint16_t index = 0;
    EXPECT_EQ(DfxFind(&first, &axis, 60, 12, 3, index), not_booked);
    EXPECT_EQ(DfxFindAlloc(&first, &axis, 60, 12, 3, index), 0);
    EXPECT_EQ(index, 5);
    EXPECT_EQ(DfxAlloc(&second, &axis, 60, 12, 6, index), 29233);
    EXPECT_EQ(DfxAlloc(&second, &axis, 60, 12, 2, index), 0);
    EXPECT_EQ(index, 3);
    // `index` still holds 3 from the other owner's booking, so the 5 comes from this search.
    EXPECT_EQ(DfxFind(&first, &axis, 60, 12, 3, index), 0);
    EXPECT_EQ(index, 5);
    // This block exists but belongs to `second`, hence an error and not `not_booked`.
    EXPECT_EQ(DfxFind(&first, &axis, 60, 12, 2, index), 29234);
    // Without an owner the search does not ask who holds the block.
    EXPECT_EQ(DfxFind(nullptr, &axis, 60, 12, 5, index), 0);
    EXPECT_EQ(DfxAlloc(&first, &axis, 60, 21, 1, index), 29232);
    EXPECT_EQ(DfxAlloc(&first, &axis, 60, 1, 9, index), 29234);
}

TEST_F(FrameTest, OwnerIdsEndWithoutRepeating)
{
    // Starting at 200 makes the numbering pass its end within the 254 draws.
    object.mcList->dfxOwnerCounter = 200; // other channels have drawn theirs
    uint16_t index = 0;
    std::set<int> drawn;
    for (int i = 0; i < 254; ++i) {
        uint8_t owner = 0;
        ASSERT_EQ(DfxAlloc(&owner, &axis, 60, 1, 0, index), 0);
        drawn.insert(owner);
    }
    // A set drops duplicates, so 254 elements between 1 and 254 mean that each number came exactly
    // once.
    EXPECT_EQ(std::tuple(drawn.size(), *drawn.begin(), *drawn.rbegin()), std::tuple(254U, 1, 254));
    // Once the numbers are used up, every further owner is refused and keeps 0; a refusal does not
    // start the numbering again.
    for (int i = 0; i < 3; ++i) {
        uint8_t none = 0;
        EXPECT_EQ(DfxAlloc(&none, &axis, 60, 1, 1, index), 29233);
        EXPECT_EQ(none, 0);
    }
}

TEST_F(FrameTest, ListCarriesOnlyWhatTheDriveDoesNotHave)
{
    uint8_t key = 0;
    float speed = 5;
    float acceleration = 7;
    {
        ParameterList list(&axis, key);
        ASSERT_TRUE(list);
        // The drive already has 5, so this entry is left out. The 7 differs from 8, so parameter
        // 163 is sent, and `set` adds 93 without comparing.
        list.set_changed(161, 5.0F, speed);
        list.set_changed(163, 8.0F, acceleration);
        list.set(93, uint16_t{258});
        EXPECT_EQ(list.send(ListKind::setup, 42), Sent::accepted);
    }
    EXPECT_EQ(manager.lists.back().par_ids(), (std::vector<uint16_t>{163, 93}));
    EXPECT_EQ(manager.lists.back().mode, 255);
    EXPECT_FALSE(ParameterList(&axis, key)); // on its way
    // The new value is taken over only with the answer. Until then the old 7 stands, so a list
    // that fails would be sent again.
    EXPECT_FLOAT_EQ(acceleration, 7);
    manager.cycle();
    EXPECT_EQ(list_answer(&axis), ListAnswer::done);
    EXPECT_FLOAT_EQ(acceleration, 8);
    unlockMcObjParArray(&axis, key);

    // A set-up of the drive blocks new lists even though the list lock is free.
    object.setupLock.count = 1; // the drive sets itself up
    EXPECT_FALSE(ParameterList(&axis, key));
    object.setupLock.count = 0;
    ParameterList long_list(&axis, key);
    // `set` accepts the surplus entry without a report; `send` is what returns the error.
    for (int i = 0; i < list_capacity + 1; ++i)
        long_list.set(93, uint16_t{258});
    EXPECT_EQ(long_list.send(ListKind::setup, 42), Sent::too_long);
}

// The manager answers 1 to the next command, so the list never starts. Both the list lock and the
// axis lock must be free afterwards, or the axis would stay blocked.
TEST_F(FrameTest, RefusedCommandLeavesNoLock)
{
    uint8_t key = 0;
    manager.next_result = 1;
    {
        ParameterList list(&axis, key);
        list.set(93, uint16_t{258});
        EXPECT_EQ(list.send(ListKind::movement, 42), Sent::later);
    }
    EXPECT_TRUE(ParameterList(&axis, key));
    EXPECT_TRUE(lockMcObj(&axis));
}

TEST_F(FrameTest, NoMovementStartsOnAnAxisThatIsBeingStopped)
{
    uint8_t key = 0;
    for (const uint16_t state : {state_stopping, state_error_stop, state_disabled}) {
        object.axisState = state;
        // The same key is used in each round, so a list that was not sent has to release its lock
        // when it goes out of scope.
        ParameterList list(&axis, key);
        list.set(115, int32_t{5000});
        EXPECT_EQ(list.send(ListKind::movement, 32), Sent::axis_stopped);
    }
    // The refusal comes from the library itself; the manager has seen none of the three lists.
    EXPECT_TRUE(manager.lists.empty());
    object.axisState = state_standstill;
    ParameterList list(&axis, key);
    list.set(115, int32_t{5000});
    EXPECT_EQ(list.send(ListKind::movement, 32), Sent::accepted);
}

TEST_F(FrameTest, ReportsEventsToTraceAndErrorList)
{
    // The upper half of the first number is the block, the lower half the event code. For an error
    // the lower half of the last number is reported, here 29207; for an information the upper
    // half, here 30.
    writeNetTraceInfo(32 << 16 | MC_TRC_FB_ERROR, &axis, 5 << 16 | 29207);
    writeNetTraceInfo(32 << 16 | MC_TRC_FB_INFO, &axis, 30 << 16);
    ASSERT_EQ(manager.errors.size(), 1U);
    EXPECT_EQ(manager.errors[0].number, 29207);
    EXPECT_EQ(manager.errors[0].info, 32U);
    // This address belongs to no axis and must not be read. The event is still traced, but no
    // error record is entered.
    writeNetTraceInfo(77 << 16 | MC_TRC_FB_ERROR, reinterpret_cast<DRX40AXIS_typ*>(0xFFFFFFFF), 29294);
    EXPECT_EQ(manager.errors.size(), 1U);
    // Only the last three are compared, since `power_up` does not clear earlier events.
    const std::vector<BlockEvent> last(manager.events.end() - 3, manager.events.end());
    EXPECT_EQ(last, (std::vector<BlockEvent>{{0xFFBE, 32, 29207}, {0xFFBF, 32, 30}, {0xFFBE, 77, 29294}}));
}

TEST(Checksum, IsThatOfEthernet)
{
    // This is the well-known check value of CRC-32 for these nine digits.
    EXPECT_EQ(CalculateChecksum("123456789", 9), 0xCBF43926U);
    EXPECT_EQ(CalculateChecksum("", 0), 0U);
    // All 16 bytes count, so the zeros behind the first number are part of the result.
    const int32_t record[] = {12345, 0, 0, 0};
    EXPECT_EQ(CalculateChecksum(record, sizeof(record)), 0x0C7FA1B9U);
}

} // namespace
