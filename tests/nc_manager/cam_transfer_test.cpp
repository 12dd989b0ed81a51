/*
 * Sends cam profiles through the manager and checks the frames that reach the drive. A test points
 * service.data_address of an axis to a request, calls act() and runs cycles; the manager writes
 * frames into the mailbox, and the fixture records and answers them. The outcome is read from
 * done, error and result of the request and from the locks and counters of the node. The last test
 * replaces the mailbox with two driver functions that share global state, which has to be cleared
 * before use.
 */
#include "core/channels/net_phase.h"
#include "core/commands/command_reset.h"
#include "core/state/idle_task.h"
#include "core/streams/cam_transfer.h"
#include "error_numbers.h"
#include "managed_drive.h"
#include "parameter_ids.h"

#include <gtest/gtest.h>
#include <numeric>
#include <random>

namespace nc_manager
{
namespace
{

/// Cam profiles to an emulated drive, whose mailbox answers one frame a cycle.
struct CamTransfer : testing::Test
{
    ManagedDrive drive;
    PXC_AcycMailbox mailbox{};
    std::vector<acyc_par_frame> frames;
    // Error number with which answer() refuses each frame until it is set back to 0, which means
    // that the drive agrees.
    uint16_t refuse = 0;
    std::vector<uint8_t> profile = std::vector<uint8_t>(500);
    ParDataObjRequest request{.length = 500, .data = profile.data(), .index = 5};

    CamTransfer()
    {
        // The bytes count up from 1 and wrap, so byte 254 is 255 and byte 255 is 0. Neighbours
        // differ, hence a segment that begins one byte off fails the comparison.
        std::iota(profile.begin(), profile.end(), 1);
        drive.node.channel_state[0].mailbox = &mailbox;
        drive.axis().service.data_address = &request;
    }

    // Turns the pending frame into the answer for the next cycle. It is recorded before refuse is
    // looked at, so frames also counts refused ones.
    void answer()
    {
        if (!mailbox.pending)
            return;
        frames.push_back(mailbox.request);
        mailbox.response = mailbox.request;
        if (refuse != 0) {
            mailbox.response.par_id = par_id_of_error_answer;
            std::memcpy(mailbox.response.data, &refuse, sizeof refuse);
        }
        mailbox.response_length = 10;
        mailbox.pending = 0;
        mailbox.ready = 1;
    }

