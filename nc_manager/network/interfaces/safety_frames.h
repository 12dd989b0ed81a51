/// Safety data of a drive's channels, which the manager passes on without interpreting them. Whatever is missing here only
/// leaves a channel without safety data.
#pragma once

#include "core/state/manager_records.h"

namespace nc_manager
{

/// Finds the safety frames of the node or of its channels.
void nc_net_Init_KTF_PDO_Mapping(global_block& manager, drive_node& node);

/// Binds the safety data that were found.
void nc_CECreate_KTF(global_block& manager, drive_node& node);

} // namespace nc_manager
