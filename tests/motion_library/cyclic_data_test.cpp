/*
 * Checks how parameters get places in the cyclic frames between the library and a simulated drive,
 * and how their values then travel. Some tests call the allocation functions directly and compare
 * the offsets in `data`; others run the function blocks against the fake manager and look at the
 * lists it was sent and at the raw frame bytes. Both ways work on the same slot tables, so the
 * order of allocations within a test decides the expected offsets. The blocks need manager cycles
 * between their calls, which `call_until` supplies. The last test drives the frame processing by
 * hand to control which request an answer belongs to.
 */
#include "actions.h"
#include "frame/cyclic_data/packing.h"
#include "frame/cyclic_data/setup.h"
#include "frame/cyclic_data/slots.h"
#include "library_test.h"

#include "function_block_ids.h"
#include "parameter_ids.h"

#include <gmock/gmock.h>

#include <numeric>

using namespace motion_library;

namespace
{

// One expected allocation. The offset in the value area and the offset in the frame are kept apart
// because the first is aligned to the size of the value and the second is packed without gaps.
struct Place
{
    uint8_t size;
    uint16_t value_offset;
    uint8_t record;
    uint16_t record_offset;
};

/// Slots of a POWERLINK drive: records of 18 bytes.
class CyclicDataTest : public testing::Test
{
protected:
    struct PowerlinkManager : FakeManager
    {
        PowerlinkManager() : FakeManager({FakeNode{.interface = interface_type::powerlink}})
        {
            // The frame lengths are set before `start_library`, so that the library finds them
            // when it starts. Of the 20 bytes, 2 come before the record, which leaves the 18 bytes
            // that the tests count with.
            nc_cyc_block& frames = node().cyclic[0];
            frames.to_drive.length = frames.from_drive.length = 20;
            axis().simulation.mode = virtual_axis().simulation.mode = 0;
            start_library();
            power_up();
        }
    };

    void expect_places(const std::vector<Place>& places)
    {
        // Each row gets the next parameter number from 100 on. A number used twice would find its
        // old slot again instead of taking a new one.
        uint16_t par_id = 100;
        for (const Place& expected : places) {
            SCOPED_TRACE(par_id);
            ReadPlace place = {};
            EXPECT_EQ(CyclicReadAlloc(&axis, par_id, expected.size, nullptr, place, 0), 0);
            EXPECT_EQ(place.valueOffset, expected.value_offset);
            EXPECT_EQ(place.record, expected.record);
            // The slot table is flat with six slots for a record, so entry 2 of record 1 is slot
            // 8.
            EXPECT_EQ(data.readSlot[place.record * 6 + place.entry].recordOffset, expected.record_offset);
            ++par_id;
        }
    }

    // Calls the block once per cycle and tests the condition right after the call. On success no
    // further cycle runs, so the caller sees the outputs and the frame just as that call left
    // them; a block that is done at once returns without a single cycle.
    template <class Block, class Condition>
    bool call_until(void (*function)(Block*), Block& block, Condition condition, int cycles = 40)
    {
        for (int i = 0; i < cycles; ++i) {
            function(&block);
            if (condition())
                return true;
            manager.cycle();
        }
        return false;
    }

