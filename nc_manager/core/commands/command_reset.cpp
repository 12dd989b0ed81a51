/*
 * Takes the commands of a node's objects away in two stages. ResetCommandNcMod drops or marks them
 * and tells their owners; TestCommandNcMod is then called until it returns false, and only after
 * that may forget_commands clear the counts. One stage is not enough, because a task may hold a
 * lock without having queued its command yet, and because a module object first finishes the step
 * it is in. Each stage holds the global_data critical section while it goes through the objects.
 */
#include "core/commands/command_reset.h"

#include "core/channels/acyclic_parameter_channel.h"
#include "core/channels/net_phase.h"
#include "core/commands/commands.h"
#include "core/commands/module_commands.h"
#include "core/commands/setup_parameters.h"
#include "core/state/locks.h"
#include "core/state/network_trace.h"

namespace nc_manager
{
namespace
{

bool is_module_object(const nc_object& object) { return object.object_type == nc_object_type::module_object; }

/// Shows once in the network trace what keeps the node from being started.
void trace_busy(const drive_node& node, const nc_object& object, uint16_t info, uint8_t flags, uint16_t state,
                uint8_t& last_flags, uint16_t& last_state)
{
    // The test is repeated while a command is busy, so only a change of flags or state is entered.
    if (flags == last_flags && state == last_state)
        return;
    last_flags = flags;
    last_state = state;
    // The flags take the last three decimal digits, which is enough for their highest value of
    // 255: flags 3 in state 12 appear as 12003.
    write_info_net_trace_pardat4B(node, trace_scope::node, static_cast<uint8_t>(object.object_type),
                                  static_cast<uint8_t>(object.channel), info, flags + 1000u * state);
}

/// Whoever waits for the end of a command that is dropped learns that it has failed.
void report_dropped(const drive_node& node, nc_object& object)
{
    // Owners look for the result in different places, depending on the command. A new state whose
    // owner waits elsewhere than in the axis record needs a case of its own, as the default
    // reaches only that record.
    switch (object.command_state) {
    case command_state::service:
    case command_state::service_text: object.service_part->answer = service_answer::error; break;
    case command_state::write_list:
    case command_state::read_list:
        // The address may be null, and then there is no header to report to.
        if (auto* header = static_cast<McObjParArray*>(request_of(object).data_address))
            header->error = 1;
        break;
    case command_state::network_coupling:
    case command_state::broadcast_point:
        if (auto* request = static_cast<NetCouplingRequest*>(request_of(object).data_address))
            request->error = 1;
        break;
    case command_state::start_sequence: fail_sequence(object); break;
    case command_state::error_reaction: axis_structure(object).error_reaction.error = 1; break;
    case command_state::global_save: object.par_module_part->error = 1; break;
    case command_state::global_init:
        // The module's structure is touched only if the command came from there; the axis record
        // is told in both cases.
        if (object.command_substep == from_module)
            object.par_module_part->error = 1;
        report_command_error(node, object);
        break;
    case command_state::setup: abandon_setup(object); break;
    case command_state::setup_save: abandon_setup_save(object); break;
    case command_state::write_override: forget_sent_override(*object.axis_record); break;
    case command_state::start_homing:
    case command_state::read_homing_results:
        object.axis_record->homing_request = homing_request::none; // the drive knows whether it has a home
        report_command_error(node, object);
        break;
    default: report_command_error(node, object); break;
    }
}

/// A transfer that waits for the module object will not be served.
void drop_waiting_transfer(nc_object& requester)
{
    // The error goes to the data block of the axis object if there is one, and only otherwise to
    // the request.
    nc_transfer& transfer = requester.axis_record->transfer;
    if (transfer.axis_object)
        data_block_of(transfer).error = 1;
    else if (transfer.request)
        transfer.request->error = 1;
    // A transfer with such a number has marked the sequence as busy, and that mark would otherwise
    // stay.
    if (transfer.init_par_id != 0)
        requester.axis_record->sequence_busy = 0;
    transfer.kind = transfer_kind::none;
}

void drop_waiting_setup_save(nc_axis_record& record)
{
    // The structure may be missing, but the save is ended in either case.
    if (record.setup_structure)
        record.setup_structure->setup.error = 1;
    end_setup_save(record);
}

// Commands of the module object itself may finish their step, unlike those of an axis. Transfers
// and saves that still wait for it are refused here, each at the axis that asked for it.
void reset_module_object(drive_node& node, nc_object& object)
{
    ResetCommandModObj(object.command_lock, object.command_flags);
    ResetCommandModObj(object.hprio_lock, object.hprio_flags);
    uint16_t& word = module_structure(object).command.word;
    if (word & module_command_word::transfer_for_axis)
        drop_waiting_transfer(axis_of(node, object.channel));
    if (word & module_command_word::transfer_for_virtual_axis)
        drop_waiting_transfer(virtual_axis_of(node, object.channel));
    if (word & module_command_word::save_setup)
        drop_waiting_setup_save(*axis_of(node, object.channel).axis_record);
    // Has to follow the tests above, which read the bits that are cleared here. Only the bits for
    // polling the status and for a pending upload survive.
    word &= module_command_word::poll_status | module_command_word::upload_pending;
}

/// Those that are queued, with all these flags.
void report_dropped(const drive_node& node, nc_object& object, uint8_t flags)
{
    // Without the lock, the state is merely left over from an earlier command and must not be
    // reported. All the given flags have to be set, not just one of them.
    if (object.command_lock && (object.command_flags & flags) == flags)
        report_dropped(node, object);
    if (object.hprio_lock && (object.hprio_flags & flags) == flags)
        release_stop(object);
}

void reset_axis(drive_node& node, nc_object& object)
{
    // Has to come before ResetCommand, which clears the requested flag that the report depends on.
    report_dropped(node, object, command_flag::requested);
    // If the start command itself has just been reported as dropped, fail_sequence has already
    // cleared this mark, so the sequence does not fail twice.
    if (object.axis_record->sequence_starting)
        fail_sequence(object); // the drive will not report its end
    ResetCommand(object.command_lock, object.command_flags, object.command_step);
    ResetCommand(object.hprio_lock, object.hprio_flags, object.hprio_step);
    // Dropped with its command: a recorder may be waiting for its end, and the restart for the recorder.
    channel_of(node, object).list_read_running = 0;
    channel_of(node, object).net_cycle.active = 0; // the list belongs to its owner again
    drop_service_request(node, object);            // the restart needs the acyclic channel
}

bool test_object(const drive_node& node, nc_object& object)
{
    // The owner must be told before the test below, which wipes both flags and with them the sign
    // that the command was dropped.
    if (!is_module_object(object)) // queued since the reset
        report_dropped(node, object, command_flag::requested | command_flag::reset_pending);
    // A module object counts as busy while any flag is set, an axis only while a mark from the
    // reset waits for its owner.
    const auto test = is_module_object(object) ? TestCommandModObj : TestCommand;
    const bool command = test(object.command_flags, object.command_step);
    const bool hprio = test(object.hprio_flags, object.hprio_step);
    if (command)
        trace_busy(node, object, trace_info::busy_command, object.command_flags, object.command_state,
                   object.tested_flags, object.tested_state);
    if (hprio)
        trace_busy(node, object, trace_info::busy_hprio_command, object.hprio_flags, object.hprio_state,
                   object.tested_hprio_flags, object.tested_hprio_state);
    return command || hprio;
}

} // namespace

void ResetCommand(uint8_t lock, uint8_t& flags, uint8_t& step)
{
    if (!lock)
        return;
    // A queued command is dropped on the spot. One that is only locked is still being prepared by
    // its owner and gets a mark, which TestCommand removes once the requested flag appears beside
    // it.
    flags = flags & command_flag::requested ? 0 : command_flag::reset_pending;
    step = 0;
}

void ResetCommandModObj(uint8_t lock, uint8_t& flags)
{
    // The flags stay and the step is not touched, because clearing them would cut the command off
    // in the middle of a step.
    if (flags & command_flag::requested)
        flags |= module_command_flag::end_after_step;
    else if (lock)
        flags = command_flag::reset_pending;
}

bool TestCommand(uint8_t& flags, uint8_t& step)
{
    if (!(flags & command_flag::reset_pending))
        return false;
    if (!(flags & command_flag::requested))
        return true; // its owner has not queued it yet
    // Both flags are set: the command was queued after the reset, so it is dropped now and no
    // longer counts as busy.
    flags = 0;
    step = 0;
    return false;
}

bool TestCommandModObj(uint8_t& flags, uint8_t& step)
{
    // With the mark, the rule is that of TestCommand; without it, any flag that is left means that
    // the current step has yet to end.
    return flags & command_flag::reset_pending ? TestCommand(flags, step) : flags != 0;
}

void ResetCommandNcMod(global_block& manager, drive_node& node)
{
    const CriticalSectionGuard guard(manager.global_data);
    for (nc_object& object : objects(node)) {
        if (!object.enabled)
            continue; // its locks are held to keep commands away
        if (is_module_object(object))
            reset_module_object(node, object);
        else
            reset_axis(node, object);
    }
}

void take_out_of_operation(global_block& manager, drive_node& node, uint8_t phase)
{
    const CriticalSectionGuard guard(manager.global_data); // no command gets in between the two
    // Enters the same critical section a second time, so the guard has to allow nesting within one
    // task.
    ResetCommandNcMod(manager, node);
    set_net_phase(node, phase);
}

void forget_commands(global_block& manager, drive_node& node)
{
    const CriticalSectionGuard guard(manager.global_data);
    for (const nc_object& object : objects(node))
        drop_service_request(node, object);
    for (unsigned i = 0; i < channels_per_node; ++i) {
        channel_record& channel = node.channel_state[i];
        // queue_command and queue_hprio_command raise these counts. Clearing them while a command
        // is still queued would leave it uncounted, which is why TestCommandNcMod has to return
        // false first.
        channel.normal.pending = 0;
        channel.hprio.pending = 0;
        channel.running = 0;
        channel.stepped = 0;
        channel.list_read_running = 0;
        channel.net_cycle.active = 0;
        nc_status_block& status = node.status[i];
        status.active = 0;
        status.started = 0;
        status.stop_requested = 0;
        status.start_pending = 0;
        status.unseen_stops = 0;
        status.identification_stop = 0;
        status.setup_active = 0;
    }
}

bool TestCommandNcMod(global_block& manager, drive_node& node)
{
    const CriticalSectionGuard guard(manager.global_data);
    bool busy = false;
    // Each object has to be tested even after a busy one was found, since test_object also drops
    // late commands and writes the trace; a short-circuit || would skip that.
    for (nc_object& object : objects(node))
        busy |= test_object(node, object);
    return busy;
}

void DeleteInitStatusAxObj(nc_object& object)
{
    DRX40AXIS_typ& axis = axis_structure(object);
    axis.global_init_done = 0;
    axis.digital_inputs.init_done = 0;
    axis.encoder.init_done = 0;
    axis.limits.init_done = 0;
    axis.controller.init_done = 0;
    axis.stop.init_done = 0;
    axis.homing.init_done = 0;
    axis.basis_move.init_done = 0;
    object.group_init = 0;
}

void NetworkInit_ResetUserStatusNcMod(drive_node& node)
{
    for (unsigned channel = 0; channel < channels_per_node; ++channel) {
        DeleteInitStatusAxObj(axis_of(node, channel));
        DeleteInitStatusAxObj(virtual_axis_of(node, channel));
        // Only the virtual axes have simulation and controller set to off here; those fields of
        // the real axes are left alone.
        DRX40AXIS_typ& virtual_axis = axis_structure(virtual_axis_of(node, channel));
        virtual_axis.simulation.on = 0;
        virtual_axis.controller.on = 0;
    }
}

void note_restart(drive_node& node)
{
    node.os_started = 1;
    for (unsigned channel = 0; channel < channels_per_node; ++channel)
        axis_structure(virtual_axis_of(node, channel)).homing.homed = 0;
}

} // namespace nc_manager
