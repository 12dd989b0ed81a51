// Drive blocks, service requests, read lists and the age of cyclic values.

#include "../library_test.h"

#include "frame/cyclic_data/values.h"
#include "frame/drive_blocks.h"
#include "frame/read_list.h"
#include "frame/service_request.h"
#include "parid_access.h"

#include <gmock/gmock.h>

#include <bit>
#include <cmath>

namespace motion_library::requests
{

using testing::ElementsAre;
using Requests = LibraryTest;

constexpr uint16_t some_block = 146;
// An index picks an instance of the kind, and no index means the first one. The second member is a
// constant, a slot of the axis or the parameter of another block.
constexpr Wire differences[] = {{dfx::arith::mode[1], 4}, {dfx::arith::parid_input1, Slot::set_position}};
constexpr Wire threshold[] = {{dfx::cmp::parid_input, dfx::arith::result_value_r4[1]},
                              {dfx::cmp::threshold, 2.5F}};
// Asks for two arith, one cmp and one var instance. With one entry to create each instance and one
// for each wire, a full list has 4 + 3 + 1 = 8 entries.
constexpr DriveBlockRow table[] = {
    {DriveBlockKind::arith, 2, differences}, {DriveBlockKind::cmp, 1, threshold}, {DriveBlockKind::var}};

class DriveBlockTable : public LibraryTest
{
protected:
    /// Books and creates what is missing, and returns the number of entries that this took.
    size_t create(DRX40AXIS_typ& on, bool with_variables, uint8_t* owner = nullptr)
    {
        uint8_t key = 0;
        {
            ParameterList list(&on, key);
            DriveBlocks blocks(&on, some_block, table, owner);
            if (!with_variables)
                blocks.leave_out(DriveBlockKind::var);
            EXPECT_TRUE(blocks.book());
            blocks.create_all(list);
            // All instances are already noted as created, so no list is sent and no cycle is
            // needed.
            if (list.count() == 0)
                return 0;
            EXPECT_EQ(list.send(ListKind::setup, some_block, ncINIT | action_flag::library), Sent::accepted);
        }
        manager.cycle();
        // Only a list that ended well counts. After an error nothing is noted, and the next call
        // puts the same entries into its list again.
        if (list_answer(&on) == ListAnswer::done)
            note_created_blocks(&on);
        unlockMcObjParArray(&on, key);
        return manager.lists.back().entries.size();
    }
};

TEST_F(DriveBlockTable, EachInstanceIsCreatedAndWiredUntilAListWithItIsDone)
{
    manager.list_end = FakeManager::ListEnd::error;
    EXPECT_EQ(create(axis, true), 8U);
    manager.list_end = FakeManager::ListEnd::done;
    // The failed list noted nothing, so everything is sent again except the variable, which is
    // left out: 8 - 1 = 7.
    EXPECT_EQ(create(axis, false), 7U);
    const SentList& list = manager.lists.back();
    // Each 777 creates the instance that its value names, and the wires of that instance follow
    // it. The last three bits of a number are the instance: 0x860E belongs to 0x8606, and mode[1]
    // goes to 0x8607.
    ASSERT_THAT(list.par_ids(), ElementsAre(777, 0x860E, 777, 0x8607, 777, 0x9207, 0x920F));
    EXPECT_EQ(list.entries[0].as<uint16_t>(), 0x8606);
    EXPECT_EQ(list.entries[4].as<uint16_t>(), 0x9227);
    EXPECT_EQ(list.value<uint16_t>(0x860E), 428);
    // The comparison reads result_value_r4[1], so the number must end in the second arith
    // instance, 7, and not in the first, 6.
    EXPECT_EQ(list.value<uint16_t>(0x9207), 0x862F);
    EXPECT_EQ(list.value<float>(0x920F), 2.5F);

    EXPECT_EQ(create(axis, true), 1U) << "the variables were booked, but never made";
    EXPECT_EQ(manager.lists.back().value<uint16_t>(777), 0x8807);
    EXPECT_EQ(create(axis, true), 0U);

    // The virtual axis has its own account of created blocks, so all eight entries are due again.
    // The slot set_position resolves to 412 here and to 428 on the real axis.
    EXPECT_EQ(create(vax, true), 8U);
    EXPECT_EQ(manager.lists.back().value<uint16_t>(0x860C), 412);
}

TEST_F(DriveBlockTable, OwnersHaveBlocksOfTheirOwnUntilThePoolIsEmpty)
{
    uint8_t owners[5] = {};
    for (int i = 0; i < 4; ++i)
        EXPECT_EQ(create(axis, true, &owners[i]), 8U);
    // The instance is 6 here, where the booking without an owner in the test above had 7 (0x9227),
    // so the second owner does not share that block.
    EXPECT_EQ(DriveBlocks(&axis, some_block, table, &owners[1])(dfx::cmp::result_value), 0x922E);

    // Four owners have taken eight arith, four cmp and four var instances. The fifth booking
    // fails, and the object then gives parameter number 0 instead of one that belongs to another
    // owner.
    DriveBlocks fifth(&axis, some_block, table, &owners[4]);
    EXPECT_EQ(fifth.book().error, 29233);
    EXPECT_FALSE(fifth.created(DriveBlockKind::arith));
    EXPECT_EQ(fifth(dfx::arith::mode), 0);
}

TEST_F(Requests, NumberIsReadInItsOwnType)
{
    const struct
    {
        const char* name;
        uint16_t type;
        // The raw bits as the manager holds them. Only the type tells whether 0xFE is -2 or 254.
        int32_t bits;
        double value;
        // The same number as a position. A REAL loses its fraction towards zero, -2.75 to -2, and
        // stops at INT32_MAX, while the UDINT 4294967294 wraps to -2.
        int32_t position;
    } cases[] = {
        {"signed byte", 2, 0xFE, -2, -2},
        {"unsigned byte", 5, 0xFE, 254, 254},
        {"INT", 3, 0xFFFE, -2, -2},
        {"UINT", 6, 0xFFFE, 65534, 65534},
        {"UDINT wraps as a position", 7, -2, 4294967294.0, -2},
        {"REAL", 8, std::bit_cast<int32_t>(-2.75F), -2.75, -2},
        {"REAL beyond the positions", 8, std::bit_cast<int32_t>(4e9F), 4e9, INT32_MAX},
    };
    constexpr uint16_t parameter = 111;
    uint8_t key = 0;
    for (const auto& row : cases) {
        SCOPED_TRACE(row.name);
        manager.types[parameter] = {row.type, 4};
        manager.parameters[parameter] = row.bits;
        ASSERT_EQ(request_number(&axis, key, parameter, some_block), ServiceStart::accepted);
        // The answer can only come with the manager's cycle, so asking before it must give pending
        // and leave the request alive for the second call.
        EXPECT_EQ(take_number(&axis, key, parameter).answer, ServiceAnswer::pending);
        manager.cycle();
        const NumberAnswer number = take_number(&axis, key, parameter);
        // An exact comparison is possible because both REAL cases, -2.75 and 4e9, have an exact
        // float representation.
        EXPECT_EQ(number.value, row.value);
        EXPECT_EQ(number.position, row.position);
    }
    manager.types[parameter] = {parameter_type_code::text, 32};
    EXPECT_EQ(request_number(&axis, key, parameter, some_block), ServiceStart::wrong_type);
    // A request refused for its type must leave no lock behind, or later requests on this axis
    // would wait for it.
    EXPECT_EQ(object.parArrayLock.count + object.objLock, 0);
}

TEST_F(Requests, TextParameterMustHaveTheExpectedLength)
{
    const ParameterType text = {parameter_type_code::text, 16};
    EXPECT_TRUE(text.matches(text_type(16)));
    EXPECT_FALSE(text.matches(text_type(8)));
}

TEST_F(Requests, OnlyReadingPassesADriveThatSetsItselfUp)
{
    int32_t value = 0;
    MC_KQ_ReadParID_typ read{
        .Axis = &axis, .ParID = 111, .DataAddress = &value, .DataType = any_data_type, .Execute = true};
    MC_KQ_WriteParID_typ write{
        .Axis = &axis, .ParID = 161, .DataAddress = &value, .DataType = any_data_type, .Execute = true};
    uint8_t key = 0;
    // The test holds the setup lock in place of a drive that is being set up. The write stays Busy
    // through all of its calls, while the read does not wait for this lock.
    ASSERT_TRUE(LockSemaphore(object.setupLock, key));
    EXPECT_FALSE(call_until(MC_KQ_WriteParID, write, [&] { return !write.Busy; }));
    // One not_ready from the manager is no failure for the read: it asks again and still reaches
    // Done.
    manager.next_result = action_status::not_ready;
    EXPECT_TRUE(call_until(MC_KQ_ReadParID, read, [&] { return read.Done; }));
    UnlockSemaphore(object.setupLock, key);
    // Execute has stayed true since the first attempt, so the waiting write goes on by itself once
    // the lock is free.
    EXPECT_TRUE(call_until(MC_KQ_WriteParID, write, [&] { return write.Done; }));
}

TEST_F(Requests, ReadListHoldsItsLockOnlyWhileItIsOnItsWay)
{
    uint8_t key = 0;
    int32_t value = 0;
    manager.parameters[0x9E67] = 42;
    // The first attempt is turned away by the manager. It must give its lock back at once, so that
    // the same call can simply be repeated.
    manager.next_result = action_status::busy;
    EXPECT_FALSE(send_read_list(&axis, key, {{0x9E67, 0, &value}}, some_block));
    EXPECT_EQ(object.parArrayLock.count, 0);
    ASSERT_TRUE(send_read_list(&axis, key, {{0x9E67, 0, &value}}, some_block));
    EXPECT_TRUE(request_is_open(object.parArrayLock));
    manager.cycle();
    EXPECT_EQ(manager.lists.back().action, 2313);
    EXPECT_EQ(value, 42);
}

TEST_F(Requests, RecordsCountAsServedAfterOneRoundHoweverSeldomOneAsks)
{
    object.mcMod->cyclic.recordsInUse = 3;
    manager.cycle(250 - cyclic_mark(&axis)); // the round crosses the wrap of the sequence numbers
    manager.cycle(4);
    // With one number per cycle the mark is 254 here, and the next cycles run past 255. Three
    // records need four cycles after the mark: after three the round is not yet complete.
    const uint8_t mark = cyclic_mark(&axis);
    manager.cycle(3);
    EXPECT_FALSE(every_record_served(&axis, mark));
    manager.cycle();
    EXPECT_TRUE(every_record_served(&axis, mark));
    // Now 204 cycles after the mark, still less than the 256 at which an eight-bit number would be
    // back at its start.
    manager.cycle(200);
    EXPECT_TRUE(every_record_served(&axis, mark));
}

} // namespace motion_library::requests
