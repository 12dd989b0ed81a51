/*
 * Creates the cyclic data points that connect the parts of a node's frames with its memory images.
 * For each existing channel these are the parameter frames, then user data, drive-to-drive data
 * and the monitor, followed by the network time for the node as a whole. Offsets and lengths come
 * from the channel's mapping, which must be complete before. The functions return true on failure,
 * and the first failure ends the work for the node.
 */
#include "network/interfaces/data_points.h"

#include "core/channels/cyclic_data_point.h"
#include "core/channels/net_phase.h"
#include "core/state/logbook_entries.h"
#include "error_numbers.h"
#include "network/interfaces/node_access.h"
#include "network/interfaces/safety_frames.h"

namespace nc_manager
{
namespace
{

// Task class 0 stands for "not configured" and is replaced by the manager's own.
uint8_t class_or_own(const drive_node& node, uint8_t task_class)
{
    return task_class != 0 ? task_class : manager_of(node).nc_task_class;
}

/// Creates the point of a part of the image and describes it for the motion library. Returns true when it has failed.
bool create_described(drive_node& node, nc_err_rec& error, char direction, uint16_t frame_offset,
                      void* memory, uint8_t length, uint32_t& handle, nc_cyc_datapoint& point)
{
    // Cleared first, so a point that fails is not taken for a usable one. Data and length describe
    // the point once created is 1; the status keeps the result of the attempt.
    point.created = 0;
    point.status = nc_CECreate(node, error, class_or_own(node, point.task_class), direction, frame_offset,
                               memory, length, handle);
    if (point.status != 0)
        return true;
    point.data = static_cast<uint8_t*>(memory);
    point.length = length;
    point.created = 1;
    return false;
}

/// The user data as long as configured, but never longer than their part of the frame.
bool create_user_data(drive_node& node, nc_err_rec& error, char direction, frame_part part, void* memory,
                      uint32_t& handle, nc_cyc_datapoint& point)
{
    // For a part of 16 bytes, a configured length of 0 or 20 becomes 16, and 6 stays 6. A part of
    // length 0 makes the length 0, so no point is created and that is no failure.
    if (point.length == 0 || point.length >= part.length)
        point.length = part.length;
    point.created = 0;
    return point.length != 0 &&
           create_described(node, error, direction, part.offset, memory, point.length, handle, point);
}

bool create_parameter_points(drive_node& node, nc_err_rec& error, uint8_t channel, uint8_t task_class)
{
    // The request goes to the drive; response and status word come back from it.
    const nc_pdo_map_par& part = node.mapping[channel].part;
    parameter_slot& slot = node.slot[channel];
    return nc_CECreate(node, error, task_class, to_drive, part.request.offset, &slot.output.request,
                       part.request.length, slot.handle.request) != 0 ||
           nc_CECreate(node, error, task_class, from_drive, part.response.offset, &slot.input.response,
                       part.response.length, slot.handle.response) != 0 ||
           nc_CECreate(node, error, task_class, from_drive, part.status.offset, &slot.input.status_word,
                       part.status.length, slot.handle.status) != 0;
}

bool create_monitor(drive_node& node, nc_err_rec& error, uint8_t channel)
{
    const frame_part part = node.mapping[channel].part.monitor;
    if (part.length == 0)
        return false;
    parameter_slot& slot = node.slot[channel];
    nc_cyc_block& cyclic = node.cyclic[channel];
    // Takes over the task class of the user data, which nc_CECreate_CycUs may just have set. The
    // monitor must therefore be created after them.
    cyclic.monitor.task_class = cyclic.from_drive.task_class;
    return create_described(node, error, from_drive, part.offset, slot.input.monitor, part.length,
                            slot.handle.monitor, cyclic.monitor);
}

/// Where the parameter frames of a node with its own network cycle are copied: by the driver in the output-cycle task
/// class, or without data points by the task on the I/O system.
struct parameter_frames
{
    // When false, no points are created for the parameter frames, while the other parts still get
    // theirs.
    bool as_data_points;
    uint8_t task_class;
};

bool choose_parameter_frames(global_block& manager, drive_node& node, nc_err_rec& error,
                             parameter_frames& frames)
{
    // The default holds for nodes without their own network cycle: data points in the manager's
    // task class.
    frames = {true, manager.nc_task_class};
    if (!node.net_cycle_enabled)
        return false;
    // A configured class keeps the data points and just moves them there.
    if (node.net_cycle_task_class != 0) {
        frames.task_class = node.net_cycle_task_class;
        return false;
    }
    const log_text name = station_name(node);
    // Needed only when the frames are copied without data points, so a failure can't affect the
    // other cases.
    const Status status = manager.plGetNodeInfo(name, &node.node_info, sizeof node.node_info);
    if (status != 0) {
        log_error(name);
        log_error("plGetNodeInfo Error (see info)", status);
        error = {0, error::powerlink_node_info_failed, status};
        return true;
    }
    frames.as_data_points = false;
    return false;
}

} // namespace

Failed nc_CECreate_CycUs(global_block& manager, drive_node& node, nc_err_rec& error, uint8_t channel)
{
    nc_cyc_block& cyclic = node.cyclic[channel];
    // With PLCopen the task class is determined here and applies to both directions. Plain user
    // data keep the class in their records, and a channel with neither has nothing to create.
    if (cyclic.plcopen) {
        uint8_t task_class = 0;
        if (init_mc_taskclass_function(manager, node, channel, error, task_class))
            return true;
        cyclic.to_drive.task_class = cyclic.from_drive.task_class = task_class;
    } else if (!cyclic.user_data) {
        return false;
    }
    const nc_pdo_map_par& part = node.mapping[channel].part;
    parameter_slot& slot = node.slot[channel];
    return create_user_data(node, error, to_drive, part.user_data_out, slot.output.user_data,
                            slot.handle.user_data_out, cyclic.to_drive) ||
           create_user_data(node, error, from_drive, part.user_data_in, slot.input.user_data,
                            slot.handle.user_data_in, cyclic.from_drive);
}

Failed nc_CECreate_Drv2Drv(global_block&, drive_node& node, nc_err_rec& error, uint8_t channel)
{
    nc_cyc_datapoint& point = node.cyclic[channel].drive_to_drive;
    const frame_part* const part = node.mapping[channel].part.drive_to_drive;
    // One point covers all three parts, beginning at the first: lengths of 8, 8 and 4 give 20
    // bytes. They must therefore follow one another in the frame without gaps, and their sum must
    // fit into one byte.
    const uint8_t length = part[0].length + part[1].length + part[2].length;
    // Needed here as well, because a length of 0 skips the function that would clear it.
    point.created = 0;
    parameter_slot& slot = node.slot[channel];
    return length != 0 && create_described(node, error, from_drive, part[0].offset, slot.input.drive_to_drive,
                                           length, slot.handle.drive_to_drive, point);
}

Failed nc_net_CECreate_NcMod(global_block& manager, drive_node& node, nc_err_rec& error)
{
    parameter_frames frames;
    if (choose_parameter_frames(manager, node, error, frames))
        return true;
    // Below system_requested the loop ends with the first existing channel, after its parameter
    // points; network time is then left out too.
    for (uint8_t channel = 0; channel < channels_per_node; ++channel) {
        if (!node.channel_state[channel].exists)
            continue;
        if (frames.as_data_points && create_parameter_points(node, error, channel, frames.task_class))
            return true;
        // The boot loader knows only the parameters of the first channel.
        if (node.net_phase < net_phase::system_requested)
            return false;
        // The order matters: the monitor takes its task class from the user data created first.
        if (nc_CECreate_CycUs(manager, node, error, channel) ||
            nc_CECreate_Drv2Drv(manager, node, error, channel) || create_monitor(node, error, channel))
            return true;
    }
    // Belongs to the node, not to a channel, and so comes once after the loop.
    if (nc_CECreate_NETTIME(node, error, manager.nc_task_class, node.frame_counter,
                            node.frame_counter_handle) != 0)
        return true;
    nc_CECreate_KTF(manager, node);
    return false;
}

} // namespace nc_manager
