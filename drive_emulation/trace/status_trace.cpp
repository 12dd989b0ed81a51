#include "trace/status_trace.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "state/axis_state.h"

namespace drive_emulation
{

namespace
{

// --- Sampling ---

/// A channel is needed to sample anything; without one the block holds its header only.
uint32_t words_per_sample(const status_trace& trace) { return std::max(trace.channels, 1U); }

bool is_sampling_instant(status_trace& trace)
{
    if (--trace.countdown > 0)
        return false;
    trace.countdown = trace.sampling_cycles;
    return true;
}

void take_sample(status_trace& trace)
{
    for (uint32_t k = 0; k < trace.channels; k++)
        trace.buffer[trace.write_word + k] = *trace.sources[k];
    trace.write_word += words_per_sample(trace);
    if (trace.write_word >= trace.ring_words)
        trace.write_word = 0;
    trace.samples_taken++;
}

/// Where the last `samples` samples begin in the ring.
uint32_t start_of_last(const status_trace& trace, int32_t samples)
{
    const uint32_t words = static_cast<uint32_t>(samples) * words_per_sample(trace);
    return trace.write_word >= words ? trace.write_word - words : trace.write_word + trace.ring_words - words;
}

void status_trace_end_fct(pxc_axis&) {}

void finish(status_trace& trace, int32_t samples)
{
    const int32_t steps = std::max(samples - 1, 0);
    trace.status = trace_status::idle;
    trace.state_function = status_trace_end_fct;
    trace.header.samples = static_cast<uint32_t>(samples);
    trace.header.first_sample_time =
        pxc.sys_time - static_cast<uint32_t>(steps * trace.sampling_cycles) * pxc.tc_cycle_time_us;
}

// --- Trigger ---

float trigger_value(const status_trace& trace)
{
    const uint32_t raw = *trace.trigger_source;
    switch (static_cast<parid_type>(trace.trigger_type)) {
    case parid_type::i8:
    case parid_type::i16:
    case parid_type::i32: return static_cast<float>(static_cast<int32_t>(raw));
    case parid_type::f32: return std::bit_cast<float>(raw);
    default: return static_cast<float>(raw);
    }
}

bool holds(const status_trace& trace)
{
    using kind = trace_condition::kind;
    if (trace.condition.condition <= kind::always)
        return trace.condition.condition == kind::always;
    const float value = trigger_value(trace);
    const bool above = value > trace.threshold + trace.window;
    const bool below = value < trace.threshold - trace.window;
    switch (trace.condition.condition) {
    case kind::in_window: return value == value && !above && !below;
    case kind::out_of_window: return above || below;
    case kind::above_window: return above;
    default: return below;
    }
}

/// An entry condition waits until it does not hold, and is a plain one from then on.
bool condition_fires(status_trace& trace)
{
    const bool now = holds(trace);
    if (!trace.condition.at_entry)
        return now;
    trace.condition.at_entry = now;
    return false;
}

bool check_event_state(pxc_axis& axis)
{
    status_trace& trace = axis.trace;
    bool triggered = false;
    if (condition_fires(trace)) {
        trace.trace_bit = drive_status::TRACE_CONDITION;
        triggered = !trace.arms_only;
        if (trace.arms_only)
            trace.condition = {trace_condition::kind::never, false};
        trace.arms_only = false;
    }
    if (axis.frames.command & cyclic_command::trace_trigger) {
        trace.trace_bit = drive_status::TRACE_CONDITION;
        triggered = true;
    }
    return triggered;
}

// --- States ---

void enter(pxc_axis& axis, trace_status status, void (*function)(pxc_axis& axis))
{
    axis.trace.status = status;
    axis.trace.state_function = function;
    function(axis);
}

void status_trace_trace_fct(pxc_axis& axis)
{
    status_trace& trace = axis.trace;
    if (!is_sampling_instant(trace))
        return;
    take_sample(trace);
    if (--trace.samples_left == 0)
        finish(trace, trace.samples_taken);
}

void status_trace_verz_fct(pxc_axis& axis)
{
    status_trace& trace = axis.trace;
    if (!is_sampling_instant(trace) || --trace.delay_samples > 0)
        return;
    trace.status = trace_status::recording;
    trace.state_function = status_trace_trace_fct;
}

void status_trace_trigg_fct(pxc_axis& axis)
{
    if (!check_event_state(axis))
        is_sampling_instant(axis.trace); // keeps the rhythm
    else if (axis.trace.delay_samples == 0)
        enter(axis, trace_status::recording, status_trace_trace_fct);
    else
        enter(axis, trace_status::delay, status_trace_verz_fct);
}

void status_trace_rest_fct(pxc_axis& axis)
{
    status_trace& trace = axis.trace;
    if (!is_sampling_instant(trace))
        return;
    take_sample(trace);
    if (--trace.samples_left == 0)
        finish(trace, std::min(trace.samples_taken, trace.total_samples));
}

/// The part before the trigger is what has been taken of it by now.
void close_part_before_trigger(status_trace& trace)
{
    const int32_t taken = std::min(trace.samples_taken, trace.samples_before_trigger);
    trace.header.delay = -static_cast<float>(taken) * trace.header.sampling_time;
    trace.header.bytes_before_trigger =
        static_cast<uint32_t>(taken) * trace.channels * static_cast<uint32_t>(sizeof(uint32_t));
    trace.start_word = start_of_last(trace, taken);
}

void status_trace_ring_fct(pxc_axis& axis)
{
    status_trace& trace = axis.trace;
    if (check_event_state(axis)) {
        close_part_before_trigger(trace);
        enter(axis, trace_status::recording_after_trigger, status_trace_rest_fct);
        return;
    }
    if (!is_sampling_instant(trace))
        return;
    if (trace.samples_taken < trace.samples_before_trigger)
        trace.samples_left--;
    take_sample(trace);
}

void status_trace_start_sync0_fct(pxc_axis& axis)
{
    if (axis.trace.samples_before_trigger == 0)
        enter(axis, trace_status::waiting_for_trigger, status_trace_trigg_fct);
    else
        enter(axis, trace_status::recording_before_trigger, status_trace_ring_fct);
}

void status_trace_start_wait_fct(pxc_axis& axis)
{
    if (axis.frames.command & cyclic_command::trace_start)
        status_trace_start_sync0_fct(axis);
}

// --- Start ---

void collect_channels(status_trace& trace)
{
    trace.channels = 0;
    while (trace.channels < trace_channels && trace.sources[trace.channels] != nullptr)
        trace.channels++;
}

void set_sampling(status_trace& trace)
{
    const int32_t room = static_cast<int32_t>(std::size(trace.buffer) / words_per_sample(trace));
    trace.sampling_cycles = std::max(truncate(trace.sampling_time * pxc.inv_tc_cycle_time + 0.5F), 1);
    const float sampling_time = static_cast<float>(trace.sampling_cycles) * pxc.tc_cycle_time;
    trace.total_samples = std::clamp(truncate(trace.recording_time / sampling_time + 0.5F), 1, room);
    trace.ring_words = static_cast<uint32_t>(room) * words_per_sample(trace);
    trace.header.sampling_time = sampling_time;
}

/// A trigger that comes at once leaves no delay to wait for.
void set_delay(status_trace& trace, bool triggers_at_once)
{
    const int32_t samples = triggers_at_once ? 0 : truncate(trace.delay / trace.header.sampling_time);
    trace.delay_samples = std::max(samples, 0);
    trace.samples_before_trigger =
        samples < 0 ? std::min(-std::max(samples, -INT32_MAX), trace.total_samples - 1) : 0;
    trace.header.delay =
        static_cast<float>(trace.delay_samples - trace.samples_before_trigger) * trace.header.sampling_time;
}

} // namespace

void init_trac_first(pxc_axis& axis)
{
    status_trace& trace = axis.trace;
    trace.status = trace_status::idle;
    trace.state_function = status_trace_end_fct;
    trace.max_length = trace_buffer_bytes;
    trace.trigger_source = reinterpret_cast<const uint32_t*>(&zero_i4);
}

void start_trace(pxc_axis& axis, bool with_frame, bool arms_only)
{
    status_trace& trace = axis.trace;
    const bool has_condition =
        trace.trigger_par_id != 0 && trace.configured.condition != trace_condition::kind::never;
    const bool triggers_at_once = !has_condition && !arms_only;
    if (has_condition)
        trace.condition = trace.configured;
    else
        trace.condition = {triggers_at_once ? trace_condition::kind::always : trace_condition::kind::never,
                           false};
    trace.arms_only = has_condition && arms_only;

    collect_channels(trace);
    set_sampling(trace);
    set_delay(trace, triggers_at_once);
    trace.trace_bit = 0;
    trace.countdown = 1;
    trace.samples_left = trace.total_samples;
    trace.samples_taken = 0;
    trace.write_word = trace.start_word = 0;
    trace.header.samples = trace.header.bytes_before_trigger = 0;
    trace.status = trace_status::started;
    trace.state_function = with_frame ? status_trace_start_wait_fct : status_trace_start_sync0_fct;
}

void stop_trace(pxc_axis& axis)
{
    status_trace& trace = axis.trace;
    if (trace.status == trace_status::idle)
        return;
    int32_t samples = trace.total_samples;
    if (trace.status == trace_status::recording_after_trigger)
        samples -= trace.samples_left;
    samples = std::min(trace.samples_taken, samples);
    trace.start_word = start_of_last(trace, samples);
    finish(trace, samples);
}

} // namespace drive_emulation
