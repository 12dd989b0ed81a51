/*
 * Writes time-stamped records into the trace ring, which lies behind a header of one of two forms.
 * The writers for information, status, errors and parameter frames choose a trace code and hand
 * their data to `wr_net_trace`, which holds the trace's critical section while `enter` stores the
 * record and moves the write index. When the ring is full, writing goes on at the keep index, so
 * the entries below it survive. Errors in the manager's own number ranges are also sent as a
 * message to other stations.
 */
#include "core/state/network_trace.h"

#include "core/state/clocks.h"
#include "core/state/locks.h"
#include "core/state/packed_date.h"
#include "manager_object.h"
#include "parameter_ids.h"

#include <algorithm>
#include <cstring>

namespace nc_manager
{
namespace
{

/// The eight data bytes of an information entry: a code and a value behind it, the rest 0.
struct entry_data
{
    uint8_t byte[8] = {};

    // `value` may have at most 6 bytes, as the code takes the first 2 of the 8. A date of 5 bytes
    // fills bytes 2 to 6 and leaves byte 7 at 0.
    entry_data(uint16_t info, const void* value, size_t length)
    {
        std::memcpy(byte, &info, sizeof info);
        std::memcpy(byte + sizeof info, value, length);
    }
};

uint32_t information_code(const drive_node& node, trace_scope scope)
{
    switch (scope) {
    case trace_scope::node: return node.trace_code.information;
    case trace_scope::interface: return node.trace_code.interface_information;
    default: return node.trace_code.global_information;
    }
}

void write_info(const drive_node& node, trace_scope scope, uint8_t object_type, uint8_t channel,
                uint16_t info, const void* value, size_t length)
{
    // The temporary `entry_data` lives until the call returns, and `wr_net_trace` copies its bytes
    // before that.
    wr_net_trace(manager_of(node), information_code(node, scope), entry_data(info, value, length).byte, 0, 0,
                 object_type, channel);
}

// Runs inside the section that `wr_net_trace` holds. A record is dropped while the trace is
// disabled or has no entries.
template <typename Header>
void enter(global_block& manager, Header& header, const nc_net_trace_rec& record)
{
    network_trace_state& trace = manager.trace;
    if (!header.enabled || header.write_index >= trace.capacity)
        return;
    auto* ring = reinterpret_cast<nc_net_trace_rec*>(&header + 1);
    nc_net_trace_rec& place = ring[header.write_index];
    place = record;
    if (trace.startup_entry == &place)
        trace.startup_entry = nullptr; // overwritten: nobody may mark it any more

    // With a capacity of 1000 and a keep index of 40, the entry after index 999 goes to 40:
    // entries 0 to 39 stay, the others are overwritten in turn.
    if (++header.write_index >= trace.capacity) {
        header.write_index = header.keep_index;
        trace.wrapped = 1;
    }
    // This has to follow the check for overwriting above, which would otherwise clear the address
    // just stored.
    if (trace.mark_next_entry) {
        trace.mark_next_entry = 0;
        trace.startup_entry = &place;
    }
}

/// Calls `action` with the header of the ring, which has one of two forms.
template <typename Action>
void with_ring_header(const network_trace_state& trace, Action action)
{
    // Without a ring `action` is not called, so a caller that wants a result must preset it.
    if (trace.small_header)
        action(*reinterpret_cast<small_ring_header*>(trace.small_header));
    else if (trace.large_header)
        action(*reinterpret_cast<large_ring_header*>(trace.large_header));
}

/// Returns the index behind the two entries that will note the keep index itself.
uint32_t next_keep_index(const network_trace_state& trace)
{
    uint32_t next = 0;
    // With a write index of 10 the two entries take 10 and 11, and 12 is the first index that is
    // not kept.
    with_ring_header(trace, [&next](const auto& header) { next = header.write_index + 2u; });
    // The limit of capacity - 1 leaves at least one place to overwrite. A keep index equal to the
    // capacity would make `enter` refuse every entry after the wrap.
    return trace.capacity == 0 ? 0 : std::min(next, trace.capacity - 1);
}

// The index is held twice: `enter` wraps to the one in the header, `keep_startup_entries` checks
// the one in the state.
void store_keep_index(network_trace_state& trace, uint32_t keep)
{
    with_ring_header(trace, [keep](auto& header) { header.keep_index = keep; });
    trace.keep_index = keep;
}

void trace_keep_index(global_block& manager, uint32_t keep)
{
    write_info_net_trace_pardat4B(*manager.global_node, trace_scope::global, 0, 0, trace_info::keep_index,
                                  keep);
}

// `keep` has been calculated for exactly the two entries written here; a third would land outside
// the kept part.
void set_keep_index(global_block& manager, uint32_t keep)
{
    trace_keep_index(manager, keep);
    write_target_date_time_into_net_trace(manager);
    store_keep_index(manager.trace, keep);
}

// Both ranges include their ends: 32767 and 64000 count, 32768 and 64500 do not.
bool is_manager_error(uint16_t number)
{
    return (number >= 32000 && number <= 32767) || (number >= 64000 && number <= 64499);
}

// Number and info are copied one by one so that they lie without a gap: code in bytes 0 and 1,
// number in 2 and 3, info in 4 to 7.
entry_data error_data(const nc_err_rec& record)
{
    uint8_t value[6];
    std::memcpy(value, &record.number, sizeof record.number);
    std::memcpy(value + sizeof record.number, &record.info, sizeof record.info);
    return {parid::drive_error_record, value, sizeof value};
}

/// Tells the error to the other stations that listen on the message channel.
void send_error_message(const drive_node& node, const nc_err_rec& record, uint8_t node_number,
                        uint8_t channel)
{
    if (!node.message_channel || !node.powerlink)
        return;
    struct
    {
        uint8_t sequence, zero;
        uint16_t marker, number;
        // As a `uint32_t` the info would be aligned to offset 8 and the message would grow from 12
        // to 16 bytes; as bytes it follows directly at offset 6.
        uint8_t info[4];
        uint8_t node, channel;
    } message{
        static_cast<uint8_t>(node.acyclic.sequence - 1), 0, 0xFFFF, record.number, {}, node_number, channel};
    static_assert(sizeof message == 12);
    std::memcpy(message.info, &record.info, sizeof message.info);
    uint32_t written = 0;
    node.powerlink->plAcycWrite(node.message_channel, &message, sizeof message, &written);
}

} // namespace

// Takes no lock itself; `pause_net_trace` holds the section around it.
void enable_net_trace(global_block& manager, bool on)
{
    // A trace without entries has no place to write to.
    const uint8_t enabled = on && manager.trace.capacity != 0;
    with_ring_header(manager.trace, [enabled](auto& header) { header.enabled = enabled; });
}

void pause_net_trace(global_block& manager)
{
    // Waits until an entry under way is complete, since `wr_net_trace` holds the same section.
    // Later entries are dropped in `enter`.
    const CriticalSectionGuard guard(manager.net_trace);
    enable_net_trace(manager, false);
}

// Leaves `enabled` as it is and takes no lock, so entries have to be held off while the ring is
// cleared.
void clear_net_trace(global_block& manager)
{
    network_trace_state& trace = manager.trace;
    with_ring_header(trace, [&trace](auto& header) {
        header.write_index = 0;
        header.keep_index = 0;
        std::memset(&header + 1, 0, sizeof(nc_net_trace_rec) * trace.capacity);
    });
    trace.keep_index = 0;
    trace.keep_set = 0;
    trace.wrapped = 0;
    trace.startup_entry = nullptr;
}

void keep_startup_entries(global_block& manager)
{
    if (!manager.trace.keep_startup)
        return;
    const uint32_t keep = next_keep_index(manager.trace);
    // After a wrap the first entries may be gone, and an index already set is not replaced. At
    // most half the ring is kept: with 1000 entries a keep index of 500 is accepted, 501 is not.
    if (manager.trace.wrapped || manager.trace.keep_index != 0 || keep > manager.trace.capacity / 2)
        return;
    set_keep_index(manager, keep);
    manager.net_global->trace_keep_startup = 1;
}

// Works once until the keep index or the whole trace is cleared. Unlike the start-up variant it
// replaces an index already set and may keep more than half the ring.
void keep_entries_by_command(global_block& manager)
{
    if (manager.trace.keep_set)
        return;
    set_keep_index(manager, next_keep_index(manager.trace));
    manager.trace.keep_set = 1;
    manager.net_global->trace_keep_command = 1;
}

void clear_keep_index(global_block& manager)
{
    // The index is dropped before the entry that reports it, so that this entry already wraps to 0
    // if it fills the last place.
    store_keep_index(manager.trace, 0);
    trace_keep_index(manager, 0);
    manager.trace.keep_set = 0;
    manager.net_global->trace_keep_startup = 0;
    manager.net_global->trace_keep_command = 0;
}

// Copies as many bytes as the record's data field holds, whatever `data` points to, so shorter
// values must be padded first, as `entry_data` does.
void wr_net_trace(global_block& manager, uint32_t code, const void* data, uint8_t command, uint8_t sequence,
                  uint8_t object_type, uint8_t channel)
{
    const CriticalSectionGuard guard(manager.net_trace);
    // The time is taken inside the section, so entries stand in the ring in the order in which
    // they were stamped.
    nc_net_trace_rec record{traceTime(manager.functions), code, {}, command, sequence, object_type, channel};
    std::memcpy(record.data, data, sizeof record.data);
    with_ring_header(manager.trace, [&](auto& header) { enter(manager, header, record); });
}

void write_info_net_trace(const drive_node& node, uint8_t object_type, uint8_t channel, uint16_t first,
                          uint16_t second, uint16_t third, uint16_t fourth)
{
    // The four numbers fill all eight bytes; `first` lies where other information entries have
    // their code.
    const uint16_t data[4] = {first, second, third, fourth};
    wr_net_trace(manager_of(node), node.trace_code.information, data, 0, 0, object_type, channel);
}

void write_info_net_trace_pardat1B(const drive_node& node, trace_scope scope, uint8_t object_type,
                                   uint8_t channel, uint16_t info, uint8_t value)
{
    write_info(node, scope, object_type, channel, info, &value, sizeof value);
}

void write_info_net_trace_pardat4B(const drive_node& node, trace_scope scope, uint8_t object_type,
                                   uint8_t channel, uint16_t info, uint32_t value)
{
    write_info(node, scope, object_type, channel, info, &value, sizeof value);
}

// `value` must point to 6 readable bytes, which fill the entry completely.
void write_info_net_trace_pardat6B(const drive_node& node, trace_scope scope, uint8_t object_type,
                                   uint8_t channel, uint16_t info, const void* value)
{
    write_info(node, scope, object_type, channel, info, value, 6);
}

void write_date_net_trace(const drive_node& node, trace_scope scope, uint16_t info, const void* date)
{
    write_info(node, scope, 0, 0, info, date, 5);
}

void write_status4B_net_trace(const drive_node& node, uint8_t object_type, uint8_t channel, uint16_t info,
                              uint32_t status)
{
    wr_net_trace(manager_of(node), node.trace_code.status, entry_data(info, &status, sizeof status).byte, 0,
                 0, object_type, channel);
}

void write_ncman_err_net_trace(const drive_node& node, const nc_err_rec& record, uint8_t object_type,
                               uint8_t channel)
{
    // While `entering_all` is set, neither a trace entry nor a message is made here;
    // `write_err_net_trace` does not check it and accepts any number.
    if (!is_manager_error(record.number) || node.entering_all)
        return;
    write_err_net_trace(node, record, object_type, channel);
    send_error_message(node, record, node.node, channel);
}

void write_err_net_trace(const drive_node& node, const nc_err_rec& record, uint8_t object_type,
                         uint8_t channel)
{
    wr_net_trace(manager_of(node), node.trace_code.error, error_data(record).byte, 0, 0, object_type,
                 channel);
}

void write_global_ncman_err_net_trace(global_block& manager, const nc_err_rec& record)
{
    // The trace code and the message channel come from the global node, so nothing is entered
    // before it exists.
    if (!is_manager_error(record.number) || !manager.global_node)
        return;
    const drive_node& node = *manager.global_node;
    wr_net_trace(manager, node.trace_code.error, error_data(record).byte, 0, 0, 0, 0);
    send_error_message(node, record, 0, 0);
}

// `node` supplies only the trace code; the entry itself carries object type 0 and channel 0.
void write_global_info_net_trace(global_block& manager, const drive_node& node, trace_scope scope,
                                 uint16_t first, uint16_t second, uint16_t third, uint16_t fourth)
{
    const uint16_t data[4] = {first, second, third, fourth};
    wr_net_trace(manager, information_code(node, scope), data, 0, 0, 0, 0);
}

// Enters two records, the request in the channel's output and then the response in its input, as
// both stand at the time of the call. `channel` must be a valid index of `slot`.
void write_last_requ_resp_net_trace(const drive_node& node, bool write, uint8_t object_type, uint8_t channel)
{
    const trace_codes& code = node.trace_code;
    const auto enter_frame = [&](uint32_t frame_code, const cyc_par_chan& frame) {
        wr_net_trace(manager_of(node), frame_code, &frame, frame.command, frame.sequence, object_type,
                     channel);
    };
    const parameter_slot& slot = node.slot[channel];
    enter_frame(write ? code.cyclic_write_request : code.cyclic_read_request, slot.output.request);
    enter_frame(write ? code.cyclic_write_response : code.cyclic_read_response, slot.input.response);
}

} // namespace nc_manager
