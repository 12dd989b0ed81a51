/*
 * Builds binary trace files in memory, converts them to text and compares the rows. add() appends
 * a recording to the names, the recordings and the trace record, and rows() puts header, names and
 * recordings together in that order, runs the conversion and reads the written file back. All
 * recordings have to be added before rows(), which may then be called again with another format.
 */
#include "files.h"
#include "managed_drive.h"
#include "network/trace/trace_data.h"
#include "network/trace/trace_file.h"
#include "network/trace/trace_text_export.h"

#include <gtest/gtest.h>
#include <sstream>
#include <string>

using namespace nc_manager;

namespace
{

/// What a recorder sends.
struct Recording
{
    uint32_t samples;
    float sampling_time;
    uint32_t reserved = 0;
    uint32_t first_sample_time;
    uint32_t bytes_before_trigger = 0;
    struct
    {
        uint16_t par_id;
        uint8_t type;
        uint8_t reserved;
    } channel[10] = {};
};
// The struct is copied byte by byte in front of the samples: five fields of 4 bytes and ten
// channels of 4 bytes make 60. Padding would shift what follows.
static_assert(sizeof(Recording) == 60);

template <class T>
std::string bytes_of(const T& value)
{
    // The length is given because the bytes may contain zeros, at which a plain C string would
    // end.
    return {reinterpret_cast<const char*>(&value), sizeof value};
}

struct TraceTextFile : testing::Test
{
    ManagedDrive drive;
    multi_axis_trace trace{};
    std::string names;
    std::string recordings;

    TraceTextFile()
    {
        drive.manager.files = {1, FileCreate, FileOpen, FileClose, FileRead, FileWrite, FileCopy, FileDelete};
        std::strcpy(trace.save.name, "trace");
        std::strcpy(trace.save.device, "USER");
        trace.save.storage_kind = storage_kind::file;
    }

    void add(const char* name, const Recording& recording, const std::string& samples)
    {
        recording_name slot{};
        std::strcpy(slot.text, name);
        names += bytes_of(slot);
        // The data length covers the head too: two samples of 4 bytes give 60 + 8 = 68.
        const std::string data = bytes_of(recording) + samples;
        recordings += data;
        trace.record[trace.record_count++] = {.object = &drive.module_object,
                                              .channel_count = 1,
                                              .data_length = static_cast<uint32_t>(data.size())};
    }

    /// The lines behind the titles, without their ends.
    std::vector<std::string> rows(uint16_t format)
    {
        trace.save.format = format;
        // The names count as part of the head, so this length is also where the first recording
        // begins.
        const auto head_length = static_cast<uint16_t>(sizeof(trace_file_header) + names.size());
        const std::string all = bytes_of(make_trace_header(drive.manager, trace_file_header::multi_axis,
                                                           trace.record_count, head_length)) +
                                names + recordings;
        const Failed failed = mutrc_convert_bin_to_text_file(
            drive.manager, trace, {reinterpret_cast<const uint8_t*>(all.data()), all.size()});
        EXPECT_FALSE(failed) << trace.error.number;
        std::istringstream text(
            drive.plc.files().read(format == trace_format::csv ? "trace.csv" : "trace.txt"));
        std::vector<std::string> result;
        // Titles start with '%'. getline removes the line feed and substr the one character before
        // it.
        for (std::string line; std::getline(text, line);)
            if (line[0] != '%')
                result.push_back(line.substr(0, line.size() - 1));
        return result;
    }
};

std::string numbers(std::initializer_list<int32_t> values)
{
    std::string data;
    for (const int32_t value : values)
        data += bytes_of(value);
    return data;
}

using Rows = std::vector<std::string>;

TEST_F(TraceTextFile, PutsRecordingsOfDifferentLengthSideBySide)
{
    add("one", {.samples = 2, .sampling_time = 0.5f, .first_sample_time = 1000000, .channel = {{7, 4}}},
        numbers({1, -2}));
    add("two", {.samples = 3, .sampling_time = 0.25f, .first_sample_time = 1100000, .channel = {{8, 7}}},
        numbers({3, 4, 5}));
    // Times count from the first sample of "one". "two" starts 1100000 - 1000000 microseconds
    // later, at 0.1 s, and goes on in steps of 0.25 s. "one" has no third sample, so blanks fill
    // its columns and keep the others in place.
    EXPECT_EQ(rows(trace_format::csv), (Rows{"0.000000,1.0,0.100000,3.0,", "0.500000,-2.0,0.350000,4.0,",
                                             "       ,       ,0.600000,5.0,"}));
    EXPECT_EQ(rows(trace_format::chart_text),
              (Rows{"0.000000 \t 1.0 \t0.100000 \t 3.0 ", "0.500000 \t -2.0 \t0.350000 \t 4.0 ",
                    "       \t       \t0.600000 \t 5.0 "}));
}

/// The first sample of the others may come before that of the reference, and the clock may wrap in between.
TEST_F(TraceTextFile, CountsTheTimeFromTheTrigger)
{
    // A sample has 4 + 8 = 12 bytes, so 24 bytes before the trigger are two samples and the times
    // start at -0.002 s.
    add("one",
        {.samples = 3,
         .sampling_time = 0.001f,
         .first_sample_time = 1000,
         .bytes_before_trigger = 2 * 12,
         .channel = {{7, 4}, {9, 17}}},
        numbers({1}) + bytes_of(0.5) + numbers({2}) + bytes_of(1.5) + numbers({3}) + bytes_of(2.5));
    // The clock stands 1000 before its wrap and the reference starts 1000 after it. Taken as a
    // signed 32-bit difference that is -2000 microseconds, which added to the start of the
    // reference at -0.002 s gives -0.004 s.
    add("two", {.samples = 1, .sampling_time = 0.001f, .first_sample_time = 0u - 1000, .channel = {{8, 4}}},
        numbers({9}));
    EXPECT_EQ(rows(trace_format::csv), (Rows{"-0.002000,1.0,-0.002000,0.5000000000000000,-0.004000,9.0,",
                                             "-0.001000,2.0,-0.001000,1.5000000000000000,       ,       ,",
                                             "0.000000,3.0,0.000000,2.5000000000000000,       ,       ,"}));
}

TEST_F(TraceTextFile, DoesNotBelieveTheDrive)
{
    add("one",
        {.samples = 0xFFFFFFFF, .sampling_time = 1e30f, .bytes_before_trigger = 99, .channel = {{7, 4}}},
        numbers({1}));
    add("two", {.samples = 5, .bytes_before_trigger = 99}, "");
    // Four bytes of samples give one row, whatever the sample count claims. The 99 bytes before
    // the trigger exceed the data and do not move the time from 0. "two" names no channel and adds
    // no column.
    EXPECT_EQ(rows(trace_format::csv), (Rows{"0.000000,1.0,"}));
}

} // namespace
