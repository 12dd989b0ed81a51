/// The two command queues of a drive channel, in which the objects wait that have a command: the NC cycle moves them on.
#pragma once

#include "core/state/manager_records.h"
#include "nc_object.h"

namespace nc_manager
{

/// These queue a command whose lock the caller holds. The caller is inside "Drx40GlVarCritS".
inline void queue_command(drive_node& node, nc_object& object)
{
    object.command_step = 0;
    object.command_flags |= command_flag::requested;
    ++node.channel_state[object.channel].normal.pending;
}
inline void queue_hprio_command(drive_node& node, nc_object& object)
{
    object.hprio_step = 0;
    object.hprio_flags |= command_flag::requested;
    ++node.channel_state[object.channel].hprio.pending;
}

/// These end a command: its lock is free for the next one.
inline void release_command(nc_object& object)
{
    object.command_step = 0;
    object.command_flags = 0;
    object.command_lock = 0;
}
inline void release_hprio_command(nc_object& object)
{
    object.hprio_step = 0;
    object.hprio_flags = 0;
    object.hprio_lock = 0;
}

} // namespace nc_manager
