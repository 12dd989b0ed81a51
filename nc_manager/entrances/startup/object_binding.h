/// The nine NC objects of a drive node: which of them the deployment names, and which structure each shows its user.
#pragma once

#include "entrances/startup/block_layout.h"
#include "failed.h"

#include <cstdint>

namespace nc_manager
{

inline constexpr uint16_t objects_per_node = 9;

/// Lays out the node's objects and binds each to its deployment record and to its user structure: the variable of the
/// user program, or a piece of the block.
void bind_objects(global_block& manager, drive_node& node, block_cursor& cursor);

/// Finds the next deployment record of this type from `position` on. Returns true when there is none.
Failed search_next_ncobj_typ_depl_rec(const global_block& manager, uint16_t object_type, uint16_t& position,
                                      nc_depl_rec*& record);

} // namespace nc_manager
