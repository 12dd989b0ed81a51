#include "core/state/error_entry.h"
#include "core/state/locks.h"
#include "core/state/record_ring.h"

#include "actions.h"
#include "error_numbers.h"
#include "managed_drive.h"

#include <gtest/gtest.h>

using namespace nc_manager;

namespace
{

struct ErrorEntry : testing::Test
{
    ManagedDrive drive;
    nc_object& object = drive.axis_object;
    nc_err_summary& shown = drive.axis().message;

    void enter(uint16_t number, uint32_t info = 0)
    {
        write_err_rec(object, {.number = number, .info = info});
    }
};

TEST_F(ErrorEntry, ShowsTheOldestErrorAndCountsByClass)
{
    enter(29250, 7);
    enter(33000);
    enter(32010);
    EXPECT_EQ(shown.shown.number, 29250);
    EXPECT_EQ(shown.shown.info, 7u);
    EXPECT_EQ(shown.errors, 1);
    EXPECT_EQ(shown.warnings, 1);
    EXPECT_EQ(shown.fb_errors, 1);

    acknowledge_error(object);
    EXPECT_EQ(shown.shown.number, 33000);
    EXPECT_EQ(shown.fb_errors, 0);
    acknowledge_error(object);
    acknowledge_error(object);
    EXPECT_EQ(shown.shown.number, 0);
    EXPECT_EQ(shown.errors, 0);
    acknowledge_error(object);
    EXPECT_EQ(shown.errors, 0);
}

TEST_F(ErrorEntry, ReportsThatErrorsWereLost)
{
    for (uint16_t i = 0; i < 30; ++i)
        enter(static_cast<uint16_t>(32100 + i));
    EXPECT_EQ(shown.errors, 21); // one shown, twenty in the list
    acknowledge_error(object);
    EXPECT_EQ(shown.shown.number, error::error_records_lost);
    EXPECT_EQ(shown.errors, 21);
    for (uint16_t i = 1; i <= 20; ++i) {
        acknowledge_error(object);
        EXPECT_EQ(shown.shown.number, 32100 + i);
    }
    acknowledge_error(object);
    EXPECT_EQ(shown.shown.number, 0);
}

TEST_F(ErrorEntry, MarksALostCouplingOnlyForRealSendChannels)
{
    nc_channel_link& link = drive.node.channel[0];
    nc_status_block* const status_block = link.status_block = &drive.node.status[0];
    for (const uint32_t info : {0u, 5u, 255u, 0x10000u})
        enter(error::coupling_master_lost, info);
    for (const uint8_t lost : link.coupling_lost)
        EXPECT_EQ(lost, 0);
    enter(error::coupling_master_lost, 0x302);
    EXPECT_EQ(link.coupling_lost[1], 1);
    EXPECT_EQ(link.status_block, status_block);
    EXPECT_EQ(shown.errors, 5);
}

TEST_F(ErrorEntry, OfTheLibraryChecksItsArguments)
{
    const nc_err_rec record{.number = 29250};
    const nc_err_rec empty{};
    DRX40AXIS_typ unused{};
    DRX40AXIS_typ initialised{}; // by the user program, after the manager has bound it
    initialised.head.nc_object = reinterpret_cast<nc_object*>(0x12345678);
    EXPECT_EQ(EnterErrorRecord(&drive.manager, nullptr, &record), action_status::object_invalid);
    EXPECT_EQ(EnterErrorRecord(&drive.manager, &unused, &record), action_status::structure_unused);
    EXPECT_EQ(EnterErrorRecord(&drive.manager, &initialised, &record), action_status::object_invalid);
    EXPECT_EQ(EnterErrorRecord(&drive.manager, &drive.axis(), nullptr), action_status::address_missing);
    EXPECT_EQ(EnterErrorRecord(&drive.manager, &drive.axis(), &empty), action_status::value_missing);
    EXPECT_EQ(shown.fb_errors, 0);
    EXPECT_EQ(EnterErrorRecord(&drive.manager, &drive.axis(), &record), 0);
    EXPECT_EQ(shown.fb_errors, 1);
}

TEST_F(ErrorEntry, OfANodeReachesItsDeployedAxes)
{
    drive.virtual_axis_object.deployed = 1;
    drive.module_object.deployed = 1;
    write_err_rec_all(drive.node, {.number = 32189}, true);
    EXPECT_EQ(drive.virtual_axis().message.errors, 1);
    EXPECT_EQ(shown.errors, 0);
    EXPECT_EQ(drive.module_object.message_part->errors, 0);
}

TEST(RecordRing, KeepsTheOrderAcrossItsEnd)
{
    struct
    {
        nc_fifo ring;
        uint32_t record[3];
    } list;
    nc_fifo_init(list.ring, sizeof list.record[0], std::size(list.record));
    EXPECT_EQ(list.ring.end_offset, 24);

    void* record = nullptr;
    uint16_t next = 0;
    uint32_t expected = 0;
    for (uint32_t value = 0; value < 10; value += 2) {
        for (const uint32_t written : {value, value + 1}) {
            ASSERT_FALSE(nc_fifo_get_p_wr_data(list.ring, record, next));
            *static_cast<uint32_t*>(record) = written;
            list.ring.write_offset = next;
        }
        for (int i = 0; i < 2; ++i) {
            ASSERT_FALSE(nc_fifo_get_p_rd_data(list.ring, record, next));
            EXPECT_EQ(*static_cast<uint32_t*>(record), expected++);
            list.ring.read_offset = next;
            list.ring.flags = 0;
        }
        EXPECT_TRUE(nc_fifo_get_p_rd_data(list.ring, record, next));
    }
    for (int i = 0; i < 3; ++i) {
        ASSERT_FALSE(nc_fifo_get_p_wr_data(list.ring, record, next));
        list.ring.write_offset = next;
    }
    EXPECT_TRUE(nc_fifo_get_p_wr_data(list.ring, record, next));
    EXPECT_FALSE(nc_fifo_get_p_rd_data(list.ring, record, next)); // full, though the offsets are equal
}

TEST(OneByteLock, IsTakenOnce)
{
    bench::Controller plc;
    uint32_t section = 0;
    RtkCreateCriticalSection("locks", &section);
    uint8_t lock = 0;
    EXPECT_FALSE(sem_alloc(lock, 0)); // the section doesn't exist yet
    EXPECT_TRUE(sem_alloc(lock, section));
    EXPECT_FALSE(sem_alloc(lock, section));
    EXPECT_EQ(lock, 1);
}

} // namespace
