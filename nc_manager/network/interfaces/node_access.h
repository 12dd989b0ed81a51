/// How the manager reaches a real drive over POWERLINK: ident, acyclic channels, time-outs.
#pragma once

#include "core/state/logbook_entries.h"
#include "core/state/manager_records.h"
#include "failed.h"

namespace nc_manager
{

/// Returns the node's station, as the POWERLINK driver calls it: "IF3.ST5".
log_text station_name(const drive_node& node);

/// Gets the idents and opens the acyclic channels of all real drives; a node that fails keeps the reason as its init error.
void nc_net_GetPlActionIdentAllNcMod(global_block& manager);
void nc_net_AcycOpenAllNcMod(global_block& manager);

/// Sets the time-outs and delays of a node, which depend on whether its station is multiplexed. Returns true when it fails.
Failed nc_net_properties_NcMod(drive_node& node, nc_err_rec& error);

} // namespace nc_manager
