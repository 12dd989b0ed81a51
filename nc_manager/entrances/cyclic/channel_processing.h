/// The work of every NC cycle for one drive node: it watches the drive's frames, shows the drive's status in the axis
/// structures, moves the queued commands on and starts those that the drive's status asks for.
#pragma once

#include "core/state/manager_records.h"

#include <cstdint>

namespace nc_manager
{

/// Runs one cycle of a node.
void TK_begin(global_block& manager, drive_node& node);

/// Runs one cycle of a node's channel.
void TK_begin_channel(global_block& manager, drive_node& node, uint8_t channel);

} // namespace nc_manager
