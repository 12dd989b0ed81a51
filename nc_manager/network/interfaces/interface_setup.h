/// The POWERLINK driver and the configured interfaces, brought up once before any drive is addressed: what the interfaces
/// are like and who handles their network cycle.
#pragma once

#include "core/state/manager_records.h"
#include "failed.h"

#include <cstdint>

namespace nc_manager
{

/// Finds the functions of the POWERLINK driver. Returns true when one is missing: the manager cannot start.
Failed nc_net_read_plk_fkt(global_block& manager);

/// Brings up one configured POWERLINK interface. Returns true when it fails, the reason in the manager's init record.
Failed nc_net_if_init(global_block& manager, uint8_t interface_index);

/// Decides which task streams parameters at the rate of the network. Returns true when it fails, the reason in the
/// manager's init record; an interface whose cycle doesn't fit only goes without.
Failed nc_net_if_init_nc_net_cyc(global_block& manager, nc_plk_if_info& interface,
                                 const char* interface_name);

} // namespace nc_manager
