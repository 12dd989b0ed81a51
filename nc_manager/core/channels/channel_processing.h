/// The work of every NC cycle for one drive node: it watches the drive's frames, shows the drive's status in the axis
/// structures, moves the queued commands on and starts those that the drive's status asks for.
#pragma once

#include "core/state/manager_records.h"

#include <cstdint>

namespace nc_manager
{

/// Runs one cycle of a node.
void TK_begin(global_block& manager, drive_node& node);

/// Runs one cycle of a node's channel.
void TK_begin_channel(global_block& manager, drive_node& node, uint8_t channel);

/// Enters an error into the object or, without one, into all objects of the node, and into the network trace.
void write_err_rec_into_NcObjects_and_NetTrace(drive_node& node, const nc_err_rec& record, nc_object* object);

/// Queues a command whose lock the caller holds. The caller is inside "Drx40GlVarCritS".
void queue_command(drive_node& node, nc_object& object);
void queue_hprio_command(drive_node& node, nc_object& object);

/// Ends a command: its lock is free for the next one.
void release_command(nc_object& object);
void release_hprio_command(nc_object& object);

} // namespace nc_manager
