#pragma once
// The status trace of an axis, with its buffer.

#include <cstdint>

namespace drive_emulation
{

struct pxc_axis;

inline constexpr uint32_t trace_channels = 10;
inline constexpr uint32_t trace_buffer_bytes = 32768;

/// What the trace is doing, as parameter 129 shows it.
enum class trace_status : uint32_t
{
    idle = 1, ///< the data are complete, parameters can be written
    recording = 2,
    waiting_for_trigger = 3,
    recording_before_trigger = 4,
    recording_after_trigger = 5, ///< behind a part from before the trigger
    delay = 6,                   ///< between trigger and recording
    started = 20,
};

/// What the block begins with (parameter 1100); the samples follow, oldest first, 32 bits for each channel.
struct trace_header
{
    struct channel
    {
        uint16_t par_id; ///< 0 = none
        uint8_t type;
        uint8_t reserved;
    };
    uint32_t samples;
    float sampling_time;        ///< s
    float delay;                ///< s; negative: part before the trigger
    uint32_t first_sample_time; ///< us, system time
    uint32_t bytes_before_trigger;
    channel channels[trace_channels];
};
static_assert(sizeof(trace_header) == 60);

/// A condition on one value. With "entry" it first has to be false.
struct trace_condition
{
    enum class kind : uint8_t
    {
        never,
        always,
        in_window,
        out_of_window,
        above_window,
        below_window,
    };
    kind condition;
    bool at_entry;
};

struct status_trace
{
    uint32_t trace_bit; ///< 0 or 64, part of the status word: the trigger has come
    trace_status status;
    void (*state_function)(pxc_axis& axis);

    // Parameters
    uint32_t trigger_par_id;
    uint32_t trigger_event;
    float threshold;
    float window;
    uint32_t channel_index; ///< the channel that the channel parameters write
    uint32_t data_type;     ///< of addresses
    float recording_time;   ///< s
    float sampling_time;
    float delay;
    uint32_t max_length; ///< bytes
    trace_condition configured;
    const uint32_t* trigger_source;
    uint32_t trigger_type; ///< parid_type
    const uint32_t* sources[trace_channels];

    // The running trace
    trace_condition condition;
    bool arms_only; ///< the condition only shows its bit; the frame's trigger bit starts the recording
    int32_t sampling_cycles;
    int32_t countdown; ///< cycles to the next sample
    int32_t delay_samples;
    int32_t samples_before_trigger; ///< wanted
    int32_t total_samples;
    int32_t samples_left;
    int32_t samples_taken;
    uint32_t channels;
    uint32_t ring_words;
    uint32_t write_word;
    uint32_t start_word; ///< of the oldest sample

    bool uploads_end; ///< the upload has reached the part behind the wrap
    trace_header header;
    uint32_t buffer[trace_buffer_bytes / sizeof(uint32_t)];
};

} // namespace drive_emulation
