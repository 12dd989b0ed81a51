/*
 * Finds out which boot loader and operating system the drives run, and judges whether the system
 * fits the manager. Data are read over the cyclic channel where
 * `BootCycPar_GetNcSysModDat_Enable_NcMod` could start it, otherwise with acyclic requests.
 * Enabling has to precede the first acyclic pass, which leaves enabled drives that it can't
 * identify in one block to the cyclic reading; the second acyclic pass takes those that set
 * `cyclic_read_gave_up`. Results lie in `boot_loader` and `operating_system`, failures in
 * `init_record`.
 */
#include "network/drive_startup/system_versions.h"

#include "core/channels/net_phase.h"
#include "core/configuration/version_check.h"
#include "core/state/error_entry.h"
#include "core/state/participation.h"
#include "core/state/startup_steps.h"
#include "error_numbers.h"
#include "kernel.h"
#include "manager_object.h"
#include "network/drive_access/boot_parameters.h"
#include "network/drive_access/drive_identification.h"
#include "network/drive_access/drive_waits.h"
#include "network/drive_access/module_trace.h"
#include "network/drive_startup/cyclic_start.h"
#include "network/drive_startup/drive_startup.h"
#include "network/drive_startup/system_module_download.h"
#include "parameter_ids.h"

namespace nc_manager
{
namespace
{

/// Station values that forbid the cyclic channel of a boot loader.
constexpr uint32_t no_station_value = 0;
constexpr uint32_t cyclic_read_not_possible = 4553;

constexpr uint8_t hardware_length = 6;

/// `boot_parameter_list::caller_step`
enum read_step : uint8_t
{
    begin,
    synchronise,
    transfer,
    evaluate,
    ended
};

bool can_read_cyclically(const drive_node& node)
{
    const nc_pdo_map_par& part = node.mapping[0].part;
    return !(node.network_flags & control_bit::no_cyclic_module_read) &&
           node.station_value != no_station_value && node.station_value != cyclic_read_not_possible &&
           part.request.length != 0 && part.response.length != 0 && part.status.length != 0;
}

void add_module(boot_parameter_list& list, uint16_t par_id, system_module_data& data, bool with_remaining)
{
    add_read(list, par_id, sizeof data.length, &data.length);
    add_read(list, parid::system_module_version, sizeof data.version, &data.version);
    add_read(list, parid::system_module_date_time, sizeof data.date, data.date);
    add_write(list, parid::system_module_section, 4, hardware_section);
    add_write(list, parid::block_read_offset, 4, hardware_offset);
    if (with_remaining)
        add_read(list, parid::block_read_remaining, 4);
    // Six bytes go into `data` from `drive_type` onward, so the order of the fields after it in
    // `system_module_data` is part of the exchange with the drive.
    add_read(list, parid::read_block_segment, hardware_length, &data.drive_type);
    // No more than these six bytes are wanted of the block; the abort closes the read so that the
    // next module can be asked for.
    add_write(list, parid::abort_block_read);
}

bool says_no_operating_system(const nc_err_rec& error)
{
    // For the boot loader's parameter the same error number remains a failure.
    return error.par_id == parid::system_module_operating_system &&
           error.number == error::drive_module_missing;
}

void evaluate_versions(drive_node& node, nc_err_rec& error)
{
    // A drive without an operating system is no failure here. The boot loader stands first in the
    // list, so its data are complete when the question for the operating system is refused.
    if (says_no_operating_system(error)) {
        node.operating_system.state = system_module_data::not_present;
        error = {};
    } else if (error.number == 0) {
        node.operating_system.state = system_module_data::read;
        trace_module_hardware(node, node.operating_system.drive_type, node.operating_system.hw_revision);
    }
    if (error.number != 0)
        return;
    node.boot_loader.state = system_module_data::read;
    // Type and revision come from the boot loader, which is there even when the operating system
    // is missing; they decide later which image fits.
    node.drive_type = node.boot_loader.drive_type;
    node.hw_revision = node.boot_loader.hw_revision;
    node.net_init_step = startup_step::downloads;
    init_ncmod_max_channel(node);
}

/// Returns true when the node goes on to be asked for its versions.
bool enter_identification(global_block& manager, drive_node& node)
{
    // Unless the manager keeps boot states, a drive outside its boot loader is refused with the
    // state it is in. Virtual nodes get the step and phase too, but are not asked for versions.
    if (!(manager.manager_control & control_bit::keep_boot_state) &&
        node.boot_state != boot_state::boot_loader) {
        node.init_record = {0, error::boot_state_wrong_after_reset, node.boot_state};
        return false;
    }
    node.net_init_step = startup_step::identification;
    manager.download.pass = 1;
    set_net_phase(node, net_phase::boot_state_read);
    manager.net_global->startup_progress = net_phase::boot_state_read;
    return !is_virtual(node);
}

/// Returns true when the drive has told all in one block, or will be asked over the cyclic channel.
bool identified_or_left(drive_node& node)
{
    if (!read_draxis_ident_data(node, identification_purpose::startup)) {
        // Takes the drive out of the cyclic reading and of the second acyclic pass, both of which
        // look at this flag.
        node.cyclic_read_enabled = 0;
        return true;
    }
    node.init_record = {};
    return node.cyclic_read_enabled;
}

bool concerns(drive_node& node, acyclic_pass pass)
{
    if (node.kept_running)
        return false;
    if (node.settings.startup_excluded) {
        node.boot_state = boot_state::unread;
        return false;
    }
    if (!takes_part(node))
        return false;
    if (pass == acyclic_pass::first)
        return true;
    const bool given_up = node.cyclic_read_enabled && node.cyclic_read_gave_up;
    node.cyclic_read_gave_up = 0;
    return given_up;
}

/// The controller has operating systems for drives, but none for this one.
bool image_is_missing(const global_block& manager, const drive_node& node)
{
    return !node.image_available && (manager.download.modules_present & module_presence::operating_system);
}

} // namespace

Failed BootCycPar_GetNcSysModDat_Enable_NcMod(drive_node& node, nc_err_rec& error)
{
    // Stays 0 until cyclic operation has been set up, so an early return of false means that the
    // drive is left to the acyclic requests, not that something failed.
    node.cyclic_read_enabled = 0;
    if (is_virtual(node) || !takes_part(node) || !can_read_cyclically(node))
        return false;
    WaitForState_NcMod(node, WaitPlkCycCommEnable, false);
    if (get_plState_and_write_change_into_net_trace(node) != plk_state::cyclic)
        return false;
    node.drive_channels = 1;
    if (NetworkInit_InitCyclicPlkOperation(node, error))
        return true;
    node.cyclic_read_enabled = 1;
    return false;
}

void BootCycPar_GetNcSysModDat_Enable_AllNcMod(global_block& manager)
{
    for (drive_node& node : nodes(manager))
        BootCycPar_GetNcSysModDat_Enable_NcMod(node, node.init_record);
}

void BootCycPar_GetNcSysModDat_NcMod_Init(drive_node& node, boot_parameter_list& list)
{
    node.boot_loader = {};
    node.operating_system = {};
    clear(list);
    add_write(list, parid::abort_block_write);
    add_write(list, parid::abort_block_read);
    add_module(list, parid::system_module_boot_loader, node.boot_loader, true);
    add_module(list, parid::system_module_operating_system, node.operating_system, false);
}

// Does one step per call and returns true as long as it wants another, so many drives can advance
// in turn. A finished drive lands in the default case and may be called again without effect.
bool BootCycPar_GetNcSysModDat_NcMod_Execute(drive_node& node, boot_parameter_list& list, nc_err_rec& error)
{
    switch (list.caller_step) {
    case begin:
        node.last_status_word = 0;
        node.last_general_status = 0;
        node.wait_start = RtkReadUsecCounter();
        list.caller_step = synchronise;
        return true;
    case synchronise:
        if (BootCycPar_WaitDriveSynchron(node, list, error))
            return true;
        // No failure: the mark sends the drive to the second acyclic pass, and the cleared error
        // keeps it from being taken for a broken one.
        if (error.number == error::drive_not_synchronous) {
            node.cyclic_read_gave_up = 1;
            error = {};
            list.caller_step = ended;
            return false;
        }
        list.state = boot_transfer::sending;
        list.caller_step = error.number == 0 ? transfer : ended;
        return error.number == 0;
    case transfer:
        if (BootCycParTransfer(node, list, error))
            return true;
        // Also reached with an error, because a missing operating system shows up as one and
        // `evaluate_versions` has to sort that out.
        list.caller_step = evaluate;
        return true;
    case evaluate:
        evaluate_versions(node, error);
        list.caller_step = ended;
        return false;
    default: return false;
    }
}

void BootCycPar_GetNcSysModDat_AllNcMod(global_block& manager)
{
    for (drive_node& node : nodes(manager)) {
        node.cyclic_read_enabled &= takes_part(node);
        if (node.cyclic_read_enabled)
            BootCycPar_GetNcSysModDat_NcMod_Init(node, node.boot_parameters);
    }
    for (bool running = true; running;) {
        running = false;
        for (drive_node& node : nodes(manager)) {
            // `|=` evaluates its right side even when `running` is already true, so a drive later
            // in the list gets its step in the same round; `||` would make it wait for the earlier
            // ones. The exclusion is looked at anew in each round, so a drive excluded meanwhile
            // doesn't hold up the loop.
            if (node.cyclic_read_enabled && !node.settings.startup_excluded)
                running |=
                    BootCycPar_GetNcSysModDat_NcMod_Execute(node, node.boot_parameters, node.init_record);
        }
        nc_sleep_minimim_time();
    }
}

void GetNcSysModDat_Acyclic_AllNcMod(global_block& manager, acyclic_pass pass)
{
    for (drive_node& node : nodes(manager)) {
        if (!concerns(node, pass))
            continue;
        // The second pass leaves out the identification, which these drives went through in the
        // first, and goes straight to `read_module_by_module`.
        if (pass == acyclic_pass::first && (!enter_identification(manager, node) || identified_or_left(node)))
            continue;
        if (!read_module_by_module(node, node.init_record))
            node.net_init_step = startup_step::downloads;
    }
}

// Returns true when the drive can't go on. Where its version fits but the module has no image for
// this hardware, a real drive gets an error entry and runs all the same. Where it doesn't fit, or
// there is no system at all, the lacking image is named as the reason first, since no download can
// help then.
bool ncsys_error(global_block& manager, drive_node& node, nc_err_rec& error)
{
    const uint16_t version = node.operating_system.version;
    const bool no_image = image_is_missing(manager, node);
    if (node.operating_system.state == system_module_data::not_present) {
        error = {0,
                 no_image ? error::system_module_without_this_hardware : error::no_operating_system_on_drive,
                 0};
    } else {
        // Entered before the test, so that an incompatible version shows in the object too.
        enter_ncsys_version_into_ncobj(node);
        if (versions_fit(version, manager.manager_version)) {
            if (no_image && !is_virtual(node))
                enter_node_error(node, error::startup_system_without_this_hardware, 0);
            return false;
        }
        if (no_image)
            error = {0, error::system_module_without_this_hardware, 0};
        else
            error = {0, error::drive_system_version_incompatible, version};
    }
    return true;
}

} // namespace nc_manager
