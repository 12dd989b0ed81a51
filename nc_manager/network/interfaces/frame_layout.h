/// Where the parts of each drive channel's images lie in the frames of its node: a fixed layout, replaced by what the
/// station has mapped, and the places of its safety data.
#pragma once

#include "core/state/manager_records.h"
#include "failed.h"

#include <cstdint>

namespace nc_manager
{

/// Finds the layout of a node's frames, before its data points can be created. Returns true when it fails.
Failed nc_net_Init_PDO_Mapping(global_block& manager, drive_node& node, nc_err_rec& error);

void nc_net_Init_Basic_PDO_Mapping(drive_node& node);
Failed nc_net_Init_Variable_PDO_Mapping(global_block& manager, drive_node& node, nc_err_rec& error);

/// Finds offset and length of one mapped object; not mapped = length 0. Returns true when it fails.
Failed nc_Init_PDO_MapPar_DataPoint(drive_node& node, nc_err_rec& error, uint8_t channel,
                                    const char* node_name, uint16_t object, uint8_t subindex,
                                    frame_part& part);

} // namespace nc_manager
