#include "entrances/startup/manager_start.h"

#include "core/channels/net_phase.h"
#include "core/runtime/manager_chain.h"
#include "core/runtime/platform_functions.h"
#include "core/runtime/platform_modules.h"
#include "core/runtime/system_time.h"
#include "core/runtime/task_installation.h"
#include "core/safety/safety_log.h"
#include "core/state/error_entry.h"
#include "core/state/logbook_entries.h"
#include "core/streams/network_cycle.h"
#include "entrances/cyclic/cycle_hook.h"
#include "entrances/cyclic/link_task.h"
#include "entrances/test_link/test_link.h"
#include "error_numbers.h"
#include "network/interfaces/frame_layout.h"

#include <cstring>

namespace nc_manager
{
namespace
{

constexpr bool usable = true;
constexpr bool unusable = false;

constexpr uint8_t link_task_class = 3;

bool refuse(const char* text)
{
    log_error(text);
    return unusable;
}

void prepare_frames(global_block& manager)
{
    for (drive_node& node : nodes(manager)) {
        if (node.init_error.number != 0 || !nc_net_Init_PDO_Mapping(manager, node, node.error_record))
            continue;
        node.init_error = {.number = node.error_record.number,
                           .info = static_cast<uint16_t>(node.error_record.info),
                           .par_id = node.error_record.par_id};
        node.error_record = no_error;
    }
}

/// The look-up stops at the first file function that is missing: without one of them files are of no use.
void find_file_functions(file_functions& files)
{
    const struct
    {
        const char* name;
        void* slot;
    } functions[] = {
        {"FileCreate", &files.FileCreate}, {"FileOpen", &files.FileOpen},   {"FileClose", &files.FileClose},
        {"FileRead", &files.FileRead},     {"FileWrite", &files.FileWrite}, {"FileCopy", &files.FileCopy},
        {"FileDelete", &files.FileDelete},
    };
    for (const auto& function : functions) {
        if (get_p_global_function(function.name, function.slot, when_missing::silent))
            return;
    }
    files.all_present = 1;
}

bool install_nc_cycle(global_block& manager)
{
    std::strcpy(manager.network_cycle_task.name, "Drx40NetCycSIOS");
    nc_task& task = manager.cyclic_task;
    const log_text name("Drx40CyclicTC%u", manager.nc_task_class);
    text_string_copy(name, std::strlen(name), task.name, sizeof task.name);
    if (install_in_task_class(manager.functions, manager.nc_task_class, task,
                              {nc_appl_task_TK_begin_funct, nc_appl_task_TK_begin, &manager}))
        return unusable;
    if (nc_get_taskclass_info(manager.nc_task_class, manager.nc_cycle_us, manager.nc_tolerance_us) != 0)
        return unusable;
    for (drive_node& node : nodes(manager))
        init_tk_values(node, manager.nc_cycle_us);
    manager.task_class[manager.nc_task_class - 1].cycle_us = manager.nc_cycle_us;
    return usable;
}

bool install_link_task(global_block& manager)
{
    std::strcpy(manager.link_task.name, "Drx40NcLinkTask");
    return install_in_task_class(manager.functions, link_task_class, manager.link_task,
                                 {nc_link_task_TK_begin_funct, nc_link_task_TK_begin, &manager})
               ? unusable
               : usable;
}

/// Whether parameters can be streamed at the rate of the network, by the I/O system or in a task class.
bool choose_network_cycle(global_block& manager)
{
    constexpr uint8_t default_mode = 2;
    network_cycle_state& cycle = manager.network_cycle;
    const uint32_t control = manager.manager_control;
    if (control & control_bit::io_network_cycle)
        cycle.flags |= network_cycle_state::wanted;
    if (!(control & control_bit::no_io_network_cycle) && manager.plGetNodeInfo != nullptr &&
        !NcNetCyc_SIOS_GetHxFunct(manager)) {
        cycle.available = 1;
        if (manager.configured.parallel_cam_transfer)
            cycle.flags |= network_cycle_state::parallel_cams;
        if (manager.library_present)
            cycle.flags |= network_cycle_state::wanted;
    }
    cycle.mode = control >> control_bit::network_cycle_mode_shift & 7;
    if (cycle.mode == 0)
        cycle.mode = default_mode;
    if (!cycle.available)
        cycle.flags = 0;
    if (cycle.flags == 0)
        return usable;
    cycle.tick_us = manager.functions.siosGetTickUsec ? manager.functions.siosGetTickUsec() : 0;
    if (cycle.tick_us == 0) {
        log_error("SiosGetTickUsec returned 0");
        return refuse("Drx40NetCycSIOS: Install error");
    }
    cycle.enabled = (cycle.flags & network_cycle_state::wanted) != 0;
    return usable;
}

bool has_real_drive(const global_block& manager)
{
    for (const drive_node& node : nodes(manager)) {
        if (node.network_kind == ncalloc_network_kind + interface_type::powerlink && !is_virtual(node))
            return true;
    }
    return false;
}

/// Cam data to real drives can be sent beside other requests, by a task of their own.
bool choose_cam_transfer(global_block& manager)
{
    if (!manager.configured.parallel_cam_transfer || !has_real_drive(manager))
        return usable;
    if (!manager.network_cycle.available) {
        manager.configured.parallel_cam_transfer = 0;
        log_information("Parallel transfer of CAM data not possible");
        return usable;
    }
    constexpr const char* name = "Drx40CamTrfTsk";
    if (CamTransfer_TaskInstall(manager))
        return refuse(log_text("%s: Install error", name));
    log_information(log_text("%s: Install OK", name));
    return usable;
}

void check_safety_controller(global_block& manager)
{
    nc_mod_props custos;
    get_ncmod_properties_by_name(manager.functions, "Custos", custos);
    if (custos.address != nullptr && custos.version < manager.manager_version) {
        char version[7];
        nc_version_to_string(manager.manager_version, version);
        log_error(log_text("DRX40MAN: Custos version < %s", version));
        manager.init_error = {.number = error::platform_version_too_low};
    }
    if (manager.configured.safety_log)
        init_Custos_LogErr_To_AxStruct(manager);
}

void enter_init_error(drive_node& node, const init_error_record& error)
{
    write_err_rec_all(node, {.par_id = error.par_id, .number = error.number, .info = error.info}, true);
}

/// Nodes without error wait for the common start-up; the others stay off and their objects say why.
void begin_net_phases(global_block& manager)
{
    for (drive_node& node : nodes(manager)) {
        const bool failed = node.init_error.number != 0;
        if (failed)
            enter_init_error(node, node.init_error);
        set_net_phase(node, failed || node.settings.startup_excluded ? net_phase::off : net_phase::requested);
    }
}

/// Blocks only wait for such drives, so the logbook says it, too.
void hand_on_init_error(global_block& manager)
{
    log_error("DRX40MAN: no drive starts (see info)", manager.init_error.number);
    for (drive_node& node : nodes(manager)) {
        enter_init_error(node, manager.init_error);
        node.init_error.number = manager.init_error.number;
    }
}

/// What the manager does in every cycle, unless it has an init error already.
bool install_activities(global_block& manager)
{
    if (manager.init_error.number != 0)
        return usable;
    return install_nc_cycle(manager) && install_link_task(manager) && choose_network_cycle(manager) &&
           choose_cam_transfer(manager);
}

} // namespace

uint16_t nc_man_init_sys2()
{
    const SystemGlobals* const globals = system_globals();
    MC_NC_LIST* list = nullptr;
    if (globals == nullptr || globals->serviceMode != 0 || get_p_nc_list(list) != 0)
        return 0;
    global_block& manager = *static_cast<global_block*>(list);
    the_manager = &manager;

    // The cycle finds this number when the start ends here, and leaves the drives alone.
    const auto give_up = [&] {
        manager.init_error = {.number = log_number::start_aborted};
        return log_number::start_aborted;
    };
    get_p_global_function("plGetNodeInfo", &manager.plGetNodeInfo, when_missing::silent);
    if (manager.init_error.number == 0)
        prepare_frames(manager);
    if (get_p_global_function("ncda_wr", &manager.ncda_wr, when_missing::log_error))
        return give_up();
    find_file_functions(manager.files);
    manager.info.phase1_done = 1;
    nclink_init(manager);
    manager.info.link_request = 0;
    if (install_activities(manager) == unusable)
        return give_up();

    if (manager.init_error.number == 0) {
        check_safety_controller(manager);
        nwc_init_global_timing_conditions(manager);
    }
    if (manager.init_error.number == 0)
        begin_net_phases(manager);
    else
        hand_on_init_error(manager);
    return 0;
}

} // namespace nc_manager
