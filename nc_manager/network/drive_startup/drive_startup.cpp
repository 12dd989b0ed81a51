/*
 * Brings all nodes from power-on to cyclic operation together, one phase after another for the
 * whole network. BasisInitPrologue decides for each node whether it takes part and lets its
 * commands end, BasisInitExecute then runs the phases, and BasisInitEpilogue lifts the marks
 * again. The phases pass their results on through the node records: takes_part is asked anew in
 * phase after phase, and a failing step leaves its reason in the node's init_record while the loop
 * goes on with the next node. Errors of an interface or a task arise in the manager's record and
 * are handed to the nodes concerned.
 */
#include "network/drive_startup/drive_startup.h"

#include "core/channels/net_phase.h"
#include "core/commands/command_reset.h"
#include "core/runtime/manager_chain.h"
#include "core/state/logbook_entries.h"
#include "core/state/network_trace.h"
#include "core/state/participation.h"
#include "core/state/startup_steps.h"
#include "core/streams/network_cycle.h"
#include "data_module.h"
#include "error_numbers.h"
#include "manager_object.h"
#include "network/drive_access/drive_identification.h"
#include "network/drive_access/drive_waits.h"
#include "network/drive_access/node_errors.h"
#include "network/drive_startup/boot_state.h"
#include "network/drive_startup/boot_state_change.h"
#include "network/drive_startup/cyclic_start.h"
#include "network/drive_startup/system_module_download.h"
#include "network/drive_startup/system_versions.h"
#include "network/drive_startup/virtual_drive_start.h"
#include "network/hardware/hardware_information.h"
#include "network/interfaces/frame_layout.h"
#include "network/interfaces/interface_setup.h"
#include "network/interfaces/node_access.h"
#include "network/interfaces/task_class_functions.h"
#include "network/interfaces/virtual_interfaces.h"
#include "network/transfer/data_block_modules.h"
#include "network/transfer/initial_parameters.h"
#include "parameter_ids.h"

#include <cstring>

