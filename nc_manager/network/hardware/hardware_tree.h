/// The controller's hardware tree shows below each POWERLINK station what the drive is made of.
#pragma once

#include "core/state/manager_records.h"

namespace nc_manager
{

/// Enters the component under way.
void DrxHwInfo_InsertHwTree(drive_node& node);

/// Writes the whole tree into a text file, where the controller can do that.
void DrxHwInfo_CreateHwTreeTextFile(const char* file_name);

} // namespace nc_manager
