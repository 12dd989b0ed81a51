/*
 * Checks parameter lists that stream to the drive in the network cycle, one entry after the other,
 * instead of being sent as single requests. start() hands the list to the axis, cycles() drives
 * both sides forward, and the tests then compare what the drive received with the state of the
 * list and the message shown. Entries go out in order, and an answer that is refused, missing or
 * out of sequence ends the list with an error.
 */
#include "actions.h"
#include "core/streams/network_cycle.h"
#include "error_numbers.h"
#include "managed_drive.h"
#include "parameter_ids.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace nc_manager;
using testing::ElementsAre;

namespace
{

/// A list of the library on a node whose lists stream: one network cycle for each NC cycle.
struct NetworkCycle : testing::Test
{
    ManagedDrive drive{ManagedDrive::powerlink_kind};
    float kept[4] = {};
    par_entry_shadow entry[4] = {};
    McObjParArray list{.length = sizeof entry, .entries = entry, .mode = par_list_mode::library_shadow};

    NetworkCycle()
    {
        drive.manager.network_cycle.enabled = 1;
        drive.manager.network_cycle.tick_us = 400;
        drive.node.net_cycle_enabled = 1;
        drive.node.net_cycle_factor = 1;
        drive.node.net_cycle_timeout = 10;
        drive.node.network_flags = control_bit::no_frame_supervision; // a silent drive is not a lost one here
        const uint16_t par_ids[] = {parid::max_speed_positive, parid::max_speed_negative,
                                    parid::move_speed_positive, parid::start_absolute_move};
        for (unsigned i = 0; i < 4; ++i) {
            const float value = 10.0f * static_cast<float>(i + 1);
            // Each entry has a shadow in kept. It stays 0 until the drive has taken the value,
            // which shows how far a list came.
            entry[i] = {.par_id = par_ids[i], .shadow = &kept[i], .width = sizeof value};
            std::memcpy(entry[i].value, &value, sizeof value);
        }
        drive.axis().service.data_address = &list;
    }