namespace nc_manager
{
namespace
{

/// `drive_node::prologue_state`
constexpr uint8_t idle = 0;
// The prologue has prepared the node; further prologue calls only look whether its commands have
// ended.
constexpr uint8_t taking_part = 1;
// The prologue has left the node out and answers false for it as long as this value stands.
constexpr uint8_t excluded = 128;

// Seconds between two rounds of a patient start.
constexpr uint32_t first_drive_pause_s = 5;

void trace_global(const global_block& manager, uint16_t info, uint32_t value)
{
    write_info_net_trace_pardat4B(*manager.global_node, trace_scope::global, 0, 0, info, value);
}

void trace_manager(global_block& manager)
{
    // The manager's own module must begin with an nc_module_header, since length and date are read
    // straight from there.
    const auto& module = *static_cast<const nc_module_header*>(manager.own_module);
    trace_global(manager, trace_info::manager_length, module.total_size);
    trace_global(manager, parid::system_module_version, manager.manager_version);
    write_date_net_trace(*manager.global_node, trace_scope::global, parid::system_module_date_time,
                         module.changed);
}

void trace_controller(global_block& manager)
{
    trace_global(manager, trace_info::task_class, manager.nc_task_class);
    trace_global(manager, trace_info::task_class_cycle, manager.nc_cycle_us);
    trace_global(manager, trace_info::task_class_tolerance, manager.nc_tolerance_us);
    if (const SystemGlobals* globals = system_globals()) {
        uint32_t version;
        // Four bytes are copied as they lie, whatever their alignment, so the traced number
        // follows the controller's byte order.
        std::memcpy(&version, globals->version, sizeof version);
        trace_global(manager, trace_info::runtime_version, version);
    }
    if (manager.functions.siosGetTickUsec)
        trace_global(manager, trace_info::system_tick, manager.functions.siosGetTickUsec());
}

void bring_up_interfaces(global_block& manager)
{
    // A failed interface doesn't end the loop. Its reason is handed over and the manager's record
    // cleared before the next interface is tried, so that no node gets the error of another
    // interface. The network kind is compared too, because an index alone could also match a node
    // of another kind.
    for (uint8_t i = 0; i < manager.interfaces.powerlink_count; ++i) {
        if (nc_net_if_init(manager, i))
            hand_init_error_to(manager, [i](const drive_node& node) {
                return node.network_kind == powerlink_kind && node.interface_index == i;
            });
    }
}

/// The network cycle of interfaces without an output-cycle task class runs in a task on the I/O system.
void install_network_cycle_task(global_block& manager)
{
    if (!NcNetCyc_SIOS_TaskInstall(manager)) {
        ER_write_string(log_number::information_text, manager.network_cycle.tick_us,
                        platform::severity::information, 0, "Drx40NetCycSIOS: Install OK");
        return;
    }
    log_error("Drx40NetCycSIOS: Install error");
    // No parameter is involved, so only the error number is filled in.
    manager.init_record = {0, error::plcopen_task_failed, 0};
    // The test also changes the node: it switches off the network cycle that has no task to run
    // in. hand_init_error_to calls it before looking at init_error, so nodes that are out already
    // are switched off as well. The answer is taken before the flag is cleared.
    hand_init_error_to(manager, [](drive_node& node) {
        const bool concerned = node.net_cycle_enabled && node.net_cycle_task_class == 0;
        if (concerned)
            node.net_cycle_enabled = 0;
        return concerned;
    });
}

void install_network_cycle(global_block& manager)
{
    // Bit 0 of the mask stands for the task on the I/O system, bit n for task class n. A mask of 5
    // (binary 101) installs that task and the function in task class 2.
    if (manager.network_cycle.task_mask & 1)
        install_network_cycle_task(manager);
    for (uint8_t task_class = 1; task_class <= highest_network_class; ++task_class) {
        if (!(manager.network_cycle.task_mask & 1u << task_class))
            continue;
        mc_cyc_us_task& task = task_of_class(manager, task_class);
        // A true result means failure. Only a class whose function is installed gets the pointer
        // to the manager; a failed one costs just the nodes whose cycle runs in it.
        if (install_mc_taskclass_function(manager, task, manager.init_record, task_class))
            hand_init_error_to(manager, [task_class](const drive_node& node) {
                return node.net_cycle_enabled && node.net_cycle_task_class == task_class;
            });
        else
            task.network_cycle = &manager;
    }
}

// The order decides which error a node shows: hand_init_error_to leaves an existing init_error
// alone, so a failed interface takes precedence over a network cycle that couldn't be installed.
void set_up_network(global_block& manager)
{
    PXC_NcCfg_SpecialPar_Info(manager);
    bring_up_interfaces(manager);
    install_network_cycle(manager);
    start_virtual_drives(manager);
}

void show_progress(global_block& manager, uint8_t phase) { manager.net_global->startup_progress = phase; }

// Nodes that have dropped out keep the step they had reached.
void SetNetInitReachedStepAllNcMod(global_block& manager, int16_t step)
{
    for (drive_node& node : nodes(manager))
        if (takes_part(node))
            node.net_init_step = step;
}

void enter(drive_node& node, int16_t step, uint8_t phase)
{
    node.net_init_step = step;
    set_net_phase(node, phase);
}

// Runs once per round of read_boot_states. Only nodes marked with boot_state_error lose their
// record and are asked again; other errors outlast the rounds. Excluded nodes are not touched, so
// a drive that keeps running also keeps its phase.
void begin_start(global_block& manager)
{
    for (drive_node& node : nodes(manager)) {
        if (node.settings.startup_excluded)
            continue;
        set_net_phase(node, net_phase::start);
        if (node.boot_state_error) {
            node.boot_state_error = 0;
            node.init_record = {};
        }
    }
}

// Excluded nodes must not count: begin_start never clears their boot_state_error, so one of them
// could keep a patient start waiting for ever.
bool some_drive_is_silent(const global_block& manager)
{
    for (const drive_node& node : nodes(manager))
        if (node.boot_state_error && !node.settings.startup_excluded)
            return true;
    return false;
}

/// With a patient start the machine may be switched on after the controller.
void read_boot_states(global_block& manager)
{
    const bool patient = manager.configuration->network_startup == network_startup_mode::patient;
    for (;;) {
        begin_start(manager);
        ReadBootStateAllNcMod(manager, boot_state_limit_us, boot_state_read::all);
        // An ordinary start makes exactly one round. A patient one repeats without limit until
        // boot_state_answered is set or no drive is silent; drives still silent at that point keep
        // their error.
        if (!patient || manager.download.boot_state_answered || !some_drive_is_silent(manager))
            return;
        nc_sleep_seconds(first_drive_pause_s);
    }
}

void bring_drives_into_boot_loader(global_block& manager)
{
    // With this bit set the drives stay in the state they are in, without reset or change.
    if (manager.manager_control & control_bit::keep_boot_state)
        return;
    for (drive_node& node : nodes(manager))
        force_reset_if_configured(node);
    change_and_read_boot_states(manager, {boot_state::boot_loader});
}

/// When the controller starts, the stations are not active yet and some cannot tell their frames.
void read_missing_layouts(global_block& manager)
{
    for (drive_node& node : nodes(manager))
        if (takes_part(node) && !is_virtual(node) && !node.pdo_mapping_defined)
            nc_net_Init_PDO_Mapping(manager, node, node.init_record);
}

void read_versions(global_block& manager)
{
    BootCycPar_GetNcSysModDat_Enable_AllNcMod(manager);
    GetNcSysModDat_Acyclic_AllNcMod(manager, acyclic_pass::first);
    BootCycPar_GetNcSysModDat_AllNcMod(manager);
    GetNcSysModDat_Acyclic_AllNcMod(manager, acyclic_pass::after_cyclic_reading);
}

// Runs before the start can end for want of a download, so failed nodes are switched off in either
// case. Nodes kept running don't take part but must not be stopped. A node with startup_requested
// is left to the epilogue, which takes it out of operation itself. After an error the known boot
// state no longer counts and is marked unread.
void switch_off_failed_nodes(global_block& manager)
{
    for (drive_node& node : nodes(manager)) {
        if (node.kept_running || takes_part(node))
            continue;
        if (!node.startup_requested)
            take_out_of_operation(manager, node, net_phase::off);
        if (node.init_record.number != 0)
            node.boot_state = boot_state::unread;
    }
}

// The reason for a failed transfer stays in download_error; init_record gets only a marker in
// place of a second report.
void download(global_block& manager, const char* module, system_module_kind kind)
{
    transfer_ncsysmod(manager, module, kind);
    for (drive_node& node : nodes(manager))
        if (takes_part(node) && node.download_error.number != 0)
            node.init_record.number = reported_already;
}

void download_and_check(global_block& manager)
{
    download(manager, boot_loader_module, system_module_kind::boot_loader);
    download(manager, operating_system_module, system_module_kind::operating_system);
    for (drive_node& node : nodes(manager)) {
        // The two checks have opposite senses: ncsys_error is true for a bad node,
        // plk_PDO_Mapping_defined_ok for a good one. The second runs only if the first finds
        // nothing, so it can't overwrite the first reason in init_record.
        if (takes_part(node) && !ncsys_error(manager, node, node.init_record) &&
            plk_PDO_Mapping_defined_ok(node, node.init_record))
            node.net_init_step = startup_step::operating_system;
    }
}

void start_operating_systems(global_block& manager)
{
    show_progress(manager, net_phase::system_requested);
    ChangeBootStateAllNcMod(manager, {boot_state::operating_system});
    // Without a requested change the boot states read earlier still stand, and the time for
    // another round is saved.
    if (manager.download.boot_state_change_requested)
        ReadBootStateAllNcMod(manager, boot_state_limit_us, boot_state_read::all);
    TestBootStateAllNcMod(manager, boot_state::operating_system);
    WaitForState_AllNcMod(manager, WaitPlkCycCommEnable, false);
    WaitNcSysParEnableAllNcMod(manager);
}

void start_cyclic_operation(global_block& manager)
{
    show_progress(manager, net_phase::cyclic_operation);
    for (drive_node& node : nodes(manager)) {
        if (!takes_part(node))
            continue;
        enter(node, startup_step::cyclic_operation, net_phase::cyclic_operation);
        // True means failure. Such a node stays at the cyclic operation step, while the others
        // move on to defaults.
        if (!NetworkInit_InitCyclicPlkOperation(node, node.init_record)) {
            NetworkInit_InitNcManDefaultValues(node);
            node.net_init_step = startup_step::defaults;
        }
    }
    // The wait comes after the loop, so that all drives synchronise during the same time instead
    // of one after another.
    WaitDriveSynchronAllNcMod(manager);
    BootCycPar_InitDraxisDefaultValues_AllNcMod(manager);
}

void send_parameters(global_block& manager)
{
    show_progress(manager, net_phase::parameters);
    for (drive_node& node : nodes(manager)) {
        if (!takes_part(node))
            continue;
        enter(node, startup_step::parameters, net_phase::parameters);
        // The result isn't tested here, as the reason goes into the node's init_record.
        transfer_dbl_mod_dat(manager, node, node.init_record);
    }
    DrxParInit_transfer_par_AllNcMod(manager);
    WaitNcSysParEnableAllNcMod(manager);
}

void read_hardware_information(global_block& manager)
{
    show_progress(manager, net_phase::hardware_information);
    for (drive_node& node : nodes(manager))
        if (takes_part(node))
            enter(node, startup_step::hardware_information, net_phase::hardware_information);
    DrxHwInfo_AllNcMod(manager);
}

// Nodes kept running are left to the epilogue, which shows them as ready. A node that has failed
// without being excluded fits neither branch and keeps the step and phase it had reached.
void release_nodes(global_block& manager)
{
    for (drive_node& node : nodes(manager)) {
        if (node.kept_running)
            continue;
        if (takes_part(node)) {
            enter(node, startup_step::ready, net_phase::ready);
        } else if (!node.startup_requested && node.settings.startup_excluded) {
            take_out_of_operation(manager, node, net_phase::off);
            node.boot_state = boot_state::unread;
        }
    }
}

/// The node's own re-initialisation rests until the common start-up has ended, and then begins anew. A drive that is ready before
/// the others may be asked to start again by then, so this comes first.
void rewind_reinitialisation(drive_node& node)
{
    node.reinit.step = reinit_step::begin;
    node.reinit.request = reinit_request::none;
    // Five times the cycles in 100 ms, thus half a second when counted once per cycle: at 125
    // cycles per 100 ms the countdown starts at 625.
    node.reinit.countdown = 5 * node.cycles_per_100ms;
}

} // namespace

void BasisInitExecute(global_block& manager, startup_state kind)
{
    const bool first_start = kind == startup_state::first_start;
    if (first_start) {
        trace_manager(manager);
        trace_controller(manager);
        if (manager.network_coupling.no_network_time && manager.nc_task_class == 1)
            nwc_init_tc1_output_synchron(manager);
    }
    // Done before the return below, so that nodes the prologue has sent into end_commands leave
    // that step even if the start goes no further.
    for (drive_node& node : nodes(manager))
        if (node.prologue_state == taking_part)
            rewind_reinitialisation(node);
    // An error of the manager itself concerns the whole network: no interface is set up and no
    // drive is addressed.
    if (manager.init_error.number != 0)
        return;
    // Interfaces, cycle tasks and virtual drives are set up once; a restart works with those that
    // exist.
    if (first_start)
        set_up_network(manager);
    if (kind == startup_state::restart_without_download)
        manager.download.pass = 0;

    nc_net_GetPlActionIdentAllNcMod(manager);
    nc_net_AcycOpenAllNcMod(manager);
    show_progress(manager, net_phase::start);
    read_boot_states(manager);
    SetNetInitReachedStepAllNcMod(manager, startup_step::boot_loader);
    TestDraxisResetAfterNcSysDL_AllNcMod(manager);
    bring_drives_into_boot_loader(manager);
    read_missing_layouts(manager);
    read_versions(manager);
    switch_off_failed_nodes(manager);
    // Without a download pass the start ends here: neither parameters are sent nor nodes released.
    if (!manager.download.pass)
        return;

    download_and_check(manager);
    start_operating_systems(manager);
    start_cyclic_operation(manager);
    send_parameters(manager);
    read_hardware_information(manager);
    release_nodes(manager);
}

bool BasisInitPrologue(drive_node& node, startup_state kind)
{
    // Later calls change nothing. They return true until the node's commands have ended and its
    // step has come to rest.
    if (node.prologue_state != idle)
        return node.prologue_state == taking_part && node.reinit.step != reinit_step::at_rest;

    if (node.init_error.number != 0) {
        node.prologue_state = excluded;
        return false;
    }
    if (kind != startup_state::restart_without_download && node.was_operational) {
        // Both marks are set only if the node wasn't excluded already. kept_running thus tells an
        // exclusion made here, which the epilogue lifts, from one that was configured and has to
        // stay. The node still takes part in the prologue, so its commands end although the drive
        // runs on.
        if (!node.settings.startup_excluded)
            node.settings.startup_excluded = node.kept_running = 1;
    } else if (node.settings.startup_excluded && !node.kept_running) {
        node.prologue_state = excluded;
        return false;
    }
    node.prologue_state = taking_part;
    node.init_record = {};
    // From here the node ends its commands; the prologue waits for at_rest.
    node.reinit.step = reinit_step::end_commands;
    node.in_operation = 0;
    NetworkInit_ResetUserStatusNcMod(node);
    return true;
}

void BasisInitEpilogue(global_block& manager, startup_state kind)
{
    for (drive_node& node : nodes(manager)) {
        if (!node.startup_requested)
            continue;
        // A start requested for this node alone lifts its exclusion. The node is first taken out
        // of operation and its pending acyclic request forgotten, so that its own start finds no
        // remains.
        node.startup_requested = 0;
        node.settings.startup_excluded = 0;
        take_out_of_operation(manager, node, net_phase::off);
        node.acyclic.pending = 0;
    }
    if (kind == startup_state::first_start)
        return;
    for (drive_node& node : nodes(manager)) {
        if (node.kept_running) {
            node.settings.startup_excluded = 0;
            node.kept_running = 0;
            set_net_phase(node, net_phase::ready);
        }
        // Idle again for every node, so that the next common start decides anew.
        node.prologue_state = idle;
    }
}

void nwc_init_tc1_output_synchron(global_block& manager)
{
    const HxFunct& functions = manager.functions;
    uint32_t cycle = 0;
    // Each early return leaves tc1_output_synchron as it was.
    if (!functions.siosGetTickUsec || GetTaskclassCycleTime(1, &cycle) != 0)
        return;
    const uint32_t tick = functions.siosGetTickUsec();
    if (tick == 0)
        return;

    // Compared below with cycle minus tick, in signed 64 bits so that nothing wraps. With a cycle
    // of 2000 µs and a tick of 200 µs, a displacement of 1800 counts as synchronous (200 >= 200)
    // and 1799 does not (200 >= 201).
    int32_t displacement;
    if (functions.TcInfoGetCycleOutputReleaseDisplacement) {
        char name[32] = {};
        // If the direct query exists but the task class can't be resolved, the register path isn't
        // tried instead.
        if (!functions.TcNo2Name || !functions.TcGetHandle || !functions.TcNo2Name(1, name))
            return;
        const uint32_t handle = functions.TcGetHandle(name);
        if (handle == 0)
            return;
        displacement = functions.TcInfoGetCycleOutputReleaseDisplacement(handle);
    } else if (functions.HXRegDirectGetLong) {
        displacement = functions.HXRegDirectGetLong("CYCLICSYSTEM/TASKCLASSES/TC#1/OutputDisplacement");
    } else {
        return;
    }
    // Outputs that leave within the last tick of the cycle are in step with it.
    manager.network_coupling.tc1_output_synchron =
        static_cast<int64_t>(tick) >= static_cast<int64_t>(cycle) - displacement;
    trace_global(manager, trace_info::output_displacement, displacement);
    trace_global(manager, trace_info::output_synchronous, manager.network_coupling.tc1_output_synchron);
}

} // namespace nc_manager
