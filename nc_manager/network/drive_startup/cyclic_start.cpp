#include "network/drive_startup/cyclic_start.h"

#include "core/channels/cyclic_parameter_slot.h"
#include "core/channels/net_phase.h"
#include "core/state/network_trace.h"
#include "core/state/participation.h"
#include "module_object.h"
#include "network/drive_access/boot_parameters.h"
#include "network/drive_access/drive_waits.h"
#include "network/drive_access/parameter_access.h"
#include "network/interfaces/data_points.h"
#include "network/interfaces/node_access.h"
#include "network/interfaces/virtual_interfaces.h"
#include "parameter_ids.h"

#include <algorithm>

namespace nc_manager
{
namespace
{

constexpr uint16_t full_override = 10000;
constexpr uint32_t longest_stop_time_us = 200000;
constexpr uint32_t start_operating_system = 24;

/// The drive parameters here are requested for the module object of their channel.
constexpr uint8_t requester = nc_object_type::module_object;

bool start_real_node(drive_node& node, nc_err_rec& error)
{
    if (nc_net_CECreate_NcMod(manager_of(node), node, error) || nc_net_properties_NcMod(node, error))
        return true;
    node.network_cycle_us = node.interface->cycle_us;
    node.multiplex_prescale = node.multiplexed_station ? node.interface->prescale : 1;
    if (node.net_phase >= net_phase::system_requested)
        write_info_net_trace_pardat1B(node, trace_scope::node, 0, 0, trace_info::multiplexed_station,
                                      node.multiplexed_station);
    return false;
}

nc_cyc_datapoint bound(void* data, uint8_t length, uint8_t task_class)
{
    return {.created = 1, .data = static_cast<uint8_t*>(data), .task_class = task_class, .length = length};
}

/// No data points: the emulation works on the images themselves.
void bind_virtual_channel(drive_node& node, uint8_t channel)
{
    const PXC_NcCfg_Axis& axis = *node.channel_state[channel].emulated_axis;
    const bool other_class = node.emulation_task_class != manager_of(node).nc_task_class;
    input_image& input = node.slot[channel].input;
    nc_cyc_block& cyclic = node.cyclic[channel];
    const auto task_class = [&](const nc_cyc_datapoint& point) {
        return other_class ? node.emulation_task_class : point.task_class;
    };
    cyclic.to_drive = bound(axis.todrv, axis.todrv_length, task_class(cyclic.to_drive));
    cyclic.from_drive = bound(axis.frdrv, axis.frdrv_length, task_class(cyclic.from_drive));
    cyclic.drive_to_drive =
        bound(input.drive_to_drive, sizeof input.drive_to_drive, task_class(cyclic.drive_to_drive));
    cyclic.monitor = bound(input.monitor, sizeof input.monitor, task_class(cyclic.monitor));
}

bool start_virtual_node(drive_node& node, nc_err_rec& error)
{
    node.network_cycle_us = node.broadcast->cycle_us;
    node.multiplex_prescale = 1;
    node.net_cycle_enabled = 0;
    if (node.net_phase < net_phase::system_requested)
        return false;
    for (uint8_t channel = 0; channel < node.drive_channels; ++channel) {
        uint8_t task_class = 0;
        if (node.virtual_kind == virtual_drive::simulated &&
            init_mc_taskclass_function(manager_of(node), node, channel, error, task_class))
            return true;
        if (node.channel_state[channel].emulated_axis)
            bind_virtual_channel(node, channel);
    }
    return false;
}

uint32_t shortest_stop_time(const drive_node& node)
{
    return std::min(node.cycle_us * (1 + node.cyclic_response_delay), longest_stop_time_us);
}

void add_simulation_modes(const drive_node& node, boot_parameter_list& list)
{
    for (uint8_t channel = 0; channel < node.drive_channels; ++channel) {
        const channel_record& state = node.channel_state[channel];
        if (!node.channel_state[channel].exists || !state.simulation_on)
            continue;
        // A simulated drive starts each further channel by itself.
        if (channel > 0)
            add_write(list, parid::system_change_boot_state, 2, start_operating_system).channel = channel;
        add_write(list, parid::simulation_command, 2, state.simulation_mode).channel = channel;
    }
}

void add_trace_length_reads(const drive_node& node, boot_parameter_list& list)
{
    for (uint8_t channel = 0; channel < channels_per_node; ++channel) {
        if (!node.channel_state[channel].exists)
            continue;
        auto* object = reinterpret_cast<nc_module_object*>(module_object_of(node, channel).user_structure);
        add_read(list, parid::trace_max_length, 4, &object->trace.max_data_length).channel = channel;
    }
}

} // namespace

Failed NetworkInit_InitCyclicPlkOperation(drive_node& node, nc_err_rec& error)
{
    return is_virtual(node) ? start_virtual_node(node, error) : start_real_node(node, error);
}

void NetworkInit_InitNcManDefaultValues(drive_node& node)
{
    for (uint8_t channel = 0; channel < channels_per_node; ++channel) {
        for (nc_object* object : {&axis_of(node, channel), &virtual_axis_of(node, channel)}) {
            nc_axis_record& axis = *object->axis_record;
            axis.saved_subject = 0;
            axis.saved_detail = 0;
            axis.sent_speed_override = full_override;
            axis.sent_accel_override = full_override;
        }
        axis_of(node, channel).axis_record->sent_controller_mode = 1;
        node.status[channel].traced_word = UINT32_MAX;
    }
    node.live_sign_pending = 0;
}

void BootCycPar_InitDraxisDefaultValues_NcMod_Init(drive_node& node, boot_parameter_list& list)
{
    clear(list);
    if (node.simulation)
        add_simulation_modes(node, list);
    add_trace_length_reads(node, list);
    if (!is_virtual(node))
        add_write(list, parid::coupling_cycle_time_factor, 4, node.interface->prescale);
    node.live_sign_off = manager_of(node).configuration->keep_live_sign_time;
    if (!node.live_sign_off)
        add_write(list, parid::live_sign_time, 4, 0);
    for (uint8_t channel = 0; channel < node.drive_channels; ++channel) {
        if (node.channel_state[channel].exists)
            add_write(list, parid::stop_min_time_drive_event_bit, 4, shortest_stop_time(node)).channel =
                channel;
    }
    for (uint16_t i = 0; i < list.count; ++i)
        list.entry[i].trace_value = requester;
}

bool BootCycPar_InitDraxisDefaultValues_NcMod_Execute(drive_node& node, boot_parameter_list& list,
                                                      nc_err_rec& error)
{
    return BootCycParTransfer(node, list, error);
}

void BootCycPar_InitDraxisDefaultValues_NcMod(drive_node& node, nc_err_rec& error)
{
    BootCycPar_InitDraxisDefaultValues_NcMod_Init(node, node.boot_parameters);
    while (BootCycPar_InitDraxisDefaultValues_NcMod_Execute(node, node.boot_parameters, error))
        nc_sleep_minimim_time();
}

void BootCycPar_InitDraxisDefaultValues_AllNcMod(global_block& manager)
{
    for (drive_node& node : nodes(manager))
        if (takes_part(node))
            BootCycPar_InitDraxisDefaultValues_NcMod_Init(node, node.boot_parameters);
    step_all_until_done(manager, [](drive_node& node) {
        return BootCycPar_InitDraxisDefaultValues_NcMod_Execute(node, node.boot_parameters, node.init_record);
    });
}

uint16_t BootCycPar_ReadParTestCycComm(drive_node& node, nc_err_rec& error)
{
    boot_parameter_list& list = node.boot_parameters;
    clear(list);
    for (uint8_t channel = 0; channel < channels_per_node; ++channel)
        if (node.channel_state[channel].exists)
            add_read(list, parid::trace_max_length, 4).channel = channel;
    while (BootCycParTransfer(node, list, error))
        nc_sleep_minimim_time();
    return error.number;
}

} // namespace nc_manager
