/*
 * Converts the binary form of a trace into a text file in which every channel has a time and a
 * value column. The image is walked once to find the longest recording and the trigger time, once
 * for the titles and once more for each row, always in the same order, so that titles and columns
 * match. Recordings are read in place, and their headers are checked against the length received.
 * A write error is kept in the trace's error entry, which stops further output, and the file is
 * closed in the end.
 */
#include "network/trace/trace_text_export.h"

#include "core/state/packed_date.h"
#include "network/trace/recorder.h"
#include "network/trace/trace_data.h"
#include "network/trace/trace_file.h"
#include "network/transfer/nc_files.h"

#include <algorithm>
#include <cmath>
#include <cstdarg>
#include <cstdio>
#include <cstring>

namespace nc_manager
{
namespace
{

/// Start of what a recorder sends; the samples follow.
struct recording_header
{
    // The first channel without a ParID ends the list; later entries are not looked at.
    struct channel
    {
        uint16_t par_id; ///< 0 = none
        uint8_t type;
        uint8_t reserved;
    };
    uint32_t samples;
    float sampling_time; ///< s
    uint32_t reserved_8;
    uint32_t first_sample_time; ///< µs
    uint32_t bytes_before_trigger;
    channel channels[recorder_channels];
};
// The fields before the channels take 20 bytes and a channel takes 4, so 60 bytes mean ten
// channels. The layout must match what the drive sends, as it is copied byte by byte.
static_assert(sizeof(recording_header) == 60);

constexpr uint8_t double_type = 17;

// Types other than double take 4 bytes, unknown ones included. This must agree with what
// `ParIdTrace_GetParDatString` reads, or the channels behind would be read from the wrong place.
size_t value_size(uint8_t type) { return type == double_type ? 8 : 4; }

/// A recording that has been checked against its length: the drive's numbers are not believed.
struct recording
{
    recording_header head{};
    const uint8_t* values = nullptr;
    unsigned channels = 0;
    uint32_t sample_size = 0;
    uint32_t samples = 0;

    // Data shorter than the header leave a recording without channels and samples, which gives
    // neither titles nor cells.
    recording(const uint8_t* data, uint32_t length)
    {
        if (length < sizeof head)
            return;
        std::memcpy(&head, data, sizeof head);
        values = data + sizeof head;
        // Adds up the values of one sample; afterwards `channels` is the number of channels in
        // use.
        while (channels < recorder_channels && head.channels[channels].par_id != 0)
            sample_size += static_cast<uint32_t>(value_size(head.channels[channels++].type));
        // Takes only samples that have really arrived. With 460 bytes and 8 bytes per sample, (460
        // - 60) / 8 = 50 samples are used even if the header says 1000. A sample size of 0 must
        // not be divided by.
        if (sample_size != 0)
            samples = std::min<uint32_t>(head.samples, (length - sizeof head) / sample_size);
    }
};

/// The recordings of a trace, with their names and a common time that is 0 at the trigger.
class recordings
{
public:
    recordings(multi_axis_trace& trace, std::span<const uint8_t> data) : trace_(trace), data_(data)
    {
        // The trigger stands in the last recording, if its recorder has channels, else in the first.
        for_each([&](const recording& recorded, const char*, const mutrc_obj_rec&) {
            if (recorded.head.samples != 0)
                row_count_ = std::max(row_count_, recorded.samples);
            if (!has_reference_ || trace_.trigger.channel_count != 0)
                set_reference(recorded);
        });
    }

    // Length of the longest recording; shorter ones are filled with blanks.
    uint32_t row_count() const { return row_count_; }

    // Seconds from the trigger to a sample, negative before it. If recording starts at 500 µs, the
    // trigger is at 2500 µs and the sampling time is 0.0004 s, sample 5 gets -0.002 + 0.002 = 0.
    double time(const recording& recorded, uint32_t sample) const
    {
        // The signed difference stays right when the 32-bit µs counter wraps between the two
        // times, as long as they are less than about 35 minutes apart.
        const auto later = static_cast<int32_t>(recorded.head.first_sample_time - trigger_time_);
        return later / 1e6 + static_cast<double>(recorded.head.sampling_time) * sample;
    }

