/*
 * Places the manager's records in one memory block and gives them their start values.
 * measure_block works out the size from the configuration; nc_list_init then walks a block_cursor
 * through the block, first for the areas, then for what the emulation, the nodes and the global
 * objects take. Both have to agree: a record added to the layout needs its size in the measurement
 * too, or the cursor can run out and nc_list_init reports failure. measure_block also sets
 * object_count in the summary, which the layout relies on, so it has to come first.
 */
#include "entrances/startup/block_layout.h"

#include "core/channels/parameter_types.h"
#include "core/state/object_parts.h"
#include "core/state/record_ring.h"
#include "entrances/actions/action_dispatcher.h"
#include "entrances/startup/object_binding.h"
#include "entrances/startup/simulation_setup.h"
#include "entrances/startup/start_settings.h"
#include "entrances/startup/trace_image.h"
#include "module_object.h"
#include "network/trace/multi_axis_trace.h"

#include <algorithm>
#include <cstring>

namespace nc_manager
{
namespace
{

constexpr uint32_t parameter_length_count = 3072;
constexpr uint16_t hprio_commands_per_node = 3;
constexpr uint32_t hprio_command_size = 16;
constexpr uint32_t link_buffer_head = 10;

/// Everything whose size doesn't depend on the configuration.
constexpr uint32_t fixed_size = 18031;
// Records that outgrow fixed_size stop the build here instead of exhausting the block at run time.
// The single drive_node is the global node, and the single nc_object is the manager object, which
// object_count leaves out.
static_assert(sizeof(global_block) + parameter_length_count + sizeof(drive_node) + sizeof(nc_fifo) +
                  sizeof(nc_object) + sizeof(multi_axis_trace) + sizeof(ncNET_GLOBAL) <=
              fixed_size);

constexpr uint32_t node_size = sizeof(drive_node) + sizeof(nc_action_table) +
                               hprio_commands_per_node * hprio_command_size + 6 * sizeof(nc_axis_record) +
                               3 * sizeof(uint32_t) + 6 * sizeof(DRX40AXIS_typ) +
                               3 * sizeof(nc_module_object);
// A changed size of a contained record shows up here at build time, before a block is measured
// with it.
static_assert(node_size == 18364);

// Two nc_bcast_if for each POWERLINK interface: one in coupling.powerlink and one in
// coupling.simulated.
constexpr uint32_t powerlink_interface_size = sizeof(nc_plk_if_info) + 2 * sizeof(nc_bcast_if);
constexpr uint32_t emulated_interface_size = sizeof(nc_bcast_if) + sizeof(PXC_NcCfg_If);

constexpr uint16_t node_record_mark = 10020;

/// Areas that only the layout itself needs to know.
struct block_areas
{
    nc_action_table* action_tables;
    uint8_t* trace_image;
    PXC_NcCfg_If* emulated_interfaces;
    PXC_NcCfg_Axis* emulated_axes;
    uint8_t* user_data_buffers;
    PXC_AcycMailbox* mailboxes;
};

// The order of the calls is the layout of the block. The cursor yields null once the block is used
// up, so the caller has to check exhausted() before it touches anything behind these pointers.
block_areas take_areas(global_block& manager, const nc_cfg_info& summary, block_cursor& cursor)
{
    const interface_summary& interfaces = summary.interfaces;
    const uint16_t node_count = summary.node_count;
    block_areas areas{};

    // The manager itself lies at the start of the block; this step moves the cursor past it.
    cursor.take<global_block>();
    manager.parameter_length = cursor.take_bytes(parameter_length_count);
    manager.global_node = cursor.take<drive_node>();
    // The queue's head and its entries are one piece: with 4 nodes, 3 * 16 * 4 = 192 bytes follow
    // the nc_fifo.
    manager.hprio_commands = reinterpret_cast<nc_fifo*>(
        cursor.take_bytes(sizeof(nc_fifo) + hprio_commands_per_node * hprio_command_size * node_count));
    manager.first_module = cursor.take<drive_node>(node_count);
    // object_count includes the trace object but not the manager object, hence the extra one. With
    // N drive objects the trace object is at index N and the manager object at N + 1.
    manager.first_object = cursor.take<nc_object>(summary.object_count + 1u);
    manager.trace_object = manager.first_object + summary.object_count - 1;
    manager.manager_object = manager.first_object + summary.object_count;
    areas.action_tables = cursor.take<nc_action_table>(node_count);
    areas.trace_image = cursor.take_bytes(summary.trace_size);
    manager.interface_records = cursor.take<interface_record>(interfaces.count);

    network_coupling_block& coupling = manager.network_coupling;
    coupling.powerlink_count = interfaces.powerlink_count;
    coupling.emulated_count = interfaces.emulated_count;
    coupling.interfaces = cursor.take<nc_plk_if_info>(interfaces.powerlink_count);
    coupling.powerlink = cursor.take<nc_bcast_if>(interfaces.powerlink_count);
    coupling.emulated = cursor.take<nc_bcast_if>(interfaces.emulated_count);
    coupling.simulated = cursor.take<nc_bcast_if>(interfaces.powerlink_count);

    manager.link_buffer = cursor.take_bytes(link_buffer_head + summary.header->buffer_size);
    areas.emulated_interfaces = cursor.take<PXC_NcCfg_If>(interfaces.emulated_count);
    areas.emulated_axes = cursor.take<PXC_NcCfg_Axis>(interfaces.emulated_nodes);
    areas.user_data_buffers = cursor.take_bytes(user_data_buffer_size * interfaces.emulated_nodes);
    areas.mailboxes = cursor.take<PXC_AcycMailbox>(interfaces.emulated_nodes);
    return areas;
}

/// Interface records in the order in which the nodes are laid out.
void enter_interfaces(global_block& manager)
{
    // index counts within the type, while the position in the array counts all interfaces:
    // emulated interface 1 behind two POWERLINK interfaces is record 3. PXC_NCCFG_IF_Init relies
    // on this order.
    interface_record* next = manager.interface_records;
    for (uint8_t i = 0; i < manager.interfaces.powerlink_count; ++i)
        *next++ = {.code_base = 1000000,
                   .type = interface_type::powerlink,
                   .index = i,
                   .node_count = manager.interfaces.powerlink[i].node_count};
    for (uint8_t i = 0; i < manager.interfaces.emulated_count; ++i)
        *next++ = {.code_base = 2000000,
                   .type = interface_type::emulated,
                   .index = i,
                   .node_count = manager.interfaces.emulated[i].node_count};
}

/// Describes one emulated interface to the instance of the emulation that will run it.
void PXC_NCCFG_IF_Init(global_block& manager, PXC_NcCfg& instance, PXC_NcCfg_If& slot,
                       PXC_NcCfg_Axis*& next_axis, uint8_t index, block_cursor& cursor)
{
    const nc_cfg_pxc_if& interface = manager.interfaces.emulated[index];
    slot.interface_index = index;
    // next_axis is shared by all interfaces and moves on in the loop below, so each slot gets an
    // unbroken run of axes behind that of the slot before.
    slot.axes = next_axis;
    slot.axis_count = interface.node_count;
    if (slot.axis_count != 0) {
        slot.receive_length = interface.data_size;
        slot.receive_area = cursor.take_bytes(interface.data_size);
    }
    for (unsigned i = 0; i < interface.node_count; ++i)
        (next_axis++)->node = static_cast<uint16_t>(interface.node[i]);
    manager.interface_records[manager.interfaces.powerlink_count + index].emulation = &slot;
    ++instance.interface_count;
    instance.axis_count = static_cast<uint16_t>(instance.axis_count + slot.axis_count);
}

/// The second instance takes the interfaces of its own task class, the first all others.
void configure_emulation(global_block& manager, const block_areas& areas, block_cursor& cursor)
{
    PXC_NcCfg_If* next_slot = areas.emulated_interfaces;
    PXC_NcCfg_Axis* next_axis = areas.emulated_axes;
    for (unsigned k = 0; k < std::size(manager.emulation); ++k) {
        const bool second = k == 1;
        // Class 0 means that there is no second instance.
        const uint8_t second_class = manager.emulation_class[1];
        if (second && second_class == 0)
            return;
        PXC_NcCfg& instance = manager.emulation[k];
        instance.task_class = manager.emulation_class[k];
        instance.interfaces = next_slot;
        for (uint8_t i = 0; i < manager.interfaces.emulated_count; ++i) {
            // With classes 1 and 4 for the two instances, interfaces of class 1, 4 and 2 are
            // shared out so that the first instance takes 1 and 2 and the second takes 4.
            // next_slot runs on across both, so the slots can lie in a different order from the
            // interfaces; a slot therefore carries its interface_index.
            if ((manager.interfaces.emulated[i].task_class == second_class) == second)
                PXC_NCCFG_IF_Init(manager, instance, *next_slot++, next_axis, i, cursor);
        }
    }
}

/// Each emulated node works on its own axis record, mailbox and buffer.
void bind_emulated_node(drive_node& node, const global_block& manager, const interface_record& interface,
                        const block_areas& areas)
{
    const PXC_NcCfg_If& slot = *interface.emulation;
    PXC_NcCfg_Axis* const axis = std::find_if(slot.axes, slot.axes + slot.axis_count,
                                              [&](const PXC_NcCfg_Axis& a) { return a.node == node.node; });
    // The position counts from the first emulated axis of all interfaces, not from that of this
    // slot. It selects buffer and mailbox, so that no two nodes share one.
    const size_t position = static_cast<size_t>(axis - areas.emulated_axes);
    node.virtual_kind = virtual_drive::emulated;
    node.emulation_task_class = manager.interfaces.emulated[interface.index].task_class;
    channel_record& channel = node.channel_state[0];
    channel.emulated_axis = axis;
    channel.user_data_buffer = areas.user_data_buffers + user_data_buffer_size * position;
    channel.mailbox = areas.mailboxes + position;
}

void lay_out_node(drive_node& node, uint8_t number, const interface_record& interface, global_block& manager,
                  const nc_cfg_info& summary, const block_areas& areas)
{
    // The index follows from the node's address, so the node has to lie in the manager's array. It
    // also selects the node's run of objects and its action table.
    const size_t index = static_cast<size_t>(&node - first_node(manager));
    node.network_kind = static_cast<uint16_t>(ncalloc_network_kind + interface.type);
    node.node = number;
    node.interface_index = interface.index;
    node.object_count = objects_per_node;
    node.mc_nc_list = &manager;
    node.first_object = manager.first_object + objects_per_node * index;
    node.next = index + 1 < manager.module_count ? &node + 1 : nullptr;
    node.mc_ncaction = MC_ncaction_hw;
    node.action_table = areas.action_tables + index;
    *node.action_table = {.count = 3, .ncaction_hw = ncaction_hw, .ktf_action_hw = ktf_action_hw};
    node.multiplex_prescale = 1;

    node.constant_10020 = node_record_mark;
    node.task_class = manager.nc_task_class;
    node.priority = nc_taskclass_priority(node.task_class);
    node.parameter_trace = summary.header->trace_sequences;
    node.network_trace = summary.header->trace_library;
    node.library_present = manager.library_present;
    node.network_flags = manager.manager_control;
    node.settings = manager.settings;
    node.last_plk_state = UINT16_MAX;

    if (interface.type == interface_type::emulated)
        bind_emulated_node(node, manager, interface, areas);
    for (uint16_t channel = 0; channel < channels_per_node; ++channel) {
        constexpr uint16_t status_trace_code = 179;
        channel_record& state = node.channel_state[channel];
        state.exists = 1;
        state.virtual_axis_enabled = 1;
        state.normal.head = state.hprio.head = channel; // the channel's axis
        node.status[channel].trace_code = status_trace_code;
        // With all bits set, the first real status word counts as changed in take_frame, unless it
        // is all ones itself, and so the fields get filled.
        node.status[channel].traced_word = UINT32_MAX;
    }
}

/// All nodes of the first interface, then those of the next.
void lay_out_nodes(global_block& manager, const nc_cfg_info& summary, const block_areas& areas,
                   block_cursor& cursor)
{
    interface_record* const first = manager.interface_records;
    interface_record* const end =
        first + manager.interfaces.powerlink_count + manager.interfaces.emulated_count;
    const auto has_nodes = [](const interface_record& interface) { return interface.node_count != 0; };
    const interface_record* last = end;
    // Cuts off empty interfaces at the end, while an empty one in between still gets its trace
    // descriptor: with 2, 0, 3 and 0 nodes the loop below handles the first three.
    while (last != first && !has_nodes(last[-1]))
        --last;

    trace_descriptors descriptors(manager);
    drive_node* node = first_node(manager);
    for (interface_record* interface = first; interface != last; ++interface) {
        descriptors.add_interface(*interface);
        const int16_t* const numbers = interface->type == interface_type::powerlink
                                           ? manager.interfaces.powerlink[interface->index].node
                                           : manager.interfaces.emulated[interface->index].node;
        for (unsigned i = 0; i < interface->node_count; ++i, ++node) {
            lay_out_node(*node, static_cast<uint8_t>(numbers[i]), *interface, manager, summary, areas);
            descriptors.add_node(*interface, *node);
            bind_objects(manager, *node, cursor);
        }
    }
}

/// In the order of the deployment, which is that of the CNC software.
void list_cnc_axes(const global_block& manager)
{
    cnc_axis_list& list = *manager.cnc_axes;
    for (uint32_t i = 0; i < manager.deployment_count; ++i) {
        const nc_depl_rec& record = manager.deployment[i];
        // Records without an object or without the CNC flag leave no gap in the list, since count
        // advances just with an entry.
        if (record.cnc_enabled && record.object != nullptr)
            list.axis[list.count++] = &axis_structure(*record.object);
    }
}

void enter_start_settings(drive_node& node)
{
    network_settings& settings = node.settings;
    if (!settings.startup_excluded)
        settings.source |= startup_setting::basis;
    if (!settings.automatic_startup_off)
        settings.source |= startup_setting::automatic;
    for (unsigned channel = 0; channel < channels_per_node; ++channel)
        axis_structure(axis_of(node, channel)).network.startup_settings = settings.source;
}

/// A node has as many channels as its deployed axes need.
void count_channels(global_block& manager, drive_node& node)
{
    for (const nc_object& object : objects(node)) {
        // The highest channel decides, not the number of axes: a single axis on channel 2 gives 3
        // channels. Module objects don't count.
        if (object.deployed && object.object_type != nc_object_type::module_object)
            node.channel_count = std::max(node.channel_count, static_cast<uint8_t>(object.channel + 1));
    }
    for (unsigned channel = 0; channel < node.channel_count; ++channel)
        node.channel[channel].status_block = &node.status[channel];
    manager.max_channels = std::max(manager.max_channels, node.channel_count);
}

/// Trace and manager object, which belong to no drive: they take a copy of the first node for their own.
void lay_out_global_objects(global_block& manager, block_cursor& cursor)
{
    auto* const trace = reinterpret_cast<MultiAxTrace*>(cursor.take_bytes(sizeof(multi_axis_trace)));
    auto* const global = cursor.take<ncNET_GLOBAL>();
    // The pieces may be null here, so nothing may be entered before this check.
    if (cursor.exhausted())
        return;
    manager.multi_axis_trace = trace;
    manager.net_global = global;
    global->trace_on = manager.trace.capacity != 0;
    init_object(*manager.trace_object, *manager.global_node, nc_object_type::multi_axis_trace, 0);
    bind_user_structure(*manager.trace_object, trace->head, sizeof(MultiAxTrace), trace->message);
    init_object(*manager.manager_object, *manager.global_node, nc_object_type::manager, 0);
    bind_user_structure(*manager.manager_object, global->head, sizeof(ncNET_GLOBAL), global->message);
    for (nc_object* object : {manager.trace_object, manager.manager_object}) {
        // The global node is a copy of the first one, so the heads could carry that drive's
        // interface and node numbers; these objects show 0 instead.
        nc_user_head& head = *object->user_structure;
        head.interface_type = head.interface_index = head.node = 0;
    }

    if (manager.configuration->network_startup != network_startup_mode::on_request) {
        manager.state = startup_state::first_start;
        global->startup_requested = 1;
        global->startup_progress = 1;
    }
}

} // namespace

uint8_t* block_cursor::take_bytes(uint32_t size)
{
    // Rounded up to a multiple of 4: 10 bytes take 12, 8 take 8. Once a piece doesn't fit, each
    // later call fails too, even for a smaller one, so a single check after many calls is enough.
    const uint32_t aligned = (size + 3) / 4 * 4;
    if (exhausted_ || aligned > static_cast<size_t>(end_ - next_)) {
        exhausted_ = true;
        return nullptr;
    }
    uint8_t* const piece = next_;
    next_ += aligned;
    return piece;
}

uint8_t nc_taskclass_priority(uint8_t task_class)
{
    constexpr uint8_t last_class = 8;
    // Class 1 gets priority 8 and class 8 priority 1; 0 stands for a class outside this range.
    return task_class == 0 || task_class > last_class ? 0 : static_cast<uint8_t>(last_class + 1 - task_class);
}

uint32_t measure_block(nc_cfg_info& summary)
{
    const interface_summary& interfaces = summary.interfaces;
    summary.object_count = static_cast<uint16_t>(objects_per_node * summary.node_count + 1);
    measure_trace_image(summary);

    // A buffer of 100 bytes is counted as (200 + 21) / 4 * 4 = 220, while take_areas takes 112 for
    // it.
    const uint32_t link_buffer = (2u * summary.header->buffer_size + 21) / 4 * 4;
    const uint32_t bound = summary.bound_axes + summary.bound_virtual_axes;
    // node_size contains six axis structures per node; those of bound axes are taken off again.
    const uint32_t size =
        fixed_size + interfaces.emulated_data_size + sizeof(interface_record) * interfaces.count +
        node_size * summary.node_count + virtual_drive_size * interfaces.emulated_nodes +
        powerlink_interface_size * interfaces.powerlink_count +
        emulated_interface_size * interfaces.emulated_count + sizeof(nc_object) * summary.object_count -
        sizeof(DRX40AXIS_typ) * bound + link_buffer + summary.trace_size;
    // Rounding down loses nothing, since take_bytes hands out multiples of 4 and couldn't use an
    // odd remainder.
    return size / 4 * 4;
}

Failed nc_list_init(global_block& manager, const nc_cfg_info& summary)
{
    constexpr uint16_t list_revision = 2;
    const nc_cfg_header& header = *summary.header;
    manager.revision = list_revision;
    manager.nc_task_class = nc_task_class_of(header);
    manager.trace.library_calls = header.trace_library;
    manager.trace.keep_startup = header.keep_startup_trace;
    manager.configured.broadcast_download = header.broadcast_download;
    manager.configured.reset_after_download = header.software_reset;
    manager.configured.parallel_cam_transfer = header.parallel_cam_transfer;
    manager.configured.cam_task_class = header.cam_task_class;
    // Settings and task class have to be in place before the nodes are laid out, because each node
    // copies them.
    setConfiguredNetworkInitPar(manager.settings, header);
    read_depl_nc_man_attr(manager);

    block_cursor cursor(&manager, manager.size);
    const block_areas areas = take_areas(manager, summary, cursor);
    // True means failure: the block is too small, and the pointers just taken must not be used.
    if (cursor.exhausted())
        return true;
    nc_fifo_init(*manager.hprio_commands, hprio_command_size,
                 static_cast<uint16_t>(hprio_commands_per_node * summary.node_count));
    std::memcpy(manager.link_buffer + link_buffer_head - sizeof header.buffer_size, &header.buffer_size,
                sizeof header.buffer_size);
    start_trace_image(manager, summary, areas.trace_image);
    enter_interfaces(manager);
    configure_emulation(manager, areas, cursor);
    lay_out_nodes(manager, summary, areas, cursor);
    if (cursor.exhausted())
        return true;
    // Runs after the objects are bound, because it writes into the axis structures and goes by the
    // deployed marks.
    for (drive_node& node : nodes(manager)) {
        enter_start_settings(node);
        count_channels(manager, node);
    }
    list_cnc_axes(manager);
    *manager.global_node = *first_node(manager);
    // global_node is copied beforehand, so that the two global objects are built on a node that
    // already has its settings and channels.
    lay_out_global_objects(manager, cursor);
    if (cursor.exhausted())
        return true;
    // Set last, so that it stands for a complete layout.
    manager.info.laid_out = 1;
    return false;
}

void nc_obj_init_after_read_initpar_mod(global_block& manager)
{
    for (drive_node& node : nodes(manager)) {
        for (unsigned channel = 0; channel < channels_per_node; ++channel) {
            // These start values go to the real axis of each channel, whether it is deployed or
            // not.
            axis_setup_controller& setup = axis_structure(axis_of(node, channel)).setup_controller;
            setup.max_current_percent = 25;
            setup.max_speed_percent = 50;
            setup.max_lag_error = 2000;
        }
    }
}

// Looks up each length once, so that it can be read by id from the table. The table's memory comes
// from nc_list_init, which has to have succeeded before.
void nc_list_init_pardatlen(global_block& manager)
{
    for (uint16_t par_id = 0; par_id < parameter_length_count; ++par_id)
        manager.parameter_length[par_id] = static_cast<uint8_t>(len_par_dat(manager, par_id));
}

} // namespace nc_manager
