/*
 * Unpacks a client's request for one direction of a channel's user data, checks it against the
 * node and channel, and lets nc_CECreate set up the transfer. direction_of gathers the frame
 * place, memory, handle and datapoint of that direction, so that allocate_cyclic_data needs one
 * path for both. Attaching before cyclic operation only records the task class and length in the
 * datapoint. The order of the checks decides which status a caller gets when several things are
 * wrong.
 */
#include "entrances/clients/cyclic_data_allocation.h"

#include "actions.h"
#include "core/channels/cyclic_data_point.h"
#include "core/state/startup_steps.h"

#include <algorithm>

namespace nc_manager
{
namespace
{

// To create data needs a running drive; to attach to them may also come first: the drive's start then creates them.
constexpr uint16_t create_to_drive = 256;
constexpr uint16_t create_from_drive = 257;
constexpr uint16_t attach_to_drive = 258;
constexpr uint16_t attach_from_drive = 259;

constexpr uint8_t last_task_class = 3;

/// One direction of a channel's user data.
struct user_data_direction
{
    char letter;
    frame_part place;
    uint8_t* memory;
    // Refers to the slot's own handle; any value but 0 counts as data that already exist.
    uint32_t& handle;
    nc_cyc_datapoint& point;
};

user_data_direction direction_of(drive_node& node, unsigned channel, bool towards_drive)
{
    parameter_slot& slot = node.slot[channel];
    const nc_pdo_map_par& part = node.mapping[channel].part;
    if (towards_drive)
        return {to_drive, part.user_data_out, slot.output.user_data, slot.handle.user_data_out,
                node.cyclic[channel].to_drive};
    // The first value from other drives follows the user data and may be taken with them.
    frame_part place = part.user_data_in;
    constexpr uint16_t value_size = 8;
    // Only the local copy of the place grows, not the node's mapping. With 6 bytes of user data
    // and a value mapped behind them, requests of up to 14 bytes pass the length check.
    if (part.drive_to_drive[0].length >= value_size)
        place.length = static_cast<uint16_t>(place.length + value_size);
    return {from_drive, place, slot.input.user_data, slot.handle.user_data_in,
            node.cyclic[channel].from_drive};
}

} // namespace

// Relies on the four type numbers being consecutive, 256 to 259.
bool is_cyclic_data_type(uint16_t type) { return type >= create_to_drive && type <= attach_from_drive; }

uint16_t allocate_cyclic_data(drive_node& node, uint16_t type, uint16_t request, void** out)
{
    // Bits 12 to 15 hold the channel counted from 1, bits 8 to 11 the task class and the low byte
    // the length. A 0 for channel or class counts as 1, so 0x0208 asks for channel 1, class 2 and
    // 8 bytes.
    const unsigned channel_number = std::max(request >> 12, 1);
    const uint8_t task_class = static_cast<uint8_t>(std::max(request >> 8 & 15, 1));
    const uint8_t length = static_cast<uint8_t>(request);
    if (channel_number > channels_per_node)
        return action_status::nothing_matches;
    const unsigned channel = channel_number - 1;

    const bool create = type == create_to_drive || type == create_from_drive;
    const user_data_direction data =
        direction_of(node, channel, type == create_to_drive || type == attach_to_drive);
    nc_cyc_block& block = node.cyclic[channel];
    *out = data.memory;
    // The memory address is already in *out here, so the refusals from here on hand it out as
    // well.
    if (!node.channel_state[channel].exists)
        return action_status::channel_missing;
    if (block.plcopen)
        return action_status::used_by_library;
    if (create && !node.network_initialised)
        return action_status::node_not_initialised;
    if (create && data.handle != 0)
        return action_status::busy;
    if (task_class > last_task_class)
        return action_status::task_class_invalid;
    if (length == 0 || length > data.place.length)
        return action_status::length_invalid;
    // An emulated drive gets neither a transfer nor a datapoint entry; only the task class has to
    // match the emulation's.
    if (node.virtual_kind == virtual_drive::emulated)
        return task_class == node.emulation_task_class ? action_status::accepted
                                                       : action_status::task_class_invalid;

    // Attaching to existing data creates nothing: busy confirms that task class and length agree
    // and user_data is set, other_parameters reports a difference.
    if (!create && data.handle != 0) {
        const bool same =
            data.point.task_class == task_class && data.point.length == length && block.user_data;
        return same ? action_status::busy : action_status::other_parameters;
    }
    const bool drive_is_cyclic = create || node.net_init_step >= startup_step::cyclic_operation;
    if (drive_is_cyclic) {
        nc_err_rec error{};
        if (const uint32_t status = nc_CECreate(node, error, task_class, data.letter, data.place.offset,
                                                data.memory, length, data.handle))
            return static_cast<uint16_t>(status);
    }
    // Reached only when no transfer was needed or nc_CECreate succeeded, so a failed attachment is
    // not recorded here.
    if (!create) {
        data.point.task_class = task_class;
        data.point.length = length;
        block.user_data = 1;
    }
    return action_status::accepted;
}

} // namespace nc_manager
