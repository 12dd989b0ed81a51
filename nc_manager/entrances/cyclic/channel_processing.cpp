
/*
 * Runs one cycle of a drive node: it supervises the frames, then lets each channel take its frame,
 * move its commands on, show status and errors and start automatic commands. A channel has a
 * normal and an urgent command list, which take turns through the flags running and stepped of its
 * channel_record. Automatic commands enter the same lists as others and need the object's lock
 * first. new_frame links the steps: watch_frames sets it, the channels read it, and TK_begin
 * clears it at the end.
 */
#include "entrances/cyclic/channel_processing.h"
#include "core/channels/net_phase.h"
#include "core/commands/command_queue.h"
#include "core/commands/command_reset.h"
#include "core/commands/commands.h"
#include "core/commands/module_commands.h"
#include "core/state/error_entry.h"
#include "core/state/locks.h"
#include "core/state/network_trace.h"
#include "drive_status.h"
#include "entrances/cyclic/drive_status_fields.h"
#include "error_numbers.h"

namespace nc_manager
{
namespace
{

/// A list gives way at most this often to the other object of its channel.
constexpr int executions_per_cycle = 2;

void watch_frames(global_block& manager, drive_node& node)
{
    // Any change of the counter counts as a frame, so its wrap does no harm. Virtual drives have a
    // new frame in every cycle.
    if (node.frame_counter != node.seen_frame_counter || is_virtual(node)) {
        node.seen_frame_counter = node.frame_counter;
        node.new_frame = 1;
        node.missing_frames = 0;
        node.missing_frame_error = 0;
        return;
    }
    // After one report the node stays silent until a new frame clears missing_frame_error.
    if (node.missing_frame_error || (node.network_flags & control_bit::no_frame_supervision))
        return;
    // The count stops at one above the delay and so can't overflow. With a delay of 2, the third
    // cycle in a row without a frame raises the error; on a network not yet initialised the count
    // waits there.
    if (node.missing_frames <= node.cyclic_response_delay)
        ++node.missing_frames;
    if (node.missing_frames <= node.cyclic_response_delay || !node.network_initialised)
        return;

    // The additional information is the time without frames: a delay of 2 and a cycle of 2000 µs
    // give 6000.
    const nc_err_rec lost{0, error::cyclic_frames_missing, (node.cyclic_response_delay + 1) * node.cycle_us};
    if (node.in_use)
        write_err_rec_all(node, lost, true);
    else
        write_ncman_err_net_trace(node, lost, 0, 0);
    node.missing_frame_error = 1;
    take_out_of_operation(manager, node, net_phase::off);
}

/// Objects that the configuration places on a channel that the drive doesn't have.
void report_absent_channels(const global_block& manager, drive_node& node)
{
    if (node.absent_reports == 0)
        return;
    enum : uint8_t
    {
        to_report = 1,
        reported
    };
    // TK_begin calls this after its channel loop, when TK_begin_channel has released the same
    // lock.
    const CriticalSectionGuard guard(manager.global_data);
    const nc_err_rec absent{0, error::axis_channel_not_on_drive, node.drive_channels};
    for (nc_object& object : objects(node)) {
        if (object.absent_report != to_report)
            continue;
        if (!node.channel_state[object.channel].exists)
            write_err_rec(object, absent);
        // Also set when the channel exists, so that each object is examined once and
        // absent_reports can be cleared below.
        object.absent_report = reported;
    }
    node.absent_reports = 0;
}

nc_object& object_at(drive_node& node, uint16_t index) { return node.first_object[index]; }

// Works through the objects of the normal list, which are linked by next_index. A busy command
// keeps the head where it is and goes on in the next cycle.
void run_commands(drive_node& node, channel_record& channel)
{
    for (int i = 0; i < executions_per_cycle && channel.normal.pending != 0; ++i) {
        // A waiting urgent command stops the normal list, but only between two commands: one that
        // is already running is carried on to its end first.
        if (channel.hprio.pending != 0 && !channel.running)
            return;
        nc_object& object = object_at(node, channel.normal.head);
        channel.stepped = 1;
        if (object.command_flags & command_flag::requested) {
            if (command_execute(node, object) == busy) {
                channel.running = 1;
                return;
            }
            release_command(object);
            --channel.normal.pending;
        }
        // Clearing both flags opens the channel to the urgent list. If a normal command ends while
        // an urgent one waits, the second pass returns above and the urgent one starts in this
        // same cycle.
        channel.running = 0;
        channel.stepped = 0;
        channel.normal.head = object.next_index;
    }
}

/// A parameter list that streams at the rate of the network goes on where the urgent command has left the slot.
void give_slot_back(channel_record& channel, parameter_slot& slot)
{
    network_cycle& stream = channel.net_cycle;
    if (!(stream.flags & network_cycle::slot_wanted))
        return;
    // The urgent command has moved the sequence numbers on. The stream takes over the current
    // ones, as its own date from before the interruption.
    stream.request_sequence = slot.output.request.sequence;
    stream.response_sequence = slot.input.response.sequence;
    slot.elapsed = 0;
    stream.flags = 0;
}

void run_hprio_commands(drive_node& node, channel_record& channel, parameter_slot& slot)
{
    // stepped is still set when a normal command answered busy and holds the channel; an urgent
    // command must not cut in then.
    if (channel.stepped)
        return;
    for (int i = 0; i < executions_per_cycle && channel.hprio.pending != 0; ++i) {
        nc_object& object = object_at(node, channel.hprio.head);
        if (object.hprio_flags & command_flag::requested) {
            if (hprio_command_execute(node, object) == busy)
                return;
            release_hprio_command(object);
            // The slot goes back only after the last urgent command, not between two of them.
            if (--channel.hprio.pending == 0)
                give_slot_back(channel, slot);
        }
        channel.hprio.head = object.next_index;
    }
}

// Queues a command that no client has asked for. If the lock is taken it changes nothing and
// returns false; the callers test their condition again in the next cycle and so repeat the
// attempt.
bool start_automatically(const global_block& manager, drive_node& node, nc_object& object, uint16_t state)
{
    if (!sem_alloc(object.command_lock, manager.command_locks))
        return false;
    // State, substep and argument have to be in place before the object enters the list.
    object.command_state = state;
    object.command_substep = 0;
    object.command_argument = 0;
    queue_command(node, object);
    return true;
}

void read_errors(const global_block& manager, drive_node& node, nc_object& object, uint32_t reported)
{
    // As long as the drive reports the bits, a new reading starts whenever the lock is free,
    // unless error_reading_off is set.
    if ((status_of(node, object).status_word & reported) && !object.axis_record->error_reading_off)
        start_automatically(manager, node, object, command_state::read_error);
}

void update_override(const global_block& manager, drive_node& node, nc_object& object)
{
    nc_axis_record& record = *object.axis_record;
    const axis_basis_move& move = axis_structure(object).basis_move;
    if (record.override_countdown != 0) {
        --record.override_countdown;
        return;
    }
    // The comparison is with the values last sent, so changes made during the pause are not lost
    // but lead to one write after it.
    const bool changed = move.speed_override != record.sent_speed_override ||
                         move.accel_override != record.sent_accel_override;
    if (changed && !record.override_off &&
        start_automatically(manager, node, object, command_state::write_override))
        record.override_countdown = node.cycles_per_100ms / 10;
}

void poll_identification(const global_block& manager, drive_node& node, nc_object& axis)
{
    nc_axis_record& record = *axis.axis_record;
    if (!record.identification_running)
        return;
    // At 0 the attempt is repeated in every cycle, and the command lock keeps a second reading out
    // while one is under way.
    if (record.setup_poll_countdown != 0)
        --record.setup_poll_countdown;
    else
        start_automatically(manager, node, axis, command_state::setup_state);
}

void start_automatic_commands(const global_block& manager, drive_node& node, uint8_t channel)
{
    nc_object& axis = axis_of(node, channel);
    nc_object& virtual_axis = virtual_axis_of(node, channel);

    // The order sets the precedence: the first start takes the object's lock, so reading errors
    // comes before homing results, override and identification.
    read_errors(manager, node, axis, drive_status::ERROR | drive_status::WARNING);
    read_errors(manager, node, virtual_axis, drive_status::VAX_ERROR | drive_status::VAX_WARNING);
    // The live sign belongs to the whole node, so only channel 0 answers it, and it does so
    // through the urgent list.
    if (channel == 0 && node.live_sign_pending && sem_alloc(axis.hprio_lock, manager.command_locks)) {
        axis.hprio_state = command_state::live_sign;
        queue_hprio_command(node, axis);
    }
    // The request moves on to reading only if the command was started; otherwise it stays and is
    // tried again.
    if (axis.axis_record->homing_request == homing_request::results_wanted &&
        start_automatically(manager, node, axis, command_state::read_homing_results))
        axis.axis_record->homing_request = homing_request::reading;
    update_override(manager, node, axis);
    update_override(manager, node, virtual_axis);
    poll_identification(manager, node, axis);
}

void show_axis_state(const drive_node& node, const nc_object& object)
{
    DRX40AXIS_typ& axis = axis_structure(object);
    if (node.library_present || axis.test_link.exclusive_state == exclusive_state::on)
        set_PLCopen_AxState(axis, *object.axis_record);
}

} // namespace

void TK_begin(global_block& manager, drive_node& node)
{
    // Has to come first, because the channels decide by new_frame whether there is anything to
    // take over.
    watch_frames(manager, node);
    for (uint8_t channel = 0; channel < node.drive_channels; ++channel)
        TK_begin_channel(manager, node, channel);
    report_absent_channels(manager, node);
    node.new_frame = 0;
}

void TK_begin_channel(global_block& manager, drive_node& node, uint8_t channel)
{
    channel_record& record = node.channel_state[channel];
    if (!record.exists)
        return;
    // Held for the rest of this channel's work and released between channels.
    const CriticalSectionGuard guard(manager.global_data);
    show_network_state(node, channel);
    // Kept until after the command steps, so that the status bits are shown once the commands have
    // moved on.
    const bool status_changed = node.new_frame && take_frame(node, channel);
    run_commands(node, record);
    run_hprio_commands(node, record, node.slot[channel]);

    if (status_changed)
        show_status_bits(node, channel);
    show_errors(node, channel);
    if (node.new_frame)
        follow_movements(node, channel);
    if (node.network_initialised)
        start_automatic_commands(manager, node, channel);
    show_axis_state(node, axis_of(node, channel));
    show_axis_state(node, virtual_axis_of(node, channel));
    mod_command_execute(manager, node, module_object_of(node, channel));
}

} // namespace nc_manager
