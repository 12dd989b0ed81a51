/*
 * Enters events of the motion library in the network trace. Both functions look up the object that
 * belongs to the caller's structure and take drive, object type and channel from it. They differ
 * when there is none: the function block entry is dropped, while the entry with parameter data
 * becomes a global one.
 */
#include "network/trace/library_entries.h"

#include "core/state/network_trace.h"
#include "core/state/object_search.h"

namespace nc_manager
{

void NetTraceInfo_MC_FB(MC_NC_LIST* list, nc_user_head* structure, uint16_t kind, uint16_t code,
                        uint16_t block, uint16_t info1, uint16_t info2)
{
    global_block& manager = *static_cast<global_block*>(list);
    const auto scope = static_cast<trace_scope>(kind);
    if (!manager.trace.library_calls)
        return;
    // Handled before the search, so a global entry needs no valid structure.
    if (scope == trace_scope::global) {
        write_global_info_net_trace(manager, *manager.global_node, scope, code, block, info1, info2);
        return;
    }
    const nc_object* const object = object_of_structure(manager, structure);
    if (object == nullptr)
        return;
    // A kind other than the three known ones writes nothing.
    if (scope == trace_scope::node)
        write_info_net_trace(node_of(*object), static_cast<uint8_t>(object->object_type),
                             static_cast<uint8_t>(object->channel), code, block, info1, info2);
    else if (scope == trace_scope::interface)
        write_global_info_net_trace(manager, node_of(*object), scope, code, block, info1, info2);
}

void NetTraceInfo_pardat6B(nc_user_head* structure, uint16_t kind, uint8_t object_type, uint8_t channel,
                           uint16_t code, const uint8_t* data)
{
    // The caller passes no manager here, so the global pointer must be set before the first call.
    global_block& manager = *the_manager;
    const nc_object* const object = object_of_structure(manager, structure);
    auto scope = static_cast<trace_scope>(kind);
    if (object != nullptr) {
        // The caller's type and channel are kept only when no object is found.
        object_type = static_cast<uint8_t>(object->object_type);
        channel = static_cast<uint8_t>(object->channel);
    } else {
        // Forcing the global scope also keeps the line that selects the node from using the null
        // object.
        scope = trace_scope::global;
    }
    const drive_node& node = scope == trace_scope::global ? *manager.global_node : node_of(*object);
    write_info_net_trace_pardat6B(node, scope, object_type, channel, code, data);
}

} // namespace nc_manager
