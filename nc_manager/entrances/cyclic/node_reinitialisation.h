/// Starts a node again that has dropped out of the network and returned, or that an NC action asks for, while all others
/// go on. The NC task moves on by one step a cycle; what has to wait is done by the idle task.
#pragma once

#include "core/state/manager_records.h"

#include <cstdint>

namespace nc_manager
{

/// Runs one cycle, and shows in the network trace when the node has got further.
void TK_begin_net_init(global_block& manager, drive_node& node);
void TcNetInitFunction(global_block& manager, drive_node& node);

} // namespace nc_manager
