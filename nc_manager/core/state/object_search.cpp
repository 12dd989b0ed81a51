#include "core/state/object_search.h"

#include <algorithm>

namespace nc_manager
{

drive_node* findDriveNode(const global_block& manager, uint16_t network_kind, uint8_t interface_index,
                          uint8_t number)
{
    const nodes all(manager);
    drive_node* found = std::find_if(all.begin(), all.end(), [&](const drive_node& node) {
        return node.network_kind == network_kind && node.interface_index == interface_index &&
               node.node == number;
    });
    return found == all.end() ? nullptr : found;
}

nc_object* findObject(const drive_node& node, uint16_t object_type, uint16_t channel)
{
    const objects all(node);
    nc_object* found = std::find_if(all.begin(), all.end(), [&](const nc_object& object) {
        return object.object_type == object_type && object.channel == channel;
    });
    return found == all.end() ? nullptr : found;
}

bool isValidObject(const global_block& manager, const void* address)
{
    if (address == nullptr)
        return false;
    if (address != manager.diagnostics.trace_object) {
        const uintptr_t offset =
            reinterpret_cast<uintptr_t>(address) - reinterpret_cast<uintptr_t>(manager.first_object);
        const uintptr_t last = reinterpret_cast<uintptr_t>(manager.manager_object) -
                               reinterpret_cast<uintptr_t>(manager.first_object);
        if (manager.manager_object == nullptr || offset > last || offset % sizeof(nc_object) != 0)
            return false;
    }
    return static_cast<const nc_object*>(address)->self == address;
}

nc_object* object_of_structure(const global_block& manager, const void* user_structure)
{
    if (user_structure == nullptr)
        return nullptr;
    nc_object* object = static_cast<const nc_user_head*>(user_structure)->nc_object;
    return isValidObject(manager, object) ? object : nullptr;
}

nc_user_head* program_structure(const nc_object& object)
{
    return object.exclusive == exclusive_mode::on_copy ? object.other_structure : object.user_structure;
}

const char* interface_name(const global_block& manager, const drive_node& node)
{
    const interface_summary& interfaces = manager.interfaces;
    if (node.network_kind == ncalloc_network_kind + interface_type::powerlink)
        return interfaces.powerlink[node.interface_index].name;
    return node.network_kind == ncalloc_network_kind + interface_type::emulated
               ? interfaces.emulated[node.interface_index].name
               : "";
}

} // namespace nc_manager
