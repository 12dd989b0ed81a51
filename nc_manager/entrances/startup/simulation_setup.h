/// Simulated drives: which channels the deployment simulates, and the description of them for the simulation module, which
/// then stands in for real drives on POWERLINK interfaces. An emulated drive simulates by itself.
#pragma once

#include "core/state/manager_records.h"
#include "failed.h"

#include <cstdint>

namespace nc_manager
{

/// Marks the channel of a deployed object that has a simulation setting.
void Init_SIM_NcObjDepl(global_block& manager, drive_node& node, const nc_object& object,
                        const nc_depl_rec& record);

/// Axis and virtual axis of a channel must be simulated in the same way. Returns true when they are not; the node then
/// has an init error.
Failed Test_SIM_NcObj(drive_node& node, const nc_object& object, uint8_t& mode);

/// Checks the settings of all nodes and describes the simulated ones. Returns true when the manager cannot start.
Failed Init_SIM_NcCfg(global_block& manager);

} // namespace nc_manager
