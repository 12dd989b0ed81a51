/// How the network starts: defaults of the configuration, and what the deployment says of the manager and of single axes.
#pragma once

#include "core/state/manager_records.h"
#include "failed.h"

#include <cstdint>

namespace nc_manager
{

void setDefaultNetworkInitPar(network_settings& settings);

/// Sets the defaults of all nodes, as the configuration has them.
void setConfiguredNetworkInitPar(network_settings& settings, const nc_cfg_header& header);

/// Reads the record's `NetworkInit`. Returns 0 or an error number.
uint16_t read_NetworkInit(network_settings& settings, const nc_depl_rec& record);

/// Reads the attributes of the manager itself. Returns true after an error, which is then the manager's init error.
Failed read_depl_nc_man_attr(global_block& manager);

} // namespace nc_manager
