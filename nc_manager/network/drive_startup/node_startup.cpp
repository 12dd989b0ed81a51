#include "network/drive_startup/drive_startup.h"

#include "core/channels/net_phase.h"
#include "core/state/participation.h"
#include "core/state/startup_steps.h"
#include "error_numbers.h"
#include "kernel.h"
#include "network/drive_access/drive_families.h"
#include "network/drive_access/drive_identification.h"
#include "network/drive_access/drive_waits.h"
#include "network/drive_access/parameter_access.h"
#include "network/drive_startup/boot_state.h"
#include "network/drive_startup/boot_state_change.h"
#include "network/drive_startup/cyclic_start.h"
#include "network/drive_startup/system_module_download.h"
#include "network/drive_startup/system_versions.h"
#include "network/hardware/hardware_information.h"
#include "network/interfaces/frame_layout.h"
#include "network/transfer/data_block_modules.h"
#include "network/transfer/initial_parameters.h"
#include "parameter_ids.h"

namespace nc_manager
{
namespace
{

constexpr uint32_t running_drive_limit_ms = 30000;

/// One step of a node's start. Returns true when it has failed.
using start_function = Failed(global_block& manager, drive_node& node, nc_err_rec& error);

Failed read_boot_state(global_block&, drive_node& node, nc_err_rec& error)
{
    node.boot_state = boot_state::unread;
    return ReadBootStateStepFunction(node, error);
}

/// A station that was switched off when the controller started could not tell its frames then.
Failed read_missing_layout(global_block& manager, drive_node& node, nc_err_rec& error)
{
    return !is_virtual(node) && !node.pdo_mapping_defined && nc_net_Init_PDO_Mapping(manager, node, error);
}

/// A drive that has new software and may not be reset waits to be switched off and on. Until then it gets nothing: whoever
/// switches it off would come into the next download. One that cannot tell whether it has any does not wait.
Failed waits_for_power_cycle(const global_block& manager, drive_node& node, nc_err_rec& error)
{
    nc_err_rec reason{};
    if (manager.configured.reset_after_download || is_virtual(node) ||
        !TestDraxisResetAfterNcSysDL_NcMod(node, reason) || reason.number != error::manual_restart_necessary)
        return false;
    error = reason;
    return true;
}

Failed enter_boot_loader(global_block& manager, drive_node& node, nc_err_rec& error)
{
    delete_drx_hw_inf_nc_mod(node);
    if (waits_for_power_cycle(manager, node, error))
        return true;
    if (node.network_flags & control_bit::keep_boot_state) {
        if (ReadBootStateStepFunction(node, error))
            return true;
    } else {
        force_reset_if_configured(node);
        if (ChangeBootState(node, error, {boot_state::boot_loader}))
            return true;
    }
    manager.download.pass = 1;
    set_net_phase(node, net_phase::boot_state_read);
    return false;
}

Failed identify(global_block& manager, drive_node& node, nc_err_rec& error)
{
    // The start of a drive that is in its boot loader begins here.
    if (waits_for_power_cycle(manager, node, error) || read_missing_layout(manager, node, error))
        return true;
    if (is_virtual(node) || !read_draxis_ident_data(node, identification_purpose::startup))
        return false;
    node.init_record = {};
    return read_module_by_module(node, error);
}

Failed download_and_check(global_block& manager, drive_node& node, nc_err_rec& error)
{
    if (!is_virtual(node)) {
        transfer_ncsysmod(manager, boot_loader_module, system_module_kind::boot_loader, &node);
        if (node.download_error.number == 0)
            transfer_ncsysmod(manager, operating_system_module, system_module_kind::operating_system, &node);
        if (node.download_error.number != 0)
            return true;
    }
    return ncsys_error(manager, node, error) || !plk_PDO_Mapping_defined_ok(node, error);
}

Failed start_operating_system(global_block&, drive_node& node, nc_err_rec& error)
{
    return ChangeBootState(node, error, {boot_state::operating_system});
}

Failed start_cyclic_operation(global_block&, drive_node& node, nc_err_rec& error)
{
    WaitForState_NcMod(node, WaitPlkCycCommEnable, false);
    if (WaitNcSysParEnable(node, error, RtkReadUsecCounter()))
        return true;
    set_net_phase(node, net_phase::cyclic_operation);
    if (NetworkInit_InitCyclicPlkOperation(node, error))
        return true;
    NetworkInit_InitNcManDefaultValues(node);
    return false;
}

Failed send_defaults(global_block&, drive_node& node, nc_err_rec& error)
{
    WaitDriveSynchron(node, RtkReadUsecCounter(), synchronisation_limit_ms);
    BootCycPar_InitDraxisDefaultValues_NcMod(node, error);
    return error.number != 0;
}

Failed send_parameters(global_block& manager, drive_node& node, nc_err_rec& error)
{
    set_net_phase(node, net_phase::parameters);
    if (transfer_dbl_mod_dat(manager, node, error))
        return true;
    DrxParInit_transfer_par_NcMod(manager, node);
    return WaitNcSysParEnable(node, error, RtkReadUsecCounter());
}

Failed read_hardware_information(global_block&, drive_node& node, nc_err_rec&)
{
    set_net_phase(node, net_phase::hardware_information);
    DrxHwInfo_NcMod(node);
    return false;
}

Failed release(global_block&, drive_node& node, nc_err_rec&)
{
    set_net_phase(node, net_phase::ready);
    return false;
}

struct start_step
{
    int16_t number;
    start_function* run;
};

constexpr start_step steps[] = {
    {startup_step::boot_state, read_boot_state},
    {startup_step::boot_loader, enter_boot_loader},
    {startup_step::identification, identify},
    {startup_step::downloads, download_and_check},
    {startup_step::operating_system, start_operating_system},
    {startup_step::cyclic_operation, start_cyclic_operation},
    {startup_step::defaults, send_defaults},
    {startup_step::parameters, send_parameters},
    {startup_step::hardware_information, read_hardware_information},
    {startup_step::ready, release},
};

/// Returns the number that was read last, or 0.
uint32_t serial_number_of(const drive_node& node) { return hardware_of(*node.first_object).serial_number; }

/// Returns whether another drive answers than the one whose hardware is known.
bool has_been_exchanged(drive_node& node)
{
    const uint32_t known = serial_number_of(node);
    nc_err_rec error{};
    uint32_t serial_number = 0;
    return known != 0 && !is_virtual(node) &&
           !write_parameter(node, error, parid::fb_eprom_id, &own_eprom, sizeof own_eprom) &&
           !read_parameter(node, error, parid::fb_eprom_serial_number, &serial_number,
                           sizeof serial_number) &&
           serial_number != known;
}

/// The drive has kept running while the network was away. If that turns out wrong, the step makes the next start begin
/// with cyclic operation, or from the beginning for another drive, which may have other channels and has no parameters.
bool take_over_running_drive(drive_node& node, nc_err_rec& error)
{
    node.net_init_step = startup_step::parameters_only;
    WaitForState_NcMod(node, WaitPlkCycCommEnable, false);
    if (has_been_exchanged(node)) {
        node.net_init_step = startup_step::boot_loader;
        return true;
    }
    WaitDriveSynchron(node, RtkReadUsecCounter(), running_drive_limit_ms);
    if (WaitNcSysParEnable(node, error, RtkReadUsecCounter()) ||
        BootCycPar_ReadParTestCycComm(node, error) != 0)
        return true;
    // It may have been lost again before it could tell its serial number, and another one has come meanwhile.
    const uint32_t known = serial_number_of(node);
    DrxHwInfo_NcMod(node);
    const uint32_t found = serial_number_of(node);
    if (known != 0 && found != 0 && found != known) {
        node.net_init_step = startup_step::boot_loader;
        return true;
    }
    set_net_phase(node, net_phase::ready);
    return false;
}

} // namespace

Failed NetworkInit(global_block& manager, drive_node& node, nc_err_rec& error, int16_t start_step)
{
    if (start_step == startup_step::parameters_only)
        return take_over_running_drive(node, error);

    bool started = false;
    for (const auto& step : steps) {
        started |= step.number == start_step;
        if (!started)
            continue;
        node.net_init_step = step.number;
        if (step.run(manager, node, error))
            return true;
    }
    return false;
}

} // namespace nc_manager
