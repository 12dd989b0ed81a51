/// Segments of a download that go to all drives of an interface at once. Nobody answers a broadcast, so each one waits
/// until the network has taken the last one and the drives have had time to store it.
#pragma once

#include "core/state/manager_records.h"

namespace nc_manager
{

/// Returns whether the drive can take a download by broadcast.
bool ncsys_dl_broadcast_ok(const drive_node& node);

void start_pacing(global_block& manager, nc_plk_if_info& interface);

/// Returns whether the interface may take the next segment.
bool ncsys_dl_broadcast_next_requ_ok_PlkIf(global_block& manager, nc_plk_if_info& interface);

/// Waits until all interfaces with a broadcast download may take the next segment. An interface that the network
/// doesn't serve in time drops out: its `broadcast_download` is 0 afterwards.
void ncsys_dl_broadcast_wait_next_requ_ok_AllPlkIf(global_block& manager);

} // namespace nc_manager
