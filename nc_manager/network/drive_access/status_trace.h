/// The two status words of a drive in the network trace while the node is started: an entry for each change.
#pragma once

#include "core/state/manager_records.h"
#include "core/state/network_trace.h"
#include "parameter_ids.h"

#include <cstdint>

namespace nc_manager
{

/// The word that comes with every frame, of channel 0.
inline void trace_status_word(drive_node& node, uint32_t status)
{
    if (status == node.last_status_word)
        return;
    node.last_status_word = status;
    write_status4B_net_trace(node, nc_object_type::module_object, 0, parid::cyclic_status, status);
}

inline void trace_general_status(drive_node& node, uint32_t status)
{
    if (status == node.last_general_status)
        return;
    node.last_general_status = status;
    write_status4B_net_trace(node, nc_object_type::module_object, 0, parid::general_status, status);
}

} // namespace nc_manager
