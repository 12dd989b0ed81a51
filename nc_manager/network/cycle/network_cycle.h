/// Streaming parameters at the rate of the network, and the I/O system's task that can pace it. The I/O system of present
/// controllers doesn't offer what this needs: parameters then travel over the cyclic slots, and cam data in blocks.
#pragma once

#include "core/state/manager_records.h"

#include <cstdint>

namespace nc_manager
{

/// Looks for the functions of the I/O system. True = not available.
bool NcNetCyc_SIOS_GetHxFunct(global_block& manager);

/// Task of the I/O system that runs the network cycle. True = failed.
bool NcNetCyc_SIOS_TaskInstall(global_block& manager);

/// One cycle of the nodes whose network cycle runs in this task class, and of one of them.
void NcNetCyc_Global_Funct(global_block& manager, uint8_t task_class);
void NcNetCyc_NcMod_Funct(drive_node& node);

/// Task that transfers cam data beside the idle task. True = failed.
bool CamTransfer_TaskInstall(global_block& manager);

} // namespace nc_manager
