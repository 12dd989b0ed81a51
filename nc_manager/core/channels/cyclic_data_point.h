/// A cyclic data point binds memory to a place in the frames of the network: the POWERLINK driver copies it in the cycle of a
/// task class. It is created once and stays.
#pragma once

#include "core/state/manager_records.h"

#include <cstdint>

namespace nc_manager
{

inline constexpr char to_drive = 'Q';
inline constexpr char from_drive = 'I';

/// Creates the point with this name. `handle` 0 = not created yet. Returns 0 or the driver's status, which then also stands in
/// `error`.
uint32_t create_data_point(const drive_node& node, nc_err_rec& error, const char* name, void* memory,
                           uint8_t task_class, uint32_t& handle);

/// Does so for `length` bytes at `frame_offset` of the node's own frame.
uint32_t nc_CECreate(const drive_node& node, nc_err_rec& error, uint8_t task_class, char direction,
                     uint16_t frame_offset, void* memory, uint8_t length, uint32_t& handle);

/// Does so for the node's network time, which changes with every frame that arrives.
uint32_t nc_CECreate_NETTIME(const drive_node& node, nc_err_rec& error, uint8_t task_class, uint32_t& time,
                             uint32_t& handle);

} // namespace nc_manager