    /// `visit(recording, name, recorder)`
    template <typename Visit>
    void for_each(Visit visit) const
    {
        // Copied instead of read through a pointer, as the bytes need not be aligned for the type.
        // The length leads past header and names to the first recording.
        uint16_t head_length = 0;
        std::memcpy(&head_length, data_.data() + offsetof(trace_file_header, header_length),
                    sizeof head_length);
        const uint8_t* next = data_.data() + head_length;
        auto* name = reinterpret_cast<const recording_name*>(data_.data() + sizeof(trace_file_header));
        // Relies on the image having been filled in this order, with `data_length` bytes per
        // recorder and one name each. A changed `data_length` would shift the recordings that
        // follow.
        for_all_recordings(trace_, [&](const mutrc_obj_rec& recorder) {
            visit(recording(next, recorder.data_length), name->text, recorder);
            next += recorder.data_length;
            ++name;
        });
    }

    /// Returns the axis of a column: a virtual axis has its recorder in common with the real one. When the configuration has
    /// changed since the start, only the name of the recording is left.
    const char* axis_name(const global_block& manager, const mutrc_obj_rec& recorder, unsigned column,
                          uint16_t par_id, const char* recording_name) const
    {
        for (const mutrc_channel& channel : trace_.config.channel) {
            // The order of the conditions matters: `column` is counted down only for channels of
            // this recorder. If channels 0 and 2 belong to it, column 1 passes over 0, ignores 1
            // and ends at 2.
            if (channel.user_structure == nullptr || channel.par_id == 0 ||
                ptr_trace_obj_list_for_nc_object(manager, channel.user_structure) != recorder.object ||
                column-- != 0)
                continue;
            const char* const name = channel.user_structure->name;
            // A different ParID shows that the configuration no longer fits the recording, so the
            // axis found may be the wrong one.
            return channel.par_id == par_id && name[0] != '\0' ? name : recording_name;
        }
        return recording_name;
    }

private:
    // Computes the trigger time as the start of the recording plus the duration of the samples
    // before the trigger. 8000 bytes at 8 bytes per sample are 1000 samples, at 400 µs thus 400000
    // µs.
    void set_reference(const recording& recorded)
    {
        const uint32_t before =
            recorded.sample_size != 0 ? recorded.head.bytes_before_trigger / recorded.sample_size : 0;
        // Rounded because 0.0004 as a float is slightly less and would become 399 µs, which over
        // 1000 samples puts the trigger 1 ms off.
        const double sampling_us = std::round(static_cast<double>(recorded.head.sampling_time) * 1e6);
        has_reference_ = true;
        trigger_time_ = recorded.head.first_sample_time;
        // Keeps out values that do not fit the conversion, including NaN, which fails both
        // comparisons. The start of the recording then counts as the trigger.
        if (sampling_us >= 0 && sampling_us <= UINT32_MAX)
            trigger_time_ += before * static_cast<uint32_t>(sampling_us);
    }

    multi_axis_trace& trace_;
    std::span<const uint8_t> data_;
    bool has_reference_ = false;
    uint32_t trigger_time_ = 0;
    uint32_t row_count_ = 0;
};

/// Writes texts into the file; after an error nothing more.
struct text_file
{
    const global_block& manager;
    nc_err_rec& error;
    nc_file* file = nullptr;

    void write(const char* text)
    {
        if (error.number == 0)
            nc_file_write_buffered(manager, *file, text, static_cast<uint32_t>(std::strlen(text)), error);
    }

