/*
 * Works out which channels are simulated and describes them in a memory block of their own.
 * Init_SIM_NcObjDepl marks and counts channels object by object; Init_SIM_NcCfg then settles the
 * remaining channels, sizes the memory from the counters and fills it. The counters fix the size,
 * so all marking has to be finished before the memory is requested. Emulated nodes stay out of
 * both counters and get no description.
 */
#include "entrances/startup/simulation_setup.h"

#include "core/runtime/platform_functions.h"
#include "core/state/logbook_entries.h"
#include "core/state/object_parts.h"
#include "entrances/startup/block_layout.h"
#include "error_numbers.h"

namespace nc_manager
{
namespace
{

constexpr uint32_t receive_area_size = 1488;
constexpr uint32_t interface_size = sizeof(PXC_NcCfg_If) + receive_area_size;
// 32 bytes of record plus 1488 bytes of receive area. A change to the size of PXC_NcCfg_If stops
// the build here.
static_assert(interface_size == 1520);

bool is_emulated(const drive_node& node) { return node.virtual_kind == virtual_drive::emulated; }

// Emulated interfaces lie behind the POWERLINK ones: with two POWERLINK interfaces, index 0 of an
// emulated node means record 2.
interface_record& interface_of(const global_block& manager, const drive_node& node)
{
    const unsigned first = is_emulated(node) ? manager.interfaces.powerlink_count : 0;
    return manager.interface_records[first + node.interface_index];
}

// The old count is compared, so an interface is counted at its first simulated node. The caller
// must come here once per node, or simulated_nodes grows too large.
void count_simulated_node(global_block& manager, drive_node& node)
{
    if (interface_of(manager, node).simulated_nodes++ == 0)
        ++manager.simulated_interfaces;
}

// Returns true so that a caller can return this call as its failure. The info counts channels from
// 1, so channel 0 is reported as 1.
bool set_node_error(drive_node& node, uint16_t number, unsigned channel)
{
    node.init_error = {.number = number, .info = static_cast<uint16_t>(channel + 1)};
    return true;
}

/// The axis structures of a channel that is simulated because its node is.
void simulate_channel(global_block& manager, drive_node& node, unsigned channel, uint8_t mode)
{
    channel_record& record = node.channel_state[channel];
    record.simulation_mode = mode;
    record.simulation_on = 1;
    axis_structure(axis_of(node, channel)).simulation.mode = node.simulation_mode;
    axis_structure(virtual_axis_of(node, channel)).simulation.mode = node.simulation_mode;
    if (!is_emulated(node))
        ++manager.simulated_channels;
}

/// Returns true when the settings of the node's channels contradict each other.
bool settle_channels(global_block& manager, drive_node& node)
{
    // A channel with a setting of its own must not be off, and both its axes must agree with it. A
    // deployed channel without a setting follows the node's mode. Channel 0 is simulated in
    // standard mode even if nothing is deployed on it; any other such channel stays out.
    for (unsigned channel = 0; channel < channels_per_node; ++channel) {
        channel_record& record = node.channel_state[channel];
        if (record.simulation_configured) {
            if (record.simulation_mode == simulation_mode::off)
                return set_node_error(node, error::simulation_off_for_one_channel, channel);
            if (Test_SIM_NcObj(node, axis_of(node, channel), record.simulation_mode) ||
                Test_SIM_NcObj(node, virtual_axis_of(node, channel), record.simulation_mode))
                return true;
        } else if (record.deployed) {
            simulate_channel(manager, node, channel, node.simulation_mode);
        } else if (channel == 0) {
            simulate_channel(manager, node, channel, simulation_mode::standard);
        }
    }
    return false;
}

/// Describes the simulated channels of a node, each as an axis of its own.
void describe_node(global_block& manager, drive_node& node, PXC_NcCfg_Axis*& next_axis, block_cursor& cursor)
{
    // Both next_axis and cursor are references that move on here, so the axes of successive nodes
    // lie next to each other, as the interface's axis array requires.
    node.virtual_kind = virtual_drive::simulated;
    node.emulation_task_class = manager.nc_task_class;
    for (uint8_t channel = 0; channel < channels_per_node; ++channel) {
        channel_record& record = node.channel_state[channel];
        if (!record.simulation_on)
            continue;
        record.user_data_buffer = cursor.take_bytes(user_data_buffer_size);
        record.mailbox = cursor.take<PXC_AcycMailbox>();
        record.emulated_axis = next_axis;
        next_axis->sim = {.module = &node, .channel = channel};
        // The channel goes into the high byte and the node number into the low one: channel 1 of
        // node 5 gives 0x0105. Node numbers must therefore stay below 256.
        next_axis->node = static_cast<uint16_t>(channel << 8 | node.node);
        ++next_axis;
    }
}

/// Returns true when there is no memory.
bool describe_simulation(global_block& manager)
{
    // The share of a channel has to cover its axis, its user data buffer and its mailbox, all of
    // which are taken from this block.
    const uint32_t size =
        virtual_drive_size * manager.simulated_channels + interface_size * manager.simulated_interfaces;
    if (nc_mem_alloc_and_clear(size, &manager.simulation_memory) != 0) {
        log_error("MemAlloc error for SIM_NcCfg memory", size);
        return true;
    }
    block_cursor cursor(manager.simulation_memory, size);
    PXC_NcCfg& simulation = manager.simulation;
    simulation.interfaces = cursor.take<PXC_NcCfg_If>(manager.simulated_interfaces);

    // The axes of an interface lie one behind the other; their buffers follow behind all of them.
    auto* next_axis = cursor.take<PXC_NcCfg_Axis>(manager.simulated_channels);
    for (uint8_t i = 0; i < manager.interfaces.powerlink_count; ++i) {
        interface_record& interface = manager.interface_records[i];
        if (interface.simulated_nodes == 0)
            continue;
        // Slots are handed out just to interfaces with simulated nodes: if interface 1 is the only
        // one, it gets slot 0, and interface_index keeps the 1.
        PXC_NcCfg_If& slot = simulation.interfaces[simulation.interface_count++];
        interface.emulation = &slot;
        slot.interface_index = i;
        slot.receive_length = receive_area_size;
        slot.receive_area = cursor.take_bytes(receive_area_size);
        slot.axes = next_axis;
        for (drive_node& node : nodes(manager)) {
            if (node.network_kind == ncalloc_network_kind + interface_type::powerlink &&
                node.interface_index == i && node.simulation)
                describe_node(manager, node, next_axis, cursor);
        }
        // Since slot.axes was noted, next_axis has moved by one for each described channel, so the
        // distance is this interface's axis count.
        slot.axis_count = static_cast<uint16_t>(next_axis - slot.axes);
        simulation.axis_count = static_cast<uint16_t>(simulation.axis_count + slot.axis_count);
    }
    return false;
}

} // namespace

// A setting of off still marks the channel as configured. If the channel's mode is still off once
// the node is simulated, settle_channels reports it.
void Init_SIM_NcObjDepl(global_block& manager, drive_node& node, const nc_object& object,
                        const nc_depl_rec& record)
{
    channel_record& channel = node.channel_state[object.channel];
    channel.simulation_configured = 1;
    if (record.simulation_mode == simulation_mode::off)
        return;
    // An attribute overrides a mode from another source, which in turn counts only while the
    // channel has none. With A from elsewhere, then attribute B, then C from elsewhere, the
    // channel ends with B.
    if (record.simulation_source == simulation_source::attribute ||
        channel.simulation_mode == simulation_mode::off)
        channel.simulation_mode = record.simulation_mode;
    // The second object of a channel may still change the mode above, but must not count the
    // channel again.
    if (channel.simulation_on)
        return;
    channel.simulation_on = 1;
    if (!is_emulated(node)) {
        if (!node.simulation)
            count_simulated_node(manager, node);
        ++manager.simulated_channels;
    }
    // Set after the test above, which needs the old value to recognise the node's first simulated
    // channel.
    node.simulation = 1;
    node.simulation_mode = record.simulation_mode;
}

// Just an attribute can contradict the channel; a mode from another source gives way to it. The
// outputs are written on agreement and stay untouched on an error.
Failed Test_SIM_NcObj(drive_node& node, const nc_object& object, uint8_t& mode)
{
    const nc_depl_rec* const record = object.depl_rec;
    const uint8_t channel_mode = node.channel_state[object.channel].simulation_mode;
    uint8_t& shown = axis_structure(object).simulation.mode;
    if (record != nullptr && record->simulation_source == simulation_source::attribute &&
        record->simulation_mode != channel_mode)
        return set_node_error(node, error::simulation_modes_differ, object.channel);
    mode = channel_mode;
    shown = channel_mode;
    return false;
}

// Contradicting settings stay in the init error of their node and do not end the start; just
// missing memory does. Without simulated interfaces nothing is allocated.
Failed Init_SIM_NcCfg(global_block& manager)
{
    for (drive_node& node : nodes(manager)) {
        if (node.simulation)
            settle_channels(manager, node);
    }
    return manager.simulated_interfaces != 0 && describe_simulation(manager);
}

} // namespace nc_manager
