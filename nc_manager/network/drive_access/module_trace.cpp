/*
 * Writes what is known of a drive module to the network trace, as a fixed series of entries.
 */
#include "network/drive_access/module_trace.h"

#include "core/state/network_trace.h"
#include "parameter_ids.h"

namespace nc_manager
{

void trace_module(const drive_node& node, uint16_t par_id, const system_module_data& data, trace_scope scope)
{
    // The parameter number of the length tells which module the series is about; version and date
    // use the same numbers for both modules.
    write_info_net_trace_pardat4B(node, scope, 0, 0, par_id, data.length);
    write_info_net_trace_pardat4B(node, scope, 0, 0, parid::system_module_version, data.version);
    write_date_net_trace(node, scope, parid::system_module_date_time, data.date);
}

void trace_module_hardware(const drive_node& node, uint8_t drive_type, uint8_t hw_revision, trace_scope scope)
{
    write_info_net_trace_pardat1B(node, scope, 0, 0, trace_info::module_drive_type, drive_type);
    write_info_net_trace_pardat1B(node, scope, 0, 0, trace_info::module_hw_revision, hw_revision);
}

} // namespace nc_manager
