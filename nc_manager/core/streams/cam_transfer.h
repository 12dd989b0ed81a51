/// Cam profiles go to the drives as a pipeline of acyclic frames, beside everything else that the idle task does: one
/// frame of 252 data bytes at a time for each node, sent from the NC cycle.
#pragma once

#include "core/state/manager_records.h"

namespace nc_manager
{

/// Runs one cycle of the transfer that a module object serves. Returns true while it goes on.
bool transfer_cam_parallel(global_block& manager, drive_node& node, nc_object& object);

/// Sends the next frame, or takes the answer to the last one.
void transfer_cam_parallel_data_transfer(global_block& manager, drive_node& node, nc_object& object,
                                         nc_transfer& transfer);

/// Does the next step of all transfers to real drives.
void transfer_parallel_cams(global_block& manager);

/// Moves the transfers on, once a cycle, or wakes the task that does.
void transfer_cam_parallel_control(global_block& manager);

} // namespace nc_manager
