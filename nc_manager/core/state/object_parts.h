/// An NC object and what belongs to it: the structure that it shows its user, the request under way and its drive channel.
#pragma once

#include "core/state/manager_records.h"
#include "module_object.h"
#include "nc_object.h"

#include <cstdint>

namespace nc_manager
{

void init_object(nc_object& object, drive_node& node, uint16_t object_type, uint16_t channel);

/// Fills the head of a user structure and links it with its object.
void bind_user_structure(nc_object& object, nc_user_head& head, uint16_t size, nc_err_summary& message);

inline DRX40AXIS_typ& axis_structure(const nc_object& object)
{
    return *reinterpret_cast<DRX40AXIS_typ*>(object.user_structure);
}

inline nc_module_object& module_structure(const nc_object& object)
{
    return *reinterpret_cast<nc_module_object*>(object.user_structure);
}

/// Returns the command's own copy of the request that the axis structure held when the action was accepted.
inline nc_service_req& request_of(const nc_object& object)
{
    return *static_cast<nc_service_req*>(object.request_copy);
}

inline bool is_axis(const nc_object& object) { return object.object_type == nc_object_type::axis; }
inline bool is_virtual_axis(const nc_object& object)
{
    return object.object_type == nc_object_type::virtual_axis;
}
inline bool is_any_axis(const nc_object& object) { return is_axis(object) || is_virtual_axis(object); }

inline channel_record& channel_of(drive_node& node, const nc_object& object)
{
    return node.channel_state[object.channel];
}
inline parameter_slot& slot_of(drive_node& node, const nc_object& object)
{
    return node.slot[object.channel];
}
inline nc_status_block& status_of(drive_node& node, const nc_object& object)
{
    return node.status[object.channel];
}

} // namespace nc_manager
