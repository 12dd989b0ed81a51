#include "error_numbers.h"
#include "managed_drive.h"
#include "parameter_ids.h"

#include <gtest/gtest.h>

namespace nc_manager
{
namespace
{

using ParIds = std::vector<uint16_t>;

/// A list as the motion library makes it; each entry has a shadow.
struct LibraryList : testing::Test
{
    ManagedDrive drive;
    DRX40AXIS_typ& axis = drive.axis();
    float speed[2] = {};
    int32_t target = 0;
    par_entry_shadow entry[3] = {};
    McObjParArray header{.length = sizeof entry,
                         .entries = entry,
                         .flagWord = par_list_flag::movement,
                         .mode = par_list_mode::library_shadow};

    template <typename T>
    static par_entry_shadow make_entry(uint16_t par_id, T value, T* shadow)
    {
        par_entry_shadow entry{.par_id = par_id, .shadow = shadow, .width = sizeof value};
        std::memcpy(entry.value, &value, sizeof value);
        return entry;
    }

    LibraryList()
    {
        drive.node.library_present = 1;
        entry[0] = make_entry(parid::max_speed_positive, 500.0f, &speed[0]);
        entry[1] = make_entry(parid::max_speed_negative, 600.0f, &speed[1]);
        entry[2] = make_entry(parid::start_absolute_move, 7000, &target);
        axis.service.data_address = &header;
    }
};

TEST_F(LibraryList, EndsWithTheEntryThatStartsTheMovement)
{
    axis.movement.detail = ncABS_MOVE;
    axis.basis_move.target_reached = 1;
    ASSERT_EQ(drive.act(ncPAR_LIST, ncINIT), action_status::accepted);
    EXPECT_EQ(axis.movement.subject, ncSETUP);
    EXPECT_EQ(axis.movement.detail, 0);
    EXPECT_EQ(axis.basis_move.target_reached, 0);
    EXPECT_EQ(drive.act(ncPAR_LIST, ncINIT), action_status::busy);
    ASSERT_TRUE(drive.finish());
    EXPECT_EQ(drive.par_ids(), (ParIds{119, 120, 115}));
    EXPECT_EQ(header.processed, 3u);
    EXPECT_EQ(header.done, 1);
    EXPECT_EQ(header.error, 0);
    EXPECT_EQ(speed[0], 500);
    EXPECT_EQ(target, 7000);
}

TEST_F(LibraryList, StopsAtTheEntryThatTheDriveRefuses)
{
    drive.refusals[parid::max_speed_negative] = {0, 40, 9};
    ASSERT_EQ(drive.act(ncPAR_LIST, ncINIT), action_status::accepted);
    ASSERT_TRUE(drive.finish());
    EXPECT_EQ(drive.par_ids(), (ParIds{119, 120}));
    EXPECT_EQ(header.done, 0);
    EXPECT_EQ(header.error, 1);
    EXPECT_EQ(speed[0], 500);
    EXPECT_EQ(speed[1], 0);
    EXPECT_EQ(axis.message.shown.par_id, 120);
    EXPECT_EQ(axis.message.shown.number, 40);
    EXPECT_EQ(axis.message.shown.info, 9u);
    drive.cycle(3);
    EXPECT_EQ(axis.movement.subject, movement::none);
}

TEST_F(LibraryList, GivesWayToAStopWhenOnlyTheStartGetsNoAnswer)
{
    for (const uint16_t last_answer : {parid::max_speed_positive, parid::max_speed_negative}) {
        drive.requests.clear();
        drive.on_request = [&](const Request& request) { drive.silent = request.par_id == last_answer; };
        ASSERT_EQ(drive.act(ncPAR_LIST, ncINIT), action_status::accepted);
        drive.cycle(drive.node.cyclic_timeout_cycles + 10);
        EXPECT_EQ(header.error, 1);
        drive.silent = false;
        drive.cycle(5);
        EXPECT_EQ(drive.requests.back().par_id, last_answer == parid::max_speed_negative
                                                    ? parid::stop_with_deceleration
                                                    : parid::max_speed_negative);
        drive.cycle(2);
        EXPECT_EQ(axis.movement.subject, movement::none);
    }
}

TEST_F(LibraryList, IsDroppedByAStop)
{
    ASSERT_EQ(drive.act(ncPAR_LIST, ncINIT), action_status::accepted);
    drive.cycle(2);
    ASSERT_EQ(drive.act(ncMOVE, ncSTOP), action_status::accepted);
    ASSERT_TRUE(drive.finish());
    const ParIds sent = drive.par_ids();
    EXPECT_EQ(std::count(sent.begin(), sent.end(), parid::start_absolute_move), 0);
    EXPECT_EQ(sent.back(), parid::stop_movement);
    EXPECT_EQ(header.refused, 1);
    EXPECT_EQ(header.error, 0);
    EXPECT_EQ(axis.message.errors, 0);
}

TEST_F(LibraryList, CannotCarryParametersOfTheLibraryForOthers)
{
    constexpr uint16_t function_block = 0x9000;
    entry[1].par_id = function_block;
    ASSERT_EQ(drive.act(ncPAR_LIST, ncINIT), action_status::accepted);
    ASSERT_TRUE(drive.finish());
    EXPECT_EQ(axis.message.shown.number, error::parameter_reserved_for_library);
    EXPECT_EQ(axis.message.shown.par_id, function_block);
    EXPECT_EQ(axis.message.shown.info, 1u);

    drive.requests.clear();
    drive.cycle(3);
    ASSERT_EQ(drive.act(ncPAR_LIST, ncINIT | action_flag::library), action_status::accepted);
    ASSERT_TRUE(drive.finish());
    EXPECT_EQ(drive.par_ids(), (ParIds{119, function_block, 115}));
}

struct UserList : testing::Test
{
    ManagedDrive drive;
    McObjParArray header{};

