/// Cyclic data points: each part of a drive channel's images is bound to the node's frames and copied by the POWERLINK
/// driver in the cycle of a task class. A point is created once and stays.
#pragma once

#include "core/state/manager_records.h"
#include "failed.h"
#include "network/interfaces/task_class_functions.h"

#include <cstdint>

namespace nc_manager
{

inline constexpr char to_drive = 'Q';
inline constexpr char from_drive = 'I';

/// Creates one data point: `length` bytes at `frame_offset` of the node's frame, in `memory`. `handle` 0 = not created yet.
/// Returns 0 or the driver's status, which then also stands in `error`.
uint32_t nc_CECreate(const drive_node& node, nc_err_rec& error, uint8_t task_class, char direction,
                     uint16_t frame_offset, void* memory, uint8_t length, uint32_t& handle);

/// Binds the node's network time, which changes with every frame that arrives.
uint32_t nc_CECreate_NETTIME(const drive_node& node, nc_err_rec& error, uint8_t task_class, uint32_t& time,
                             uint32_t& handle);

/// Binds the library's cyclic data of a channel, and the values for other drives. Returns true when it fails.
Failed nc_CECreate_CycUs(global_block& manager, drive_node& node, nc_err_rec& error, uint8_t channel);
Failed nc_CECreate_Drv2Drv(global_block& manager, drive_node& node, nc_err_rec& error, uint8_t channel);

/// Creates all points of a node; before its operating system runs only those for parameters. Returns true when it fails.
Failed nc_net_CECreate_NcMod(global_block& manager, drive_node& node, nc_err_rec& error);

} // namespace nc_manager
