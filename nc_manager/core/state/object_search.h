/// Finding drive nodes and NC objects, and telling whether an address that a client passes is one.
#pragma once

#include "core/state/manager_records.h"

#include <cstdint>

namespace nc_manager
{

/// Returns the node, or 0 when there is none. `network_kind` = 0x8000 + interface type.
drive_node* findDriveNode(const global_block& manager, uint16_t network_kind, uint8_t interface_index,
                          uint8_t node);

/// Returns the node's object of this type and channel (from 0), or 0.
nc_object* findObject(const drive_node& node, uint16_t object_type, uint16_t channel);

/// Returns true only for the address of an object of this manager; nothing is read behind any other address.
bool isValidObject(const global_block& manager, const void* address);

/// Returns the object to which a user structure belongs, or 0 when the structure points anywhere else.
nc_object* object_of_structure(const global_block& manager, const void* user_structure);

/// `nc_object::exclusive`: the test tool has the axis for itself.
namespace exclusive_mode
{
inline constexpr uint8_t off = 0;
inline constexpr uint8_t on = 1;      ///< or asked for
inline constexpr uint8_t on_copy = 2; ///< the object works on the tool's copy of the axis structure
} // namespace exclusive_mode

/// Returns the structure of the user program, also while the object works on a copy of it.
nc_user_head* program_structure(const nc_object& object);

/// Returns the name of the node's interface in the configuration, or "".
const char* interface_name(const global_block& manager, const drive_node& node);

} // namespace nc_manager
