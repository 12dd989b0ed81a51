// A drive channel's recorder by itself: the user's structure of the module object says what is recorded, and the data go
// into two buffers of the application, in turn.

#include "core/commands/module_commands.h"
#include "core/state/error_entry.h"
#include "core/state/idle_task.h"
#include "core/state/locks.h"
#include "error_numbers.h"
#include "network/trace/recorder.h"
#include "network/trace/trace_commands.h"
#include "network/transfer/transfer_jobs.h"
#include "parameter_ids.h"
#include "publish.h"

namespace nc_manager
{
namespace
{

/// `nc_upload_buffer::state`
enum buffer_state : uint8_t
{
    // An upload sets both buffers to free. Each filled buffer then becomes full while more data
    // follow, and the one that completes the recording becomes the last part.
    free_buffer,
    full_buffer,
    last_part
};

/// The NC cycle changes the word too.
void set_word(const global_block& manager, nc_module_object& module, uint16_t bit, bool on)
{
    const CriticalSectionGuard guard(manager.global_data);
    if (on)
        module.command.word |= bit;
    else
        module.command.word &= ~bit;
}

// Packs the configured channels without gaps, because `used` counts only entries that are set.
// With entries 0 and 3 set, they go to indices 0 and 1, and index 2 gets parameter 0. An entry
// with both type and address takes precedence over its parameter number.
void add_test_points(const module_trace& trace, parameter_list& list)
{
    uint16_t used = 0;
    for (unsigned i = 0; i < recorder_channels; ++i) {
        const trace_address& by_address = trace.test_address[i];
        const bool has_address = by_address.type != 0 && by_address.address != 0;
        if (!has_address && trace.test_par_id[i] == 0)
            continue;
        // The index has to come first: the entries behind it don't say themselves which channel
        // they belong to.
        list.add(parid::trace_data_index, used++);
        if (has_address) {
            list.add(parid::trace_data_type, by_address.type);
            list.add(parid::trace_data_address, by_address.address);
        } else {
            list.add(parid::trace_data_parid, trace.test_par_id[i]);
        }
    }
    // Only the first unused index is written. When all channels are taken there is none, and
    // nothing is added.
    if (used < recorder_channels) {
        list.add(parid::trace_data_index, used);
        list.add(parid::trace_data_parid, uint16_t{0});
    }
}

// Here the type alone decides, so an address of 0 is sent as it stands. The type goes into the
// same parameter that the test points use and must therefore stand next to the trigger address.
void add_trigger(const module_trace& trace, parameter_list& list)
{
    if (trace.trigger_address.type != 0) {
        list.add(parid::trace_data_type, trace.trigger_address.type);
        list.add(parid::trace_trigger_address, trace.trigger_address.address);
    } else {
        list.add(parid::trace_trigger_parid, trace.trigger_par_id);
    }
    list.add(parid::trace_trigger_event, trace.trigger_event);
    list.add(parid::trace_trigger_threshold, trace.threshold);
    list.add(parid::trace_trigger_window, trace.window);
}

// The order matters: the start command is the last entry, behind the complete configuration and
// behind the command that aborts a block read.
parameter_list start_list(const module_trace& trace)
{
    parameter_list list;
    list.clear();
    add_test_points(trace, list);
    add_trigger(trace, list);
    list.add(parid::trace_sampling_time, trace.sampling_time);
    list.add(parid::trace_trigger_delay, trace.trigger_delay);
    list.add(parid::trace_recording_time, trace.tracing_time);
    list.add_command(parid::abort_block_read);
    list.add(parid::trace_command, recorder_command::start);
    return list;
}

void rzt_cmd_trace_start(global_block& manager, drive_node& node, nc_object& object, nc_module_object& module)
{
    // Else the bits of a multi-axis trace would start or trigger this one.
    set_word(manager, module, module_command_word::clear_trace_bits, true);
    // A list that fails leaves the status at 0 and polling as it was, so nothing waits for a
    // recorder that has not started.
    if (rzt_init_execute(manager, object, module.command.error, start_list(module.trace))) {
        module.trace.status = 0;
        return;
    }
    // Interval, countdown and poll bit change under one lock, so the NC cycle can't see the bit
    // with an old countdown. The bit is set directly because `set_word` would take the lock again.
    const CriticalSectionGuard guard(manager.global_data);
    module.command.poll_interval = node.cycles_per_100ms;
    module.command.poll_countdown = node.cycles_per_100ms;
    module.command.word |= module_command_word::poll_status;
    mark_recorder_started(object);
}

void rzt_cmd_read(global_block& manager, const nc_object& object, nc_module_object& module)
{
    // The status counts only after a successful read. A failed read leaves the poll bit set, so
    // polling goes on.
    if (!read_recorder_status(manager, object, module.command.error, module.trace.status) &&
        module.trace.status <= recorder_status::finished)
        set_word(manager, module, module_command_word::poll_status, false);
}

/// Both buffers and the records beside them belong to the application.
uint16_t error_of_buffers(const nc_module_object& module)
{
    const nc_upload_control* const control = module.command.upload_control;
    if (!module.trace.upload_status || !control || !control->buffer[0] || !control->buffer[1])
        return error::block_buffer_address_zero;
    // A buffer must hold at least one segment. Otherwise `fill_buffer` could read nothing and
    // would hand over empty buffers while data remain.
    return module.trace.upload_status->buffer_size < recording_segment ? error::block_buffer_too_short : 0;
}

// Copies the error to where the application looks for it. The status record may itself be the
// missing part, hence the test.
void fail_upload(const nc_object& object, nc_module_object& module)
{
    end_reading(object);
    if (module.trace.upload_status)
        module.trace.upload_status->error = module.command.error.number;
}

void rzt_cmd_trace_upload(global_block& manager, const nc_object& object, nc_module_object& module)
{
    uint32_t length = 0;
    // The buffers are checked before the drive is asked for anything.
    if (const uint16_t number = error_of_buffers(module)) {
        module.command.error = {.number = number};
        fail_upload(object, module);
        return;
    }
    if (begin_reading(manager, object, module.command.error, length)) {
        fail_upload(object, module);
        return;
    }
    nc_upload_control& control = *module.command.upload_control;
    // Both buffers are reset before the first fill. A recording of length 0 takes the same path:
    // the first fill then hands over an empty last part.
    for (nc_upload_buffer* buffer : control.buffer)
        *buffer = {.state = free_buffer, .length = 0};
    control.index = 0;
    control.remaining = length;
    module.trace.upload_status->data_length = length;
    // Set last, when index, remaining length and buffers are ready for the command that fills the
    // first buffer.
    set_word(manager, module, module_command_word::upload_pending, true);
}

/// Fills one buffer. Returns true when there is more for the other one.
bool fill_buffer(global_block& manager, const nc_object& object, nc_module_object& module)
{
    nc_upload_control& control = *module.command.upload_control;
    nc_upload_buffer& buffer = *control.buffer[control.index & 1];
    // The data lie directly behind the buffer's record. `buffer_size` counts only these data
    // bytes, so the application has to provide the record's size in addition.
    auto* const data = reinterpret_cast<uint8_t*>(&buffer + 1);
    const uint32_t room = module.trace.upload_status->buffer_size;
    uint32_t used = 0;
    // Reads only while a whole segment still fits, whatever length comes back. With room for two
    // and a half segments, two full ones are read and the rest stays unused.
    while (control.remaining != 0 && used + recording_segment <= room) {
        uint16_t count = 0;
        // The buffer is not handed over after a failure; the application learns of it from the
        // error in the status record.
        if (read_segment(manager, object, module.command.error, control.remaining, data + used, count)) {
            module.trace.upload_status->error = module.command.error.number;
            return false;
        }
        used += count;
        control.remaining -= count;
    }
    const bool more = control.remaining != 0;
    buffer.length = static_cast<uint16_t>(used);
    // The index already points to the other buffer before this one is handed over. `buffer` was
    // bound earlier and still means the one just filled.
    if (more)
        control.index ^= 1;
    publish(buffer.state, more ? full_buffer : last_part); // the application reads the buffer then
    return more;
}

// Each call fills one buffer and asks for the next call through the pending bit. Reading ends
// after the last part, after an error, or when the application no longer wants the data.
void rzt_cmd_trace_data_upload(global_block& manager, const nc_object& object, nc_module_object& module)
{
    // Checked again for each buffer, since the application can change its records in between. The
    // check also has to come first because it proves that `upload_status` is there.
    const bool wanted = error_of_buffers(module) == 0 && module.trace.upload_status->wanted;
    if (wanted && fill_buffer(manager, object, module))
        set_word(manager, module, module_command_word::upload_pending, true);
    else
        end_reading(object);
}

} // namespace

void rzt_command_execute(global_block& manager, drive_node& node, nc_object& object, nc_module_object& module)
{
    nc_err_rec& error = module.command.error;
    error = no_error;
    switch (object.command_state) {
    case module_state::start: rzt_cmd_trace_start(manager, node, object, module); break;
    case module_state::stop: command_recorder(manager, object, error, recorder_command::stop); break;
    case module_state::prepare_upload: rzt_cmd_trace_upload(manager, object, module); break;
    case module_state::upload_buffer: rzt_cmd_trace_data_upload(manager, object, module); break;
    // Needs no network access: the argument is the error number itself.
    case module_state::report_error: error = {.number = object.command_argument}; break;
    case module_state::read_status: rzt_cmd_read(manager, object, module); break;
    }
    // Published after the results are written, and after a failure too. The error record, not the
    // step, tells how the command ended.
    publish(object.command_step, idle_step::done);
}

// Reports through a step of its own, so its end is not taken for the end of an ordinary command.
void rzt_hprio_command_not_in_fifo_execute(global_block& manager, drive_node& node, nc_object& object,
                                           nc_module_object& module)
{
    rzt_cmd_dat_block_upload(manager, node, module);
    publish(object.hprio_step, idle_step::done);
}

} // namespace nc_manager
