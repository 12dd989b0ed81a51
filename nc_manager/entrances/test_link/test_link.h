/// The NC test link: a test tool commands single objects through an area in the controller's memory, beside the user
/// program.
#pragma once

#include "core/state/manager_records.h"

namespace nc_manager
{

/// Builds the area when the tool has asked for it.
void nclink_init(global_block& manager);

/// Looks for commands of the tool, in every cycle of the link task.
void nclink_cmd_tst(global_block& manager);

/// Executes a command; idle task.
void nclink_cmd_exe(global_block& manager);

/// Exchanges the axis structures of objects that the tool takes over or gives back, in the NC cycle.
void NcLink_switch(drive_node& node);

} // namespace nc_manager
