/*
 * Enters errors into the objects of a drive and takes them away again when they are acknowledged.
 * Every entry goes through `write_err_rec`, which traces the error, stores it with a time stamp in
 * the object's ring, and shows it at once if no other is shown. Later errors wait in the ring, and
 * `acknowledge_error` brings up the oldest of them. Ring, shown error and counters belong together
 * and are changed inside the manager's critical section.
 */
#include "core/state/error_entry.h"

#include "core/state/locks.h"
#include "core/state/object_search.h"
#include "core/state/record_ring.h"

#include "actions.h"
#include "core/state/network_trace.h"
#include "error_numbers.h"
#include "publish.h"

#include <algorithm>
#include <atomic>

namespace nc_manager
{
namespace
{

/// Returns the counter of the class to which the error belongs.
uint8_t& counter_of(nc_err_summary& summary, uint16_t error_number)
{
    // Block errors are tested first, so a number counts in exactly one class. Entering and
    // acknowledging both choose the counter here, which keeps the counts matched.
    if (is_block_error(error_number))
        return summary.fb_errors;
    return is_warning(error_number) ? summary.warnings : summary.errors;
}

/// More urgent tasks look at the shown error at any moment: without a number it is not there yet.
void show(nc_err_summary& summary, const nc_err_rec& record)
{
    summary.shown.number = 0;
    // Keeps the compiler from moving the writes below ahead of the zero, so a task that interrupts
    // here finds either no number or a complete record.
    std::atomic_signal_fence(std::memory_order_seq_cst);
    summary.shown.par_id = record.par_id;
    summary.shown.info = record.info;
    publish(summary.shown.number, record.number);
}

// The counters include the shown error, so all three at 0 means that none is shown or waiting.
bool nothing_shown(const nc_err_summary& summary)
{
    return summary.errors == 0 && summary.warnings == 0 && summary.fb_errors == 0;
}

/// Tells the library which send channel was lost. Its number comes from the drive, so it is checked.
void mark_lost_coupling(nc_object& object, const nc_err_rec& record)
{
    const unsigned send_channel = record.info & 0xFF;
    nc_channel_link& link = object.module->channel[object.channel];
    // Channels count from 1: information 0x0302 names channel 2 and sets element 1. A 0 must be
    // refused, since subtracting 1 would wrap around.
    if (send_channel >= 1 && send_channel <= std::size(link.coupling_lost))
        link.coupling_lost[send_channel - 1] = 1;
}

// The time stays 0 when the controller offers no clock function.
nc_err_entry with_time_stamp(const global_block& manager, const nc_err_rec& record)
{
    uint32_t time[2] = {};
    if (manager.functions.siosClockGetTime)
        manager.functions.siosClockGetTime(time);
    return {.rec = record, .seconds = time[0], .nanoseconds = time[1]};
}

} // namespace

void write_err_rec(nc_object& object, const nc_err_rec& record)
{
    drive_node& node = node_of(object);
    global_block& manager = manager_of(node);
    if (record.number == error::coupling_master_lost && object.channel < channels_per_node)
        mark_lost_coupling(object, record);
    write_ncman_err_net_trace(node, record, static_cast<uint8_t>(object.object_type),
                              static_cast<uint8_t>(object.channel));
    // An object without a message part has no place for the error, but the trace entry and the
    // mark for a lost coupling have been made by then.
    if (object.message_part == nullptr)
        return;

    const CriticalSectionGuard guard(manager.global_data);
    nc_fifo& ring = object.error_fifo.ring;
    void* slot = nullptr;
    uint16_t next = 0;
    // True means that the ring is full: the new record is dropped without being counted, and the
    // flag lets `acknowledge_error` report the loss later.
    if (nc_fifo_get_p_wr_data(ring, slot, next)) {
        ring.flags |= ring_flag::overflow;
        return;
    }
    *static_cast<nc_err_entry*>(slot) = with_time_stamp(manager, record);
    ring.write_offset = next;

    nc_err_summary& summary = *object.message_part;
    // Has to be asked before the counter goes up. A first error is shown at once and its ring
    // entry passes as read; a second one stays unread, and the counters then add up to 2.
    if (nothing_shown(summary)) {
        show(summary, record);
        ring.read_offset = next;
        ring.flags = 0;
    }
    uint8_t& count = counter_of(summary, record.number);
    publish(count, count + 1);
}

// The object must have a message part, as it is used here without a test.
void acknowledge_error(nc_object& object)
{
    const CriticalSectionGuard guard(manager_of(node_of(object)).global_data);
    nc_err_summary& summary = *object.message_part;
    if (nothing_shown(summary))
        return;
    // Must come before `show`, which overwrites the number that tells the class.
    --counter_of(summary, summary.shown.number);

    nc_fifo& ring = object.error_fifo.ring;
    void* oldest = nullptr;
    uint16_t next = 0;
    // A loss is shown as an error of its own before the waiting ones. Nothing is read from the
    // ring here, so the next acknowledgement goes on with the oldest entry.
    if (ring.flags & ring_flag::overflow) {
        ring.flags &= static_cast<uint16_t>(~ring_flag::overflow);
        show(summary, {.number = error::error_records_lost});
        ++counter_of(summary, error::error_records_lost);
    } else if (nc_fifo_get_p_rd_data(ring, oldest, next)) {
        // True means that no entry is waiting: the display is emptied and all counters are set to
        // 0.
        show(summary, no_error);
        summary.errors = summary.warnings = summary.fb_errors = 0;
    } else {
        show(summary, static_cast<nc_err_entry*>(oldest)->rec);
        ring.read_offset = next;
        ring.flags = 0;
    }
}

// The checks build on each other: the structure must exist before its head is read, and the object
// must be found before its message part is tested. `accepted` means that the record was passed on;
// a full ring is not reported to the caller.
uint16_t EnterErrorRecord(MC_NC_LIST* list, DRX40AXIS_typ* axis, const nc_err_rec* record)
{
    const global_block& manager = *static_cast<global_block*>(list);
    if (axis == nullptr)
        return action_status::object_invalid;
    if (axis->head.nc_object == nullptr)
        return action_status::structure_unused;
    nc_object* object = object_of_structure(manager, axis);
    if (object == nullptr)
        return action_status::object_invalid;
    if (object->message_part == nullptr)
        return action_status::object_type_invalid;
    if (record == nullptr)
        return action_status::address_missing;
    // Number 0 is refused because a shown error with that number reads as none.
    if (record->number == 0)
        return action_status::value_missing;
    write_err_rec(*object, *record);
    return action_status::accepted;
}

void write_err_rec_all(drive_node& node, const nc_err_rec& record, bool trace)
{
    // The mark stands only while the objects get their entries and is cleared before the one trace
    // entry for the whole node.
    node.entering_all = 1;
    for (nc_object& object : objects(node)) {
        if (object.deployed && object.object_type != nc_object_type::module_object)
            write_err_rec(object, record);
    }
    node.entering_all = 0;
    if (trace)
        write_ncman_err_net_trace(node, record, 0, 0);
}

void write_err_rec_into_NcObjects_and_NetTrace(drive_node& node, const nc_err_rec& record, nc_object* object)
{
    if (object)
        write_err_rec(*object, record);
    else
        write_err_rec_all(node, record, true);
}

void write_and_clear_ncobj_cmd_err_rec(drive_node& node, nc_object& object)
{
    nc_err_rec& pending = node.channel_state[object.channel].error;
    // Entering comes before clearing, since `pending` is a reference to the channel's own record
    // and not a copy.
    write_err_rec(object, pending);
    pending = no_error;
}

void write_err_rec_cmd(drive_node& node, nc_object& object, uint16_t error_number, uint16_t par_id)
{
    nc_err_rec& pending = node.channel_state[object.channel].error;
    // Only number and parameter are set; `info` goes out with whatever the channel's record
    // already holds.
    pending.number = error_number;
    pending.par_id = par_id;
    write_and_clear_ncobj_cmd_err_rec(node, object);
}

} // namespace nc_manager
