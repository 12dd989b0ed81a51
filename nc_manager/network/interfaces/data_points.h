/// The cyclic data points of a node: one for each part of its channels' images.
#pragma once

#include "core/state/manager_records.h"
#include "failed.h"
#include "network/interfaces/task_class_functions.h"

#include <cstdint>

namespace nc_manager
{

/// Binds the library's cyclic data of a channel, and the values for other drives. Returns true when it fails.
Failed nc_CECreate_CycUs(global_block& manager, drive_node& node, nc_err_rec& error, uint8_t channel);
Failed nc_CECreate_Drv2Drv(global_block& manager, drive_node& node, nc_err_rec& error, uint8_t channel);

/// Creates all points of a node; before its operating system runs only those for parameters. Returns true when it fails.
Failed nc_net_CECreate_NcMod(global_block& manager, drive_node& node, nc_err_rec& error);

} // namespace nc_manager
