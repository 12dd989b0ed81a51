// Commands that transfer one parameter, or two.

#include "core/commands/commands.h"
#include "core/state/error_entry.h"
#include "drive_status.h"
#include "error_numbers.h"
#include "parameter_ids.h"

#include <algorithm>
#include <iterator>

namespace nc_manager
{
namespace
{

// What cmd_write sends for one command: the parameter and its value, ready for the request.
struct single_write
{
    uint16_t par_id;
    request_data data;
};

request_data forced_inputs(const DRX40AXIS_typ& axis)
{
    uint8_t bits = 0;
    // Input i becomes bit i, so forcing the first and the third input gives 1 + 4 = 5. Values
    // other than 1 count as not forced. All inputs share one byte, which limits them to eight.
    for (size_t i = 0; i < std::size(axis.digital_inputs.force); ++i)
        bits |= (axis.digital_inputs.force[i] == 1) << i;
    return request_data::of(bits);
}

request_data overrides(const DRX40AXIS_typ& axis)
{
    // Both overrides travel in one parameter, speed first, so a change of one sends the other as
    // well.
    const uint16_t speed_and_acceleration[2] = {axis.basis_move.speed_override,
                                                axis.basis_move.accel_override};
    return request_data::of(speed_and_acceleration);
}

request_data stop_after_trigger(const DRX40AXIS_typ& axis)
{
    request_data data = request_data::of(axis.trigger_stop.remaining_distance);
    // The event goes into the fifth byte, behind the distance.
    data.byte[4] = axis.trigger_stop.event;
    return data;
}

// Chooses parameter and value by the command state. Override and error reaction have a parameter
// of their own for a virtual axis. Each state that is not listed ends the set-up of the
// controller, so a new command needs its own case here before it is routed to cmd_write.
single_write write_of(const nc_object& object)
{
    const DRX40AXIS_typ& axis = axis_structure(object);
    const bool real = is_axis(object);
    switch (object.command_state) {
    case command_state::simulation:
        return {parid::simulation_command, request_data::of(object.command_argument)};
    case command_state::controller_command:
        return {parid::controller_command, request_data::of(object.command_argument)};
    case command_state::force_inputs: return {parid::input_force, forced_inputs(axis)};
    case command_state::write_override:
        return {real ? parid::override : parid::vax_override, overrides(axis)};
    case command_state::trigger_stop: return {parid::stop_after_trigger, stop_after_trigger(axis)};
    case command_state::error_reaction:
        return {real ? parid::error_reaction : parid::vax_error_reaction,
                request_data::of(object.command_argument)};
    default: return {parid::identification_command, request_data::of(ncCONTROLLER_SETUP_STOP)};
    }
}

/// The switches of a virtual axis are kept by the manager; the drive knows none.
bool switch_virtual_axis(nc_object& object)
{
    if (!is_virtual_axis(object))
        return false;
    // Every argument other than ncSWITCH_ON switches off. Returning true tells cmd_write that the
    // command is complete without a transfer; the remaining commands of a virtual axis return
    // false and go to the drive.
    const bool on = object.command_argument == ncSWITCH_ON;
    DRX40AXIS_typ& axis = axis_structure(object);
    if (object.command_state == command_state::simulation)
        axis.simulation.on = on;
    else if (object.command_state == command_state::controller_command)
        axis.controller.on = on;
    else
        return false;
    return true;
}

void remember_sent_override(nc_object& object)
{
    const axis_basis_move& move = axis_structure(object).basis_move;
    object.axis_record->sent_speed_override = move.speed_override;
    object.axis_record->sent_accel_override = move.accel_override;
}

// Only these three commands have a success to show; the others sent by cmd_write end silently.
void write_succeeded(const drive_node& node, nc_object& object)
{
    DRX40AXIS_typ& axis = axis_structure(object);
    switch (object.command_state) {
    case command_state::simulation: report_command_done(node, object); break;
    case command_state::trigger_stop: axis.trigger_stop.init_done = 1; break;
    case command_state::error_reaction: axis.error_reaction.done = 1; break;
    }
}

// An override that the drive refuses leaves a mark in the axis record, and a failed error reaction
// sets its own error flag; neither is reported as a command error here.
void write_failed(const drive_node& node, nc_object& object)
{
    switch (object.command_state) {
    case command_state::simulation:
    case command_state::end_autotuning:
    case command_state::trigger_stop: report_command_error(node, object); break;
    case command_state::error_reaction: axis_structure(object).error_reaction.error = 1; break;
    case command_state::write_override: object.axis_record->override_refused = 1; break;
    }
}

void take_error_record(drive_node& node, nc_object& object, uint16_t par_id)
{
    // The channel's error record serves as the work area: the parameter is entered first, then the
    // answer is unpacked into it. A number of 0 means that the drive had nothing to tell, and no
    // entry is written.
    nc_err_rec& error = channel_of(node, object).error;
    error.par_id = par_id;
    read_error_answer(slot_of(node, object).input.response.data, error);
    if (error.number == error::sequence_write_failed && object.axis_record->sequence_starting)
        fail_sequence(object); // it ends without its "done" bit
    if (error.number != 0)
        write_and_clear_ncobj_cmd_err_rec(node, object);
    // Needed even when the number was 0, because the parameter was already entered above and would
    // otherwise remain in the channel's record.
    error = no_error;
}

} // namespace

// Puts 0xFFFF in place of both values that remember_sent_override has noted.
void forget_sent_override(nc_axis_record& record)
{
    constexpr uint16_t no_override = 0xFFFF;
    record.sent_speed_override = no_override;
    record.sent_accel_override = no_override;
}

// Called once a cycle until it returns finished, which it also does after a failure: the outcome
// shows only in what write_succeeded or write_failed leaves behind.
progress cmd_write(drive_node& node, nc_object& object)
{
    if (switch_virtual_axis(object))
        return finished;

    // Noted only before the transfer begins. If it were repeated while waiting, a value that the
    // user changes in the meantime would be noted as sent.
    if (!object.command_step && object.command_state == command_state::write_override)
        remember_sent_override(object);
    const single_write write = write_of(object);
    switch (write_parameter(node, object, object.command_step, write.par_id, write.data)) {
    case transfer::waiting: return busy;
    case transfer::done: write_succeeded(node, object); break;
    case transfer::failed: write_failed(node, object); break;
    }
    return finished;
}

progress cmd_read(drive_node& node, nc_object& object)
{
    const bool real = is_axis(object);
    const uint16_t par_id = real ? parid::drive_error_record : parid::vax_error_record;
    const uint32_t pending = real ? drive_status::ERROR | drive_status::WARNING
                                  : drive_status::VAX_ERROR | drive_status::VAX_WARNING;
    uint32_t& status_word = status_of(node, object).status_word;
    // The status bits decide only whether a read begins. Once it is under way it is carried to its
    // end, even if the drive has withdrawn the bits by then.
    if (!object.command_step && !(status_word & pending))
        return finished;

    switch (read_parameter(node, object, object.command_step, par_id)) {
    case transfer::waiting: return busy;
    case transfer::done: take_error_record(node, object, par_id); break;
    case transfer::failed:
        if (drive_was_silent(node, object))
            status_word &= ~pending; // a silent drive is asked again when it reports the error anew
        break;
    }
    return finished;
}

// Reads two values in one command, with command_substep telling which is due; it has to be 0 at
// the start. When the first has arrived, the loop begins the second read in the same cycle.
progress cmd_read_homing_status(drive_node& node, nc_object& object)
{
    enum : uint8_t
    {
        pulse_distance,
        offset
    };
    axis_homing& homing = axis_structure(object).homing;
    const uint8_t* answer = slot_of(node, object).input.response.data;
    for (;;) {
        const bool first = object.command_substep == pulse_distance;
        const uint16_t par_id = first ? parid::reference_pulse_distance : parid::homing_offset;
        switch (read_parameter(node, object, object.command_step, par_id)) {
        case transfer::waiting: return busy;
        case transfer::failed:
            // The request ends on failure too, but homed is not set here, and a pulse distance
            // that was already read stays in the axis structure.
            object.axis_record->homing_request = homing_request::none; // the home position itself is valid
            return finished;
        case transfer::done: break;
        }
        if (first) {
            std::copy_n(answer, sizeof homing.ref_pulse_distance,
                        reinterpret_cast<uint8_t*>(&homing.ref_pulse_distance));
            object.command_substep = offset;
            continue;
        }
        std::copy_n(answer, sizeof homing.offset, reinterpret_cast<uint8_t*>(&homing.offset));
        // Set only after both values are stored, so whoever sees homed change to 1 finds the pulse
        // distance and the offset of this homing.
        homing.homed = 1;
        object.axis_record->homing_request = homing_request::none;
        return finished;
    }
}

progress cmd_par_sequ_init(drive_node& node, nc_object& object)
{
    nc_axis_record& record = *object.axis_record;
    // Without a sequence there is no index to send. The busy flag is cleared here because no
    // transfer follows that could end it.
    if (!record.sequence) {
        write_err_rec_cmd(node, object, error::block_request_missing, parid::sequence_init);
        record.sequence_busy = 0;
        return finished;
    }
    const uint16_t par_id = is_axis(object) ? parid::sequence_init : parid::vax_sequence_init;
    switch (write_parameter(node, object, object.command_step, par_id,
                            request_data::of(record.sequence->index))) {
    case transfer::waiting: return busy;
    case transfer::done:
        // The drive has accepted the request, but the sequence may still fail: take_error_record
        // looks at this flag to tell whether a reported write error belongs to it.
        record.sequence_starting = 1;
        record.sequence_countdown = 1;
        break;
    case transfer::failed: fail_sequence(object); break;
    }
    return finished;
}

// Enters the command argument as an error number, without a parameter. No transfer is involved, so
// it finishes in its first cycle.
progress cmd_action_error(drive_node& node, nc_object& object)
{
    write_err_rec_cmd(node, object, object.command_argument, 0);
    return finished;
}

} // namespace nc_manager