    void start(uint16_t flags = 0)
    {
        list.flagWord = flags;
        ASSERT_EQ(drive.act(ncPAR_LIST, ncINIT | action_flag::library), action_status::accepted);
    }
    void cycles(int count)
    {
        // Each pass runs the drive's cycle first and the network cycle after it, so a request has
        // its answer in a later pass at the earliest.
        for (int i = 0; i < count; ++i) {
            drive.cycle();
            NcNetCyc_NcMod_Funct(drive.node);
        }
    }
    bool streams() const { return drive.node.channel_state[0].net_cycle.active; }
    nc_err_rec shown() { return drive.axis().message.shown; }
};

TEST_F(NetworkCycle, CarriesAListToTheDrive)
{
    start();
    cycles(1);
    EXPECT_TRUE(streams());
    cycles(10);
    EXPECT_THAT(drive.par_ids(), ElementsAre(parid::max_speed_positive, parid::max_speed_negative,
                                             parid::move_speed_positive, parid::start_absolute_move));
    EXPECT_EQ(list.done, 1);
    EXPECT_EQ(list.error, 0);
    EXPECT_EQ(list.processed, 4u);
    EXPECT_THAT(kept, ElementsAre(10, 20, 30, 40));
    EXPECT_EQ(shown().number, 0);
}

TEST_F(NetworkCycle, HoldsTheLastEntriesBack)
{
    start(par_list_flag::tail_count);
    list.tailCount = 2;
    cycles(1);
    // A reference to the pointer, so that it also shows the value set by the second start.
    const uint8_t* const& last = drive.node.channel_state[0].net_cycle.last_entry;
    // Two of the four entries are held back, so the last one free to go is entry 1. They follow
    // later, and all four arrive.
    EXPECT_EQ(last, reinterpret_cast<const uint8_t*>(&entry[1]));
    cycles(10);
    EXPECT_EQ(drive.requests.size(), 4u);
    EXPECT_EQ(list.done, 1);

    start(par_list_flag::movement);
    cycles(1);
    // The movement flag holds back just the final entry, which starts the movement.
    EXPECT_EQ(last, reinterpret_cast<const uint8_t*>(&entry[2]));
    cycles(10);
    EXPECT_EQ(drive.requests.size(), 8u);
}

TEST_F(NetworkCycle, SendsInItsOwnRhythm)
{
    drive.node.net_cycle_factor = 3;
    start();
    std::vector<size_t> sent;
    for (int i = 0; i < 10; ++i) {
        cycles(1);
        sent.push_back(drive.requests.size());
    }
    // With a factor of 3 the requests go out in cycles 2, 5 and 8.
    EXPECT_THAT(sent, ElementsAre(0, 1, 1, 1, 2, 2, 2, 3, 3, 3));
}

TEST_F(NetworkCycle, EndsAtARefusedParameter)
{
    // The second of four entries is refused: two requests are sent, and only the first value
    // reaches its shadow.
    drive.refusals[parid::max_speed_negative] = {0, 40, 7};
    start();
    cycles(10);
    EXPECT_EQ(drive.requests.size(), 2u);
    EXPECT_EQ(list.error, 1);
    EXPECT_EQ(list.done, 0);
    // The refusal itself names parameter 0; the message shows the parameter of the entry.
    EXPECT_EQ(shown().par_id, parid::max_speed_negative);
    EXPECT_EQ(shown().number, 40);
    EXPECT_THAT(kept, ElementsAre(10, 0, 0, 0));
    EXPECT_EQ(drive.axis().message.errors, 1);
}

TEST_F(NetworkCycle, GivesASilentDriveUp)
{
    drive.silent = true;
    start();
    // The timeout is 10 cycles, so after 11 the list still waits; a few cycles later it has ended.
    cycles(11);
    EXPECT_TRUE(streams());
    cycles(5);
    EXPECT_EQ(shown().number, error::net_cycle_response_timeout);
    // The time waited in microseconds: 10 cycles of 400.
    EXPECT_EQ(shown().info, 4000u);
    EXPECT_EQ(list.error, 1);
}

TEST_F(NetworkCycle, TellsLateAnswersFromWrongOnes)
{
    start();
    cycles(2);
    // A silent drive no longer writes answers, so the sequence numbers set by hand below stay in
    // place.
    drive.silent = true;
    cyc_par_chan& response = drive.node.slot[0].input.response;
    const uint8_t expected = drive.node.channel_state[0].net_cycle.expected_sequence;
    // Two behind the expected number passes for a late answer and is ignored; three behind is an
    // error.
    response.sequence = expected - 2;
    cycles(1);
    EXPECT_TRUE(streams());
    response.sequence = expected - 3;
    cycles(3);
    EXPECT_EQ(shown().number, error::net_cycle_response_unexpected);
    EXPECT_EQ(list.error, 1);
}

TEST_F(NetworkCycle, RefusesParametersOfTheLibrary)
{
    entry[2].par_id = 0x9000;
    list.flagWord = 0;
    // Started without the library flag, which start() would add; only then is parameter 0x9000
    // refused.
    ASSERT_EQ(drive.act(ncPAR_LIST, ncINIT), action_status::accepted);
    cycles(10);
    EXPECT_EQ(shown().number, error::parameter_reserved_for_library);
    EXPECT_EQ(shown().info, 1u);
    EXPECT_EQ(shown().par_id, 0x9000);
}

/// An urgent command waits only for the answers that are on their way; the list goes on behind it.
TEST_F(NetworkCycle, GivesWayToAStop)
{
    start();
    cycles(2);
    ASSERT_EQ(drive.act(ncMOVE, ncSTOP), action_status::accepted);
    cycles(20);
    const std::vector<uint16_t> sent = drive.par_ids();
    const auto stop = std::find(sent.begin(), sent.end(), parid::stop_movement);
    ASSERT_NE(stop, sent.end());
    // At most three list entries may precede the stop, so it overtakes at least the last one,
    // which is sent after it.
    EXPECT_LE(stop - sent.begin(), 3);
    EXPECT_EQ(sent.back(), parid::start_absolute_move);
    EXPECT_EQ(list.done, 1);
    EXPECT_EQ(shown().number, 0);
}

} // namespace