    // Texts of 300 characters or more are cut off, so long lines are put together from several
    // calls.
    __attribute__((format(printf, 2, 3))) void print(const char* format, ...)
    {
        char text[300];
        va_list arguments;
        va_start(arguments, format);
        std::vsnprintf(text, sizeof text, format, arguments);
        va_end(arguments);
        write(text);
    }
};

constexpr const char* line_end = "\r\n";

// Writes one title line per channel, in the order in which `write_row` writes the cells. The date
// is that of the conversion and is read once, so that all titles agree.
void write_titles(const recordings& all, bool csv, text_file& out)
{
    const nc_date_time now = nc_get_date_time();
    char date[32];
    std::snprintf(date, sizeof date, "%02u/%02u/%02u, %02u:%02u:%02u", now.month, now.day, now.year % 100,
                  now.hour, now.minute, now.second);
    all.for_each([&](const recording& recorded, const char* name, const mutrc_obj_rec& recorder) {
        for (unsigned i = 0; i < recorded.channels; ++i) {
            const uint16_t par_id = recorded.head.channels[i].par_id;
            out.print("%% TYPE=CHART-DATA-ASCII V=2.0 TITLE=\"%s: ParID=%u, %s\"",
                      all.axis_name(out.manager, recorder, i, par_id, name), par_id, date);
            out.write(" XUNIT=\"time/s\" YUNIT=\" \" FORMULA=\"DO_NOT_CHANGE_ORIGINAL_DATA\"");
            out.print(" ROWS=%lu COLS=2 %s%s", static_cast<unsigned long>(recorded.samples),
                      csv ? "COLSEP=\"COMMA\" ," : "", line_end);
        }
    });
}

/// Time and value of one channel; a recording that has ended leaves blanks.
struct cell
{
    char time[40];
    // The largest double has 309 digits before the point; with sign, point, 16 decimals and
    // terminator that makes 328 characters, which fit.
    char value[longest_value_text];
};

// In CSV a comma follows both time and value, so a row ends with a comma. Otherwise a tab stands
// between time and value and in front of each pair but the first.
void write_cell(const cell& pair, bool csv, bool first, text_file& out)
{
    if (!csv && !first)
        out.write("\t");
    out.write(pair.time);
    out.write(csv ? "," : " \t ");
    out.write(pair.value);
    out.write(csv ? "," : " ");
}

void write_row(const recordings& all, uint32_t row, bool csv, text_file& out)
{
    // Kept across the recordings, since only the first cell of the whole row goes without a
    // leading tab.
    bool first = true;
    all.for_each([&](const recording& recorded, const char*, const mutrc_obj_rec&) {
        // A sample holds the values of its channels one after another. With a 4-byte and an 8-byte
        // channel, row 3 begins at byte 36 and its second value at byte 40.
        const uint8_t* value = recorded.values + recorded.sample_size * row;
        for (unsigned i = 0; i < recorded.channels; ++i) {
            cell pair;
            const uint8_t type = recorded.head.channels[i].type;
            if (row < recorded.samples) {
                std::snprintf(pair.time, sizeof pair.time, "%.6f", all.time(recorded, row));
                ParIdTrace_GetParDatString(pair.value, type, value);
                value += value_size(type);
            } else {
                // A recording that has ended still gets its cells, or the columns of the
                // recordings behind it would move to the left.
                std::strcpy(pair.time, csv ? "       " : "      ");
                std::strcpy(pair.value, csv ? "       " : "     ");
            }
            write_cell(pair, csv, first, out);
            first = false;
        }
    });
    out.write(line_end);
}

// Copies the value, because behind a 4-byte value a double may stand at an address that is not
// aligned for it.
template <typename T>
T load(const void* value)
{
    T result;
    std::memcpy(&result, value, sizeof result);
    return result;
}

} // namespace

// Types 1 to 4 are read as signed and 5 to 7 as unsigned 32-bit numbers, 8 as float and 17 as
// double. Integers get `.0` appended, so -5 becomes `-5.0` and the columns hold real numbers
// throughout.
void ParIdTrace_GetParDatString(char (&text)[longest_value_text], uint8_t type, const void* value)
{
    constexpr uint8_t first_signed = 1, last_signed = 4, last_unsigned = 7, real_type = 8;
    if (type >= first_signed && type <= last_signed)
        std::snprintf(text, sizeof text, "%ld.0", static_cast<long>(load<int32_t>(value)));
    else if (type > last_signed && type <= last_unsigned)
        std::snprintf(text, sizeof text, "%lu.0", static_cast<unsigned long>(load<uint32_t>(value)));
    else if (type == real_type)
        std::snprintf(text, sizeof text, "%.16f", static_cast<double>(load<float>(value)));
    else if (type == double_type)
        std::snprintf(text, sizeof text, "%.16f", load<double>(value));
    else
        std::strcpy(text, "000000");
}

// Needs the complete image, header and names included. If the file cannot be created it returns at
// once, as there is nothing to close.
Failed mutrc_convert_bin_to_text_file(const global_block& manager, multi_axis_trace& trace,
                                      std::span<const uint8_t> data)
{
    const bool csv = trace.save.format == trace_format::csv;
    const save_names names(trace.save);
    text_file out{manager, trace.error};
    if (nc_file_create_new_file(manager,
                                {.device = names.device,
                                 .name = names.name,
                                 .extension = csv ? ".csv" : ".txt",
                                 .dated = trace.save.storage_kind == storage_kind::dated_file},
                                out.file, trace.error))
        return true;
    const recordings all(trace, data);
    write_titles(all, csv, out);
    // Ends at the first write error instead of formatting the remaining rows for nothing.
    for (uint32_t row = 0; row < all.row_count() && trace.error.number == 0; ++row)
        write_row(all, row, csv, out);
    // Also reached after an error, so that the file does not stay open.
    return nc_file_close(manager, out.file, trace.error);
}

} // namespace nc_manager
