/// Parameters that a drive gets at each start: from the configuration, and from the parameter tables that the deployment
/// names for its axes. They go over the cyclic channels, on all channels of all drives at the same time.
#pragma once

#include "core/state/manager_records.h"

#include <cstdint>

namespace nc_manager
{

/// Both wait for the drives; errors are entered into the objects concerned and never stop the others.
void DrxParInit_transfer_par_AllNcMod(global_block& manager);
void DrxParInit_transfer_par_NcMod(global_block& manager, drive_node& node);

/// Does one step on one channel. Returns true while it is to be called again.
bool DrxParInit_transfer_par_channel(global_block& manager, drive_node& node, uint8_t channel);

} // namespace nc_manager
