#include "network/drive_startup/boot_state_change.h"

#include "configuration_module.h"
#include "core/channels/net_phase.h"
#include "core/commands/command_reset.h"
#include "core/state/error_entry.h"
#include "core/state/network_trace.h"
#include "core/state/participation.h"
#include "core/state/startup_steps.h"
#include "error_numbers.h"
#include "kernel.h"
#include "network/drive_access/drive_waits.h"
#include "network/drive_access/parameter_access.h"
#include "network/drive_startup/boot_state.h"
#include "parameter_ids.h"

namespace nc_manager
{
namespace
{

constexpr uint8_t type_with_cycle_mode = 12;

/// The start of the operating system, as the boot loader understands it.
constexpr uint8_t start_system[] = {24, 0};

/// Sets the cycle-time mode that the interface configures. Returns false when the drive refuses it.
bool drive_cycle_time_mode_ok(drive_node& node, nc_err_rec& error)
{
    if (node.network_kind != powerlink_kind)
        return true;
    const uint8_t mode = manager_of(node).interfaces.powerlink[node.interface_index].drive_cycle_mode;
    if (mode == 0)
        return true;
    if (node.drive_type != type_with_cycle_mode) {
        error = {0, error::cycle_time_change_not_allowed, 0};
        return false;
    }
    if (write_parameter(node, error, parid::drive_cycle_mode, &mode, sizeof mode))
        return false;
    node.drive_cycle_mode = mode;
    return true;
}

/// The request that brings a drive into a boot state.
struct change_request
{
    uint16_t par_id;
    uint16_t length;
    uint8_t phase;
    uint16_t wrong_state_error;
    uint16_t repeated_note;
};

const change_request& request_for(uint16_t wanted)
{
    static constexpr change_request reset{parid::system_sw_reset, 0, net_phase::boot_loader_requested,
                                          error::boot_state_wrong_after_reset, error::delay_before_reset};
    static constexpr change_request start{parid::system_change_boot_state, sizeof start_system,
                                          net_phase::system_requested, error::boot_state_wrong_after_start,
                                          error::delay_before_start};
    return wanted == boot_state::operating_system ? start : reset;
}

Failed write_change(drive_node& node, nc_err_rec& error, const change_request& request)
{
    return write_parameter(node, error, request.par_id, start_system, request.length, 0);
}

bool is_needless(const drive_node& node, const boot_state_change& change)
{
    return (change.skip_if_already && node.boot_state == change.wanted) ||
           (change.selected_only && !node.download_image);
}

uint32_t protocol_version(const drive_node& node)
{
    return node.interface ? node.interface->protocol_version : 0;
}

/// Asks until the drive has answered or the limit has passed. Returns true when no answer has come.
bool poll_boot_state(drive_node& node, nc_err_rec& error, uint32_t start)
{
    while (elapsed(start) <= boot_state_limit_us) {
        nc_sleep_milliseconds(50);
        if (!plk_state::allows_acyclic(get_plState_and_write_change_into_net_trace(node)))
            continue;
        trace_only_failure(node);
        if (!read_parameter(node, error, parid::boot_state, &node.boot_state, sizeof node.boot_state, 0)) {
            write_info_net_trace_pardat4B(node, trace_scope::node, 0, 0, parid::boot_state, node.boot_state);
            return false;
        }
    }
    return true;
}

/// A reset clears the status of the last burn.
bool was_reset(drive_node& node, nc_err_rec& error)
{
    uint8_t status = 0;
    return !read_parameter(node, error, parid::system_module_burn_status, &status, sizeof status) &&
           status != module_burnt;
}

/// Sends the request until the drive has taken it: a drive that resets at once cannot answer any more, and one whose
/// neighbours on the line are starting doesn't even get it.
void request_until_taken(drive_node& node, const boot_state_change& change, const change_request& request)
{
    nc_err_rec error{};
    const uint32_t start = RtkReadUsecCounter();
    for (;;) {
        node.boot_state = boot_state::unread;
        if (!write_change(node, error, request) || poll_boot_state(node, error, start))
            return;
        if (change.skip_if_already && node.boot_state == change.wanted)
            return;
        if (change.selected_only && was_reset(node, error))
            return;
        if (protocol_version(node) == 1 && !change.selected_only &&
            manager_of(node).configuration->note_boot_repeats)
            write_err_rec_all(node, {0, request.repeated_note, 0}, true);
    }
}

void change_one_of_all(drive_node& node, const boot_state_change& change)
{
    node.boot_state_change_requested = 0;
    if (!takes_part(node) || is_needless(node, change))
        return;
    node.boot_state_change_requested = 1;
    manager_of(node).download.boot_state_change_requested = 1;
    const bool to_system = change.wanted == boot_state::operating_system;
    if (to_system && !drive_cycle_time_mode_ok(node, node.init_record))
        return;

    nc_sleep_milliseconds(10);
    const change_request& request = request_for(change.wanted);
    request_until_taken(node, change, request);
    node.init_record = {};
    if (!change.selected_only)
        set_net_phase(node, request.phase);
    if (to_system)
        note_restart(node);
}

} // namespace

Failed ChangeBootState(drive_node& node, nc_err_rec& error, boot_state_change change)
{
    if (is_needless(node, change))
        return false;
    const bool to_system = change.wanted == boot_state::operating_system;
    if (to_system && !drive_cycle_time_mode_ok(node, error))
        return true;

    const change_request& request = request_for(change.wanted);
    if (write_change(node, error, request)) {
        if (protocol_version(node) < 2)
            return true;
        error = {}; // the drive has reset before it could answer
    }
    if (!change.selected_only)
        set_net_phase(node, request.phase);
    if (ReadBootState_WithLoop(node, error, boot_state_limit_us))
        return true;
    if (node.boot_state != change.wanted) {
        error = {0, request.wrong_state_error, node.boot_state};
        return true;
    }
    if (to_system)
        note_restart(node);
    return false;
}

void ChangeBootStateAllNcMod(global_block& manager, boot_state_change change)
{
    manager.download.boot_state_change_requested = 0;
    // From the last to the first: on a line the drives behind one that resets are cut off.
    const nodes all(manager);
    for (drive_node* node = all.end(); node != all.begin();)
        change_one_of_all(*--node, change);
}

void change_and_read_boot_states(global_block& manager, boot_state_change change)
{
    ChangeBootStateAllNcMod(manager, change);
    if (!manager.download.boot_state_change_requested)
        return;
    ReadBootStateAllNcMod(manager, boot_state_limit_us, boot_state_read::unchanged);
    ReadBootStateAllNcMod(manager, boot_state_limit_us, boot_state_read::changed);
}

void force_reset_if_configured(drive_node& node)
{
    if ((manager_of(node).manager_control & control_bit::force_boot_loader) &&
        node.boot_state == boot_state::boot_loader)
        node.boot_state = boot_state::boot_loader_again;
}

void TestBootStateAllNcMod(global_block& manager, uint16_t wanted)
{
    for (drive_node& node : nodes(manager)) {
        if (takes_part(node) && node.boot_state != wanted)
            node.init_record = {0, request_for(wanted).wrong_state_error, node.boot_state};
    }
}

bool TestDraxisResetAfterNcSysDL_NcMod(drive_node& node, nc_err_rec& error)
{
    if (node.boot_state != boot_state::boot_loader)
        return false;
    uint8_t status = 0;
    if (read_parameter(node, error, parid::system_module_burn_status, &status, sizeof status))
        return true;
    if (status != module_burnt)
        return false;
    error = {0, error::manual_restart_necessary, 0};
    return true;
}

void TestDraxisResetAfterNcSysDL_AllNcMod(global_block& manager)
{
    if (manager.configured.reset_after_download)
        return;
    for (drive_node& node : nodes(manager))
        if (!is_virtual(node) && takes_part(node))
            TestDraxisResetAfterNcSysDL_NcMod(node, node.init_record);
}

} // namespace nc_manager
