/*
 * Checks both ways of reaching a drive parameter: the slot in the cyclic frames and the acyclic
 * mailbox. In the cyclic tests the test itself advances the cycle counter and writes the response.
 * In the acyclic ones a simulated PLC program empties the mailbox while the call under test waits.
 * Request functions return true on failure and describe it in the error record.
 */
#include "core/channels/acyclic_parameter_channel.h"
#include "core/channels/cyclic_parameter_slot.h"
#include "error_numbers.h"
#include "managed_drive.h"
#include "parameter_ids.h"

#include <gtest/gtest.h>

namespace nc_manager
{
namespace
{

constexpr uint8_t channel = 0;

TEST(CyclicParameterSlot, ReportsASilentDriveOnceTheTimeIsOver)
{
    ManagedDrive drive;
    parameter_slot& slot = drive.node.slot[channel];
    nc_err_rec error{};
    slot.par_id = parid::identification_state_bits;
    // False means that the request was placed. The response function differs: true means still
    // waiting, and false means finished, also when it ended with an error.
    ASSERT_FALSE(cyc_par_requ(drive.node, error, read_request, 1, channel));
    const uint8_t sequence = slot.output.request.sequence;

    for (int elapsed = 1; elapsed <= 20; ++elapsed) {
        ++drive.manager.cycle_counter;
        slot.input.response.sequence = sequence - 1; // the answer to an older request changes nothing
        ASSERT_TRUE(cyc_par_resp(drive.node, error, channel)) << elapsed;
    }
    // The 21st cycle is the first one beyond the limit: 20 are waited for, and the error gives
    // 20000 as info.
    ++drive.manager.cycle_counter;
    EXPECT_FALSE(cyc_par_resp(drive.node, error, channel));
    EXPECT_EQ(error.par_id, parid::identification_state_bits);
    EXPECT_EQ(error.number, error::cyclic_read_timeout);
    EXPECT_EQ(error.info, 20000u);
    EXPECT_EQ(slot.response_par_id, 0);

    ASSERT_FALSE(cyc_par_requ(drive.node, error, read_request, 1, channel));
    // The sequence counter has 8 bits, so the cast lets the comparison hold when 255 is followed
    // by 0.
    EXPECT_EQ(slot.output.request.sequence, static_cast<uint8_t>(sequence + 1));
}

TEST(CyclicParameterSlot, TakesOneRequestAtATime)
{
    ManagedDrive drive;
    nc_err_rec error{.info = 7};
    drive.node.slot[channel].par_id = parid::override;
    ASSERT_FALSE(cyc_par_requ(drive.node, error, write_request, 1, channel));
    EXPECT_TRUE(cyc_par_requ(drive.node, error, write_request, 1, channel));
    EXPECT_EQ(error.number, error::cyclic_write_slot_busy);
    // A refusal for a busy slot sets the number but leaves the caller's info as it was.
    EXPECT_EQ(error.info, 7u);
}

/// The mailbox of an emulated drive, served by the test.
struct AcyclicChannel : testing::Test
{
    AcyclicChannel() { drive.node.channel_state[channel].mailbox = &mailbox; }

    /// The emulation takes whatever comes and never answers.
    void swallow_requests(std::vector<acyc_par_frame>& frames)
    {
        drive.plc.program(1, [this, &frames] {
            if (!mailbox.pending)
                return;
            frames.push_back(mailbox.request);
            // Frees the mailbox for the next attempt; ready is never set, so each attempt runs
            // into its timeout.
            mailbox.pending = 0;
        });
        drive.plc.start();
    }

