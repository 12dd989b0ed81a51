/// Values that drives exchange across networks: copied from frame to frame at a fixed point of the cycle.
#pragma once

#include "core/state/manager_records.h"

#include <cstdint>

namespace nc_manager
{

/// Runs one list of copies.
void nw_coupling_copy_records(const nc_bcast_tc& list);

/// Runs the lists of this task class; `mode` selects the kinds of interface (`network_coupling_block`).
void nw_coupling_copy_function(global_block& manager, uint8_t task_class, uint8_t mode);

/// Gives the POWERLINK interfaces the time at which the values of this cycle reach the drives.
void nw_coupling_timestamp_function(global_block& manager, uint8_t task_class, uint32_t time_stamp);

} // namespace nc_manager
