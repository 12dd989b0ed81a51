/*
 * Does the manager's work in each cycle of the NC task class. After the time stamps, step_startup
 * makes one step according to manager.state, and once the start-up is done this step is the work
 * for the nodes. Basis initialisation and reading the safety log are posted to the idle task, and
 * manager.state keeps the cycle away from the nodes meanwhile. The library hook, the virtual
 * drives and the safety log poll follow the node work.
 */
#include "entrances/cyclic/cycle_hook.h"

#include "core/channels/net_phase.h"
#include "core/commands/command_reset.h"
#include "core/runtime/task_installation.h"
#include "core/state/clocks.h"
#include "core/state/error_entry.h"
#include "core/state/idle_task.h"
#include "core/state/network_trace.h"
#include "core/state/packed_date.h"
#include "core/state/user_log.h"
#include "core/streams/cam_transfer.h"
#include "core/streams/network_cycle.h"
#include "entrances/cyclic/channel_processing.h"
#include "entrances/cyclic/node_reinitialisation.h"
#include "entrances/test_link/test_link.h"
#include "error_numbers.h"
#include "network/drive_access/node_errors.h"
#include "network/drive_startup/drive_startup.h"
#include "network/interfaces/coupling_copy.h"
#include "network/trace/multi_axis_trace.h"

