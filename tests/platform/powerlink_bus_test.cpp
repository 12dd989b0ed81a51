// The simulated POWERLINK bus and its drives, seen from the controller's side of the driver.

#include "bench/controller.h"
#include "drive_frames.h"
#include "drive_status.h"
#include "parameter_ids.h"
#include "powerlink.h"

#include <gtest/gtest.h>

using namespace bench;

namespace
{

// Opens the acyclic channel to node 3 before the controller starts; each test calls start()
// itself, so it can also look at the time before the drive is reachable.
class PowerlinkBus : public testing::Test
{
protected:
    void SetUp() override
    {
        // The driver reads the name from this block and writes the node's ident back into it.
        struct
        {
            const char* name;
            uint32_t ident;
        } request{"PL1/3", 0};
        ASSERT_EQ(plAction(0, platform::pl_action::get_ident, &request, sizeof request), 0u);
        node = request.ident;
        ASSERT_EQ(plAcycOpen("PL1/3/253", 66, &channel), 0u);
    }

    // The frame's length is its 4 bytes of header plus the data, which must fit into frame.data;
    // the longest piece sent here has 252 bytes. The status goes back to the caller because some
    // tests expect a refusal.
    Status send(uint8_t sequence, uint8_t command, uint16_t par_id, const std::string& data = "")
    {
        acyc_par_frame frame{.sequence = sequence, .command = command, .par_id = par_id};
        std::memcpy(frame.data, data.data(), data.size());
        uint32_t written = 0;
        return plAcycWrite(channel, &frame, uint32_t(4 + data.size()), &written);
    }

    /// The answer's data; "none" while there is none, "error <number>" for an error.
    std::string answer(uint8_t sequence)
    {
        acyc_par_frame frame{};
        uint32_t length = 0;
        if (plAcycRead(channel, &frame, sizeof frame, &length) != 0)
            return "none";
        EXPECT_EQ(frame.sequence, sequence);
        // An error answer carries this parameter number in place of the one asked for, and its
        // first data byte is the error number.
        if (frame.par_id == par_id_of_error_answer)
            return "error " + std::to_string(frame.data[0]);
        return {reinterpret_cast<const char*>(frame.data), length - 4};
    }

    // One request and its answer, under a new sequence number. The 10 ms cover five bus cycles of
    // 2 ms; a drive that has not answered by then gives "none".
    std::string transfer(uint8_t command, uint16_t par_id, const std::string& data = "")
    {
        EXPECT_EQ(send(++sequence, command, par_id, data), 0u);
        plc.run(10ms);
        return answer(sequence);
    }

