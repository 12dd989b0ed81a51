/// How clients reach the manager: the two entries that it publishes, and the services behind their selectors.
#pragma once

#include "core/state/manager_records.h"

#include <cstdint>

namespace nc_manager
{

uint16_t ncalloc_hw(uint16_t network_kind, uint16_t node_address, uint16_t type, uint16_t channel,
                    void** out);
uint16_t ncaccess_hw(uint8_t mode, const char* name, void** out, MC_NC_LIST* manager);

/// Completes the hand-out of an object. Returns 0, 10600 or 10712.
uint16_t ncalloc_standard_nc_obj(global_block& manager, drive_node& node, nc_object& object);

/// Allows commands on the object and on the module object of its channel.
void enable_nc_object_cmd(drive_node& node, nc_object& object);

/// Counts an object that is used although it is not deployed, once.
void set_nc_object_in_use_without_nc_mapping(global_block& manager, drive_node& node, nc_object& object);

} // namespace nc_manager