    ManagedDrive drive;
    PXC_AcycMailbox mailbox{};
    nc_err_rec error{};
};

TEST_F(AcyclicChannel, SendsThreeTimesBeforeItGivesUp)
{
    std::vector<acyc_par_frame> frames;
    swallow_requests(frames);
    // The last argument counts repetitions, so 2 gives one first attempt and two more, three
    // frames in all.
    EXPECT_TRUE(acyc_requ_wait_resp(drive.node, error, parid::boot_state, read_request, 0, 6, 1, channel, 2));
    EXPECT_EQ(frames.size(), 3u);
    EXPECT_EQ(error.par_id, parid::boot_state);
    EXPECT_EQ(error.number, error::acyclic_read_timeout);
    EXPECT_EQ(error.info, drive.node.acyclic_timeout_us);
    EXPECT_EQ(drive.node.acyclic.lock, 0);
}

TEST_F(AcyclicChannel, AnswersWithTheErrorOfTheDrive)
{
    drive.plc.program(1, [this] {
        if (!mailbox.pending)
            return;
        // Starting from the request keeps its remaining fields, so only the parameter ID and the
        // data mark this as an error answer.
        mailbox.response = mailbox.request;
        mailbox.response.par_id = par_id_of_error_answer;
        // Two bytes of error number and four of info, low byte first: 3 and 9.
        const uint8_t parameter_is_read_only[] = {3, 0, 9, 0, 0, 0};
        std::memcpy(mailbox.response.data, parameter_is_read_only, sizeof parameter_is_read_only);
        mailbox.response_length = 10;
        mailbox.pending = 0;
        mailbox.ready = 1;
    });
    drive.plc.start();
    // Also when the caller expects a shorter answer than an error needs.
    EXPECT_TRUE(
        acyc_requ_wait_resp(drive.node, error, parid::boot_state, write_request, 2, 0, 1, channel, 0));
    EXPECT_EQ(error.number, 3);
    EXPECT_EQ(error.info, 9u);
}

TEST_F(AcyclicChannel, ShortAnswersEndWithZeros)
{
    uint32_t length = 8;
    drive.plc.program(1, [&] {
        if (!mailbox.pending)
            return;
        mailbox.response = mailbox.request;
        // Fills eight bytes even when only three are announced, so copying more than the announced
        // length would show up in the text.
        std::memset(mailbox.response.data, 'x', 8);
        mailbox.response_length = acyclic_head_size + length;
        mailbox.pending = 0;
        mailbox.ready = 1;
    });
    drive.plc.start();
    // Eight characters and a final zero that the call, given a length of 8, is not told about.
    char text[9] = "";
    EXPECT_FALSE(acyc_read_data(drive.node, error, parid::boot_state, text, 8, 1, channel, 0));
    EXPECT_STREQ(text, "xxxxxxxx");
    length = 3;
    EXPECT_FALSE(acyc_read_data(drive.node, error, parid::boot_state, text, 8, 1, channel, 0));
    // The buffer still held eight characters from the first read, so the rest must have been
    // filled with zeros.
    EXPECT_STREQ(text, "xxx");
}

TEST_F(AcyclicChannel, RefusesWhileTheMailboxIsFull)
{
    // No program runs here to take the frame, so the mailbox stays full and sending itself fails,
    // with no wait for an answer.
    mailbox.pending = 1;
    EXPECT_TRUE(
        acyc_requ_wait_resp(drive.node, error, parid::boot_state, write_request, 2, 6, 1, channel, 0));
    EXPECT_EQ(error.number, error::acyclic_write_send_failed);
    EXPECT_EQ(error.info, 20919u);
}

TEST_F(AcyclicChannel, NeverReadsOverTheBroadcastChannel)
{
    constexpr uint32_t broadcast_channel = 99;
    drive.node.node_channel = 1;
    EXPECT_TRUE(
        acyc_requ(drive.node, error, parid::boot_state, read_request, 0, broadcast_channel, 1, channel));
    EXPECT_EQ(error.number, error::broadcast_read_send_failed);
    EXPECT_EQ(error.info, 2u);
    // The read is refused before anything is put into the mailbox.
    EXPECT_EQ(mailbox.pending, 0u);
}

} // namespace
} // namespace nc_manager
