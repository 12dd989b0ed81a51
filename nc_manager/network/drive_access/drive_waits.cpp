/*
 * Polls drives until they reach a state or a time limit passes. Stations are watched through a
 * wait function, either for one node or for all nodes in common rounds; enabled parameters and
 * synchronisation are awaited node by node, with one start time shared by all. When a limit
 * passes, enter_node_error leaves a note and the wait ends as if it had succeeded, so callers
 * learn of a timeout from the node's objects and not from a return value. Times are readings of a
 * microsecond counter, compared through elapsed.
 */
#include "network/drive_access/drive_waits.h"

#include "core/channels/net_phase.h"
#include "core/state/error_entry.h"
#include "core/state/participation.h"
#include "drive_status.h"
#include "error_numbers.h"
#include "kernel.h"
#include "network/drive_access/parameter_access.h"
#include "network/drive_access/status_trace.h"
#include "parameter_ids.h"

namespace nc_manager
{
namespace
{

constexpr uint32_t station_limit_s = 45;
constexpr uint32_t station_limit_us = station_limit_s * 1000000;
constexpr uint32_t parameter_limit_us = 150000000;
constexpr uint32_t pause_ms = 20;

// Resetting the last seen state makes the first look count as a change.
void start_wait(drive_node& node)
{
    node.wait_active = 1;
    node.wait_start = node.boot_read_start = RtkReadUsecCounter();
    node.last_plk_state = none_seen;
}

/// Returns true while the limit has not passed.
bool within_limit(drive_node& node, uint16_t number)
{
    // Two clocks have to be within their limits: the wait itself and the longest time a station
    // may take to start.
    if (elapsed(node.wait_start) <= station_limit_us &&
        elapsed(node.boot_read_start) <= plk_state::longest_start_us)
        return true;
    enter_node_error(node, number, station_limit_s);
    return false;
}

} // namespace

// Unsigned subtraction stays right when the counter wraps: from 4294967290 to 10 it gives 16.
// Spans must be shorter than one full turn of 2^32 microseconds, about 71 minutes.
uint32_t elapsed(uint32_t since) { return RtkReadUsecCounter() - since; }

void enter_node_error(drive_node& node, uint16_t number, uint32_t info)
{
    write_err_rec_all(node, {0, number, info}, true);
}

bool WaitPlkCycCommEnable(drive_node& node)
{
    // The state is looked at first, so a station that has become cyclic gets no timeout note, even
    // if the limit has passed by then.
    return get_plState_and_write_change_into_net_trace(node) != plk_state::cyclic &&
           within_limit(node, error::startup_cyclic_enable_timeout);
}

void WaitForState_NcMod(drive_node& node, wait_function& function, bool delay)
{
    if (delay)
        nc_sleep_seconds(5);
    start_wait(node);
    while (function(node))
        nc_sleep_milliseconds(pause_ms);
    node.wait_active = 0;
}

void WaitForState_AllNcMod(global_block& manager, wait_function& function, bool delay)
{
    if (delay)
        nc_sleep_seconds(5);
    for (drive_node& node : nodes(manager)) {
        // Cleared for nodes that do not take part as well; a mark left from an earlier wait would
        // otherwise have them polled.
        node.wait_active = 0;
        if (takes_part(node))
            start_wait(node);
    }
    for (;;) {
        bool waiting = false;
        for (drive_node& node : nodes(manager)) {
            // A node that is done is not called again, so its result stands while the others are
            // still waiting.
            if (node.wait_active)
                node.wait_active = function(node);
            waiting |= node.wait_active;
        }
        if (!waiting)
            return;
        nc_sleep_milliseconds(pause_ms);
    }
}

Failed WaitNcSysParEnable(drive_node& node, nc_err_rec& error, uint32_t start_time)
{
    if (is_virtual(node))
        return false;
    for (;;) {
        uint32_t status = 0;
        // Has to be set again before each read, because it holds for one request only.
        trace_only_failure(node);
        if (read_parameter(node, error, parid::general_status, &status, sizeof status))
            return true;
        trace_general_status(node, status);
        const uint32_t not_enabled = status & general_status::PARAMETERS_NOT_ENABLED;
        if (not_enabled == 0)
            return false;
        // Checked after the read, so each drive is asked at least once, even when others have used
        // up the common time. The note carries the bits that are still missing.
        if (elapsed(start_time) >= parameter_limit_us) {
            enter_node_error(node, error::parameter_enable_timeout, not_enabled);
            return false;
        }
        nc_sleep_milliseconds(200);
    }
}

void WaitNcSysParEnableAllNcMod(global_block& manager)
{
    // One start for all: if the first drive takes 100 s of the 150 s, the next has 50 s left.
    const uint32_t start = RtkReadUsecCounter();
    for (drive_node& node : nodes(manager)) {
        if (!takes_part(node))
            continue;
        node.last_general_status = none_seen;
        // The result is not needed here; a failed read leaves its reason in the node's init
        // record.
        WaitNcSysParEnable(node, node.init_record, start);
    }
}

void WaitDriveSynchron(drive_node& node, uint32_t start_time, uint32_t limit_ms)
{
    if (is_virtual(node))
        return;
    // Only a frame that arrives after this point is judged, so a status word from before the wait
    // cannot end it.
    uint32_t last_frame = node.frame_counter;
    // One look at least: another drive may have used up the common time.
    do {
        nc_sleep_milliseconds(pause_ms);
        // In this loop, continue goes on to the time check below, so the wait also ends when no
        // frames arrive at all.
        if (node.frame_counter == last_frame)
            continue;
        last_frame = node.frame_counter;
        const uint32_t status = node.slot[0].input.status_word;
        // In operation the cyclic task enters the changes.
        if (manager_of(node).state != startup_state::running)
            trace_status_word(node, status);
        if (status & drive_status::SYNCHRONISED)
            return;
    } while (elapsed(start_time) <= limit_ms * 1000);
    enter_node_error(node, error::drive_not_synchronous, limit_ms / 1000);
}

void WaitDriveSynchronAllNcMod(global_block& manager)
{
    const uint32_t start = RtkReadUsecCounter();
    for (drive_node& node : nodes(manager))
        if (takes_part(node))
            WaitDriveSynchron(node, start, synchronisation_limit_ms);
}

} // namespace nc_manager