namespace nc_manager
{
namespace
{

// Events of the controller's user log.
constexpr uint32_t library_event = 32769;
constexpr uint32_t emulation_event = 32770;
constexpr uint32_t simulation_event = 32771;
constexpr uint32_t safety_log_event = 32772;

void stamp_cycle(global_block& manager)
{
    const network_coupling_block& coupling = manager.network_coupling;
    // With a system time but without the stamp_nc_class bit, nc_time_stamp is left as it is.
    if (coupling.no_system_time)
        manager.nc_time_stamp = cycleTime(manager.functions);
    else if (coupling.time_stamp_mode & network_coupling_block::stamp_nc_class)
        nw_coupling_timestamp_function(manager, manager.nc_task_class, manager.nc_time_stamp);
    ++manager.cycle_counter;
    manager.cycle_time_stamp = cycleTime(manager.functions);
}

/// A reader of the network trace can tell the date of an entry only if the µs clock has not wrapped twice since the last
/// date entry.
void keep_trace_dated(global_block& manager)
{
    // About 35.5 minutes in µs, just under half the range of the 32-bit clock.
    constexpr uint32_t longest_gap = 0x7F000000;
    network_trace_state& trace = manager.trace;
    const uint32_t now = traceTime(manager.functions);
    // A time below that of the last cycle means that the clock has wrapped; a new date is then
    // entered however short the gap.
    if (now - trace.date_time > longest_gap || now < trace.last_cycle_time)
        write_target_date_time_into_net_trace(manager);
    trace.last_cycle_time = now;
}

void post_startup(global_block& manager)
{
    const startup_state kind = manager.state;
    // Set before posting, so that a state which the idle task enters can't be overwritten from
    // here. The kind of start travels in the message, as the state no longer shows it.
    manager.state = startup_state::posted;
    if (postIdleMessage(manager, idle_job::basis_init, static_cast<uint32_t>(kind)) != 0)
        manager.state = kind; // tried again in the next cycle
}

/// The idle task leaves the errors of the start-up in the nodes, because entering them into objects belongs to the cycle.
void distribute_startup_errors(global_block& manager)
{
    for (drive_node& node : nodes(manager)) {
        if (node.init_record.number == 0)
            continue;
        if (node.net_phase != net_phase::off)
            take_out_of_operation(manager, node, net_phase::off);
        // With reported_already the objects have their entry, and only the trace entry below is
        // still to be written.
        if (node.init_record.number != reported_already)
            write_err_rec_into_NcObjects_and_NetTrace(node, node.init_record, nullptr);
        write_ncman_err_net_trace(node, {.number = error::basis_init_aborted}, 0, 0);
        // Cleared so that the same error is not distributed again after a later start.
        node.init_record = no_error;
        node.error_record = no_error;
    }
}

/// A variable of the user program that is initialised after the manager has bound it is no axis structure any more.
void check_user_structures(global_block& manager)
{
    for (drive_node& node : nodes(manager)) {
        for (nc_object& object : objects(node)) {
            // Every object must have its user_structure by now, as the pointer is followed without
            // a test.
            if (object.user_structure->nc_object != &object)
                write_err_rec(object, {.number = error::object_data_invalid});
        }
    }
}

void finish_startup(global_block& manager)
{
    check_user_structures(manager);
    keep_startup_entries(manager);
    constexpr uint8_t progress_done = 90;
    manager.net_global->startup_progress = progress_done;
    manager.net_global->startup_done = 1;
    // The change of state comes last; the nodes are worked for from the next cycle on.
    manager.state = startup_state::running;
}

/// The commands of all nodes must have ended before the network starts again.
void prepare_restart(global_block& manager)
{
    bool ready = true;
    // BasisInitPrologue stands before ready in the condition, so that it is called for every node.
    // The other way round, the first node that isn't ready would keep the rest from ending their
    // commands.
    for (drive_node& node : nodes(manager))
        ready = !BasisInitPrologue(node, manager.restart_kind) && ready;
    // The state becomes the kind of restart, which step_startup then posts in the next cycle.
    if (ready)
        manager.state = manager.restart_kind;
}

void work_for_node(global_block& manager, drive_node& node)
{
    if (node.net_cycle_task_class == manager.nc_task_class)
        NcNetCyc_NcMod_Funct(node);
    if (node.pending_switches != 0)
        NcLink_switch(node);
    // A node that is not yet in operation first gets a step of its network start; TK_begin follows
    // in either case.
    if (!node.in_operation)
        TK_begin_net_init(manager, node);
    TK_begin(manager, node);
}

void running_work(global_block& manager)
{
    const uint8_t copy_mode = manager.network_coupling.nc_copy_mode;
    if (copy_mode != 0)
        nw_coupling_copy_function(manager, manager.nc_task_class, copy_mode);
    // Task classes count from 1 and the table from 0, so nc_task_class must be at least 1. The
    // pointer is read once, which makes the test and the call use the same function.
    const library_function* const installed = manager.class_task[manager.nc_task_class - 1].installed;
    if (installed != nullptr)
        installed->call(manager.nc_task_class, installed->argument);
    for (drive_node& node : nodes(manager)) {
        if (node.task_class != 0)
            work_for_node(manager, node);
    }
    mutrc_command_execute(manager);
}

void step_startup(global_block& manager)
{
    // One state is handled per cycle, so a state set here takes effect in the next one.
    switch (manager.state) {
    case startup_state::restart:
    case startup_state::restart_without_download:
    case startup_state::first_start: post_startup(manager); break;
    case startup_state::finished_by_idle_task:
        distribute_startup_errors(manager);
        manager.state = startup_state::last_checks;
        break;
    case startup_state::last_checks: finish_startup(manager); break;
    // The node work must go on while a restart is waiting: the commands whose end it waits for
    // move only there.
    case startup_state::restart_requested:
        prepare_restart(manager);
        running_work(manager);
        break;
    case startup_state::running: running_work(manager); break;
    // The start-up is with the idle task or has not been asked for, so the cycle leaves the nodes
    // alone.
    case startup_state::idle:
    case startup_state::posted:
    case startup_state::running_in_idle_task: break;
    }
}

// Called in every state of the start-up, not only when it is done. hook_running marks the time in
// which the library's code runs.
void call_library(global_block& manager)
{
    if (manager.begin_hook == nullptr)
        return;
    log_user_event(manager, library_event);
    manager.hook_running = 1;
    manager.begin_hook(manager.begin_argument);
    manager.hook_running = 0;
}

void run_virtual_drives(const global_block& manager)
{
    const PXC_NcCfg& emulation = manager.emulation[0];
    // The emulation is called here only if it belongs to the NC task class; the simulation has no
    // such condition.
    if (manager.emulation_class[0] == manager.nc_task_class && emulation.cyclic != nullptr) {
        log_user_event(manager, emulation_event);
        emulation.cyclic();
    }
    if (manager.simulation.cyclic != nullptr) {
        log_user_event(manager, simulation_event);
        manager.simulation.cyclic();
    }
}

/// Only tells whether there is something new; reading it is work for the idle task.
void poll_safety_log(global_block& manager)
{
    safety_log_state& safety = manager.safety;
    if (manager.state != startup_state::running || !safety.bound)
        return;
    log_user_event(manager, safety_log_event);
    // One reading at a time: while one is pending, the log isn't asked for its current record.
    if (safety.read_pending)
        return;
    const Status status =
        safety.older_logbook
            ? manager.functions.HxLogGetInfo("$safety", &safety.log, &safety.current_record)
            : manager.functions.eventLogCurrentRecordIdGet(safety.log, &safety.current_record);
    if (status != 0 || safety.current_record == safety.last_record)
        return;
    // Set before posting, so that the idle task can't finish first and find its own reset
    // overwritten. If posting fails the flag is taken back, and the next cycle tries again.
    safety.read_pending = 1;
    if (postIdleMessage(manager, idle_job::read_safety_log) != 0)
        safety.read_pending = 0;
}

} // namespace

void nc_appl_task_TK_begin_funct(void* argument)
{
    global_block& manager = *static_cast<global_block*>(argument);
    // After a failed initialisation nothing of the cycle runs, not even the time stamps or the
    // library hook.
    if (manager.init_error.number != 0)
        return;
    stamp_cycle(manager);
    keep_trace_dated(manager);
    step_startup(manager);
    call_library(manager);
    run_virtual_drives(manager);
    const bool network_cycle_runs_apart = manager.network_cycle_task.task != 0;
    // If the network cycle has a task of its own, the cam control is not done in this cycle.
    if (!network_cycle_runs_apart)
        transfer_cam_parallel_control(manager);
    poll_safety_log(manager);
}

void nc_appl_task_TK_begin(void* argument)
{
    run_every_cycle(static_cast<global_block*>(argument)->cyclic_task, nc_appl_task_TK_begin_funct, argument);
}

} // namespace nc_manager
