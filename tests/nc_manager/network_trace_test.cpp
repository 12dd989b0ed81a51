/*
 * Checks the ring in which the manager traces network events, in particular which entries survive
 * once it wraps. The fixture hands the manager a ring in test memory, and the tests fill it,
 * change the kept range and read back indices and entries. The write index carries over from call
 * to call, so the counts within a test build on each other.
 */
#include "core/state/network_trace.h"
#include "managed_drive.h"

#include <gtest/gtest.h>

using namespace nc_manager;

namespace
{

/// A ring of 100 entries with guards around it.
struct NetworkTraceRing : testing::Test
{
    ManagedDrive drive;
    struct
    {
        small_ring_header header{.capacity = 100, .enabled = 1};
        nc_net_trace_rec entry[100]{};
        // Lies directly behind the last entry, so a write to index 100 or beyond changes it.
        uint32_t guard = 0x12345678;
    } ring;

    NetworkTraceRing()
    {
        drive.manager.trace.small_header = reinterpret_cast<uint8_t*>(&ring.header);
        drive.manager.trace.capacity = 100;
        drive.manager.trace.keep_startup = 1;
    }
    void enter(int count)
    {
        for (int i = 0; i < count; ++i)
            write_info_net_trace(drive.node, 0, 0, static_cast<uint16_t>(i));
    }
};

TEST_F(NetworkTraceRing, KeepsItsBeginning)
{
    enter(8);
    keep_startup_entries(drive.manager);
    EXPECT_EQ(ring.header.keep_index, 10);
    // Writing goes on at 10, so 90 entries reach the end at 100 and the index returns to 10, not
    // to 0.
    enter(90);
    EXPECT_EQ(ring.header.write_index, 10);
    EXPECT_EQ(drive.manager.trace.wrapped, 1);
    enter(300);
    EXPECT_EQ(ring.entry[7].data[0], 7) << "the first entries have been overwritten";
    EXPECT_EQ(ring.guard, 0x12345678u);
}

TEST_F(NetworkTraceRing, KeepsMoreThanHalfOnlyByCommand)
{
    // 60 of 100 entries are more than half, so the startup call leaves the keep index at 0.
    enter(60);
    keep_startup_entries(drive.manager);
    EXPECT_EQ(ring.header.keep_index, 0);
    keep_entries_by_command(drive.manager);
    EXPECT_EQ(ring.header.keep_index, 62);
    clear_keep_index(drive.manager);
    EXPECT_EQ(ring.header.keep_index, 0);

    // Brings the write index to 99, the last valid one, where keeping two further entries would
    // pass the end.
    enter(99 - ring.header.write_index);
    keep_entries_by_command(drive.manager); // at the end of the ring
    enter(300);
    EXPECT_LT(ring.header.write_index, 100);
    EXPECT_EQ(ring.guard, 0x12345678u);
}

TEST_F(NetworkTraceRing, ForgetsItsFirstEntryWhenThatIsOverwritten)
{
    drive.manager.trace.mark_next_entry = 1;
    enter(100);
    EXPECT_EQ(drive.manager.trace.startup_entry, &ring.entry[0]);
    enter(1);
    EXPECT_EQ(drive.manager.trace.startup_entry, nullptr);
}

TEST_F(NetworkTraceRing, KeepsNothingUnlessConfigured)
{
    drive.manager.trace.keep_startup = 0;
    enter(8);
    keep_startup_entries(drive.manager);
    EXPECT_EQ(ring.header.keep_index, 0);
}

TEST_F(NetworkTraceRing, TakesErrorsOfTheManagerOnly)
{
    for (const uint16_t number : {31001, 32010, 64005, 64500, 29250})
        write_ncman_err_net_trace(drive.node, {0, number, 5}, 1, 2);
    EXPECT_EQ(ring.header.write_index, 2);
    // Number and info stand low byte first: 32010 is 0x7D0A, hence 0x0A, 0x7D, then 5 in four
    // bytes.
    const uint8_t data[8] = {183, 0, 32010 & 0xFF, 32010 >> 8, 5, 0, 0, 0};
    EXPECT_EQ(std::memcmp(ring.entry[0].data, data, sizeof data), 0);
    EXPECT_EQ(ring.entry[0].object_type, 1);
    EXPECT_EQ(ring.entry[0].channel, 2);
}

} // namespace
