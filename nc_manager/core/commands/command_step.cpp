/*
 * Provides the small steps from which commands are built, so that a call never has to wait for the
 * drive. A parameter transfer places its request, looks for the answer on later calls and ends as
 * done or failed; its position is kept in the caller's step byte, which must be 0 at the start and
 * is 0 again at the end. Errors collect in the channel's record and are entered from there. The
 * other functions let a normal command yield to an urgent one and keep movement, status bits and
 * sequence in agreement when a start is cancelled or fails.
 */
#include "core/commands/command_step.h"

#include "core/state/error_entry.h"

#include <algorithm>
#include <cstring>

namespace nc_manager
{
namespace
{

// The bits of a transfer's step.
constexpr uint8_t sent = 1;
constexpr uint8_t repeated = 2; ///< the drive has been silent before, and that has been entered

/// Places the request, and later looks for the answer. Returns true while it waits.
bool still_waits(drive_node& node, nc_object& object, uint8_t& step, request_type type, uint16_t par_id,
                 const request_data& data)
{
    // Once the request is out, a call only looks for the answer. The step goes from 0 to 1, or
    // from 2 to 3 for a repeat.
    if (step & sent)
        return await_answer(node, object);
    // A request that cannot be placed is not waited for: false sends the caller straight on to
    // evaluate the error in the channel's record.
    if (place_request(node, object, type, par_id, data))
        return false;
    step |= sent;
    return true;
}

transfer end_transfer(drive_node& node, nc_object& object, uint8_t& step)
{
    // Cleared on success and failure alike, so that the same byte can serve the command's next
    // transfer.
    step = 0;
    if (channel_of(node, object).error.number == 0)
        return transfer::done;
    write_and_clear_ncobj_cmd_err_rec(node, object);
    return transfer::failed;
}

transfer transfer_parameter(drive_node& node, nc_object& object, uint8_t& step, request_type type,
                            uint16_t par_id, const request_data& data)
{
    return still_waits(node, object, step, type, par_id, data) ? transfer::waiting
                                                               : end_transfer(node, object, step);
}

} // namespace

request_data::request_data(const void* value, size_t length)
{
    // A longer value is cut off at the size of the buffer; a shorter one fills only its beginning.
    std::memcpy(byte, value, std::min(length, sizeof byte));
}

Failed place_request(drive_node& node, nc_object& object, request_type type, uint16_t par_id,
                     const request_data& data)
{
    parameter_slot& slot = slot_of(node, object);
    // A busy slot belongs to a request under way, whose number and data must not be overwritten.
    // cyc_par_requ is called all the same, and its result decides.
    if (!slot.busy) {
        slot.par_id = par_id;
        if (type == write_request)
            std::memcpy(slot.output.request.data, data.byte, sizeof data.byte);
    }
    return cyc_par_requ(node, channel_of(node, object).error, type, static_cast<uint8_t>(object.object_type),
                        static_cast<uint8_t>(object.channel));
}

bool await_answer(drive_node& node, nc_object& object)
{
    // If the slot is not busy, there is nothing to wait for and cyc_par_resp is not called.
    return slot_of(node, object).busy &&
           cyc_par_resp(node, channel_of(node, object).error, static_cast<uint8_t>(object.channel));
}

bool drive_was_silent(drive_node& node, const nc_object& object)
{
    return slot_of(node, object).response_par_id == 0;
}

transfer write_parameter(drive_node& node, nc_object& object, uint8_t& step, uint16_t par_id,
                         const request_data& data)
{
    return transfer_parameter(node, object, step, write_request, par_id, data);
}

transfer read_parameter(drive_node& node, nc_object& object, uint8_t& step, uint16_t par_id)
{
    return transfer_parameter(node, object, step, read_request, par_id, {});
}

transfer write_until_answered(drive_node& node, nc_object& object, uint8_t& step, uint16_t par_id,
                              const request_data& data)
{
    if (still_waits(node, object, step, write_request, par_id, data))
        return transfer::waiting;
    nc_err_rec& error = channel_of(node, object).error;
    if (error.number == 0 || !drive_was_silent(node, object))
        return end_transfer(node, object, step);
    // Keeps the log from filling up while the drive stays silent: the first attempt ends with step
    // 1 and is entered, the repeats end with step 3 and are not.
    if (step == sent)
        write_and_clear_ncobj_cmd_err_rec(node, object);
    // An error left here would make end_transfer report a later, successful write as failed.
    error = no_error;
    step = repeated;
    return transfer::waiting;
}

turn take_turn(drive_node& node, nc_object& object)
{
    channel_record& channel = channel_of(node, object);
    if (channel.hprio.pending == 0)
        return turn::taken;
    channel.stepped = 0; // lets the urgent command run in this cycle

    nc_status_block& status = status_of(node, object);
    const uint8_t own = object.object_bit;
    // The object's bit has to be set in both masks. With own 2, stop_requested 2 and start_pending
    // 3, the start is cancelled and start_pending becomes 1, so the other object's start stays
    // pending.
    if (status.stop_requested & status.start_pending & own) {
        status.start_pending &= ~own;
        return turn::cancelled;
    }
    if ((status.stop_requested | status.identification_stop) & status.setup_active & own) {
        status.setup_active &= ~own;
        return turn::cancelled;
    }
    return turn::given_away;
}

void save_movement(nc_object& object)
{
    const axis_movement& movement = axis_structure(object).movement;
    object.axis_record->saved_subject = movement.subject;
    object.axis_record->saved_detail = movement.detail;
}

void restore_movement(nc_object& object)
{
    axis_structure(object).movement = {object.axis_record->saved_subject, object.axis_record->saved_detail};
}

bool start_is_pending(drive_node& node, const nc_object& object)
{
    return status_of(node, object).start_pending & object.object_bit;
}

void hand_over_movement(drive_node& node, const nc_object& object)
{
    nc_status_block& status = status_of(node, object);
    status.started |= object.object_bit;
    status.start_pending &= ~object.object_bit;
}

void take_back_movement(drive_node& node, nc_object& object)
{
    // After a stop request the saved values are not put back, and the movement keeps what it holds
    // by then. The start counts as handed over in both cases.
    if (!(status_of(node, object).stop_requested & object.object_bit))
        restore_movement(object);
    hand_over_movement(node, object);
}

void begin_sequence(nc_object& object, ParDataObjRequest* request)
{
    // An earlier sequence that is still starting fails first: its request is about to be replaced,
    // and its owner would not learn of the end.
    if (object.axis_record->sequence_starting)
        fail_sequence(object);
    object.axis_record->sequence = request;
    object.axis_record->sequence_busy = 1;
}

void fail_sequence(nc_object& object)
{
    nc_axis_record& record = *object.axis_record;
    // The request may be null; both marks are cleared regardless, so that the object does not stay
    // busy with a sequence that has ended.
    if (record.sequence)
        record.sequence->error = 1;
    record.sequence_starting = 0;
    record.sequence_busy = 0;
}

void report_command_done(const drive_node& node, nc_object& object)
{
    if (node.library_present)
        object.axis_record->command_done = 1;
}

void report_command_error(const drive_node& node, nc_object& object)
{
    if (node.library_present)
        object.axis_record->command_error = 1;
}

} // namespace nc_manager
