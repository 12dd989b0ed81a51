/*
 * Reads the boot state of drives with a small state machine per node, kept in boot_state_step. The
 * usual path is from begin over waiting for the station and sending the request to waiting for the
 * answer; failures lead through a pause back to the station until the limit has passed. A step
 * returns true when reading is over, whether it succeeded or not, so the error record has to be
 * checked as well. Callers set wait_start and the first step, then call ReadBootStateNcMod
 * repeatedly, for one node or for all in turn.
 */
#include "network/drive_startup/boot_state.h"

#include "core/channels/acyclic_parameter_channel.h"
#include "core/channels/net_phase.h"
#include "core/state/locks.h"
#include "core/state/network_trace.h"
#include "core/state/participation.h"
#include "core/state/startup_steps.h"
#include "error_numbers.h"
#include "kernel.h"
#include "network/drive_access/drive_waits.h"
#include "parameter_ids.h"

#include <cstring>

namespace nc_manager
{
namespace
{

/// `drive_node::boot_state_step`
enum read_step : uint8_t
{
    begin = 0,
    wait_for_station = 1,
    send_request = 4,
    wait_for_answer = 5,
    pause = 6,
    finished = 10
};

constexpr uint32_t pause_after_failure_us = 3000000;
constexpr uint32_t second_us = 1000000;

// Where this function pointer is not set, a missing station is no error at once; it is waited for
// until a limit passes.
bool station_must_exist(const drive_node& node) { return manager_of(node).plGetNodeInfo != nullptr; }

bool read_end(drive_node& node)
{
    node.boot_state_step = finished;
    return true;
}

bool read_failed(drive_node& node, nc_err_rec& error, uint16_t number, uint32_t info)
{
    error = {0, number, info};
    return read_end(node);
}

bool is_read(const drive_node& node, boot_state_read mode)
{
    switch (mode) {
    case boot_state_read::unchanged: return !node.boot_state_change_requested;
    case boot_state_read::changed: return node.boot_state_change_requested;
    default: return true;
    }
}

bool begin_reading(drive_node& node, boot_state_read mode)
{
    // A node that the mode leaves out is finished at once and keeps the boot state it had.
    if (!is_read(node, mode))
        return read_end(node);
    node.last_plk_state = none_seen;
    node.boot_state = boot_state::unread;
    node.net_init_step = 0;
    // Keeps the true start of the reading. wait_start may be moved on later, this copy is not.
    node.boot_read_start = node.wait_start;
    node.boot_state_step = wait_for_station;
    return false;
}

bool look_at_station(drive_node& node, nc_err_rec& error, uint32_t limit_us)
{
    const uint32_t state = get_plState_and_write_change_into_net_trace(node);
    // A virtual drive goes on whatever state its station shows.
    if (is_virtual(node) || plk_state::allows_acyclic(state)) {
        node.boot_state_step = send_request;
        return false;
    }
    if (state == plk_state::missing && station_must_exist(node))
        return read_failed(node, error, error::powerlink_node_missing, 0);
    // While the station is starting, the caller's limit begins anew with each look. The check
    // against boot_read_start below keeps this from going on without end.
    if (plk_state::is_starting(state))
        node.wait_start = RtkReadUsecCounter();
    if (elapsed(node.boot_read_start) > plk_state::longest_start_us)
        return read_failed(node, error, error::acyclic_enable_timeout,
                           plk_state::longest_start_us / second_us);
    if (elapsed(node.wait_start) > limit_us)
        return read_failed(node, error, error::acyclic_enable_timeout, limit_us / second_us);
    return false;
}

void read_station_value(drive_node& node)
{
    uint32_t value = 0;
    // A failed call and an unchanged value are treated alike: nothing is stored or traced.
    if (node.powerlink->plAction(node.plk_ident, platform::pl_action::get_station_value, &value,
                                 sizeof value) != 0 ||
        value == node.station_value)
        return;
    node.station_value = value;
    write_info_net_trace_pardat4B(node, trace_scope::node, 0, 0, trace_info::station_value, value);
}

/// An answer that has come too late for an earlier request would be taken for that of the next one.
void drop_late_answer(drive_node& node)
{
    // Set as if the boot state had just been requested, so that an answer to such a request fits.
    // Its content is dropped.
    node.acyclic.par_id = parid::boot_state;
    node.acyclic.expected_length = acyclic_head_size + sizeof node.boot_state;
    nc_net_AcycRead(node, 0);
}

/// Within the limit a failure is forgotten and the drive is asked again after a pause.
bool try_later(drive_node& node, nc_err_rec& error, uint32_t limit_us)
{
    // After the limit the error stays in the record and becomes the result. Before it, the error
    // is cleared, or the caller would take a later success for a failure.
    if (elapsed(node.wait_start) > limit_us)
        return read_end(node);
    error = {};
    node.failed_read_time = RtkReadUsecCounter();
    node.boot_state_step = pause;
    return false;
}

bool send_boot_state_request(drive_node& node, nc_err_rec& error, uint32_t limit_us)
{
    // The channel may be in use by somebody else. That is treated like a failed request and tried
    // again after the pause; there is no lock to give back.
    if (!sem_alloc(node.acyclic.lock, manager_of(node).command_locks)) {
        error = {0, error::acyclic_enable_timeout, limit_us / second_us};
        return try_later(node, error, limit_us);
    }
    if (!is_virtual(node))
        read_station_value(node);
    // Needs the lock, and must come before the new request, whose own answer it could otherwise
    // take away.
    drop_late_answer(node);
    if (acyc_requ(node, error, parid::boot_state, read_request, 0, node.node_channel, 0, 0)) {
        // Given back before the pause, as the next attempt takes the lock again. After a
        // successful request it stays taken while the answer is awaited.
        node.acyclic.lock = 0;
        return try_later(node, error, limit_us);
    }
    node.boot_state_step = wait_for_answer;
    return false;
}

bool look_for_answer(drive_node& node, nc_err_rec& error, uint32_t limit_us)
{
    // True means that no answer is there yet; the step stays the same and the next call looks
    // again.
    if (acyc_resp(node, error, parid::boot_state, read_request, sizeof node.boot_state, 0))
        return false;
    if (error.number != 0)
        return try_later(node, error, limit_us);
    // The answer of a station that has gone since is worth nothing.
    if (!plk_state::allows_acyclic(get_plState_and_write_change_into_net_trace(node))) {
        // Goes back to the station instead of failing, and the limits there decide how long this
        // may go on.
        node.boot_state_step = wait_for_station;
        return false;
    }
    std::memcpy(&node.boot_state, node.acyclic.response.data, sizeof node.boot_state);
    return read_end(node);
}

bool wait_after_failure(drive_node& node)
{
    // Remembered before the look below, which updates the node's last state. Any change of the
    // station ends the pause early; otherwise it lasts 3 s.
    const uint16_t last_state = node.last_plk_state;
    get_plState_and_write_change_into_net_trace(node);
    if (node.last_plk_state != last_state || elapsed(node.failed_read_time) > pause_after_failure_us)
        node.boot_state_step = wait_for_station;
    return false;
}

/// The node gets a start of its own, which needs its acyclic channel.
void leave_reading(drive_node& node)
{
    // Only in this step does the reading hold the lock. In other steps the channel may belong to
    // somebody else and must not be released.
    if (node.boot_state_step == wait_for_answer) {
        node.acyclic.pending = 0;
        node.acyclic.lock = 0;
    }
    node.boot_state_step = finished;
}

} // namespace

bool ReadBootStateNcMod(drive_node& node, nc_err_rec& error, uint32_t limit_us, boot_state_read mode)
{
    // Does one step per call and does not wait itself, so many nodes can be read side by side. A
    // finished node just returns true again.
    switch (node.boot_state_step) {
    case begin: return begin_reading(node, mode);
    case wait_for_station: return look_at_station(node, error, limit_us);
    case send_request: return send_boot_state_request(node, error, limit_us);
    case wait_for_answer: return look_for_answer(node, error, limit_us);
    case pause: return wait_after_failure(node);
    default: return true;
    }
}

void ReadBootStateAllNcMod(global_block& manager, uint32_t limit_us, boot_state_read mode)
{
    nc_sleep_milliseconds(200);
    manager.download.boot_state_answered = 0;
    for (drive_node& node : nodes(manager)) {
        node.wait_start = RtkReadUsecCounter();
        // Nodes that take no part start as finished, so the loop below passes over them.
        node.boot_state_step = takes_part(node) ? begin : finished;
        // A drive that was kept running counts as having answered, without waiting for its
        // reading.
        if (node.kept_running)
            manager.download.boot_state_answered = 1;
    }
    for (bool all_finished = false; !all_finished;) {
        all_finished = true;
        for (drive_node& node : nodes(manager)) {
            if (node.boot_state_step == finished)
                continue;
            // Looked at in every round, because a node may be excluded while the others are still
            // being read. It then counts neither as answered nor as failed.
            if (node.settings.startup_excluded)
                leave_reading(node);
            else if (!ReadBootStateNcMod(node, node.init_record, limit_us, mode))
                all_finished = false;
            else if (node.init_record.number != 0)
                node.boot_state_error = 1;
            else
                manager.download.boot_state_answered = 1;
        }
        if (!all_finished)
            nc_sleep_milliseconds(200);
    }
}

Failed ReadBootState_WithLoop(drive_node& node, nc_err_rec& error, uint32_t limit_us)
{
    // An error already in the record ends the call before anything is read, so the caller has to
    // pass a clean record.
    if (error.number != 0 || node.init_error.number != 0)
        return true;
    node.wait_start = RtkReadUsecCounter();
    node.boot_state_step = begin;
    while (!ReadBootStateNcMod(node, error, limit_us, boot_state_read::all))
        nc_sleep_milliseconds(50);
    // The loop also ends after a failure; only the error number tells the difference.
    return error.number != 0;
}

Failed ReadBootStateStepFunction(drive_node& node, nc_err_rec& error)
{
    // Comes before the check for earlier errors in ReadBootState_WithLoop, so a missing station is
    // reported even if the record already holds something else.
    if (!is_virtual(node) && station_must_exist(node) &&
        get_plState_and_write_change_into_net_trace(node) == plk_state::missing) {
        error = {0, error::powerlink_node_missing, 0};
        return true;
    }
    return ReadBootState_WithLoop(node, error, boot_state_limit_us);
}

} // namespace nc_manager
