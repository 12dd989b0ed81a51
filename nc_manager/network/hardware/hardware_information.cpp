#include "network/hardware/hardware_information.h"

#include "core/channels/net_phase.h"
#include "core/state/error_entry.h"
#include "core/state/network_trace.h"
#include "core/state/participation.h"
#include "network/drive_access/boot_parameters.h"
#include "network/drive_access/drive_families.h"
#include "network/drive_access/drive_identification.h"
#include "network/drive_access/drive_waits.h"
#include "network/drive_access/parameter_access.h"
#include "network/hardware/component_texts.h"
#include "network/hardware/hardware_trace.h"
#include "network/hardware/hardware_tree.h"
#include "parameter_ids.h"

#include <algorithm>
#include <cstring>
#include <iterator>

namespace nc_manager
{
namespace
{

/// `hardware_reader::list_step`
enum list_step : uint8_t
{
    build_list = 0,
    list_running = 1
};

constexpr uint8_t segment_length = 6;

// --- what is asked of each component

void add_identity(boot_parameter_list& list, hardware_reader& component)
{
    add_read(list, parid::fb_eprom_product_code, 4, &component.product_code);
    add_read(list, parid::fb_eprom_serial_number, 4, &component.serial_number);
    add_read(list, parid::fb_eprom_hardware_revision, 2, &component.hw_revision);
}

void add_order_number(boot_parameter_list& list, const drive_node& node, hardware_reader& component)
{
    constexpr unsigned segments = 3;
    if (node.drive_type == oldest_drive_type)
        return;
    add_read(list, parid::order_text, 4);
    for (unsigned i = 0; i < segments; ++i)
        add_read(list, parid::read_block_segment, segment_length,
                 component.order_number + i * segment_length);
    add_write(list, parid::abort_block_read);
}

void ask_drive(boot_parameter_list& list, const drive_node& node, hardware_reader& drive)
{
    add_write(list, parid::fb_eprom_id, 4, own_eprom);
    add_read(list, parid::fb_eprom_product_type, 4, &drive.product_type);
    add_read(list, parid::inverter_number_power_stages, 1, &drive.power_stages);
    add_read(list, parid::number_of_module_slots, 1, &drive.slot_count);
    add_identity(list, drive);
    add_order_number(list, node, drive);
}

/// The list ends at the status of an empty slot.
void ask_card(boot_parameter_list& list, const drive_node& node, hardware_reader& card)
{
    add_write(list, parid::fb_eprom_id, 4, card.slot + first_slot_eprom);
    add_read(list, parid::fb_eprom_product_type, 4, &card.product_type);
    boot_parameter& status = add_read(list, parid::fb_eprom_status, 4, &card.eprom_status);
    status.compare = 1;
    std::memcpy(status.expected, &eprom_complete, sizeof eprom_complete);
    add_identity(list, card);
    add_order_number(list, node, card);
}

void ask_motor(boot_parameter_list& list, hardware_reader& motor)
{
    constexpr unsigned segments = sizeof motor.motor_data / segment_length;
    add_read(list, parid::motor_data_hardware_information, 4);
    for (unsigned i = 0; i < segments; ++i)
        add_read(list, i + 1 < segments ? parid::read_block_segment : parid::read_last_block_segment,
                 segment_length, motor.motor_data + i * segment_length);
    for (unsigned i = 0; i < list.count; ++i)
        list.entry[i].channel = motor.motor;
}

void DrxHwInfo_SlotToNetTrc(const drive_node& node)
{
    write_info_net_trace_pardat1B(node, trace_scope::node, 0, 0, hardware_trace::slot,
                                  node.hardware_step.slot + 1);
}

void DrxHwInfo_InitPar(drive_node& node)
{
    hardware_reader& component = node.hardware_step;
    boot_parameter_list& list = node.boot_parameters;
    clear(list);
    if (is_virtual(node)) {
        component.product_type = node.drive_type;
        component.power_stages = 1;
        return;
    }
    switch (component.component) {
    case hardware_component::drive: ask_drive(list, node, component); break;
    case hardware_component::card:
        DrxHwInfo_SlotToNetTrc(node);
        ask_card(list, node, component);
        break;
    default: ask_motor(list, component);
    }
}

// --- what is shown

void trace_order_number(const drive_node& node, const hardware_reader& component, uint8_t channel)
{
    constexpr size_t most_pieces = 6, piece_length = 6;
    const size_t length = strnlen(component.order_number, sizeof component.order_number);
    for (size_t i = 0; i < most_pieces; ++i) {
        const size_t start = std::min(i * piece_length, length);
        const size_t count = std::min(length - start, piece_length);
        char piece[piece_length] = {};
        std::memcpy(piece, component.order_number + start, count);
        if (count != 0)
            write_info_net_trace_pardat6B(node, trace_scope::node, 0, channel, hardware_trace::order_text,
                                          piece);
        if (count < piece_length)
            return;
    }
}

uint32_t first_characters(const char* text)
{
    uint32_t characters;
    std::memcpy(&characters, text, sizeof characters);
    return characters;
}

void DrxHwInfo_WriteToNetTrc(const drive_node& node)
{
    const hardware_reader& component = node.hardware_step;
    const bool is_motor = component.component == hardware_component::motor;
    const uint8_t channel = is_motor ? component.motor : 0;
    const auto trace_byte = [&](uint16_t info, uint8_t value) {
        write_info_net_trace_pardat1B(node, trace_scope::node, 0, channel, info, value);
    };
    const auto trace_word = [&](uint16_t info, uint32_t value) {
        write_info_net_trace_pardat4B(node, trace_scope::node, 0, channel, info, value);
    };

    if (component.component == hardware_component::drive) {
        trace_byte(trace_info::drive_type, node.drive_type);
        if (!is_virtual(node)) {
            trace_byte(trace_info::hw_revision, node.hw_revision);
            trace_byte(hardware_trace::product_type, static_cast<uint8_t>(component.product_type));
        }
    } else if (component.eprom_status != eprom_complete) {
        return;
    }
    if (std::strcmp(component.serial_text, "-") != 0)
        trace_word(hardware_trace::serial_head, first_characters(component.serial_text));
    if (is_motor && component.serial_number != 0)
        trace_word(parid::fb_eprom_serial_number, component.serial_number);
    if (component.revision[0] != '\0' && component.revision[0] != '\xFF')
        trace_word(hardware_trace::revision, first_characters(component.revision));
    if (!is_virtual(node))
        trace_order_number(node, component, channel);
}

// --- from component to component

uint8_t slots_to_read(const drive_node& node)
{
    return std::min<uint8_t>(node.hardware_step.slot_count, std::size(node.hardware.card));
}

uint8_t motors_to_read(const drive_node& node)
{
    return std::min({node.hardware_step.power_stages, node.drive_channels,
                     static_cast<uint8_t>(std::size(node.hardware.motor))});
}

/// Returns false when that was the last component.
bool DrxHwInfo_SwitchToNextHwComponent(drive_node& node)
{
    const hardware_reader& last = node.hardware_step;
    hardware_reader next{.component = last.component,
                         .slot = last.slot,
                         .motor = last.motor,
                         .slot_count = last.slot_count,
                         .power_stages = last.power_stages};
    switch (last.component) {
    case hardware_component::drive: next.component = hardware_component::card; break;
    case hardware_component::card: ++next.slot; break;
    default: ++next.motor;
    }
    if (next.component == hardware_component::card && next.slot >= slots_to_read(node))
        next.component = hardware_component::motor;
    const bool more = !is_virtual(node) &&
                      (next.component == hardware_component::card || next.motor < motors_to_read(node));
    node.hardware_step = more ? next : hardware_reader{};
    return more;
}

/// Whoever waits for the information gets it now, also if a part of it is missing: the errors say why.
bool finish(drive_node& node)
{
    node.hardware_step = {};
    node.hardware.valid = 1;
    return false;
}

/// A drive of an unknown type tells at least its product type.
bool read_product_type_only(drive_node& node)
{
    nc_err_rec error{};
    uint32_t product_type = 0;
    if (write_parameter(node, error, parid::fb_eprom_id, &own_eprom, sizeof own_eprom) ||
        read_parameter(node, error, parid::fb_eprom_product_type, &product_type, sizeof product_type))
        product_type = 0;
    node.hardware_step.product_type = static_cast<uint8_t>(product_type);
    init_drx_hw_inf_nc_mod(node);
    return finish(node);
}

void begin(drive_node& node)
{
    node.hardware_step = {};
    node.hardware = {};
}

} // namespace

bool DrxHwInfo_NcMod_Execute(drive_node& node)
{
    hardware_reader& component = node.hardware_step;
    if (!DrxHwInfo_NcMod_ValidDraxisID(node.drive_type))
        return read_product_type_only(node);
    if (component.list_step == build_list) {
        DrxHwInfo_InitPar(node);
        component.list_step = list_running;
    }
    nc_err_rec error{};
    if (BootCycParTransfer(node, node.boot_parameters, error))
        return true;
    if (error.number != 0) {
        write_err_rec_into_NcObjects_and_NetTrace(node, error, nullptr);
        return finish(node);
    }
    DrxHwInfo_TreatData(node);
    if (component.component == hardware_component::drive)
        init_drx_hw_inf_nc_mod(node);
    DrxHwInfo_WriteToNetTrc(node);
    DrxHwInfo_InsertHwTree(node);
    return DrxHwInfo_SwitchToNextHwComponent(node) || finish(node);
}

void DrxHwInfo_AllNcMod(global_block& manager)
{
    const bool dump = manager.manager_control & control_bit::hardware_tree_dump;
    if (dump)
        DrxHwInfo_CreateHwTreeTextFile("C:\\HxHwTree00.txt");
    for (drive_node& node : nodes(manager))
        if (takes_part(node))
            begin(node);
    step_all_until_done(
        manager, [](drive_node& node) { return !node.hardware.valid && DrxHwInfo_NcMod_Execute(node); });
    if (dump)
        DrxHwInfo_CreateHwTreeTextFile("C:\\HxHwTree01.txt");
}

void DrxHwInfo_NcMod(drive_node& node)
{
    begin(node);
    while (DrxHwInfo_NcMod_Execute(node))
        nc_sleep_minimim_time();
}

void delete_drx_hw_inf_nc_mod(drive_node& node)
{
    node.hardware = {};
    for (nc_object& object : objects(node))
        hardware_of(object) = {};
}

} // namespace nc_manager
