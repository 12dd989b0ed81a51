/// Waiting for a drive: for its station, for its parameters to be enabled, for its synchronisation with the network. Every
/// wait has an end; the errors are notes in the node's objects and in the trace and do not stop the node.
#pragma once

#include "core/channels/net_phase.h"
#include "core/state/manager_records.h"
#include "core/state/participation.h"
#include "failed.h"

#include <cstdint>

namespace nc_manager
{

/// A drive must run in step with the network within this time.
inline constexpr uint32_t synchronisation_limit_ms = 10000;

/// Returns the microseconds since a reading of the clock.
uint32_t elapsed(uint32_t since);

/// A wait function returns true while the wait is not over.
using wait_function = bool(drive_node& node);
wait_function WaitPlkCycCommEnable;

/// Call a wait function until it is done; `delay` = wait 5 s first.
void WaitForState_NcMod(drive_node& node, wait_function& function, bool delay);
void WaitForState_AllNcMod(global_block& manager, wait_function& function, bool delay);

/// Waits until the drive takes parameters. Returns true when it cannot be asked.
Failed WaitNcSysParEnable(drive_node& node, nc_err_rec& error, uint32_t start_time);
void WaitNcSysParEnableAllNcMod(global_block& manager);

/// Waits until the drive runs in step with the network.
void WaitDriveSynchron(drive_node& node, uint32_t start_time, uint32_t limit_ms);
void WaitDriveSynchronAllNcMod(global_block& manager);

/// Calls `step` for all nodes that take part, in turn, until none of them wants to be called again: they work side by side.
template <typename Step>
void step_all_until_done(global_block& manager, Step step)
{
    for (bool running = true; running;) {
        running = false;
        for (drive_node& node : nodes(manager))
            running |= takes_part(node) && step(node);
        if (running)
            nc_sleep_minimim_time();
    }
}

/// Enters a note into the node's objects and the network trace.
void enter_node_error(drive_node& node, uint16_t number, uint32_t info);

} // namespace nc_manager
