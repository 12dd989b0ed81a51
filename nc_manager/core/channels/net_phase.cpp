#include "core/channels/net_phase.h"
#include "core/state/startup_steps.h"

#include "axis_structure.h"
#include "core/runtime/manager_chain.h"
#include "core/state/network_trace.h"
#include "core/state/participation.h"
#include "drive_frames.h"
#include "kernel.h"
#include "module_object.h"
#include "parameter_ids.h"
#include "publish.h"

namespace nc_manager
{
namespace
{

/// About half a second until a drive that has dropped out is looked for.
constexpr uint16_t reinit_delay_100ms = 5;

void unlock(nc_object& object)
{
    object.command_lock = 0;
    object.hprio_lock = 0;
}

void enable(nc_object& object)
{
    object.enabled = 1;
    unlock(object);
    object.flags &= ~(object_flag::blocked | object_flag::kept);
}

/// A blocked object holds its own locks, so that no command can start.
void block(nc_object& object)
{
    object.enabled = 0;
    object.flags |= object_flag::blocked;
    object.command_lock = 1;
    object.hprio_lock = 1;
}

/// The motion library is preparing a command: it must find the object as it was.
void keep_for_library(nc_object& object)
{
    object.flags |= object_flag::kept | object_flag::blocked;
    unlock(object);
}

/// The data points stay; whatever was under way on the slot is forgotten.
void reset_slot(parameter_slot& slot)
{
    slot.par_id = 0;
    slot.trace_value = 0;
    slot.command_base = 0;
    slot.start_cycle = 0;
    slot.response_par_id = 0;
    slot.busy = 0;
    slot.trace_on_error = 0;
    slot.elapsed = 0;
    slot.output.request = {.par_id = parid::boot_state, .command = cyclic_command::read};
}

void release_node(drive_node& node)
{
    node.in_operation = 1;
    for (nc_object& object : objects(node))
        if (node.channel_state[object.channel].exists)
            enable(object);
    node.net_init_step = startup_step::ready;
    node.reinit.step = 0;
    node.reinit.request = 0;
    node.reinit.countdown = reinit_delay_100ms * node.cycles_per_100ms;
    node.node_ready = 1;
    node.acyclic_trace = 1;
}

void request_start(drive_node& node)
{
    node.in_operation = 0;
    node.acyclic_trace = 0;
    for (parameter_slot& slot : node.slot)
        reset_slot(slot);
    node.node_ready = 0;
    node.startup_lock = 1;
    for (nc_object& object : objects(node))
        block(object);
}

void switch_off(drive_node& node)
{
    node.in_operation = 0;
    node.reinit.traced_step = none_seen;
    node.last_plk_state = none_seen;
    for (parameter_slot& slot : node.slot)
        reset_slot(slot); // a drive that comes back must not find an old request in its frames
    for (nc_object& object : objects(node)) {
        if (object.busy & 1)
            keep_for_library(object);
        else
            block(object);
    }
    node.node_ready = 0;
    node.reinit.request = 0;
}

/// In operation the cyclic task writes `initialised` and `phase`, together with the first status of the drive.
void show_in_axis(const drive_node& node, nc_object& object)
{
    axis_network& shown = reinterpret_cast<DRX40AXIS_typ*>(object.user_structure)->network;
    const bool real = object.object_type == nc_object_type::axis;
    if (!node.channel_state[object.channel].exists) {
        shown.initialised = 0;
        shown.phase = 0;
        shown.os_started = 0;
        if (real)
            shown.ready = 0;
        return;
    }
    if (node.net_phase != net_phase::ready) {
        shown.phase = node.net_phase;
        shown.initialised = 0;
        if (real)
            shown.ready = node.node_ready;
    }
    shown.os_started = node.os_started;
    if (!real)
        return;
    if (node.net_phase != net_phase::off)
        shown.startup_settings = node.settings.source;
    shown.startup_step = shown.initialised ? node.net_cycle_enabled : node.net_init_step;
}

void show_in_module_object(const drive_node& node, nc_object& object)
{
    auto& shown = *reinterpret_cast<nc_module_object*>(object.user_structure);
    if (!node.channel_state[object.channel].exists) {
        shown.net_phase = 0;
        shown.net_initialised = 0;
    } else if (node.net_phase != net_phase::ready) {
        shown.net_phase = node.net_phase;
        shown.net_initialised = 0;
    }
}

void show_in_objects(const drive_node& node)
{
    for (nc_object& object : objects(node)) {
        if (object.object_type == nc_object_type::module_object)
            show_in_module_object(node, object);
        else
            show_in_axis(node, object);
    }
}

bool hardware_is_simulated()
{
    const SystemGlobals* globals = system_globals();
    return globals && globals->targetKind == platform::simulated_target;
}

} // namespace

void set_net_phase(drive_node& node, uint8_t phase)
{
    write_info_net_trace_pardat1B(node, trace_scope::node, 0, 0, trace_info::net_phase, phase);
    switch (phase) {
    case net_phase::ready: release_node(node); break;
    case net_phase::requested: request_start(node); break;
    case net_phase::off: switch_off(node); break;
    default: break;
    }
    node.network_initialised = phase == net_phase::ready;
    node.net_phase = phase;
    show_in_objects(node);
    if (phase == net_phase::ready || phase == net_phase::off)
        publish(node.startup_lock, 0); // from here on a more urgent task may request the next start
}

void enter_ncsys_version_into_ncobj(drive_node& node)
{
    for (nc_object& object : objects(node))
        object.user_structure->drive_version = node.operating_system.version;
}

uint32_t get_plState_and_write_change_into_net_trace(drive_node& node)
{
    if (is_virtual(node))
        return plk_state::cyclic;
    const uint32_t state = node.powerlink->plState(node.plk_ident);
    if (static_cast<uint16_t>(state) != node.last_plk_state) {
        node.last_plk_state = state;
        write_info_net_trace_pardat4B(node, trace_scope::node, 0, 0, trace_info::plk_state, state);
    }
    return state;
}

void nc_sleep_seconds(uint32_t seconds) { RtkSleepTaskUsec(seconds * 1000000); }

void nc_sleep_milliseconds(uint32_t milliseconds) { RtkSleepTaskUsec(milliseconds * 1000); }

void nc_sleep_minimim_time()
{
    // A simulated controller shares its processor with other programs: they must get time too.
    RtkSleepTaskUsec(hardware_is_simulated() ? 1000 : 0);
}

} // namespace nc_manager
