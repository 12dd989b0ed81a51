/// Parameters that a drive gets at each start: from the configuration and from the parameter tables of its axes.
#pragma once

#include "core/state/manager_records.h"

namespace nc_manager
{

/// Both wait for the drives; errors are entered into the objects concerned.
void DrxParInit_transfer_par_AllNcMod(global_block& manager);
void DrxParInit_transfer_par_NcMod(global_block& manager, drive_node& node);

} // namespace nc_manager
