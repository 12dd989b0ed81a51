/*
 * Runs the trace recorder of an emulated drive through its parameters and checks the samples,
 * header and status that come back. The fixture records a counter that grows by one before each
 * cycle, so the value of a sample tells in which cycle it was taken. A test sets up the trigger,
 * resets the counter, sends a command, runs cycles and then reads the block in segments. The setup
 * has to come before the start and the upload after the end, since both are refused while a
 * recording runs.
 */
#include "emulated_drive_bench.h"

#include <gtest/gtest.h>

#include "parameters/block_transfer.h"

using namespace drive_emulation;

namespace
{

constexpr int start = 260, stop = 261, start_with_frame = 280, arm = 289;

/// Records user variable 1, which counts the cycles of the test, once in each cycle.
class Trace : public testing::Test
{
protected:
    Trace()
    {
        drive.write(parid::trace_data_parid, parid::function_block_user_i4_variable1);
        // Five samples, one in each cycle of 1/64 s. These fractions are exact in binary, so the
        // header can be compared for equality.
        drive.write(parid::trace_recording_time, 5.0 / 64);
        drive.write(parid::trace_sampling_time, 1.0 / 64);
        drive.before_cycle = [this] { counter()++; };
        counter() = 0;
    }
    int32_t& counter() { return drive.axis().service.user_i4[0]; }
    uint16_t command(int code) { return drive.write(parid::trace_command, code).error(); }
    uint32_t status() { return drive.read(parid::trace_status).u1(); }

    trace_header header;
    /// Reads the block as the manager does.
    std::vector<int32_t> upload()
    {
        const uint32_t length = drive.read(parid::trace_data).u4();
        std::vector<uint8_t> bytes;
        while (bytes.size() < length) {
            // The last segment is read through a parameter of its own. Segments are appended
            // whole, so bytes can grow past length, and the sample count is taken from length: 80
            // bytes less the header of 60 make five samples.
            const bool last = length - bytes.size() <= cyclic_segment;
            const Answer segment =
                drive.read(last ? parid::read_last_block_segment : parid::read_block_segment);
            bytes.insert(bytes.end(), segment.data.begin(), segment.data.begin() + cyclic_segment);
        }
        std::memcpy(&header, bytes.data(), sizeof(header));
        std::vector<int32_t> samples((length - sizeof(header)) / 4);
        if (!samples.empty())
            std::memcpy(samples.data(), bytes.data() + sizeof(header), samples.size() * 4);
        return samples;
    }

