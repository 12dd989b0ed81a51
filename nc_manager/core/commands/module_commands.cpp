/*
 * Runs a channel's module object in two lanes with separate locks, flags, steps and errors: an
 * urgent one for transfers and set-up saves, a normal one for recorder commands. A command takes
 * its lane's lock, is posted to the idle task, and is finished here once the step reads done: the
 * error goes to the requester, then the lane is released. Transfers that find the urgent lane
 * taken wait as bits in the command word. A parallel block download is stepped here instead of
 * being posted.
 */
#include "core/commands/module_commands.h"

#include "core/commands/command_step.h"
#include "core/commands/idle_job_step.h"
#include "core/commands/setup_parameters.h"
#include "core/state/error_entry.h"
#include "core/state/idle_task.h"
#include "core/state/locks.h"
#include "core/state/record_ring.h"
#include "core/streams/cam_transfer.h"
#include "error_numbers.h"

namespace nc_manager
{
namespace
{

module_command& command_of(const nc_object& object) { return module_structure(object).command; }
module_trace& trace_of(const nc_object& object) { return module_structure(object).trace; }

/// Frees a lock unless the node is being started again, which then owns it.
void release(uint8_t& lock, uint8_t& flags, uint8_t& step)
{
    // Flags and step are reset in both cases. With end_after_step the lock keeps its value, so
    // sem_alloc goes on refusing new commands until the lock is freed elsewhere.
    if (!(flags & module_command_flag::end_after_step))
        lock = 0;
    flags = 0;
    step = idle_step::to_post;
}

// --- urgent commands: transfers and saving of set-up results

/// The module object may take the next transfer.
void release_hprio_block(nc_object& object)
{
    // Between commands the object stands as its own requester, so no pointer to an axis already
    // served stays behind.
    command_of(object).hprio_requester = &object;
    release(object.hprio_lock, object.hprio_flags, object.hprio_step);
}

void mark_failed_transfer(nc_transfer& transfer)
{
    // The result goes either to an axis's data block or to a request structure. Length or result
    // is zeroed along with the error mark, so that a failed transfer does not look as if it had
    // delivered data.
    if (transfer.axis_object) {
        nc_data_block& block = data_block_of(transfer);
        block.error = 1;
        block.result_length = 0;
    } else if (transfer.request) {
        transfer.request->error = 1;
        transfer.request->result = 0;
    }
}

/// A sequence that was started with its download is watched like any other, unless the drive has started again since: it
/// has forgotten the sequence.
void end_transfer(const nc_object& object, nc_object& requester, nc_transfer& transfer)
{
    nc_axis_record& record = *requester.axis_record;
    // A non-zero init_par_id means that a sequence start belongs to the transfer. If
    // init_written[0] is 0 there is nothing to watch and the axis is simply no longer busy.
    // Otherwise the sequence fails when the node is being started again, or is watched with a
    // countdown of 1. This reads hprio_flags, so it must run before release clears them.
    if (transfer.init_par_id != 0) {
        if (!transfer.init_written[0]) {
            record.sequence_busy = 0;
        } else if (object.hprio_flags & module_command_flag::end_after_step) {
            fail_sequence(requester);
        } else {
            record.sequence_starting = 1;
            record.sequence_countdown = 1;
        }
    }
    transfer.kind = transfer_kind::none;
}

void finish_hprio_command(nc_object& object)
{
    module_command& command = command_of(object);
    nc_object& requester = *command.hprio_requester;
    nc_axis_record& record = *requester.axis_record;
    const bool saved_setup = object.hprio_state == module_state::save_setup;
    // set_hprio_command fills in the transfer for a set-up save as well, so the pointer does not
    // tell which command has ended; the state does.
    nc_transfer* transfer = saved_setup ? nullptr : command.transfer;

    if (const nc_err_rec error = command.hprio_error; error.number != 0) {
        write_err_rec(requester, error);
        command.hprio_error = no_error;
        const bool table = transfer && (transfer->kind == transfer_kind::table_download ||
                                        transfer->kind == transfer_kind::table_upload);
        // A warning leaves a transfer valid unless it is a table download or upload, which then
        // counts as failed. The set-up structure has to be marked here, before end_setup_save
        // drops the pointer to it.
        if (saved_setup && record.setup_structure)
            record.setup_structure->setup.error = 1;
        else if (transfer && (!is_warning(error.number) || table))
            mark_failed_transfer(*transfer);
    }
    if (saved_setup)
        end_setup_save(record);
    else if (transfer)
        end_transfer(object, requester, *transfer);
    release_hprio_block(object);
}

void run_hprio_command(global_block& manager, drive_node& node, nc_object& object)
{
    if (!(object.hprio_flags & command_flag::requested))
        return;
    const nc_transfer* transfer = command_of(object).transfer;
    if (object.hprio_state == module_state::transfer_block && transfer &&
        transfer->kind == transfer_kind::block_download && transfer->parallel) {
        // Called again in each cycle while it returns true; on false the lane is released without
        // passing through finish_hprio_command.
        if (!transfer_cam_parallel(manager, node, object))
            release_hprio_block(object);
        return;
    }
    // Posting and finishing can fall into one call: a refused post sets the step to done, and the
    // next test then reports the error and releases the lane in the same cycle.
    if (object.hprio_step == idle_step::to_post)
        transfer_hprio_mod_cmd_to_nc_idle_task(manager, node, object);
    if (object.hprio_step == idle_step::done)
        finish_hprio_command(object);
}

// The caller must already hold hprio_lock. The command keeps a pointer into the requester's axis
// record, so the transfer there must stay in place until the command has ended.
void set_hprio_command(nc_object& object, nc_object& requester, uint16_t state)
{
    module_command& command = command_of(object);
    command.hprio_requester = &requester;
    command.transfer = &requester.axis_record->transfer;
    object.hprio_state = state;
    object.hprio_step = idle_step::to_post;
    object.hprio_flags |= command_flag::requested;
}

// --- commands of the channel's recorder

void show_upload_error(const nc_object& object, uint16_t error_number)
{
    if (nc_upload_status* status = trace_of(object).upload_status)
        status->error = error_number;
}

void mark_upload_failed(nc_object& object, uint16_t error_number)
{
    constexpr uint8_t empty = 128;
    show_upload_error(object, error_number);
    if (const nc_upload_control* control = command_of(object).upload_control) {
        // The lowest bit of index picks the buffer, as in continue_upload: index 6 means buffer 0,
        // index 7 buffer 1.
        auto* buffer = reinterpret_cast<uint8_t*>(control->buffer[control->index & 1]);
        if (buffer) {
            buffer[0] = 0;
            buffer[1] = empty;
        }
    }
    channel_of(node_of(object), object).trace_reading = 0; // lists that read data blocks wait for it
}

void finish_command(nc_object& object)
{
    module_command& command = command_of(object);
    if (command.error.number != 0) {
        write_err_rec(*command.requester, command.error);
        // What must be undone depends on the command: a failed start sets the recorder's status
        // back to 0, a failed upload shows its error to the application. For other commands the
        // entry in the requester is enough. The error is cleared afterwards, or the next command
        // would seem to have failed too.
        switch (object.command_state) {
        case module_state::start: trace_of(object).status = 0; break;
        case module_state::prepare_upload: show_upload_error(object, command.error.number); break;
        case module_state::upload_buffer: mark_upload_failed(object, command.error.number); break;
        }
        command.error = no_error;
    }
    command.requester = &object;
    release(object.command_lock, object.command_flags, object.command_step);
}

void run_command(const global_block& manager, drive_node& node, nc_object& object)
{
    if (!(object.command_flags & command_flag::requested))
        return;
    if (idle_job_ended(manager, object, command_of(object).error, idle_job::module_command, &node, &object,
                       object.user_structure))
        finish_command(object);
}

// --- requests that wait in the command word

void start_waiting_transfer(global_block& manager, drive_node& node, nc_object& object)
{
    struct waiting
    {
        uint16_t bit;
        uint16_t state;
        nc_object& requester;
    };
    const unsigned channel = object.channel;
    // The order here is the order of precedence when several requests wait: real axis, virtual
    // axis, set-up save.
    const waiting requests[] = {
        {module_command_word::transfer_for_axis, module_state::transfer_block, axis_of(node, channel)},
        {module_command_word::transfer_for_virtual_axis, module_state::transfer_block,
         virtual_axis_of(node, channel)},
        {module_command_word::save_setup, module_state::save_setup, axis_of(node, channel)}};

    uint16_t& word = command_of(object).word;
    for (const waiting& request : requests) {
        if (!(word & request.bit))
            continue;
        // A taken lock ends the round, and the bits not yet served stay set for the next cycle. If
        // the command just begun ends within its first step, the lock is free again and the next
        // request is served in this same round.
        if (!sem_alloc(object.hprio_lock, manager.command_locks))
            return;
        word &= ~request.bit;
        set_hprio_command(object, request.requester, request.state);
        run_hprio_command(manager, node, object);
    }
}

void poll_recorder(const global_block& manager, const drive_node& node, nc_object& object)
{
    module_command& command = command_of(object);
    if (command.poll_countdown != 0) {
        --command.poll_countdown;
        return;
    }
    // The countdown is loaded only when the command could be started; otherwise it stays 0 and the
    // next cycle tries again. Loaded with 50, it is counted down by fifty calls, and the
    // fifty-first asks for the status again.
    if (node.network_initialised && start_command(manager, object, module_state::read_status))
        command.poll_countdown = node.cycles_per_100ms;
}

void continue_upload(const global_block& manager, const drive_node& node, nc_object& object)
{
    module_command& command = command_of(object);
    const nc_upload_control* control = command.upload_control;
    const nc_upload_buffer* buffer = control ? control->buffer[control->index & 1] : nullptr;
    if (buffer && buffer->state != 0)
        return; // the application has not yet read it
    if (!node.network_initialised)
        mark_upload_failed(object, error::cyclic_frames_missing);
    else if (!start_command(manager, object, module_state::upload_buffer))
        return;
    // Reached when the upload was started or has been marked as failed. While the buffer is unread
    // or the normal lane is taken, the bit stays set and the next cycle looks again.
    command.word &= ~module_command_word::upload_pending;
}

void serve_command_word(global_block& manager, drive_node& node, nc_object& object)
{
    uint16_t& word = command_of(object).word;
    if (word == 0)
        return;
    start_waiting_transfer(manager, node, object);
    if (word & module_command_word::poll_status)
        poll_recorder(manager, node, object);
    if (word & module_command_word::upload_pending)
        continue_upload(manager, node, object);
    if (word & module_command_word::clear_trace_bits) {
        clear_trace_bits(slot_of(node, object));
        word &= ~module_command_word::clear_trace_bits;
    }
}

} // namespace

void clear_trace_bits(parameter_slot& slot)
{
    constexpr uint8_t trace_bits = cyclic_command::trace_start | cyclic_command::trace_trigger;
    // The bits stand in the base value and in the request of the output, so both are cleared; one
    // left over would keep them alive.
    slot.command_base &= ~trace_bits;
    slot.output.request.command &= ~trace_bits;
}

void hand_over_transfer(global_block& manager, drive_node& node, nc_object& requester, bool at_once)
{
    nc_object& object = module_object_of(node, requester.channel);
    if (!sem_alloc(object.hprio_lock, manager.command_locks)) {
        // Real and virtual axis have separate bits, so both can wait at once. The transfer itself
        // stays in the requester's axis record, where start_waiting_transfer picks it up.
        command_of(object).word |= is_axis(requester) ? module_command_word::transfer_for_axis
                                                      : module_command_word::transfer_for_virtual_axis;
        return;
    }
    set_hprio_command(object, requester, module_state::transfer_block);
    if (at_once)
        mod_command_execute(manager, node, object);
}

bool start_command(const global_block& manager, nc_object& object, uint16_t state)
{
    // On false the running command is untouched. No requester is set here: finish_command leaves
    // the object itself in that place, so errors are entered there unless someone else has been
    // put in.
    if (!sem_alloc(object.command_lock, manager.command_locks))
        return false;
    object.command_state = state;
    object.command_step = idle_step::to_post;
    object.command_flags |= command_flag::requested;
    return true;
}

void end_setup_save(nc_axis_record& record)
{
    if (record.setup_structure) {
        record.setup_structure->setup.active = 0;
        record.setup_structure->setup.kind = 0;
    }
    record.setup_save_running = 0;
    record.identification_running = 0;
    record.setup_structure = nullptr;
}

void transfer_hprio_mod_cmd_to_nc_idle_task(global_block& manager, drive_node& node, nc_object& object)
{
    module_command& command = command_of(object);
    const auto refuse = [&](uint16_t number, uint32_t status) {
        command.hprio_error = {0, number, status};
        object.hprio_step = idle_step::done;
    };
    // Set before anything is posted, because refuse must be able to replace it with done.
    object.hprio_step = idle_step::posted;

    // Upload kinds are recognised by their order in transfer_kind: a new kind must be placed on
    // the proper side of block_upload. Uploads get a message of their own and bypass the queue.
    const bool upload = object.hprio_state == module_state::transfer_block && command.transfer &&
                        command.transfer->kind >= transfer_kind::block_upload;
    if (upload) {
        if (const uint16_t status = postIdleMessage(manager, idle_job::hprio_module_command_direct, &node,
                                                    &object, object.user_structure))
            refuse(error::idle_message_failed, status);
        return;
    }

    nc_fifo& queue = *manager.hprio_commands;
    const nc_fifo before = queue;
    void* record = nullptr;
    uint16_t next = 0;
    if (nc_fifo_get_p_wr_data(queue, record, next)) {
        refuse(error::hprio_fifo_full, 0);
        return;
    }
    *static_cast<nc_idle_msg*>(record) = {idle_job::hprio_module_command, &node, &object,
                                          object.user_structure};
    queue.write_offset = next;
    // One message serves the whole queue. While it is outstanding, a further command just adds its
    // record.
    if (manager.hprio_message_posted)
        return;
    manager.hprio_message_posted = 1;
    if (const uint16_t status = postIdleMessage(manager, idle_job::hprio_module_command)) {
        manager.hprio_message_posted = 0;
        queue = before; // else the next message would bring this command back
        refuse(error::idle_message_failed, status);
    }
}

void mod_command_execute(global_block& manager, drive_node& node, nc_object& object)
{
    // Running commands come first: a lock freed by one that has just ended can be taken by a
    // waiting request in the same cycle.
    run_hprio_command(manager, node, object);
    run_command(manager, node, object);
    serve_command_word(manager, node, object);
}

} // namespace nc_manager
