/*
 * Carries out the commands of a multi-axis trace in the idle task: start, stop, status, upload,
 * and loading or saving the configuration. A start reserves the recorders, configures all of them,
 * then arms them, and leaves the common start to the NC cycle through `network_command`. Flags in
 * the trace make the NC cycle come back with status and stop commands. Each recorder is given back
 * as soon as it has ended or fails to answer, and after the last one the upload can follow by
 * itself.
 */
#include "network/trace/multi_axis_trace.h"

#include "core/commands/module_commands.h"
#include "core/state/error_entry.h"
#include "core/state/idle_task.h"
#include "core/state/object_search.h"
#include "error_numbers.h"
#include "network/trace/recorder.h"
#include "network/trace/trace_commands.h"
#include "network/trace/trace_configuration.h"
#include "network/trace/trace_data.h"
#include "parameter_ids.h"
#include "publish.h"

#include <algorithm>

namespace nc_manager
{
namespace
{

// --- Start

void add_data_points(const global_block& manager, const multi_axis_trace& trace,
                     const mutrc_obj_rec& recorder, parameter_list& list)
{
    // Indices count per recorder, in the order of the trace's channels. If channels 0, 1 and 2
    // belong to axes A, B and A, the recorder of A gets indices 0 and 1 and that of B gets index
    // 0. A recorder that only holds the trigger gets index 0 with parameter 0.
    uint16_t used = 0;
    for (const mutrc_channel& channel : trace.config.channel) {
        if (channel.par_id == 0 ||
            ptr_trace_obj_list_for_nc_object(manager, channel.user_structure) != recorder.object)
            continue;
        list.add(parid::trace_data_index, used++);
        list.add(parid::trace_data_parid, channel.par_id);
    }
    if (used < recorder_channels) {
        list.add(parid::trace_data_index, used);
        list.add(parid::trace_data_parid, uint16_t{0});
    }
}

Failed mutrc_transfer_config_trace_obj(global_block& manager, multi_axis_trace& trace,
                                       const mutrc_obj_rec& recorder)
{
    const mutrc_config& config = trace.config;
    // Compares addresses, so the recorder has to be passed on by reference; a copy would never
    // count as the trigger.
    const bool triggers = &recorder == &trace.trigger;
    // Only a negative network delay shifts the other recorders. With a trigger delay of 10, a
    // network delay of -2 gives them 8, while +3 leaves them at 10.
    const float delay =
        triggers ? config.trigger_delay : config.trigger_delay + std::min(config.net_trigger_delay, 0.0f);

    parameter_list list;
    list.clear();
    // The recorder is stopped before its configuration changes. No start command is in this list,
    // because no recorder may be armed until all are configured.
    list.add(parid::trace_command, recorder_command::stop);
    add_data_points(manager, trace, recorder, list);
    // The other recorders get zeros instead of keeping a trigger condition from an earlier trace.
    list.add(parid::trace_trigger_parid, triggers ? config.trigger_par_id : uint16_t{0});
    list.add(parid::trace_trigger_event, static_cast<uint8_t>(triggers ? config.trigger_event : 0));
    list.add(parid::trace_trigger_threshold, triggers ? config.threshold : 0.0f);
    list.add(parid::trace_trigger_window, triggers ? config.window : 0.0f);
    list.add(parid::trace_recording_time, config.tracing_time);
    list.add(parid::trace_sampling_time, config.sampling_time);
    list.add(parid::trace_trigger_delay, delay);
    list.add_command(parid::abort_block_read);
    return rzt_init_execute(manager, *recorder.object, trace.error, list);
}

// The trigger's recorder reacts to its own condition unless there are other recorders and the
// network delay is positive. With three others and a delay of 5 it gets the same command as they
// do; with 0 or -5, or without others, it triggers itself.
uint16_t start_command(const multi_axis_trace& trace, const mutrc_obj_rec& recorder)
{
    const bool triggers_itself =
        &recorder == &trace.trigger && (trace.record_count == 0 || !(trace.config.net_trigger_delay > 0));
    return triggers_itself ? recorder_command::start_with_frame
                           : recorder_command::start_and_trigger_with_frame;
}

bool mutrc_transfer_trace_cmd_trace_obj(global_block& manager, multi_axis_trace& trace,
                                        const mutrc_obj_rec& recorder)
{
    if (command_recorder(manager, *recorder.object, trace.error, start_command(trace, recorder)))
        return true;
    mark_recorder_started(*recorder.object);
    return false;
}

/// Calls `step` for one recorder after the other until one fails; answers how many have succeeded.
template <typename Step>
unsigned run_until_failure(global_block& manager, multi_axis_trace& trace, bool& failed, Step step)
{
    unsigned succeeded = 0;
    failed = false;
    for_all_recorders(trace, [&](const mutrc_obj_rec& recorder) {
        // After a failure `step` is not called again and the count stands still. If the third of
        // five fails, the answer is 2, and these are the first two in the order of
        // `for_all_recorders`.
        failed = failed || step(manager, trace, recorder);
        succeeded += !failed;
    });
    return succeeded;
}

void watch_recorders(multi_axis_trace& trace)
{
    // The countdown is set before the flag, because the NC cycle looks at it only while the flag
    // is set.
    trace.poll_countdown = trace.poll_interval;
    trace.flags |= multi_axis_trace::poll_status;
}

/// Recorders that run already are stopped and watched until they have ended.
void rzt_cmd_mutrc_start_error_handling(global_block& manager, multi_axis_trace& trace, unsigned started)
{
    manager.trace_upload_when_finished = 0; // the drives hold no recording, or an old one
    unsigned index = 0;
    for_all_recorders(trace, [&](mutrc_obj_rec& recorder) {
        // Relies on the same order as `run_until_failure`. With `started` = 2 of five, numbers 2
        // to 4 are released, and 0 and 1 keep their locks until they have ended.
        if (index++ >= started)
            release_recorder(manager, recorder, true);
    });
    // Nothing runs, so there is no end to wait for.
    if (started == 0) {
        trace.status = 0;
        return;
    }
    watch_recorders(trace);
    trace.flags |= multi_axis_trace::stop_wanted;
}

void rzt_cmd_mutrc_start(global_block& manager, multi_axis_trace& trace)
{
    // A failure has reserved nothing, so there is nothing to release.
    if (rzt_cmd_mutrc_init_ncman_config(manager, trace, true)) {
        trace.status = 0;
        return;
    }
    // Recorders wait for the start bit: it must not stand in the frames from an earlier trace.
    trace.network_command = multi_axis_trace::clear_bits;
    bool failed = false;
    unsigned started = 0;
    // A failure while configuring leaves `started` at 0, and all recorders are given back at once.
    run_until_failure(manager, trace, failed, mutrc_transfer_config_trace_obj);
    if (!failed)
        started = run_until_failure(manager, trace, failed, mutrc_transfer_trace_cmd_trace_obj);
    if (failed) {
        rzt_cmd_mutrc_start_error_handling(manager, trace, started);
        return;
    }
    // The start bit is requested only after every recorder has accepted its command, so that none
    // misses the common frame.
    watch_recorders(trace);
    trace.network_command = multi_axis_trace::set_start_bit;
}

// --- Watching and stopping

/// The application's trace and that of the diagnostics can stop each other.
multi_axis_trace* active_trace(const global_block& manager)
{
    // The number is the channel plus one, which leaves 0 for "no trace". With the application's
    // object on channel 0, 1 means its trace and any other number that of the diagnostics.
    const nc_object* const object = manager.active_trace == 0 ? nullptr
                                    : manager.active_trace == manager.trace_object->channel + 1
                                        ? manager.trace_object
                                        : manager.diagnostics.trace_object;
    return object != nullptr ? &trace_of(*object) : nullptr;
}

void rzt_cmd_mutrc_stop(global_block& manager, multi_axis_trace& trace)
{
    multi_axis_trace* const active = active_trace(manager);
    if (active == nullptr)
        return;
    // Stops the recorders of the active trace, but errors go to the trace that got the command. A
    // recorder that accepts the stop stays reserved until a status read shows its end; one that
    // fails is given back here.
    for_all_recorders(*active, [&](mutrc_obj_rec& recorder) {
        if (recorder.reserved &&
            command_recorder(manager, *recorder.object, trace.error, recorder_command::stop))
            release_recorder(manager, recorder, true);
    });
}

/// Status of one recorder; one that has ended or doesn't answer any more is given back.
uint8_t read_status(global_block& manager, multi_axis_trace& trace, mutrc_obj_rec& recorder)
{
    const nc_object& object = *recorder.object;
    uint8_t& status = module_structure(object).trace.status;
    // A waiting restart needs the recorder's lock, so the whole trace is asked to stop.
    if (restart_waits(object))
        trace.flags |= multi_axis_trace::stop_wanted;
    // The 0 keeps a silent drive from holding up the trace; the remaining recorders are stopped.
    if (read_recorder_status(manager, object, trace.error, status)) {
        trace.flags |= multi_axis_trace::stop_wanted;
        release_recorder(manager, recorder, true);
        return 0;
    }
    if (status <= recorder_status::finished)
        release_recorder(manager, recorder, false);
    return status;
}

void rzt_cmd_mutrc_read_status(global_block& manager, multi_axis_trace& trace)
{
    uint8_t highest = 0;
    for_all_recorders(trace, [&](mutrc_obj_rec& recorder) {
        if (recorder.reserved)
            highest = std::max(highest, read_status(manager, trace, recorder));
    });
    // The highest status stands for the trace, which therefore runs as long as any reserved
    // recorder does. Statuses of 0 and one above `finished` mean that polling goes on.
    trace.status = highest;
    if (highest > recorder_status::finished) {
        if (manager.trace_stop_requested)
            trace.flags |= multi_axis_trace::stop_wanted; // the stop has not got through
        return;
    }
    // All recorders have been given back by now, so a stop wanted during this very read is dropped
    // together with the polling.
    trace.flags = 0;
    trace.network_command = multi_axis_trace::no_command; // a trigger that never came
    const bool upload = manager.trace_upload_when_finished && trace.error.number == 0;
    // The request is used up even if an error prevents the upload, so it can't act on a later
    // trace.
    manager.trace_upload_when_finished = 0;
    if (upload)
        rzt_cmd_mutrc_upload(manager, trace, false);
}

// --- Upload

bool open_recordings(global_block& manager, multi_axis_trace& trace, uint32_t& total)
{
    // Summed in 64 bits because up to 101 recordings of 32-bit length could overflow a smaller
    // sum; the total is then limited to 32 bits.
    uint64_t sum = 0;
    bool failed = false;
    for_all_recordings(trace, [&](mutrc_obj_rec& recorder) {
        failed = failed || begin_reading(manager, *recorder.object, trace.error, recorder.data_length);
        sum += recorder.data_length;
    });
    if (failed)
        return true;
    total = static_cast<uint32_t>(std::min<uint64_t>(sum, UINT32_MAX));
    if (total == 0)
        trace.error = {.number = error::trace_without_data};
    // Recordings that all open but hold no data count as a failure too.
    return total == 0;
}

bool copy_recording(global_block& manager, multi_axis_trace& trace, const mutrc_obj_rec& recorder,
                    trace_target& target)
{
    // Passes the data on in pieces through a small local buffer. After a failure the reading stays
    // open here, and the caller ends it.
    for (uint32_t remaining = recorder.data_length; remaining != 0;) {
        uint8_t data[recording_segment];
        uint16_t count = 0;
        if (read_segment(manager, *recorder.object, trace.error, remaining, data, count) ||
            mutrc_write_into_datobj(manager, target, data, count, trace.error))
            return true;
        remaining -= count;
    }
    end_reading(*recorder.object);
    return false;
}

} // namespace

void rzt_cmd_mutrc_upload(global_block& manager, multi_axis_trace& trace, bool rebuild)
{
    trace_target target;
    uint32_t total = 0;
    // Each step runs only if the one before succeeded: find the recorders again if needed, open
    // the recordings, create the target, copy.
    if (!(rebuild && rzt_cmd_mutrc_init_ncman_config(manager, trace, false)) &&
        !open_recordings(manager, trace, total) && !mutrc_create_datobj(manager, trace, total, target)) {
        bool failed = false;
        for_all_recordings(trace, [&](const mutrc_obj_rec& recorder) {
            failed = failed || copy_recording(manager, trace, recorder, target);
        });
    }
    // Runs after success and failure alike, so no drive is left with an open reading. The
    // completion follows in every case.
    for_all_recordings(trace, [](const mutrc_obj_rec& recorder) { end_reading(*recorder.object); });
    rzt_cmd_mutrc_upload_completion(manager, trace, target);
}

void rzt_mutrc_command_execute(global_block& manager, nc_object& object, MultiAxTrace& structure)
{
    auto& trace = static_cast<multi_axis_trace&>(structure);
    // Whatever error a command leaves here is reported by the NC cycle, which clears it
    // afterwards.
    trace.error = no_error;
    switch (object.command_state) {
    case module_state::start: rzt_cmd_mutrc_start(manager, trace); break;
    case module_state::stop: rzt_cmd_mutrc_stop(manager, trace); break;
    case module_state::report_error: trace.error = {.number = object.command_argument}; break;
    case module_state::read_status: rzt_cmd_mutrc_read_status(manager, trace); break;
    case module_state::upload:
        // While it records, the recorders are known, and refuse.
        rzt_cmd_mutrc_upload(manager, trace, !(trace.flags & multi_axis_trace::poll_status));
        break;
    case module_state::load_configuration: rzt_cmd_mutrc_mtc_load(manager, trace); break;
    case module_state::save_configuration: rzt_cmd_mutrc_mtc_save(manager, trace); break;
    }
    // Comes last because the NC cycle may evaluate the trace's results from then on.
    publish(object.command_step, idle_step::done);
}

} // namespace nc_manager