    void run_drive()
    {
        for (int i = 0; i < 20; ++i) {
            answer();
            drive.cycle();
        }
    }
};

TEST_F(CamTransfer, SendsAProfileInThreeFrames)
{
    ASSERT_EQ(drive.act(ncCAM_DATA, ncDOWNLOAD), action_status::accepted);
    EXPECT_EQ(drive.act(ncCAM_DATA, ncDOWNLOAD), action_status::busy);
    run_drive();
    ASSERT_EQ(frames.size(), 3u);
    // Index 5 comes first, low byte first, then the length: 0xF4 and 1 make 0x1F4 = 500. The head
    // takes 12 bytes, which leaves 240 of 252 for the profile; 252 and 8 bytes follow in the other
    // two frames.
    const uint8_t head[] = {5, 0, 0xF4, 1, 0, 0, 0, 0, 0, 0, 0, 0};
    EXPECT_EQ(frames[0].par_id, parid::cam_data_with_index);
    EXPECT_EQ(std::memcmp(frames[0].data, head, sizeof head), 0);
    EXPECT_EQ(std::memcmp(frames[0].data + 12, profile.data(), 240), 0);
    EXPECT_EQ(frames[1].par_id, parid::write_block_segment);
    EXPECT_EQ(std::memcmp(frames[1].data, profile.data() + 240, 252), 0);
    EXPECT_EQ(frames[2].par_id, parid::write_last_block_segment);
    EXPECT_EQ(std::memcmp(frames[2].data, profile.data() + 492, 8), 0);
    EXPECT_TRUE(std::all_of(frames[2].data + 8, std::end(frames[2].data), [](uint8_t byte) {
        return byte == 0;
    })) << "nothing is read behind the profile";
    for (unsigned i = 0; i < 3; ++i) {
        // The cast lets the expected number wrap from 255 to 0 as the 8-bit sequence does.
        EXPECT_EQ(frames[i].sequence, static_cast<uint8_t>(frames[0].sequence + i));
        EXPECT_EQ(frames[i].command, acyclic_command::write);
    }
    EXPECT_EQ(request.done, 1);
    EXPECT_EQ(request.result, 500u);
    EXPECT_EQ(drive.node.acyclic.lock, 0);
    EXPECT_EQ(drive.node.cam.running, 0);

    // 240 bytes just fill the first frame behind its head, so no empty last segment may follow:
    // one frame more, four in all.
    request.length = 240;
    ASSERT_EQ(drive.act(ncCAM_DATA, ncDOWNLOAD), action_status::accepted);
    run_drive();
    EXPECT_EQ(frames.size(), 4u);
    EXPECT_EQ(request.result, 240u);
}

TEST_F(CamTransfer, ReportsWhatTheDriveOrTheManagerRefuses)
{
    refuse = 40;
    ASSERT_EQ(drive.act(ncCAM_DATA, ncDOWNLOAD), action_status::accepted);
    run_drive();
    EXPECT_EQ(frames.size(), 1u);
    EXPECT_EQ(request.error, 1);
    EXPECT_EQ(request.done, 0);
    EXPECT_EQ(drive.axis().message.shown.number, 40);
    EXPECT_EQ(drive.axis().message.shown.par_id, parid::cam_data_with_index);
    drive.act(ncMESSAGE, ncACKNOWLEDGE);

    // The drive would still refuse with 40. That another number is shown proves that the manager
    // itself turned the request down, after act() had accepted it.
    request.index = 0;
    ASSERT_EQ(drive.act(ncCAM_DATA, ncDOWNLOAD), action_status::accepted);
    run_drive();
    EXPECT_EQ(drive.axis().message.shown.number, error::block_index_zero);
    EXPECT_EQ(drive.node.cam.running, 0);
}

TEST_F(CamTransfer, ASecondTransferOfTheChannelWaits)
{
    ParDataObjRequest second = request;
    drive.virtual_axis().service.data_address = &second;
    ASSERT_EQ(drive.act(ncCAM_DATA, ncDOWNLOAD), action_status::accepted);
    ASSERT_EQ(drive.act(ncCAM_DATA, ncDOWNLOAD, &drive.virtual_axis_object), action_status::accepted);
    run_drive();
    EXPECT_EQ(request.done, 1);
    EXPECT_EQ(second.done, 1);
    // Three frames for each transfer. The fourth is a head again, so the second transfer began
    // only after the first had sent its last segment.
    ASSERT_EQ(frames.size(), 6u);
    EXPECT_EQ(frames[3].par_id, parid::cam_data_with_index);
}

/// Refusals, silence and restarts of the drive at any moment: each transfer ends, and its user is told how.
TEST_F(CamTransfer, AlwaysEnds)
{
    std::mt19937 random(9);
    const auto below = [&random](unsigned limit) { return random() % limit; };
    ParDataObjRequest requests[2] = {request, request};
    DRX40AXIS_typ* const axes[] = {&drive.axis(), &drive.virtual_axis()};
    nc_object* const objects[] = {&drive.axis_object, &drive.virtual_axis_object};
    drive.node.acyclic_timeout_us = 50;
    for (int i = 0; i < 2; ++i) {
        // A request that is never drawn must also pass the check that exactly one of done and
        // error is set.
        requests[i].done = 1;
        axes[i]->service.data_address = &requests[i];
    }
    for (int round = 0; round < 300 && !HasFailure(); ++round) {
        SCOPED_TRACE(round);
        bool restarts = below(4) == 0;
        for (int cycle = 0; cycle < 60; ++cycle) {
            // Commands come only in the first 20 of 60 cycles; the rest and run_drive() give the
            // last one time to end.
            if (cycle < 20 && below(5) == 0) {
                const int which = below(2);
                drive.act(ncCAM_DATA, ncDOWNLOAD, objects[which]);
            }
            refuse = below(8) == 0 ? 40 : 0;
            if (below(4) != 0)
                answer();
            if (restarts && below(20) == 0) {
                ResetCommandNcMod(drive.manager, drive.node);
                // The reset may need several cycles and answers before it is through; only then
                // are the commands forgotten and the phases run up again.
                while (TestCommandNcMod(drive.manager, drive.node)) {
                    answer();
                    drive.cycle();
                }
                forget_commands(drive.manager, drive.node);
                set_net_phase(drive.node, 1);
                set_net_phase(drive.node, 90);
                restarts = false;
            }
            drive.cycle();
        }
        refuse = 0;
        run_drive();
        for (int i = 0; i < 2; ++i) {
            EXPECT_EQ(requests[i].done + requests[i].error, 1) << i;
            EXPECT_EQ(objects[i]->axis_record->transfer.kind, transfer_kind::none);
        }
        EXPECT_EQ(drive.module_object.hprio_lock + drive.module_object.hprio_flags, 0);
        EXPECT_EQ(drive.node.acyclic.lock + drive.node.multi.outstanding + drive.node.cam.running, 0);
        // Messages left over would be carried into the next round, so both axes acknowledge until
        // none remains.
        while (drive.axis().message.errors + drive.virtual_axis().message.errors != 0)
            for (nc_object* object : objects)
                drive.act(ncMESSAGE, ncACKNOWLEDGE, object);
    }
    // Guards against a test that passes because hardly anything was transferred.
    EXPECT_GT(frames.size(), 1000u);
}

TEST_F(CamTransfer, LeavesProfilesInModulesToTheIdleTask)
{
    std::strcpy(request.name, "cam1");
    request.data = nullptr;
    // A header of 12 bytes and three entries of 16 make 60. One message therefore moves
    // write_offset from 12 to 28.
    std::vector<uint8_t> ring(12 + 3 * 16);
    auto* queue = reinterpret_cast<nc_fifo*>(ring.data());
    *queue = {0, 12, 12, 60, 16, 0};
    drive.manager.hprio_commands = queue;

    drive.plc.fail("RtkWriteFifo", 7004);
    ASSERT_EQ(drive.act(ncCAM_DATA, ncDOWNLOAD), action_status::accepted);
    drive.cycle();
    EXPECT_EQ(drive.axis().message.shown.number, error::idle_message_failed);
    EXPECT_EQ(request.error, 1);
    EXPECT_EQ(queue->write_offset, 12) << "the idle task must not serve it later";

    ASSERT_EQ(drive.act(ncCAM_DATA, ncDOWNLOAD), action_status::accepted);
    drive.cycle();
    EXPECT_EQ(queue->write_offset, 28);
    EXPECT_EQ(drive.module_object.hprio_step, idle_step::posted);
    // The test plays the idle task here: it reports the job as done, and the next cycle has to
    // release the lock.
    drive.module_object.hprio_step = idle_step::done;
    drive.cycle();
    EXPECT_EQ(drive.module_object.hprio_lock, 0);
    EXPECT_EQ(drive.axis_object.axis_record->transfer.kind, transfer_kind::none);
}

/// The POWERLINK driver with one station behind it, which answers each frame at its next look.
std::vector<acyc_par_frame> sent_frames;
// Index of the next frame to echo. Frames before it have been read, and equality with the size
// means that nothing is waiting.
size_t answered_frames = 0;

Status write_frame(uint32_t, const void* frame, uint32_t length, uint32_t* written)
{
    sent_frames.emplace_back();
    std::memcpy(&sent_frames.back(), frame, length);
    *written = length;
    return 0;
}

Status read_frame(uint32_t, void* buffer, uint32_t size, uint32_t* length)
{
    constexpr Status nothing_yet = 20917;
    if (answered_frames == sent_frames.size())
        return nothing_yet;
    *length = size;
    std::memcpy(buffer, &sent_frames[answered_frames++], size);
    return 0;
}

TEST(CamTransferToRealDrives, GoesOnBesideTheIdleTask)
{
    ManagedDrive drive(ManagedDrive::powerlink_kind);
    nc_plk_fkt_tab driver{};
    driver.plAcycWrite = write_frame;
    driver.plAcycRead = read_frame;
    sent_frames.clear();
    answered_frames = 0;
    drive.node.powerlink = &driver;
    drive.node.node_channel = 7;
    drive.manager.configured.parallel_cam_transfer = 1;

    std::vector<uint8_t> profile(1000, 0x55);
    ParDataObjRequest request{.length = 1000, .data = profile.data(), .index = 1};
    drive.axis().service.data_address = &request;
    ASSERT_EQ(drive.act(ncCAM_DATA, ncDOWNLOAD), action_status::accepted);
    drive.cycle();
    EXPECT_EQ(drive.manager.cam.active, 1);
    EXPECT_EQ(drive.manager.cam.running, 1) << "block transfers of the idle task wait";
    for (int i = 0; i < 20; ++i) {
        transfer_cam_parallel_control(drive.manager);
        drive.cycle();
    }
    // 1000 bytes are 240 behind the head, three times 252, and 4 in the last segment: five frames.
    EXPECT_EQ(sent_frames.size(), 5u);
    EXPECT_EQ(request.done, 1);
    EXPECT_EQ(drive.manager.cam.active + drive.node.cam.active + drive.manager.cam.running, 0);
    EXPECT_EQ(drive.node.multi.outstanding, 0);
}

} // namespace
} // namespace nc_manager
