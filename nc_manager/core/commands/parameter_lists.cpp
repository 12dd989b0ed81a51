// Lists of any parameters that a user program or the motion library writes or reads. The library starts its movements
// this way: the entry that starts the movement is the last one of the list.

#include "core/commands/parameter_lists.h"
#include "core/channels/list_entry.h"
#include "core/channels/parameter_types.h"
#include "core/commands/commands.h"
#include "core/state/error_entry.h"
#include "core/streams/network_cycle.h"
#include "error_numbers.h"
#include "publish.h"

#include <cstring>

namespace nc_manager
{
namespace
{

/// `command_step`
enum list_step : uint8_t
{
    check,
    send_entry,
    await_entry,
    await_stream
};

/// A list that is read starts nothing, whatever its flags say.
bool starts_movement(const nc_object& object, const McObjParArray& header)
{
    return object.command_state == command_state::write_list && (header.flagWord & par_list_flag::movement);
}

McObjParArray* header_of(const nc_object& object)
{
    return static_cast<McObjParArray*>(request_of(object).data_address);
}

void enter_error(drive_node& node, nc_object& object, const nc_err_rec& error)
{
    // The error goes through the channel's record, because the function that writes the entry is
    // given just the node and the object.
    channel_of(node, object).error = error;
    write_and_clear_ncobj_cmd_err_rec(node, object);
}

progress refuse_list(drive_node& node, nc_object& object, const nc_err_rec& error)
{
    enter_error(node, object, error);
    // Without a header there is no place for a result, so the error entry is all that remains of
    // the refusal.
    McObjParArray* header = channel_of(node, object).user.header;
    if (!header)
        return finished;
    // The movement is taken back before the error is published, as the header belongs to the
    // caller again from then on.
    if (starts_movement(object, *header))
        take_back_movement(node, object);
    publish(header->error, 1);
    return finished;
}

/// The caller may fill the header again as soon as it shows a result: nothing of it is read or written after that.
progress end_list(drive_node& node, nc_object& object, bool succeeded)
{
    const user_list& list = channel_of(node, object).user;
    McObjParArray& header = *list.header;
    if (starts_movement(object, header)) {
        if (start_is_pending(node, object))
            hand_over_movement(node, object);
        else
            take_back_movement(node, object);
    }
    object.command_step = check;
    const uint32_t processed = list.index;
    if (succeeded)
        publish(header.done, 1);
    publish(header.processed, processed);
    if (!succeeded)
        publish(header.error, 1);
    return finished;
}

progress fail_list(drive_node& node, nc_object& object, uint16_t number, uint32_t info)
{
    // The ID is read from the current entry, so the list must still point at the one that failed.
    enter_error(node, object, {par_id_of_entry(channel_of(node, object).user.entry), number, info});
    return end_list(node, object, false);
}

/// A stop has come before the movement: its list is dropped without an error.
progress drop_movement_list(drive_node& node, nc_object& object)
{
    object.command_step = check;
    publish(channel_of(node, object).user.header->refused, 1);
    return finished;
}

void set_up(const nc_object& object, user_list& list, uint8_t entry_size)
{
    const McObjParArray& header = *list.header;
    list.entry = static_cast<uint8_t*>(header.entries);
    // With 36 bytes and entries of 12, the last one begins at entry + 24. par_list_input_ok must
    // have passed before, since a length below entry_size would put this pointer outside the list.
    list.last_entry = list.entry + (header.length - entry_size);
    list.entry_size = entry_size;
    list.index = 0;
    list.library_caller = (object.command_argument & action_flag::library) != 0;
}

/// Places the request for the current entry: 0, or the number of the error in it.
uint16_t place_write(drive_node& node, nc_object& object, const user_list& list)
{
    request_data data;
    uint16_t length = 0;
    const uint16_t mode = list.header->mode;
    if (const uint16_t number =
            read_list_entry(manager_of(node), mode, list.entry, data.byte, length, parameter_list_errors))
        return number;
    place_request(node, object, write_request, par_id_of_entry(list.entry), data);
    return 0;
}

uint16_t place_read(drive_node& node, nc_object& object, const user_list& list)
{
    const uint16_t par_id = par_id_of_entry(list.entry);
    const uint16_t length = len_par_dat(manager_of(node), par_id);
    // no_descriptor is a marker and not a length, so an ID without a descriptor isn't refused here
    // and its request is still placed.
    if (length > request_data_size && length != no_descriptor)
        return parameter_list_errors.value_too_long;
    const bool by_address = list.header->mode == par_list_mode::address;
    // Tested before the request, because keep_read_value stores the answer at this address.
    if (by_address && !reinterpret_cast<const par_entry_address*>(list.entry)->value)
        return parameter_list_errors.address_zero;
    place_request(node, object, read_request, par_id, {});
    return 0;
}

/// What the drive has taken is copied to where the caller remembers it.
uint16_t keep_written_value(const drive_node&, const nc_object&, const user_list& list)
{
    // Runs after an answer without an error, so a value that the drive refused doesn't get into
    // the shadow. The copy is cut to the size of entry.value, should width be larger.
    if (list.header->mode == par_list_mode::library_shadow) {
        const auto& entry = *reinterpret_cast<const par_entry_shadow*>(list.entry);
        if (entry.shadow)
            std::memcpy(entry.shadow, entry.value,
                        entry.width <= sizeof entry.value ? entry.width : sizeof entry.value);
    }
    return 0;
}

uint16_t keep_read_value(const drive_node& node, const nc_object& object, const user_list& list)
{
    return write_list_entry(manager_of(node), list.header->mode, list.entry,
                            node.slot[object.channel].input.response.data, parameter_list_errors);
}

// These two functions are the difference between writing and reading; execute does the rest for
// both. Each returns 0 or an error number, and place may leave an error of the request in the
// channel instead.
struct list_direction
{
    uint16_t (*place)(drive_node&, nc_object&, const user_list&);
    uint16_t (*keep)(const drive_node&, const nc_object&, const user_list&);
};
constexpr list_direction writing{place_write, keep_written_value};
constexpr list_direction reading{place_read, keep_read_value};

/// Between two entries urgent commands of the channel go first, and a stop ends a movement that has not begun.
progress send_next_entry(drive_node& node, nc_object& object, const list_direction& direction)
{
    user_list& list = channel_of(node, object).user;
    switch (take_turn(node, object)) {
    case turn::taken: break;
    case turn::given_away: return busy;
    case turn::cancelled: return drop_movement_list(node, object);
    }
    if (reserved_for_library(par_id_of_entry(list.entry)) && !list.library_caller)
        return fail_list(node, object, error::parameter_reserved_for_library, reserved_request::of_list);
    // The index counts from 0, so an error in the third entry carries 2 as its info.
    if (const uint16_t number = direction.place(node, object, list))
        return fail_list(node, object, number, list.index);
    // place_write and place_read return 0 even if the request could not be placed; that failure
    // shows in the channel's error.
    if (channel_of(node, object).error.number != 0) {
        write_and_clear_ncobj_cmd_err_rec(node, object);
        return end_list(node, object, false);
    }
    object.command_step = await_entry;
    return busy;
}

progress execute(drive_node& node, nc_object& object, const list_direction& direction)
{
    user_list& list = channel_of(node, object).user;
    if (object.command_step == await_entry) {
        if (await_answer(node, object))
            return busy;
        if (channel_of(node, object).error.number != 0) {
            write_and_clear_ncobj_cmd_err_rec(node, object);
            // The last entry starts the movement. If its answer is missing, the drive may have
            // begun to move nonetheless, hence this call before the list is ended.
            if (starts_movement(object, *list.header) && list.entry == list.last_entry)
                stop_if_unanswered(node, object);
            return end_list(node, object, false);
        }
        if (const uint16_t number = direction.keep(node, object, list))
            return fail_list(node, object, number, list.index);
        // The index rises after an entry has been accepted and kept, so at the end it is the
        // number processed. With two entries of 12 bytes last_entry lies at 12: after the first,
        // 12 isn't beyond it and the list goes on; after the second, 24 is.
        ++list.index;
        list.entry += list.entry_size;
        if (list.entry > list.last_entry)
            return end_list(node, object, true);
        object.command_step = send_entry;
    }
    return send_next_entry(node, object, direction);
}

/// Entries that must not stream: the one that starts a movement, or as many as the caller says.
uint16_t trailing_entries(const McObjParArray& header)
{
    // tailCount takes precedence over the movement flag, so a caller who sets both must include
    // the starting entry in the count.
    if (header.flagWord & par_list_flag::tail_count)
        return header.tailCount;
    return header.flagWord & par_list_flag::movement ? 1 : 0;
}

/// Most of the list travels at the rate of the network; the rest of it follows here.
progress watch_stream(drive_node& node, nc_object& object)
{
    channel_record& channel = channel_of(node, object);
    network_cycle& stream = channel.net_cycle;
    if (stream.active) {
        // take_turn is called here while the stream wants the slot, and otherwise not at all.
        // Taken and given away both mean waiting on; a cancelled turn ends the stream first and
        // then drops the list.
        if (!(stream.flags & network_cycle::slot_wanted) || take_turn(node, object) != turn::cancelled)
            return busy;
        stream.active = 0;
        return drop_movement_list(node, object);
    }
    if (channel.error.number != 0)
        write_and_clear_ncobj_cmd_err_rec(node, object);
    // Tested before the position, since a failed stream can have stopped anywhere in the list.
    if (stream.flags & (network_cycle::failed | network_cycle::error_answered))
        return end_list(node, object, false);
    // Past the last entry nothing is left for the ordinary way. Otherwise it goes on from the
    // current entry, in this same call.
    if (channel.user.entry > channel.user.last_entry)
        return end_list(node, object, true);
    object.command_step = send_entry;
    return par_list_init_execute(node, object);
}

} // namespace

// Each test relies on those before it: the header must exist before its fields are read, and the
// entry size must be known before the length is compared. With entries of 12 bytes a length of 11
// is refused as invalid, while 0 has an error of its own.
bool par_list_input_ok(const McObjParArray* header, uint8_t& entry_size, nc_err_rec& error)
{
    const auto refuse = [&error](uint16_t number) {
        error = {0, number, 0};
        return false;
    };
    if (!header)
        return refuse(error::list_header_missing);
    if (!header->entries)
        return refuse(error::list_data_address_zero);
    if (header->length == 0)
        return refuse(error::list_data_length_zero);
    entry_size = list_entry_size(header->mode);
    if (entry_size == 0)
        return refuse(error::list_format_invalid);
    return header->length < entry_size ? refuse(error::list_data_length_invalid) : true;
}

progress par_list_init_execute(drive_node& node, nc_object& object) { return execute(node, object, writing); }

progress par_list_read_execute(drive_node& node, nc_object& object) { return execute(node, object, reading); }

progress cmd_par_list_init(drive_node& node, nc_object& object)
{
    if (object.command_step == check) {
        user_list& list = channel_of(node, object).user;
        list.header = header_of(object);
        uint8_t entry_size = 0;
        nc_err_rec error{};
        if (!par_list_input_ok(list.header, entry_size, error))
            return refuse_list(node, object, error);
        // Asked before the first entry is sent or streamed, so a movement that is no longer
        // pending leaves the drive untouched.
        if (starts_movement(object, *list.header) && !start_is_pending(node, object))
            return drop_movement_list(node, object);
        // Must come before begin_stream, which needs the position of the list in the channel. If
        // no stream begins, the entries go one by one.
        set_up(object, list, entry_size);
        const bool streams = begin_stream(manager_of(node), node, object, trailing_entries(*list.header));
        object.command_step = streams ? await_stream : send_entry;
    }
    if (object.command_step == await_stream)
        return watch_stream(node, object);
    return par_list_init_execute(node, object);
}

progress cmd_par_list_read(drive_node& node, nc_object& object)
{
    channel_record& channel = channel_of(node, object);
    if (object.command_step == check) {
        McObjParArray* header = header_of(object);
        const bool alone = header && (header->flagWord & par_list_flag::single_read);
        // The step stays check, so each call tries again until the reading of the trace has ended.
        if (alone && channel.trace_reading) {
            channel.stepped = 0; // nothing is sent: urgent commands may go on
            return busy;         // both use the drive's access to data blocks
        }
        channel.user.header = header;
        uint8_t entry_size = 0;
        nc_err_rec error{};
        if (!par_list_input_ok(header, entry_size, error))
            return refuse_list(node, object, error);
        // Set after the header has been accepted, so a refused list leaves nothing to reset. From
        // here on the command finishes through the line at the end that clears it.
        channel.list_read_running = alone;
        set_up(object, channel.user, entry_size);
        object.command_step = send_entry;
    }
    if (par_list_read_execute(node, object) == busy)
        return busy;
    channel.list_read_running = 0;
    return finished;
}

} // namespace nc_manager
