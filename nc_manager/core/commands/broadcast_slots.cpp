/*
 * Assigns places in the broadcast frame, either for a drive's value that is copied there or for
 * data that the caller writes itself. A place follows from the index of an entry in the copy
 * table, so taking an entry settles its buffer address and its bit offset together. Both entry
 * points pick the part for a task class, return an error that is stored in it, and search and
 * change the table inside the coupling critical section. An entry counts only once keep_entry has
 * run, after the data points exist, so a failure before that leaves the table's counts as they
 * were.
 */
#include "core/commands/broadcast_slots.h"

#include "core/channels/cyclic_data_point.h"
#include "core/state/error_entry.h"
#include "core/state/locks.h"
#include "core/state/logbook_entries.h"
#include "error_numbers.h"

#include <algorithm>

namespace nc_manager
{
namespace
{

/// Kinds of a broadcast data point.
constexpr uint16_t stamped_by_sender = 65;
constexpr uint16_t stamped_by_record = 66;

/// Receivers know the controller's own frame as node 0; the POWERLINK driver calls it 255.
constexpr uint16_t controller = 0;
constexpr unsigned broadcast_frame = 255;

nc_err_rec failure(uint16_t number, uint32_t info = 0) { return {0, number, info}; }

// A virtual node without an emulation class of its own (0) counts as running in the NC task class,
// and so does a real one.
uint8_t task_class_of(const global_block& manager, const drive_node& node)
{
    return is_virtual(node) && node.emulation_task_class ? node.emulation_task_class : manager.nc_task_class;
}

/// Each kind of receiver has broadcast frames of its own.
uint8_t copy_mode_of(const drive_node& receiver)
{
    switch (receiver.virtual_kind) {
    case virtual_drive::emulated: return network_coupling_block::copy_emulated;
    case virtual_drive::simulated: return network_coupling_block::copy_simulated;
    default: return network_coupling_block::copy_powerlink;
    }
}

// Null means that neither part serves this class; the callers turn that into an error before they
// touch the part.
nc_bcast_tc* part_of_class(nc_bcast_if& broadcast, uint8_t task_class)
{
    for (nc_bcast_tc& part : broadcast.task_class)
        if (part.task_class == task_class)
            return &part;
    return nullptr;
}

// The larger must be a whole multiple of the smaller: 800 and 2400 fit, 800 and 1200 do not, as
// 400 is left over. The tests for 0 come first because they keep the modulo from dividing by 0.
bool are_in_proportion(uint32_t a, uint32_t b)
{
    return a != 0 && b != 0 && std::max(a, b) % std::min(a, b) == 0;
}

/// The entries of the two task classes grow towards each other.
copy_entry* take_entry(nc_bcast_if& broadcast, const nc_bcast_tc& part)
{
    nc_bcast_tc& front = broadcast.task_class[0];
    nc_bcast_tc& back = broadcast.task_class[1];
    // The front part ends at copies + copy_count and the back part begins at its own copies, so
    // the table is full when the two meet. If the front holds indexes 0 to 5 and the back begins
    // at 6, nothing is free.
    if (!broadcast.table || front.copies + front.copy_count >= back.copies)
        return nullptr;
    // Nothing is reserved yet: until keep_entry is called, the same part gets the same entry
    // again.
    return &part == &front ? front.copies + front.copy_count : back.copies - 1;
}

void keep_entry(nc_bcast_if& broadcast, nc_bcast_tc& part, copy_entry* entry)
{
    // The back part grows downwards, so its start moves to the new entry; the front part keeps its
    // start and only its count rises.
    if (&part == &broadcast.task_class[1])
        part.copies = entry;
    ++part.copy_count;
}

copy_entry* entry_that_copies(const nc_bcast_tc& part, const void* source)
{
    // The search goes by the address of the source, so entries without a source never match a
    // drive's value.
    copy_entry* const end = part.copies + part.copy_count;
    copy_entry* const entry = std::find_if(
        part.copies, end, [source](const copy_entry& candidate) { return candidate.source == source; });
    return entry != end ? entry : nullptr;
}

uint32_t offset_of_entry(const nc_bcast_if& broadcast, const copy_entry* entry, uint8_t entry_size)
{
    // The index is counted from the start of the whole table, for both parts alike, and not from
    // the start of the part. Index 5 with entries of 8 bytes gives offset 40.
    return static_cast<uint32_t>(entry - broadcast.table) * entry_size;
}

uint16_t bit_offset_in_frame(const nc_bcast_if& broadcast, uint32_t offset)
{
    // Receivers count in bits from the start of the frame: a buffer that begins at byte 4 and an
    // offset of 40 give (4 + 40) * 8 = 352.
    return static_cast<uint16_t>((broadcast.offset + offset) * 8);
}

/// Real drives receive the place with the POWERLINK frame: it becomes a data point of the driver.
nc_err_rec drnwc_init_copy_rec_dst_data_MN_PRes_CECreate(const drive_node& node, const nc_bcast_if& broadcast,
                                                         const nc_bcast_tc& part, uint32_t offset,
                                                         uint8_t length)
{
    if (is_virtual(node))
        return no_error;
    // The name counts bytes from the start of the frame, the address from the start of the buffer:
    // with broadcast.offset 4 and offset 40, the name says 44 and the data lie at buffer + 40.
    const log_text name("%%QBPL%u.%u.%u:SINT[%u]", node.bus, broadcast_frame,
                        static_cast<unsigned>(broadcast.offset + offset), length);
    uint32_t handle = 0;
    nc_err_rec error{};
    create_data_point(node, error, name, broadcast.buffer + offset, part.task_class, handle);
    return error;
}

/// A value is read where the NC cycle has it; another task class needs data points of its own.
bool needs_own_data_points(const global_block& manager, const forwarded_value& value, const nc_bcast_tc& part)
{
    return !is_virtual(value.node) && part.task_class != manager.nc_task_class;
}

// Has to make the same choice as drnwc_init_copy_rec_src_data, or the entry would read where the
// value does not arrive. The address also serves as the value's identity when an existing copy is
// looked for.
const position_pair* source_of(const global_block& manager, const forwarded_value& value,
                               const nc_bcast_tc& part)
{
    return needs_own_data_points(manager, value, part)
               ? &value.node.channel_state[value.channel].forwarded.value[value.slot]
               : &value.node.slot[value.channel].input.drive_to_drive[value.slot];
}

/// Makes the value arrive at its source. `sender_time` tells when it has; 0 = there is a new one in every cycle.
nc_err_rec drnwc_init_copy_rec_src_data(const global_block& manager, const forwarded_value& value,
                                        const nc_bcast_tc& part, const uint32_t*& sender_time)
{
    drive_node& node = value.node;
    sender_time = is_virtual(node) ? nullptr : &node.frame_counter;
    if (!needs_own_data_points(manager, value, part))
        return no_error;

    forwarded_data& own = node.channel_state[value.channel].forwarded;
    const frame_part& place = node.mapping[value.channel].part.drive_to_drive[value.slot];
    nc_err_rec error{};
    // With data points of its own, the value is dated by the network time that is read in the same
    // task class, not by the node's frame counter. That time is kept once per channel, whatever
    // the slot.
    sender_time = &own.network_time;
    if (nc_CECreate(node, error, part.task_class, from_drive, place.offset, &own.value[value.slot],
                    static_cast<uint8_t>(place.length), own.handle[value.slot]) == 0)
        nc_CECreate_NETTIME(node, error, part.task_class, own.network_time, own.time_handle);
    return error;
}

/// How the receiver interprets the values, from the cycles of all who take part.
nc_err_rec check_cycles(const global_block& manager, const drive_node& sender, const nc_bcast_if& broadcast,
                        const nc_bcast_tc& part, broadcast_place& place)
{
    // A multiplexed drive sends less often: a network cycle of 400 us with a prescale of 4 brings
    // a new value every 1600 us.
    const uint32_t sender_cycle = sender.network_cycle_us * sender.multiplex_prescale;
    const nc_err_rec incompatible = failure(error::coupling_cycle_times_incompatible, broadcast.extended);
    if (!broadcast.extended) {
        // Here the sender's cycle has to be a multiple of both others: 1600 fits 800 and 400, but
        // 400 does not fit 800. place.cycle_us keeps what the caller has put there.
        const bool fits = broadcast.cycle_us != 0 && sender_cycle % broadcast.cycle_us == 0 &&
                          manager.nc_cycle_us != 0 && sender_cycle % manager.nc_cycle_us == 0;
        return fits ? no_error : incompatible;
    }
    if (!are_in_proportion(sender_cycle, broadcast.cycle_us) ||
        !are_in_proportion(sender_cycle, manager.nc_cycle_us))
        return incompatible;
    // The slower of sender and copying part sets the pace. Sender 800, part 1600 and broadcast 400
    // give 1600; sender 400, part 400 and broadcast 800 give 0, because the data are then faster
    // than the broadcast itself.
    const uint32_t data_cycle = std::max(sender_cycle, part.cycle_us);
    place.cycle_us = data_cycle < broadcast.cycle_us ? 0 : data_cycle;
    return no_error;
}

/// Gives the value a new place in the receiver's frame.
nc_err_rec add_copy(const global_block& manager, const drive_node& receiver, const forwarded_value& value,
                    nc_bcast_tc& part)
{
    nc_bcast_if& broadcast = *receiver.broadcast;
    copy_entry* entry = take_entry(broadcast, part);
    if (!entry)
        return failure(error::coupling_broadcast_full);
    const uint8_t size = part.coupling.entry_size;
    const uint32_t offset = offset_of_entry(broadcast, entry, size);
    const uint32_t* sender_time = nullptr;
    if (const nc_err_rec error = drnwc_init_copy_rec_src_data(manager, value, part, sender_time);
        error.number != 0)
        return error;
    if (const nc_err_rec error =
            drnwc_init_copy_rec_dst_data_MN_PRes_CECreate(receiver, broadcast, part, offset, size);
        error.number != 0)
        return error;

    // The kind decides where the sender's time goes: into extra for stamped_by_sender, into
    // counter for stamped_by_record. A virtual sender in the first case has no such time, so extra
    // falls back to the part's own time source; in the second case counter stays null.
    const uint16_t kind = part.coupling.kind;
    *entry = {.source = source_of(manager, value, part),
              .destination = broadcast.buffer + offset,
              .extra = kind == stamped_by_sender && sender_time ? sender_time : part.coupling_time_source,
              .counter = kind == stamped_by_record ? sender_time : nullptr};
    keep_entry(broadcast, part, entry);
    return no_error;
}

} // namespace

nc_err_rec drnwc_init_copy_rec_data(global_block& manager, drive_node& receiver, const forwarded_value& value,
                                    broadcast_place& place)
{
    const uint8_t receiving_class = task_class_of(manager, receiver);
    const uint8_t sending_class = task_class_of(manager, value.node);
    // Values of a virtual sender get no data points that could carry them into another task class,
    // so two virtual nodes must share one.
    if (is_virtual(receiver) && is_virtual(value.node) && receiving_class != sending_class)
        return failure(error::coupling_task_classes_differ);
    // A virtual receiver has the copy made in its own class, a real one in that of the sender. A
    // receiver emulated in class 2 with a real sender gives class 2, and if that is not the NC
    // class, the value gets data points of its own.
    const uint8_t task_class = is_virtual(receiver) ? receiving_class : sending_class;
    if (!receiver.broadcast)
        return failure(error::coupling_broadcast_full);
    nc_bcast_if& broadcast = *receiver.broadcast;
    nc_bcast_tc* part = part_of_class(broadcast, task_class);
    if (!part)
        return failure(error::coupling_task_classes_differ);
    if (part->coupling.error.number != 0)
        return part->coupling.error;
    if (const nc_err_rec error = check_cycles(manager, value.node, broadcast, *part, place);
        error.number != 0)
        return error;

    // Search and addition stay under one guard, or two tasks could both miss the same source and
    // give it two places.
    const CriticalSectionGuard guard(manager.coupling);
    // A coupling asks again at each of its starts, and several receivers may follow the same value.
    const void* source = source_of(manager, value, *part);
    if (!entry_that_copies(*part, source))
        if (const nc_err_rec error = add_copy(manager, receiver, value, *part); error.number != 0)
            return error;
    // Looked up once more, since an entry is certain to exist only now. The size must be the one
    // that add_copy used, or the offset would miss the place.
    const uint32_t offset =
        offset_of_entry(broadcast, entry_that_copies(*part, source), part->coupling.entry_size);
    place.node = controller;
    place.bit_offset = bit_offset_in_frame(broadcast, offset);
    place.data_type = part->coupling.kind;

    // The mode is added to those already set, because receivers of other kinds may need their
    // frames from the same task class.
    network_coupling_block& coupling = manager.network_coupling;
    (task_class == manager.nc_task_class ? coupling.nc_copy_mode : coupling.extra_copy_mode) |=
        copy_mode_of(receiver);
    return no_error;
}

nc_err_rec drnwc_init_brc_dp64(global_block& manager, drive_node& node, nc_broadcast_req& request)
{
    const uint8_t task_class = task_class_of(manager, node);
    // The caller has to write its data in the class that serves the node; the error carries the
    // expected class as its info.
    if (request.task_class != task_class)
        return failure(is_virtual(node) ? error::broadcast_point_not_in_emulation_class
                                        : error::broadcast_point_not_in_nc_class,
                       task_class);
    nc_bcast_if* broadcast = node.broadcast;
    const nc_bcast_tc* part = broadcast ? part_of_class(*broadcast, task_class) : nullptr;
    if (!part)
        return failure(error::coupling_broadcast_full);
    if (part->wide.error.number != 0)
        return part->wide.error;

    // A request that already has its data pointer keeps its place and only has the description
    // below filled in again. The pointer therefore has to be null on the first call.
    if (!request.data) {
        // The caller's places lie at the end, among the copies of the second class, as entries without a source.
        const CriticalSectionGuard guard(manager.coupling);
        // The entry comes from the back part even when the node's class is that of the front part;
        // its data point is still created in the node's class.
        nc_bcast_tc& back = broadcast->task_class[1];
        copy_entry* entry = take_entry(*broadcast, back);
        if (!entry)
            return failure(error::coupling_broadcast_full);
        const uint32_t offset = offset_of_entry(*broadcast, entry, part->wide.entry_size);
        const nc_err_rec error = drnwc_init_copy_rec_dst_data_MN_PRes_CECreate(node, *broadcast, *part,
                                                                               offset, part->wide.entry_size);
        if (error.number != 0)
            return error;
        *entry = {};
        // Counted only after it has been cleared, so that no leftover source is taken for a copy.
        keep_entry(*broadcast, back, entry);
        request.data = broadcast->buffer + offset;
        request.bit_offset = bit_offset_in_frame(*broadcast, offset);
    }
    request.node = controller;
    request.data_bits = 64;
    request.data_type = part->wide.kind;
    request.cycle_us = part->wide_cycle_us;
    request.time_source = const_cast<uint32_t*>(part->wide_time_source);
    return no_error;
}

} // namespace nc_manager
