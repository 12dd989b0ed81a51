#include "core/state/object_parts.h"

#include "core/state/record_ring.h"
#include "selectors.h"

#include <iterator>

namespace nc_manager
{

void init_object(nc_object& object, drive_node& node, uint16_t object_type, uint16_t channel)
{
    object.self = &object;
    object.kind = nc_object_kind::nc;
    object.object_type = object_type;
    object.channel = channel;
    object.module = &node;
    object.action_table = node.action_table;
    nc_fifo_init(object.error_fifo.ring, sizeof(nc_err_entry), std::size(object.error_fifo.entry));
}

void bind_user_structure(nc_object& object, nc_user_head& head, uint16_t size, nc_err_summary& message)
{
    const nc_module& node = *object.module;
    object.user_structure = &head;
    object.user_structure_size = size;
    object.message_part = &message;
    head.nc_object = &object;
    head.size = size;
    head.manager_version = node.mc_nc_list->manager_version;
    head.interface_type = static_cast<uint16_t>(node.network_kind - ncalloc_network_kind);
    head.interface_index = node.interface_index;
    head.node = node.node;
    head.object_type = object.object_type;
    head.channel = object.channel;
    message.lines = 1; // 0 would mean that a text is being written
}

} // namespace nc_manager