    EmulatedDriveBench drive;
};

using Samples = std::vector<int32_t>;

TEST_F(Trace, RecordsAtOnceWithoutATrigger)
{
    command(start); // in cycle 1
    // Writing the command has already run a cycle, so this is the time of the first sample, and
    // four more cycles complete the five.
    const uint32_t first = drive.system_time;
    drive.cycle(4);
    EXPECT_EQ(status(), 1U);
    EXPECT_EQ(upload(), (Samples{1, 2, 3, 4, 5}));
    EXPECT_EQ(header.samples, 5U);
    EXPECT_EQ(header.sampling_time, 1.0F / 64);
    EXPECT_EQ(header.first_sample_time, first);
    EXPECT_EQ(header.channels[0].par_id, parid::function_block_user_i4_variable1);
    EXPECT_EQ(header.channels[0].type, static_cast<uint8_t>(parid_type::i32));
    EXPECT_EQ(header.channels[1].par_id, 0);
}

TEST_F(Trace, WaitsForItsTrigger)
{
    struct Case
    {
        const char* what;
        int event;
        double delay; ///< cycles
        Samples samples;
    };
    // Threshold 18 and window 2 span 16 to 20. Event 40 fires at 21, event 20 at 16 and event 34
    // at 21. The delay then shifts the first sample: -3 moves it from 21 to 18 and puts three
    // samples of four bytes, 12 in all, before the trigger.
    const Case cases[] = {
        {"above", 40, 0, {21, 22, 23, 24, 25}},
        {"above, later", 40, 3, {24, 25, 26, 27, 28}},
        {"above, with the time before", 40, -3, {18, 19, 20, 21, 22}},
        {"in the window", 20, 0, {16, 17, 18, 19, 20}},
        {"leaving the window", 34, 0, {21, 22, 23, 24, 25}},
    };
    drive.write(parid::trace_trigger_parid, parid::function_block_user_i4_variable1);
    drive.write(parid::trace_trigger_threshold, 18);
    drive.write(parid::trace_trigger_window, 2);
    for (const Case& c : cases) {
        SCOPED_TRACE(c.what);
        EXPECT_EQ(drive.write(parid::trace_trigger_event, c.event).error(), 0);
        EXPECT_EQ(drive.write(parid::trace_trigger_delay, c.delay / 64).error(), 0);
        counter() = c.event == 34 ? 15 : 0; // inside the window: it has to be left
        command(start);
        drive.cycle(30);
        EXPECT_EQ(status(), 1U);
        EXPECT_TRUE(drive.status() & drive_status::TRACE_CONDITION);
        EXPECT_EQ(upload(), c.samples);
        EXPECT_EQ(header.delay, static_cast<float>(c.delay / 64));
        EXPECT_EQ(header.bytes_before_trigger, c.delay < 0 ? 12U : 0U);
    }
}

TEST_F(Trace, AnEarlyTriggerShortensTheTimeBefore)
{
    drive.write(parid::trace_trigger_parid, parid::function_block_user_i4_variable1);
    drive.write(parid::trace_trigger_event, 40);
    drive.write(parid::trace_trigger_threshold, 2);
    drive.write(parid::trace_trigger_delay, -100); // at most all samples but one
    counter() = 0;
    command(start);
    drive.cycle(30);
    EXPECT_EQ(upload(), (Samples{1, 2, 3, 4, 5}));
    // The trigger fires at 3 with only the samples 1 and 2 before it, so the header reports two
    // cycles and not the four that five samples would permit.
    EXPECT_EQ(header.delay, -2.0F / 64);
}

TEST_F(Trace, StartsAndTriggersWithTheFrame)
{
    drive.write(parid::trace_trigger_parid, parid::function_block_user_i4_variable1);
    drive.write(parid::trace_trigger_event, 40);
    drive.write(parid::trace_trigger_threshold, 10);
    counter() = 0;
    command(arm);
    // A reference into the cyclic output, so each assignment below changes what the next cycle
    // sends. Adding a bit to idle keeps the others as they were.
    uint8_t& frame = drive.output().request.command;
    const uint8_t idle = frame;
    drive.cycle(20);
    EXPECT_FALSE(drive.status() & drive_status::TRACE_CONDITION); // has not started
    frame = idle | cyclic_command::trace_start;
    drive.cycle();
    frame = idle;
    drive.cycle(5);
    EXPECT_TRUE(drive.status() & drive_status::TRACE_CONDITION); // shown, but nothing is recorded yet
    // The counter stands at 27, far above 10, yet nothing has fired: it was already past the
    // threshold when the trace started, and event 40 needs it to rise past it.
    EXPECT_EQ(drive.axis().trace.status, trace_status::waiting_for_trigger);
    counter() = 100;
    frame = idle | cyclic_command::trace_trigger;
    drive.cycle();
    frame = idle;
    drive.cycle(5);
    EXPECT_EQ(upload(), (Samples{101, 102, 103, 104, 105}));

    // Waiting for the frame already counts as recording, so another start is refused. A stop
    // before the first sample leaves a header without samples.
    command(start_with_frame);
    EXPECT_EQ(status(), 20U);
    EXPECT_EQ(command(start), error::trace_start_while_recording);
    command(stop);
    EXPECT_EQ(upload(), Samples{});
}

TEST_F(Trace, KeepsWhatItHasWhenStopped)
{
    drive.write(parid::trace_recording_time, 100);
    counter() = 0;
    command(start);
    drive.cycle(2);
    EXPECT_EQ(drive.read(parid::trace_data).error(), error::trace_upload_while_recording);
    EXPECT_EQ(drive.write(parid::trace_data_index, 1).error(), error::trace_setup_while_recording);
    command(stop);
    EXPECT_EQ(upload(), (Samples{1, 2, 3, 4, 5}));
}

TEST_F(Trace, HoldsAsManySamplesAsFit)
{
    for (int channel = 0; channel < 10; channel++) {
        drive.write(parid::trace_data_index, channel);
        drive.write(parid::trace_data_parid, parid::function_block_user_i4_variable1);
    }
    // 1000 s would be 64000 samples. Ten channels of four bytes take 40 bytes per sample, and the
    // recording ends by itself once it holds 819 of them, before the cycles below have run out.
    drive.write(parid::trace_recording_time, 1000);
    command(start);
    drive.cycle(1000);
    EXPECT_EQ(status(), 1U);
    EXPECT_EQ(drive.read(parid::trace_data).u4(), 60U + 819 * 40);
}

TEST_F(Trace, ReadsOnlyAddressesOfTheAxisAndTheModule)
{
    static int32_t foreign = 7;
    const auto address = [](const void* place) {
        return static_cast<double>(reinterpret_cast<uintptr_t>(place));
    };
    drive.write(parid::trace_data_type, 4);
    // A variable outside the axis, a four-byte value whose last two bytes would lie past the end
    // of the axis, and an address near zero.
    for (double refused : {address(&foreign), address(&drive.axis() + 1) - 2, 4.0})
        EXPECT_EQ(drive.write(parid::trace_data_address, refused).error(), error::value_not_allowed);
    EXPECT_EQ(drive.write(parid::trace_data_address, address(&counter())).error(), 0);
    counter() = 0;
    command(start);
    drive.cycle(5);
    EXPECT_EQ(upload(), (Samples{1, 2, 3, 4, 5}));
    // A channel given by its address shows this value in the header in place of a parameter
    // number.
    EXPECT_EQ(header.channels[0].par_id, 0xFFDC);
    EXPECT_EQ(drive.write(parid::trace_max_length, 100).error(), error::parameter_read_only);
}

} // namespace