    uint16_t run(uint16_t action)
    {
        drive.axis().service.data_address = &header;
        EXPECT_EQ(drive.act(ncPAR_LIST, action), action_status::accepted);
        EXPECT_TRUE(drive.finish());
        const uint16_t number = drive.axis().message.shown.number;
        drive.act(ncMESSAGE, ncACKNOWLEDGE);
        return number;
    }
};

TEST_F(UserList, HeadersAreCheckedBeforeTheyAreUsed)
{
    uint8_t data[8] = {};
    struct Case
    {
        McObjParArray header;
        uint16_t number;
    };
    const Case cases[] = {
        {{.length = 8}, error::list_data_address_zero},
        {{.length = 0, .entries = data}, error::list_data_length_zero},
        {{.length = 8, .entries = data, .mode = 4}, error::list_format_invalid},
        {{.length = 8, .entries = data, .mode = par_list_mode::text9}, error::list_data_length_invalid},
        {{.length = 8, .entries = data, .mode = par_list_mode::address}, error::list_value_address_zero},
    };
    for (const Case& c : cases) {
        header = c.header;
        EXPECT_EQ(run(ncINIT), c.number);
        EXPECT_EQ(header.error, 1) << c.number;
        EXPECT_EQ(header.done, 0);
    }
    drive.axis().service.data_address = nullptr;
    ASSERT_EQ(drive.act(ncPAR_LIST, ncINIT), action_status::accepted);
    EXPECT_TRUE(drive.finish());
    EXPECT_EQ(drive.axis().message.shown.number, error::list_header_missing);
    EXPECT_TRUE(drive.requests.empty());
}

TEST_F(UserList, TextsAreWrittenAndRead)
{
    par_entry_text13 entry{.par_id = parid::jolt_time, .text = "0.25"};
    header = {.length = sizeof entry, .entries = &entry, .mode = par_list_mode::text13};
    EXPECT_EQ(run(ncINIT), 0);
    EXPECT_EQ(drive.requests.back().value<float>(), 0.25f);

    drive.set_value(parid::jolt_time, 1.5f);
    EXPECT_EQ(run(ncREAD), 0);
    EXPECT_STREQ(entry.text, "1.5");
    EXPECT_EQ(header.done, 1);

    std::memset(entry.text, '1', sizeof entry.text); // 14 characters: no room for the end
    EXPECT_EQ(run(ncINIT), error::list_text_too_long);

    drive.set_value(parid::jolt_time, -1.2345678e-30f);
    EXPECT_EQ(run(ncREAD), error::list_text_too_long) << "the value has 14 characters";
}

TEST_F(UserList, ValuesAreReadToTheirAddresses)
{
    uint16_t mode[2] = {0, 0x5555};
    par_entry_address entry{.par_id = parid::controller_command, .value = &mode[0]};
    header = {.length = sizeof entry, .entries = &entry, .mode = par_list_mode::address};
    drive.set_value(parid::controller_command, uint32_t{0x44443333});
    EXPECT_EQ(run(ncREAD), 0);
    EXPECT_EQ(mode[0], 0x3333);
    EXPECT_EQ(mode[1], 0x5555);
}

} // namespace
} // namespace nc_manager
