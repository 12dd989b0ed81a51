/// The manager is found through a chain of elements that hangs on the controller's system globals. Its element stays in
/// the chain for ever; without addresses in it there is no manager.
#pragma once

#include "manager_lists.h"
#include "system_globals.h"

#include <cstdint>

namespace nc_manager
{

/// Returns the system globals, or 0 on a controller that has none.
SystemGlobals* system_globals();

/// Gives the manager's element and the one before it, each 0 when there is none. Returns 0, or 10501 when the chain has
/// another form.
uint16_t get_p_nc_list_ele(nc_list_ele*& element, nc_list_ele*& previous);

/// Takes the addresses out of the manager's element: clients find no manager any more.
uint16_t reset_nc_list_ele();

/// Gives the published state. Returns 0, or 10650, 10501, 10651, 10530 when there is none.
uint16_t get_p_nc_list(MC_NC_LIST*& manager);

/// Returns the manager's element, appended to the chain when there is none yet. 0 = refused, with an entry in the
/// logbook.
nc_list_ele* find_or_append_element();

} // namespace nc_manager
