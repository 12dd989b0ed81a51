/*
 * Connects emulated and simulated drives with the manager through memory instead of a network.
 * Each axis gets pointers to the images and mailbox of its channel, and each interface gets a
 * broadcast channel whose buffer is the receive area of the emulation. PXC_IF_Init finds its
 * drives by walking the nodes, SIM_IF_Init by walking the axes of the interface; both then use the
 * same binding helpers and finish with the broadcast channel. The remaining functions log special
 * time-outs, call the start function of an emulation module and fill in the identification that a
 * real drive would supply.
 */
#include "network/interfaces/virtual_interfaces.h"

#include "core/state/error_entry.h"
#include "core/state/logbook_entries.h"
#include "core/state/network_trace.h"
#include "core/state/participation.h"
#include "core/xml/counted_text.h"
#include "error_numbers.h"
#include "modules.h"
#include "network/drive_access/drive_identification.h"
#include "network/interfaces/broadcast_channel.h"
#include "parameter_ids.h"

#include <algorithm>
#include <cstring>
#include <string_view>

namespace nc_manager
{
namespace
{

constexpr uint32_t acyclic_timeout_cycles = 10;
constexpr uint16_t cyclic_timeout_cycles = 20;
constexpr uint16_t cyclic_response_delay = 2;

// One byte of the field is left for the terminating zero.
constexpr size_t longest_variable_name = sizeof(PXC_NcCfg_Axis::hw_pv_name) - 1;
constexpr std::string_view hardware_suffix = "_HW";

/// Cyclic data that the library handles are longer than their part of the images.
constexpr uint16_t library_data_to_drive = 32;
constexpr uint16_t library_data_from_drive = 40;

void set_timeouts(drive_node& node, const PXC_NcCfg& configuration)
{
    // A configured value of 0 selects the default. With a cycle of 400 us the acyclic default is
    // 10 * 400 = 4000 us.
    node.acyclic_timeout_us = configuration.acyclic_timeout_us != 0 ? configuration.acyclic_timeout_us
                                                                    : acyclic_timeout_cycles * node.cycle_us;
    // Kept in cycles, not microseconds, and rounded down: 2000 us at a cycle of 400 us give 5.
    // node.cycle_us must therefore be set before the node is bound, and must not be 0 when a
    // time-out is configured.
    node.cyclic_timeout_cycles = configuration.cyclic_timeout_us != 0
                                     ? configuration.cyclic_timeout_us / node.cycle_us
                                     : cyclic_timeout_cycles;
    node.cyclic_response_delay = cyclic_response_delay;
}

/// The axis works on the images of the channel, as if they had come over the network.
void bind_channel(drive_node& node, uint8_t channel, PXC_NcCfg_Axis& axis)
{
    parameter_slot& slot = node.slot[channel];
    PXC_AcycMailbox* mailbox = node.channel_state[channel].mailbox;
    axis.output = &slot.output;
    axis.input = &slot.input;
    // Requests and responses share one mailbox, so the axis answers in the place where it was
    // asked.
    axis.mailbox_request = mailbox;
    axis.mailbox_response = mailbox;
    init_PXC_Node_CycUsDrv(axis, node, channel);
}

void bind_node(drive_node& node, const PXC_NcCfg& configuration, nc_bcast_if& broadcast)
{
    set_timeouts(node, configuration);
    // Requests go through the mailbox: any handle but 0 serves.
    node.node_channel = reinterpret_cast<uintptr_t>(&node);
    node.broadcast = &broadcast;
}

/// Name of the variable that connects the axis with the machine's inputs and outputs.
void name_hardware_variable(const drive_node& node, PXC_NcCfg_Axis& axis)
{
    nc_object& object = axis_of(node, 0);
    if (!object.depl_rec)
        return;
    const std::string_view given = object.depl_rec->hardware_variable;
    const std::string_view name = given.empty() ? object.depl_rec->name : given;
    // The suffix is added to the object's own name alone: an axis "Axis1" without a given variable
    // gets "Axis1_HW", while a given name is used unchanged.
    const std::string_view suffix = given.empty() ? hardware_suffix : std::string_view("");
    // A name that is too long is not cut off; the axis object gets the error and hw_pv_name stays
    // as it was.
    if (name.size() + suffix.size() > longest_variable_name) {
        write_err_rec(object, {0, error::axis_configuration_name_too_long, longest_variable_name});
        return;
    }
    std::copy(suffix.begin(), suffix.end(), std::copy(name.begin(), name.end(), axis.hw_pv_name));
}

void trace_interface(const global_block& manager, const drive_node& node, const PXC_NcCfg& emulation,
                     uint8_t extended_coupling)
{
    // The timing is traced just when the extra emulation has a task class; the coupling below is
    // traced in either case.
    if (manager.extra_emulation.task.task_class != 0) {
        const auto trace = [&](uint16_t info, uint32_t value) {
            write_info_net_trace_pardat4B(node, trace_scope::interface, 0, 0, info, value);
        };
        trace(trace_info::task_class, emulation.task_class);
        trace(trace_info::task_class_cycle, emulation.cycle_us);
        trace(trace_info::task_class_tolerance, emulation.tolerance_us);
    }
    write_info_net_trace_pardat1B(node, trace_scope::interface, 0, 0, trace_info::extended_coupling,
                                  extended_coupling);
}

void init_broadcast(const PXC_NcCfg& configuration, const PXC_NcCfg_If& interface, uint8_t extended_coupling,
                    nc_bcast_if& broadcast)
{
    // The extended flag has to be set before the call below, which chooses entry size and time
    // source by it.
    broadcast.cycle_us = configuration.cycle_us;
    broadcast.extended = extended_coupling;
    nc_virt_if_init_MN_PRes(configuration, interface, broadcast);
    copy_MN_PRes_init_error_to_lower_levels(broadcast);
}

void log_timeout(const char* text, uint32_t value)
{
    // 0 means that set_timeouts uses its default, which needs no warning.
    if (value != 0)
        log_warning(text, value);
}

} // namespace

void PXC_IF_Init(global_block& manager, uint8_t interface_index, PXC_NcCfg& emulation,
                 PXC_NcCfg_If& interface)
{
    const nc_cfg_pxc_if& configuration = manager.interfaces.emulated[interface_index];
    nc_bcast_if& broadcast = manager.network_coupling.emulated[interface_index];
    // Emulated and simulated interfaces draw from the same counter, so their broadcast channels
    // get different numbers.
    broadcast.number = ++manager.network_coupling.record_count;
    const drive_node* first = nullptr;
    for (drive_node& node : nodes(manager)) {
        // An emulated node is bound with its channel 0 alone; without an emulated axis there, the
        // node is left out.
        PXC_NcCfg_Axis* const axis = node.channel_state[0].emulated_axis;
        if (node.network_kind != emulated_kind || node.interface_index != interface_index || !axis)
            continue;
        bind_node(node, emulation, broadcast);
        name_hardware_variable(node, *axis);
        bind_channel(node, 0, *axis);
        if (!first)
            first = &node;
    }
    // Trace entries need a node, so the first one bound stands for the interface. Without any node
    // there is no trace, but the broadcast channel is still set up.
    if (first)
        trace_interface(manager, *first, emulation, configuration.extended_coupling);
    init_broadcast(emulation, interface, configuration.extended_coupling, broadcast);
}

void SIM_IF_Init(global_block& manager, uint8_t interface_index, PXC_NcCfg& simulation,
                 PXC_NcCfg_If& interface)
{
    nc_bcast_if& broadcast = manager.network_coupling.simulated[interface_index];
    broadcast.number = ++manager.network_coupling.record_count;
    for (uint16_t i = 0; i < interface.axis_count; ++i) {
        PXC_NcCfg_Axis& axis = interface.axes[i];
        // The module pointer must refer to the drive_node of the axis, since the cast cannot check
        // it.
        auto& node = *static_cast<drive_node*>(axis.sim.module);
        // A node with several axes comes by several times. This does no harm, as the same values
        // are written again.
        bind_node(node, simulation, broadcast);
        bind_channel(node, axis.sim.channel, axis);
    }
    // The simulation stands in for a real POWERLINK interface and takes the coupling setting from
    // that interface's configuration.
    init_broadcast(simulation, interface, manager.interfaces.powerlink[interface_index].extended_coupling,
                   broadcast);
}

uint16_t nc_virt_if_init_MN_PRes(const PXC_NcCfg& configuration, const PXC_NcCfg_If& interface,
                                 nc_bcast_if& channel)
{
    channel.length = interface.receive_length;
    channel.buffer = interface.receive_area;
    channel.offset = 0;
    // On failure the timing below is not filled in.
    if (nc_init_nwc_if_copy_rec_MN_PRes(channel))
        return error::broadcast_memory_failed;

    nc_bcast_tc& timing = channel.task_class[0];
    timing.task_class = configuration.task_class;
    timing.cycle_us = configuration.cycle_us;
    // In the extended form entries carry a time stamp, for which the system time of the
    // configuration is the source. The plain form has neither a source nor a wide cycle.
    const uint32_t* const source = channel.extended ? configuration.system_time : nullptr;
    const nc_bcast_tc::data_point point{
        .entry_size = channel.extended ? broadcast_point::stamped_entry : broadcast_point::plain_entry,
        .kind = channel.extended ? broadcast_point::stamped_by_task : broadcast_point::plain};
    timing.wide = timing.coupling = point;
    timing.wide_cycle_us = channel.extended ? configuration.cycle_us : 0;
    timing.wide_time_source = timing.coupling_time_source = source;
    return 0;
}

void init_PXC_Node_CycUsDrv(PXC_NcCfg_Axis& axis, drive_node& node, uint8_t channel)
{
    // The plcopen flag must be settled before this call, since it decides where the axis reads and
    // writes. If it changes later, the pointers are stale until this function runs again.
    if (node.cyclic[channel].plcopen) {
        uint8_t* const buffer = node.channel_state[channel].user_data_buffer;
        axis.todrv = buffer;
        axis.todrv_length = library_data_to_drive;
        // Both directions share one buffer: bytes 0 to 31 go to the drive, bytes 32 to 71 come
        // from it. The buffer therefore has to hold at least 72 bytes.
        axis.frdrv = buffer + library_data_to_drive;
        axis.frdrv_length = library_data_from_drive;
    } else {
        parameter_slot& slot = node.slot[channel];
        axis.todrv = slot.output.user_data;
        axis.todrv_length = sizeof slot.output.user_data;
        axis.frdrv = slot.input.user_data;
        axis.frdrv_length = sizeof slot.input.user_data;
    }
}

void PXC_NcCfg_SpecialPar_Info(const global_block& manager)
{
    // The values come from the first emulation record; further records are not looked at.
    log_timeout("PXC CFG timeout_acyc_resp_usec", manager.emulation[0].acyclic_timeout_us);
    log_timeout("PXC CFG timeout_cyc_resp_usec", manager.emulation[0].cyclic_timeout_us);
    log_timeout("SIM CFG timeout_acyc_resp_usec", manager.simulation.acyclic_timeout_us);
    log_timeout("SIM CFG timeout_cyc_resp_usec", manager.simulation.cyclic_timeout_us);
}

Failed PXC_CallStartFunction(global_block& manager, PXC_NcCfg& configuration, const char* module_name)
{
    if (!configuration.start) {
        log_error(log_text("%s StartFunction missing", module_name));
    } else {
        // The start function reports success with 0. A missing function and a failing one differ
        // in the logbook but leave the same init_record.
        const uint16_t result = configuration.start(&configuration, &configuration, module_name, 0);
        if (result == 0)
            return false;
        log_error(log_text("%s StartFunction error", module_name), result);
    }
    manager.init_record = {0, error::emulation_init_failed, 0};
    return true;
}

void PXC_Node_InitNcSysModDat(drive_node& node, uint16_t version, uint8_t drive_type, void* module)
{
    node.drive_type = drive_type;
    // There is one version for the module, so boot loader and operating system both get it and
    // count as read, without a question to a drive.
    for (system_module_data* data : {&node.boot_loader, &node.operating_system}) {
        data->version = version;
        data->drive_type = drive_type;
        data->state = system_module_data::read;
    }
    write_info_net_trace_pardat1B(node, trace_scope::node, 0, 0, trace_info::drive_type, drive_type);
    write_info_net_trace_pardat4B(node, trace_scope::node, 0, 0, parid::system_module_version, version);

    constexpr uint32_t change_date = 7;
    void* date = nullptr;
    // The date is extra information: if the module cannot be read, it is left out of the trace and
    // the initialisation goes on.
    if (MO_read(module, 0, change_date, &date) == 0 && date)
        write_date_net_trace(node, trace_scope::node, parid::system_module_date_time, date);
    init_ncmod_max_channel(node);
}

} // namespace nc_manager
