/*
 * Writes the data of a system module and the hardware it belongs to into the network trace, one
 * entry per value.
 */
#include "network/drive_startup/module_trace.h"

#include "network/trace/network_trace.h"
#include "parameter_ids.h"

#include <algorithm>

namespace nc_manager
{

void trace_module(const drive_node& node, uint16_t par_id, const system_module_data& data, trace_scope scope)
{
    write_info_net_trace_pardat4B(node, scope, 0, 0, par_id, data.length);
    write_info_net_trace_pardat4B(node, scope, 0, 0, parid::system_module_version, data.version);
    // The source must not be longer than these six bytes, as the copy runs to its end; a shorter
    // one would leave zeros behind it.
    uint8_t date[6] = {};
    std::copy(std::begin(data.date), std::end(data.date), date);
    write_info_net_trace_pardat6B(node, scope, 0, 0, parid::system_module_date_time, date);
}

void trace_module_hardware(const drive_node& node, uint8_t drive_type, uint8_t hw_revision, trace_scope scope)
{
    write_info_net_trace_pardat1B(node, scope, 0, 0, trace_info::module_drive_type, drive_type);
    write_info_net_trace_pardat1B(node, scope, 0, 0, trace_info::module_hw_revision, hw_revision);
}

} // namespace nc_manager
