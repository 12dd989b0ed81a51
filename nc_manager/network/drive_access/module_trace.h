/// Entries of the network trace about a drive's boot loader or operating system, and about the images that the controller
/// keeps for them.
#pragma once

#include "core/state/manager_records.h"
#include "core/state/network_trace.h"

#include <cstdint>

namespace nc_manager
{

/// Length under the parameter of the module, version and date.
void trace_module(const drive_node& node, uint16_t par_id, const system_module_data& data,
                  trace_scope scope = trace_scope::node);

void trace_module_hardware(const drive_node& node, uint8_t drive_type, uint8_t hw_revision,
                           trace_scope scope = trace_scope::node);

} // namespace nc_manager
