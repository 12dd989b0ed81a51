// Actions on the network: start-up of the manager's drives or of one of them, and control of the network trace.

#include "configuration_module.h"
#include "core/channels/net_phase.h"
#include "core/state/error_entry.h"
#include "core/state/idle_task.h"
#include "core/state/locks.h"
#include "core/state/network_trace.h"
#include "core/state/object_search.h"
#include "core/state/startup_steps.h"
#include "entrances/actions/action_call.h"
#include "entrances/actions/action_dispatcher.h"
#include "error_numbers.h"
#include "publish.h"
#include "selectors.h"

#include <algorithm>
#include <cstdio>

namespace nc_manager
{
namespace
{

bool is_manager(const nc_object& object) { return object.object_type == nc_object_type::manager; }

uint16_t refuse(nc_object& object, uint16_t error_number)
{
    write_err_rec(object, {0, error_number, 0});
    return action_status::refused;
}

/// Takes the start-up lock of every node, or none.
bool lock_all_nodes(const global_block& manager)
{
    for (drive_node& node : nodes(manager)) {
        if (sem_alloc(node.startup_lock, manager.command_locks))
            continue;
        for (drive_node& locked : nodes(manager)) {
            if (&locked == &node)
                return false;
            locked.startup_lock = 0;
        }
    }
    return true;
}

void request_first_start(global_block& manager)
{
    manager.net_global->startup_requested = 1;
    manager.net_global->startup_progress = 1;
    publish(manager.state, startup_state::first_start);
}

void request_restart(global_block& manager, startup_state kind)
{
    manager.net_global->startup_progress = 1;
    manager.net_global->startup_done = 0;
    manager.restart_kind = kind;
    publish(manager.state, startup_state::restart_requested);
}

/// Setting a node's net phase frees its lock again.
uint16_t start_network(const action_call& call)
{
    global_block& manager = call.manager;
    const bool first_start = manager.state == startup_state::idle;
    // Before the first start-up nobody uses the nodes, whatever their locks say.
    if (!first_start) {
        if (!lock_all_nodes(manager))
            return refuse(call.object, error::network_init_is_active);
        if (manager.state != startup_state::running) {
            for (drive_node& node : nodes(manager))
                node.startup_lock = 0;
            return action_status::refused;
        }
    }
    // The NC cycle may come in at any time: it begins when the state says so, and then needs the nodes' marks.
    for (drive_node& node : nodes(manager)) {
        node.was_operational = node.network_initialised;
        SetAxObjectUserStatus_NETPHASE_INIT_STARTED(node);
    }
    if (first_start)
        request_first_start(manager);
    else
        request_restart(manager, call.action == ncINIT ? startup_state::restart
                                                       : startup_state::restart_without_download);
    return action_status::accepted;
}

/// The NC cycle runs the node's re-initialisation.
uint16_t start_node(const action_call& call)
{
    drive_node& node = call.node;
    if (node.init_error.number != 0 || call.manager.state == startup_state::idle)
        return action_status::not_ready;
    if (!sem_alloc(node.startup_lock, call.manager.command_locks))
        return refuse(call.object, error::network_init_is_active);
    const CriticalSectionGuard guard(call.manager.global_data); // the drive may be lost meanwhile
    node.reinit.action = call.action;
    publish(node.reinit.request, reinit_request::made); // a lost drive is looked for already
    SetAxObjectUserStatus_NETPHASE_INIT_STARTED(node);
    publish(node.in_operation, 0); // from here on the NC cycle works on it
    return action_status::accepted;
}

uint16_t start_up(const action_call& call)
{
    if (is_manager(call.object))
        return start_network(call);
    return is_axis(call.object) ? start_node(call) : action_status::subject_invalid;
}

/// Takes a node out of the common start-up; it gets one of its own afterwards.
uint16_t start_apart(const action_call& call)
{
    if (!is_axis(call.object))
        return action_status::subject_invalid;
    drive_node& node = call.node;
    if (node.settings.startup_excluded == 1)
        return action_status::accepted;
    node.settings.startup_excluded = 1;
    node.startup_requested = 1;
    node.boot_state = 0;
    if (!call.manager.net_global->startup_done && !node.in_operation) {
        axis_structure(call.object).network.phase = net_phase::off;
        write_info_net_trace_pardat1B(node, trace_scope::node, static_cast<uint8_t>(call.object.object_type),
                                      static_cast<uint8_t>(call.object.channel), trace_info::net_phase,
                                      net_phase::off);
    }
    return action_status::accepted;
}

uint16_t show_interface_name(const action_call& call)
{
    if (!is_any_axis(call.object))
        return action_status::subject_invalid;
    char(&text)[32] = axis_structure(call.object).service.text;
    std::snprintf(text, sizeof text, "%s", interface_name(call.manager, call.node));
    return action_status::accepted;
}

uint16_t bus_number(const action_call& call)
{
    if (!is_any_axis(call.object))
        return action_status::object_type_invalid;
    return call.node.virtual_kind == virtual_drive::emulated ? 0xFFFF : call.node.bus;
}

uint16_t task_class(const action_call& call)
{
    if (!is_any_axis(call.object))
        return action_status::object_type_invalid;
    return call.node.virtual_kind == virtual_drive::emulated ? call.node.emulation_task_class
                                                             : call.manager.nc_task_class;
}

// --- network trace

uint16_t switch_trace(global_block& manager, bool on)
{
    enable_net_trace(manager, on);
    manager.net_global->trace_on = on;
    return action_status::accepted;
}

uint16_t reset_trace(const action_call& call)
{
    ncNET_GLOBAL& global = *call.manager.net_global;
    global.trace_reset_pending = 1;
    const uint16_t status = postIdleMessage(call.manager, idle_job::reset_network_trace, &call.node, &global);
    if (status != 0)
        global.trace_reset_pending = 0;
    return status;
}

uint16_t save_trace(const action_call& call)
{
    ncNET_GLOBAL& global = *call.manager.net_global;
    global.save.result = 0;
    global.save.done = 0;
    global.save.error = 0;
    return postIdleMessage(call.manager, idle_job::save_network_trace, &call.node, &call.object,
                           &global.trace_on);
}

uint16_t network_trace_control(const action_call& call)
{
    switch (call.action) {
    case ncSWITCH_ON: return switch_trace(call.manager, true);
    case ncSWITCH_OFF: return switch_trace(call.manager, false);
    case ncRESET: return reset_trace(call);
    case ncSAVE: return save_trace(call);
    case ncTRACE_KEEP_OFF: clear_keep_index(call.manager); return action_status::accepted;
    case ncTRACE_KEEP_ON: keep_entries_by_command(call.manager); return action_status::accepted;
    default: return action_status::action_invalid;
    }
}

} // namespace

uint16_t network_action(const action_call& call)
{
    switch (call.action) {
    case ncINIT:
    case ncINIT_WITHOUT_DOWNLOAD: return start_up(call);
    case ncREAD_HW_INFO: return postIdleMessage(call.manager, idle_job::read_hardware_information);
    case ncCLEAR_COMMAND_LOCK: call.object.command_lock = 0; return action_status::accepted;
    case ncFIRST_INIT:
        if (call.manager.state == startup_state::idle)
            request_first_start(call.manager);
        return action_status::accepted;
    case ncSINGLE_INIT: return start_apart(call);
    case ncINTERFACE_NAME: return show_interface_name(call);
    case ncPAR_TRACE_ON: call.node.parameter_trace = 1; return action_status::accepted;
    case ncPAR_TRACE_OFF: call.node.parameter_trace = 0; return action_status::accepted;
    case ncBUS_NUMBER: return bus_number(call);
    case ncTASK_CLASS: return task_class(call);
    default: return action_status::action_invalid;
    }
}

uint16_t net_trace_action(const action_call& call)
{
    return is_manager(call.object) ? network_trace_control(call) : action_status::subject_invalid;
}

uint16_t restart_acknowledge(const action_call& call)
{
    if (!is_any_axis(call.object))
        return action_status::subject_invalid;
    axis_network& network = axis_structure(call.object).network;
    if (!network.initialised)
        return refuse(call.object, error::restart_acknowledge_refused);
    network.os_started = 0;
    call.node.os_started = 0;
    return action_status::accepted;
}

void SetAxObjectUserStatus_NETPHASE_INIT_STARTED(drive_node& node)
{
    // The NC cycle copies the node's state to the axes, and need not be more urgent than the caller.
    const CriticalSectionGuard guard(manager_of(node).global_data);
    node.net_phase = net_phase::requested;
    node.network_initialised = 0;
    node.node_ready = 0;
    for (unsigned channel = 0; channel < channels_per_node; ++channel) {
        if (!node.channel_state[channel].exists)
            continue;
        axis_network& network = axis_structure(axis_of(node, channel)).network;
        network.phase = net_phase::requested;
        network.initialised = 0;
        network.ready = 0;
    }
}

} // namespace nc_manager
