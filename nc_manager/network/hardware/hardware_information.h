/// What each drive is made of: the drive itself, its plug-in cards and motors, with their serial and order numbers. Read
/// at the end of a drive's start, component by component, and shown in its objects, in the network trace and in the
/// controller's hardware tree.
#pragma once

#include "core/state/manager_records.h"

namespace nc_manager
{

/// Both wait for the drives. An error of a drive is entered into its objects and doesn't stop its start.
void DrxHwInfo_AllNcMod(global_block& manager);
void DrxHwInfo_NcMod(drive_node& node);

/// Does one step of a drive. Returns true while it is to be called again.
bool DrxHwInfo_NcMod_Execute(drive_node& node);

/// The information is void while the drive is started again.
void delete_drx_hw_inf_nc_mod(drive_node& node);

} // namespace nc_manager