    // Must stand before `drive`, whose initializer already uses the controller.
    Controller plc;
    SimulatedDrive& drive = plc.bus("IF1", 2ms).drive(3);
    uint32_t node = 0, channel = 0;
    uint8_t sequence = 0;
};

TEST_F(PowerlinkBus, DriveGoesThroughItsBootStates)
{
    plc.start();
    EXPECT_NE(plState(node), 5u);
    EXPECT_NE(send(0, acyclic_command::read, parid::boot_state), 0u) << "not reachable yet";
    ASSERT_TRUE(plc.run_until([&] { return plState(node) == 5; }, 1s));
    // Boot states are 16-bit values with the low byte first; the explicit length keeps the zero
    // byte.
    EXPECT_EQ(transfer(acyclic_command::read, parid::boot_state), std::string("\x20\0", 2));

    EXPECT_EQ(transfer(acyclic_command::write, parid::system_sw_reset), "none")
        << "it resets before it answers";
    EXPECT_EQ(plState(node), 2u);
    ASSERT_TRUE(plc.run_until([&] { return plState(node) == 5; }, 1s));
    // After a software reset the drive stays in state 0x10, unlike after the first start, where it
    // went on to 0x20 by itself. It needs the write of 0x18 below to go on.
    EXPECT_EQ(transfer(acyclic_command::read, parid::boot_state), std::string("\x10\0", 2));
    EXPECT_EQ(transfer(acyclic_command::write, parid::system_change_boot_state, std::string("\x18\0", 2)),
              "");
    plc.run(100ms);
    EXPECT_EQ(transfer(acyclic_command::read, parid::boot_state), std::string("\x20\0", 2));
}

TEST_F(PowerlinkBus, CyclicRequestsOfBothChannelsAreAnswered)
{
    // One pair of images for each channel. In the frames the second channel follows directly on
    // the first: at byte 32 for outputs and at byte 76 for inputs.
    struct Images
    {
        output_image out{};
        input_image in{};
    } images[2];
    uint32_t network_time = 0;
    uint32_t handle = 0;
    // A lambda without a result, since ASSERT_EQ returns from the function it stands in. A failure
    // therefore leaves the lambda but not the test.
    const auto bind = [&](const char* name, void* memory) {
        ASSERT_EQ(plCECreate(name, memory, 1, &handle), 0u) << name;
    };
    bind("%QBPL1.3.0:SINT[32]", &images[0].out);
    bind("%IBPL1.3.0:SINT[76]", &images[0].in);
    bind("%QBPL1.3.32:SINT[32]", &images[1].out);
    bind("%IBPL1.3.76:SINT[76]", &images[1].in);
    bind("%IDPL1.3.NETTIME", &network_time);
    EXPECT_NE(plCECreate("%QBPL1.4.0:SINT[32]", &handle, 1, &handle), 0u) << "no such node";
    EXPECT_NE(plCECreate("%QBPL1.3.1489:SINT[2]", &handle, 1, &handle), 0u) << "outside the frame";
    drive.set<uint32_t>(parid::trace_max_length, 32768, 1);

    plc.start();
    ASSERT_TRUE(plc.run_until([&] { return images[1].in.status_word & drive_status::SYNCHRONISED; }, 1s));
    // The images start with sequence 0, so the change to 1 marks a new request, and the same
    // number in the response shows that it was answered.
    images[1].out.request = {
        .par_id = parid::trace_max_length, .command = cyclic_command::read, .sequence = 1};
    ASSERT_TRUE(plc.run_until([&] { return images[1].in.response.sequence == 1; }, 10ms));
    EXPECT_EQ(images[1].in.response.par_id, parid::trace_max_length);
    // 32768 is 0x8000 and the low byte comes first, so 0x80 stands in the second byte.
    EXPECT_EQ(images[1].in.response.data[1], 0x80);
    EXPECT_EQ(images[0].in.response.sequence, 0) << "the other channel was not asked";

    // Five lost frames at 2 ms each cover the next 10 ms, in which the bound variable keeps its
    // value. The two frames after that add 4000 microseconds: the lost time is not made up.
    drive.faults.lost_frames = 5;
    const uint32_t before = network_time;
    plc.run(10ms);
    EXPECT_EQ(network_time, before);
    plc.run(4ms);
    EXPECT_EQ(network_time, before + 4000);
}

TEST_F(PowerlinkBus, DownloadedSoftwareRunsAfterBurningAndReset)
{
    plc.start();
    ASSERT_TRUE(plc.run_until([&] { return plState(node) == 5; }, 1s));

    std::string image(757, '\0'); // length, place of the information and, there, version 0x5241 and the date
    // Inside the image, numbers have the high byte first: 0x02F5 is the length 757, and 0x0100
    // below is place 256. There the version is split, with 0x52 at byte 256 and 0x41 at byte 262,
    // followed by five bytes of date.
    image.replace(14, 4, std::string("\0\0\x02\xF5", 4));
    image.replace(32, 4, std::string("\0\0\x01\0", 4));
    image.replace(256, 12, std::string("\x52\0\0\0\0\0\x41\x0A\x0B\x0C\x0D\x0E", 12));
    const auto write = [&](uint16_t par_id, const std::string& data = "") {
        return transfer(acyclic_command::write, par_id, data);
    };
    // The parameter takes the same length 757 with the low byte first.
    EXPECT_EQ(write(parid::system_module_operating_system, std::string("\xF5\x02\0\0", 4)), "");
    EXPECT_EQ(write(parid::write_block_segment, image.substr(0, 252)), "");
    EXPECT_EQ(write(parid::write_block_segment, image.substr(252, 252)), "");
    EXPECT_EQ(write(parid::write_block_segment, image.substr(504, 252)), "");
    // Three segments of 252 bytes make 756, so one byte remains for the last one, which has a
    // parameter of its own.
    EXPECT_EQ(write(parid::write_last_block_segment, image.substr(756)), "");
    EXPECT_EQ(write(parid::system_module_burn), "");
    // The burn command is answered before the burning is done: the status is still 0 here and
    // becomes 0x10 within the next second.
    EXPECT_EQ(transfer(acyclic_command::read, parid::system_module_burn_status), std::string("\0", 1));
    plc.run(1s);
    EXPECT_EQ(transfer(acyclic_command::read, parid::system_module_burn_status), "\x10");
    EXPECT_EQ(drive.software.operating_system.version, 0x5240) << "until the reset";
    write(parid::system_sw_reset);
    ASSERT_TRUE(plc.run_until([&] { return plState(node) == 5; }, 1s));

    // The answer is the length of what can now be read, 0x1C or 28 bytes, which is less than one
    // segment of 252.
    EXPECT_EQ(transfer(acyclic_command::read, parid::drive_identification), std::string("\x1C\0\0\0", 4));
    EXPECT_EQ(transfer(acyclic_command::read, parid::read_block_segment), "error 16")
        << "the rest fits into the last";
    // Asks for the identification again, to begin a new transfer after the refused segment.
    transfer(acyclic_command::read, parid::drive_identification);
    const std::string identification = transfer(acyclic_command::read, parid::read_last_block_segment);
    EXPECT_EQ(identification.substr(4, 12), std::string("\xF5\x02\0\0\x41\x52\x0A\x0B\x0C\x0D\x0E\0", 12));
}

TEST_F(PowerlinkBus, FaultsOnDemand)
{
    plc.start();
    ASSERT_TRUE(plc.run_until([&] { return plState(node) == 5; }, 1s));
    // The refusal holds for one request: the first read gets error 7, the second the 4 bytes of
    // the value.
    drive.refuse(parid::trace_max_length, 7, 0, 1);
    EXPECT_EQ(transfer(acyclic_command::read, parid::trace_max_length), "error 7");
    EXPECT_EQ(transfer(acyclic_command::read, parid::trace_max_length).size(), 4u);

    // Three requests at a time; a request that comes again is answered, but not served again.
    const int served = int(drive.requests().size());
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(send(200, acyclic_command::read, parid::trace_max_length), 0u);
    // No time has passed since the three sends, so their places are still taken and the fourth is
    // refused. The drive has recorded one request for the three, yet each gets its answer below.
    EXPECT_EQ(send(200, acyclic_command::read, parid::trace_max_length), platform::status::too_many_requests);
    EXPECT_EQ(int(drive.requests().size()), served + 1);
    plc.run(10ms);
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(answer(200).size(), 4u);

    // The request itself is still accepted, as transfer() checks; what is missing is the answer.
    drive.faults.silent = true;
    EXPECT_EQ(transfer(acyclic_command::read, parid::trace_max_length), "none");
}

} // namespace