    PowerlinkManager manager;
    // The references are bound in the order of declaration: `manager` must come first, since its
    // constructor starts the library whose object `data` points into.
    DRX40AXIS_typ& axis = manager.axis();
    CyclicDataArea& data = manager.library_object(axis).mcMod->cyclic;
};

TEST_F(CyclicDataTest, FillsOneRecordAfterTheOther)
{
    // Four values fill 16 of the 18 bytes. The fifth would end at 20, so it opens record 1, whose
    // values begin at offset 20 in the value area. The 2-byte value after it still fits into the
    // rest of record 0, at 16: earlier records are searched again before a later one is used.
    expect_places({{4, 0, 0, 0}, {4, 4, 0, 4}, {4, 8, 0, 8}, {4, 12, 0, 12}, {4, 20, 1, 0}, {2, 16, 0, 16}});
    EXPECT_EQ(data.recordsInUse, 2);
    // A value of 3 bytes is no valid size and is refused, whatever room is left.
    ReadPlace place = {};
    EXPECT_EQ(CyclicReadAlloc(&axis, 200, 3, nullptr, place, 0), 29240);
}

TEST_F(CyclicDataTest, AlignsValuesAndPacksFrames)
{
    // In the value area the 2-byte value skips offset 5 to start at 6, and the later 1-byte value
    // fills that gap. In the frame the same values lie at 5 and 11, directly behind their
    // predecessors.
    expect_places({{4, 0, 0, 0}, {1, 4, 0, 4}, {2, 6, 0, 5}, {4, 8, 0, 7}, {1, 5, 0, 11}, {1, 12, 0, 12}});
    // Six entries: full, though bytes are left.
    ReadPlace place = {};
    EXPECT_EQ(CyclicReadAlloc(&axis, 200, 1, nullptr, place, 0), 0);
    EXPECT_EQ(place.record, 1);
}

TEST_F(CyclicDataTest, ConfirmedSlotsStay)
{
    int32_t first = 0;
    int32_t second = 0;
    ReadPlace place = {};
    ASSERT_EQ(CyclicReadAlloc(&axis, 111, 4, &first, place, 0), 0);
    ASSERT_EQ(CyclicReadAlloc(&axis, 112, 4, nullptr, place, 0), 0);
    // A slot can be given back only from the end, because removing 111 would leave a hole before
    // 112.
    EXPECT_EQ(CyclicReadDealloc(&axis, 111, 0), 29244); // not the last one
    EXPECT_EQ(CyclicReadDealloc(&axis, 113, 0), 29244);
    // Once 111 is confirmed, giving it back succeeds but keeps the slot. Only 112, never
    // confirmed, really goes, which leaves one allocation.
    EXPECT_EQ(CyclicReadValid(&axis, 111, 0), 0);
    EXPECT_EQ(CyclicReadDealloc(&axis, 111, 0), 0);
    EXPECT_EQ(CyclicReadDealloc(&axis, 112, 0), 0);
    EXPECT_EQ(data.readAllocations, 1);

    // Allocating a known parameter again returns its confirmed slot and turns the destination to
    // the new variable. A null destination leaves the present one in place, and a request for the
    // other mode fails without touching it.
    ASSERT_EQ(CyclicReadAlloc(&axis, 111, 4, &second, place, 0), 0);
    EXPECT_EQ(place.valid, 1);
    EXPECT_EQ(data.readSlot[0].destination, &second);
    ASSERT_EQ(CyclicReadAlloc(&axis, 111, 4, nullptr, place, 0), 0);
    EXPECT_EQ(data.readSlot[0].destination, &second);
    EXPECT_EQ(CyclicReadAlloc(&axis, 111, 4, &first, place, 1), 29305);
    EXPECT_EQ(data.readSlot[0].destination, &second);
}

TEST_F(CyclicDataTest, WriteValuesFollowTheRecordSelector)
{
    uint8_t slot = 0;
    uint8_t valid = 0;
    // Byte 0 of the record is the selector, so the offsets run 1, 1 + 4 = 5, 5 + 2 = 7 and 7 + 4 =
    // 11. The next free byte is 15.
    const std::pair<uint8_t, uint32_t> expected[] = {{4, 1}, {2, 5}, {4, 7}, {4, 11}};
    uint16_t par_id = 100;
    for (const auto& [size, offset] : expected) {
        EXPECT_EQ(CyclicWriteAlloc(&axis, par_id++, size, nullptr, slot, valid), 0);
        EXPECT_EQ(data.writeSlot[slot].offset, offset);
    }
    EXPECT_EQ(slot, 4);
    EXPECT_EQ(CyclicWriteAlloc(&axis, 110, 4, nullptr, slot, valid), 29264); // 15 + 4 > 18
    EXPECT_EQ(CyclicWriteAlloc(&axis, 110, 2, nullptr, slot, valid), 0);
    // After the 2-byte value at 15 one byte is still free at 17, but the slots have run out.
    // Either limit alone is enough to refuse a value.
    EXPECT_EQ(CyclicWriteAlloc(&axis, 111, 1, nullptr, slot, valid), 29264); // six slots
    // As with reading, only the last slot can be given back; its bytes at 15 are then used for the
    // next value.
    EXPECT_EQ(CyclicWriteDealloc(&axis, 100), 29244);
    EXPECT_EQ(CyclicWriteDealloc(&axis, 110), 0);
    EXPECT_EQ(CyclicWriteAlloc(&axis, 111, 1, nullptr, slot, valid), 0);
    EXPECT_EQ(data.writeSlot[slot].offset, 15U);
}

TEST_F(CyclicDataTest, ReadBlocksShareARecord)
{
    struct
    {
        uint16_t par_id, type;
        uint8_t size;
    } const parameters[] = {{301, 7, 4}, {302, 5, 1}, {303, 6, 2}, {304, 7, 4}, {305, 5, 1}};
    // The variables are wider than some of the values. They start at 0 so that the comparison also
    // shows that a 1-byte or 2-byte value leaves the upper bytes alone.
    uint32_t values[5] = {};
    for (uint8_t i = 0; i < 5; ++i) {
        const auto& parameter = parameters[i];
        manager.types[parameter.par_id] = {parameter.type, parameter.size};
        MC_KQ_InitCyclicRead_typ read = {.Axis = &axis,
                                         .ParID = parameter.par_id,
                                         .DataAddress = &values[i],
                                         .DataType = parameter.type,
                                         .Execute = true};
        ASSERT_TRUE(call_until(MC_KQ_InitCyclicRead, read, [&] { return read.Done; })) << read.ErrorID;
        const SentList& list = manager.lists.back();
        // The list for a read carries three entries: the record, the entry within it and the
        // parameter number that the drive shall put there.
        EXPECT_EQ(list.par_ids(), (std::vector<uint16_t>{234, 235, 236}));
        EXPECT_EQ(list.value<uint8_t>(234), 0);
        EXPECT_EQ(list.value<uint8_t>(235), i);
        EXPECT_EQ(list.value<uint16_t>(236), parameter.par_id);
    }
    MC_KQ_InitCyclicRead_typ again = {
        .Axis = &axis, .ParID = 301, .DataAddress = &values[0], .DataType = 7, .Execute = true};
    ASSERT_TRUE(call_until(MC_KQ_InitCyclicRead, again, [&] { return again.Done; })) << again.ErrorID;
    EXPECT_FALSE(again.Busy); // though it was done in its first call
    uint8_t* frame = manager.node().cyclic[0].from_drive.data;
    const uint8_t bytes[] = {0x11, 0x22, 0x33, 0x44, 0x55, 0x66, 0x77, 0x88, 0x99, 0xAA, 0xBB, 0xCC};
    // The record starts behind the 2 leading bytes. Its values lie at 0, 4, 5, 7 and 11 with the
    // low byte first, so the third value takes the bytes 0x66 and 0x77 and reads 0x7766.
    std::copy(std::begin(bytes), std::end(bytes), frame + 2);
    manager.cycle();
    const std::vector<uint32_t> expected = {0x44332211, 0x55, 0x7766, 0xBBAA9988, 0xCC};
    EXPECT_EQ(std::vector<uint32_t>(std::begin(values), std::end(values)), expected);

    MC_KQ_CyclicReadDataInfo_typ info = {.Axis = &axis, .Enable = true};
    ASSERT_TRUE(call_until(MC_KQ_CyclicReadDataInfo, info, [&] { return info.Valid; }));
    EXPECT_EQ(info.RecordsInUse, 1);
    EXPECT_EQ(info.ReadEntries, 5);
    EXPECT_EQ(info.CycleTime, 1000U);
    EXPECT_EQ(info.RecordInfo[0].BytesUsed, 12);
    EXPECT_EQ(info.RecordInfo[0].Entries1Byte, 2);
    EXPECT_EQ(info.RecordInfo[0].Entries2Byte, 1);
    EXPECT_EQ(info.RecordInfo[0].Entries4Byte, 2);
    EXPECT_EQ(info.RecordInfo[0].ParIDs[2], 303);

    // A sixth value fits, the next one begins another record: the drive sends them in turn from then on.
    for (const uint16_t par_id : {306, 307}) {
        manager.types[par_id] = {6, 2};
        MC_KQ_CyclicRead_typ read = {.Axis = &axis,
                                     .ParID = par_id,
                                     .DataAddress = &values[0],
                                     .DataType = any_data_type,
                                     .Enable = true};
        ASSERT_TRUE(call_until(MC_KQ_CyclicRead, read, [&] { return read.Valid; }));
        // Parameter 306 takes the sixth entry of record 0 and ends at byte 14. Parameter 307 would
        // have room in bytes, but no entry is left, so it starts record 1.
        EXPECT_EQ(manager.lists.back().value<uint8_t>(234), par_id == 306 ? 0 : 1);
    }
    std::vector<int> asked;
    for (int i = 0; i < 4; ++i) {
        manager.cycle();
        asked.push_back(manager.node().cyclic[0].to_drive.data[2]);
    }
    // Which record comes first depends on how many cycles the blocks before needed, so both phases
    // are accepted.
    EXPECT_THAT(asked, testing::AnyOf(testing::ElementsAre(0, 1, 0, 1), testing::ElementsAre(1, 0, 1, 0)));
}

/// The drive has sent each of the two records with the new slots when it answers the second frame after the list.
TEST_F(CyclicDataTest, SlotsCountAfterOneRoundOfAllRecords)
{
    ReadPlace place = {};
    for (uint16_t par_id = 100; par_id < 105; ++par_id)
        ASSERT_EQ(CyclicReadAlloc(&axis, par_id, 4, nullptr, place, 0), 0);
    // The state is set as if the list had just been sent and `done` reported, which skips the
    // transfer. The five values of 4 bytes fill record 0 with four and put 104 into record 1, so a
    // round is two frames.
    uint8_t state = cyclic_setup::read_list;
    uint8_t list_key = 0;
    uint8_t cyclic_key = 0;
    CyclicReadRequest request = {.axis = &axis, .state = state, .listKey = list_key, .cyclicKey = cyclic_key};
    uint16_t value_offset = 0;
    request.entry[0] = {.parId = 104, .size = 4, .valueOffset = &value_offset};
    manager.library_object(axis).parArray.header.done = 1;
    // The counters stand just before their overflow. Frame 255 is the last one sent when the list
    // is done, so the two frames to wait for are 0 and 1; answers to 255 and 0 must leave the
    // block busy.
    data.lastSent = 255;
    data.sentMark = cyclic_marks - 1;
    EXPECT_EQ(CyclicReadInit(request, fb_id::MC_KQ_CyclicRead), SetupResult::busy);
    data.lastSent = data.sentMark = 2;
    for (const uint8_t answered : {255, 0}) {
        data.lastAnswered = answered;
        EXPECT_EQ(CyclicReadInit(request, fb_id::MC_KQ_CyclicRead), SetupResult::busy);
    }
    data.lastAnswered = 1;
    EXPECT_EQ(CyclicReadInit(request, fb_id::MC_KQ_CyclicRead), SetupResult::done);
}

// An 8-bit frame number is back at the same value after 256 cycles, so a block that compared only
// this number between its calls would see no progress and wait for ever.
TEST_F(CyclicDataTest, ABlockThatIsCalledEvery256CyclesGetsItsValue)
{
    uint32_t value = 0;
    MC_KQ_CyclicRead_typ read = {
        .Axis = &axis, .ParID = 111, .DataAddress = &value, .DataType = any_data_type, .Enable = true};
    for (int call = 0; call < 10 && !read.Valid; ++call) {
        MC_KQ_CyclicRead(&read);
        for (int cycle = 0; cycle < 256; ++cycle)
            manager.cycle();
    }
    EXPECT_TRUE(read.Valid) << read.ErrorID;
}

TEST_F(CyclicDataTest, ReadsAParameterInEveryRecord)
{
    uint32_t value = 0;
    MC_KQ_CyclicRead_typ read = {.Axis = &axis,
                                 .ParID = 111,
                                 .DataAddress = &value,
                                 .DataType = any_data_type,
                                 .Mode = 1,
                                 .Enable = true};
    ASSERT_TRUE(call_until(MC_KQ_CyclicRead, read, [&] { return read.Valid; }));
    ASSERT_EQ(manager.lists.size(), 1U);
    // With mode 1 the parameter takes an entry in each of 16 records, and three list entries for
    // each make 48. The last three name record 15, entry 0 and parameter 111. Still, just one
    // record counts as in use.
    EXPECT_EQ(manager.lists[0].entries.size(), 48U);
    EXPECT_EQ(manager.lists[0].entries[45].as<uint8_t>(), 15);
    EXPECT_EQ(manager.lists[0].entries[46].as<uint8_t>(), 0);
    EXPECT_EQ(manager.lists[0].entries[47].as<uint16_t>(), 111);
    EXPECT_EQ(data.recordsInUse, 1);

    read.Enable = false;
    MC_KQ_CyclicRead(&read);
    EXPECT_FALSE(read.Valid);
    read.Enable = true;
    EXPECT_TRUE(call_until(MC_KQ_CyclicRead, read, [&] { return read.Valid; }));
    EXPECT_EQ(manager.lists.size(), 1U); // the drive has it

    MC_KQ_CyclicRead_typ single = {
        .Axis = &axis, .ParID = 112, .DataAddress = &value, .DataType = any_data_type, .Enable = true};
    ASSERT_TRUE(call_until(MC_KQ_CyclicRead, single, [&] { return single.Valid; }));
    MC_KQ_CyclicRead_typ again = {.Axis = &axis,
                                  .ParID = 112,
                                  .DataAddress = &value,
                                  .DataType = any_data_type,
                                  .Mode = 1,
                                  .Enable = true};
    // Parameter 112 already has a single slot. It cannot be turned into one for all records, so
    // the block reports an error instead of changing a slot that another block reads.
    EXPECT_TRUE(call_until(MC_KQ_CyclicRead, again, [&] { return again.Error; }));
    EXPECT_EQ(again.ErrorID, 29305);
}

TEST_F(CyclicDataTest, RefusesWrongInputs)
{
    uint32_t value = 0;
    // The low byte of 257 is 1, a valid size, so 300 shows that the size is judged before it is
    // cut to a byte. Parameter 301 has a size of 0.
    manager.types = {{300, {10, 257}}, {301, {65535, 0}}};
    struct
    {
        uint16_t par_id;
        void* address;
        uint16_t type, mode, error;
    } const cases[] = {
        {111, nullptr, 7, 0, 29257}, {111, &value, 7, 2, 29217},      {0, &value, 7, 0, 29217},
        {111, &value, 4, 0, 29241},  {300, &value, 0xFFFF, 0, 29240}, {301, &value, 0xFFFF, 0, 29240},
    };
    for (const auto& c : cases) {
        MC_KQ_CyclicRead_typ read = {.Axis = &axis,
                                     .ParID = c.par_id,
                                     .DataAddress = c.address,
                                     .DataType = c.type,
                                     .Mode = c.mode,
                                     .Enable = true};
        EXPECT_TRUE(call_until(MC_KQ_CyclicRead, read, [&] { return read.Error; }));
        EXPECT_EQ(read.ErrorID, c.error);
    }
    // A refused input must leave neither a slot nor a held lock, or later blocks would wait for
    // it.
    EXPECT_EQ(data.readAllocations, 0);
    uint8_t key = 0;
    EXPECT_TRUE(lockCyclData(&axis, key));
}

TEST_F(CyclicDataTest, RefusedListGivesItsSlotsBack)
{
    uint32_t value = 0;
    manager.list_end = FakeManager::ListEnd::error;
    MC_KQ_InitCyclicRead_typ read = {
        .Axis = &axis, .ParID = 111, .DataAddress = &value, .DataType = any_data_type, .Execute = true};
    ASSERT_TRUE(call_until(MC_KQ_InitCyclicRead, read, [&] { return read.Error; }));
    EXPECT_EQ(read.ErrorID, 29217);
    // The slot was taken before the list was sent, so the error has to undo it, and both locks
    // must be free again.
    EXPECT_EQ(data.readAllocations, 0);
    EXPECT_EQ(data.recordsInUse, 0);
    uint8_t list_key = 0;
    uint8_t cyclic_key = 0;
    EXPECT_TRUE(lockMcObjParArray(&axis, list_key));
    EXPECT_TRUE(lockCyclData(&axis, cyclic_key));
}

TEST_F(CyclicDataTest, WritesFromAVariableOrFromTheBlock)
{
    uint32_t source = 0x01020304;
    MC_KQ_InitCyclicWrite_typ init = {
        .Axis = &axis, .ParID = 301, .DataAddress = &source, .DataType = any_data_type, .Execute = true};
    ASSERT_TRUE(call_until(MC_KQ_InitCyclicWrite, init, [&] { return init.Done; }));
    EXPECT_EQ(manager.lists.back().value<uint8_t>(232), 1);
    EXPECT_EQ(manager.lists.back().value<uint16_t>(207), 301);

    uint32_t other = 0x0A0B0C0D;
    MC_KQ_CyclicWrite_typ write = {
        .Axis = &axis, .ParID = 302, .DataAddress = &other, .DataType = any_data_type, .Enable = true};
    ASSERT_TRUE(call_until(MC_KQ_CyclicWrite, write, [&] { return write.Valid; }));
    const uint8_t* frame = manager.node().cyclic[0].to_drive.data + 2;
    manager.cycle();
    // The low byte comes first: 0x04 of the first variable at offset 1, 0x0D of the second at 5.
    EXPECT_EQ(frame[1], 0x04);
    EXPECT_EQ(frame[5], 0x0D);

    other = 0x11;
    // In this mode the call itself puts the value into the frame; no cycle runs between it and the
    // comparison.
    write.Mode = write_at_once;
    MC_KQ_CyclicWrite(&write);
    EXPECT_EQ(frame[5], 0x11); // before the next packing
}

TEST_F(CyclicDataTest, WriteBlocksFillTheFrame)
{
    struct
    {
        uint8_t size, slot;
        int offset; ///< behind the record selector; 0 = no room
    } const blocks[] = {{4, 1, 1}, {2, 2, 5}, {4, 3, 7}, {4, 4, 11}, {4, 0, 0}, {2, 5, 15}, {1, 0, 0}};
    const uint8_t* frame = manager.node().cyclic[0].to_drive.data + 2;
    uint16_t par_id = 300;
    for (const auto& expected : blocks) {
        SCOPED_TRACE(++par_id);
        manager.types[par_id] = {7, expected.size};
        // The value lives only for this pass of the loop, while the slot keeps its address. That
        // is why the source is cleared at the end, before the next cycle would read a variable
        // that is gone.
        const uint32_t value = par_id;
        MC_KQ_InitCyclicWrite_typ write = {.Axis = &axis,
                                           .ParID = par_id,
                                           .DataAddress = const_cast<uint32_t*>(&value),
                                           .DataType = any_data_type,
                                           .Execute = true};
        ASSERT_TRUE(call_until(MC_KQ_InitCyclicWrite, write, [&] { return write.Done || write.Error; }));
        EXPECT_EQ(write.ErrorID, expected.offset != 0 ? 0 : 29264);
        if (expected.offset == 0)
            continue;
        EXPECT_EQ(manager.lists.back().par_ids(), (std::vector<uint16_t>{232, 207}));
        EXPECT_EQ(manager.lists.back().value<uint8_t>(232), expected.slot);
        EXPECT_EQ(manager.lists.back().value<uint16_t>(207), par_id);
        manager.cycle();
        EXPECT_EQ(std::memcmp(frame + expected.offset, &value, expected.size), 0);
        data.writeSlot[expected.slot].source = nullptr; // the variable ends here
    }
}

/// The drive answers late: values are taken with the record that was asked for then.
TEST_F(CyclicDataTest, AnswersBelongToTheirRequest)
{
    ReadPlace place = {};
    uint32_t values[5] = {};
    for (uint16_t i = 0; i < 5; ++i) {
        ASSERT_EQ(CyclicReadAlloc(&axis, 100 + i, 4, &values[i], place, 0), 0);
        // Confirming the slots lets their values be taken. Record 0 holds `values[0]` to
        // `values[3]` and record 1 holds `values[4]`, so the first 4 bytes of an answer land in
        // `values[0]` or `values[4]`.
        CyclicReadValid(&axis, 100 + i, 0);
    }
    McNode& node = *manager.library_object(axis).mcNode;
    uint8_t* to = manager.node().cyclic[0].to_drive.data;
    uint8_t* from = manager.node().cyclic[0].from_drive.data;
    from[0] = to[0];
    std::vector<int> asked;
    std::map<uint8_t, uint8_t> record_of;
    for (int i = 0; i < 4; ++i) {
        ProcessCyclicPlkData(0, node);
        asked.push_back(to[2]);
        // Notes which record each frame number asked for, to tell later where a late answer
        // belongs.
        record_of[to[0]] = to[2];
    }
    EXPECT_EQ(asked, (std::vector<int>{1, 0, 1, 0}));

    // The answer is two frames old. The value must go by the record asked for in that frame, not
    // by the one asked for last.
    const uint8_t late = to[0] - 2;
    from[0] = late;
    from[2] = 77;
    ProcessCyclicPlkData(0, node);
    EXPECT_EQ(values[record_of[late] == 0 ? 0 : 4], 77U);
    EXPECT_EQ(values[record_of[late] == 0 ? 4 : 0], 0U);

    from[0] = late - 1; // answered already
    from[2] = 88;
    ProcessCyclicPlkData(0, node);
    EXPECT_EQ(values[0] + values[4], 77U);

    // The number in `from` does not change here, so nothing new is taken. The answer to the newest
    // request must still be accepted afterwards; it brings the 88 that was refused before.
    for (int i = 0; i < 40; ++i) // no answer at all: the oldest requests are given up
        ProcessCyclicPlkData(0, node);
    from[0] = to[0];
    ProcessCyclicPlkData(0, node);
    EXPECT_EQ(values[data.lastRecord == 0 ? 0 : 4], 88U);
}

} // namespace
