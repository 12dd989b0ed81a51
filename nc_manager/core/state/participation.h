/// Which nodes a step of the common start concerns.
#pragma once

#include "core/state/manager_records.h"

namespace nc_manager
{

/// The values of `nc_module::network_kind` for nodes on POWERLINK and for emulated ones.
inline constexpr uint16_t powerlink_kind = 0x8001;
inline constexpr uint16_t emulated_kind = 0x8081;

/// Returns whether the common start concerns the node. A node with an error is out, and so is one that gets a start of
/// its own or is kept running.
inline bool takes_part(const drive_node& node)
{
    return node.init_error.number == 0 && node.init_record.number == 0 && !node.settings.startup_excluded;
}

} // namespace nc_manager
