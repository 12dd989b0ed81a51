#include "entrances/startup/object_binding.h"

#include "core/state/logbook_entries.h"
#include "core/state/object_parts.h"
#include "core/state/record_ring.h"
#include "core/xml/counted_text.h"
#include "data_module.h"
#include "entrances/startup/simulation_setup.h"
#include "entrances/startup/start_settings.h"
#include "module_object.h"

#include <algorithm>
#include <cctype>
#include <cstdlib>

namespace nc_manager
{
namespace
{

/// Types in the order in which a node's objects lie: three of each, one for each channel.
constexpr uint16_t object_types[] = {nc_object_type::axis, nc_object_type::virtual_axis,
                                     nc_object_type::module_object};

nc_depl_rec* deployment_of(const global_block& manager, const drive_node& node, const nc_object& object)
{
    nc_depl_rec* const end = manager.deployment + manager.deployment_count;
    nc_depl_rec* const found = std::find_if(manager.deployment, end, [&](const nc_depl_rec& record) {
        return ncalloc_network_kind + record.interface_type == node.network_kind &&
               record.interface_index == node.interface_index && record.node == node.node &&
               record.object_type == object.object_type && record.channel == object.channel;
    });
    return found == end ? nullptr : found;
}

bool is_digit(char character) { return std::isdigit(static_cast<unsigned char>(character)) != 0; }

const char* behind_blanks(const char* text)
{
    while (is_blank(*text))
        ++text;
    return text;
}

/// "<number><any character><number>", with blanks around them. Of any other text it takes what it can read. An axis has no
/// longer period than `highest`.
void read_period(const nc_depl_rec& record, nc_axis_record& axis)
{
    constexpr uint32_t highest = 8388607;
    char numbers[32];
    copy_nc_xml_text_to_string(record.control_or_modulo, numbers, sizeof numbers);
    char* rest = nullptr;
    axis.period = std::strtoul(numbers, &rest, 10);
    const char* second = behind_blanks(rest);
    if (*second != 0 && !is_digit(*second))
        second = behind_blanks(second + 1);
    const bool both_given = is_digit(*behind_blanks(numbers)) && is_digit(*second);
    axis.units_factor = std::strtoul(second, &rest, 10);
    if (!both_given || *behind_blanks(rest) != 0 || axis.period > highest || axis.units_factor > highest)
        log_warning(log_text("%.*s: PLCopen_ModPos=\"%s\" is not two whole numbers up to 8388607",
                             static_cast<int>(record.name.length), record.name.text, numbers));
}

/// Start values of an axis or virtual axis that no user has to set.
void preset_axis(const global_block& manager, const nc_object& object, DRX40AXIS_typ& axis)
{
    const bool real = is_axis(object);
    axis.service.answer = service_answer::never_used;
    axis.basis_move.speed_override = 10000;
    axis.basis_move.accel_override = 10000;
    std::fill(std::begin(axis.stop.config), std::end(axis.stop.config),
              real ? nc_stop_config{.ramp = 20, .controller_after = 1} : nc_stop_config{.ramp = 10});
    if (real) {
        axis.controller.mode = controller_mode::position;
        axis.setup_phasing.mode = 34;
    } else {
        axis.controller.ready = 1;
    }
    axis.test_link.direct_mode = (manager.manager_control & control_bit::test_works_directly) != 0;
    axis.test_link.keep_movement = (manager.manager_control & control_bit::test_keeps_movement) != 0;
}

void preset_axis_record(const global_block& manager, const nc_object& object, nc_axis_record& axis)
{
    axis.sent_controller_mode = is_axis(object) ? controller_mode::position : 0;
    axis.error_reading_off = (manager.manager_control & control_bit::no_error_reading) != 0;
    axis.override_off = (manager.manager_control & control_bit::no_override) != 0;
}

/// Options that the deployment gives an axis.
void apply_deployment(global_block& manager, drive_node& node, nc_object& object, nc_depl_rec& record)
{
    DRX40AXIS_typ& axis = axis_structure(object);
    const bool cnc_table = record.owner == software_id::cnc;
    if (record.control_or_modulo.length != 0)
        read_period(record, *object.axis_record);
    if (record.network_init.length != 0 && is_axis(object)) {
        if (const uint16_t number = read_NetworkInit(node.settings, record))
            node.init_error.number = number; // stays, whatever the node's other axes say
        node.settings.source = startup_setting::from_axis;
    }
    object.plcopen_disabled =
        cnc_table ? 1 : static_cast<uint8_t>(nc_text_to_ulong(record.disabled_or_group));
    if (record.simulation_source != simulation_source::none) {
        axis.simulation.mode = record.simulation_mode;
        Init_SIM_NcObjDepl(manager, node, object, record);
    }
}

bool bind_axis(global_block& manager, nc_object& object, nc_depl_rec* record, block_cursor& cursor)
{
    DRX40AXIS_typ* axis = record ? record->user_variable : nullptr;
    if (axis != nullptr)
        *axis = {};
    else
        axis = cursor.take<DRX40AXIS_typ>();
    object.axis_record_size = sizeof(nc_axis_record);
    object.axis_record = cursor.take<nc_axis_record>();
    if (cursor.exhausted())
        return false;

    bind_user_structure(object, axis->head, sizeof(DRX40AXIS_typ), axis->message);
    axis->object_link = &object;
    object.par_module_part = &axis->par_module;
    object.service_part = &axis->service;
    object.request_copy = object.axis_record->request_copy;
    object.object_bit = is_axis(object) ? object_bit::axis : object_bit::virtual_axis;
    preset_axis(manager, object, *axis);
    preset_axis_record(manager, object, *object.axis_record);
    return true;
}

bool bind_module_object(nc_object& object, block_cursor& cursor)
{
    auto* const structure = cursor.take<nc_module_object>();
    object.axis_record_size = sizeof(uint32_t);
    object.axis_record = reinterpret_cast<nc_axis_record*>(cursor.take<uint32_t>());
    if (cursor.exhausted())
        return false;
    // Its user knows only the part before the manager's own commands.
    constexpr uint16_t user_part = offsetof(nc_module_object, command);
    bind_user_structure(object, structure->head, user_part, structure->message);
    object.user_structure_size = sizeof(nc_module_object);
    return true;
}

} // namespace

Failed search_next_ncobj_typ_depl_rec(const global_block& manager, uint16_t object_type, uint16_t& position,
                                      nc_depl_rec*& record)
{
    while (position < manager.deployment_count) {
        record = &manager.deployment[position++];
        if (record->object_type == object_type)
            return false;
    }
    record = nullptr;
    return true;
}

void bind_objects(global_block& manager, drive_node& node, block_cursor& cursor)
{
    for (uint16_t i = 0; i < objects_per_node; ++i) {
        nc_object& object = node.first_object[i];
        const uint16_t channel = i % channels_per_node;
        init_object(object, node, object_types[i / channels_per_node], channel);
        object.next = i + 1 < objects_per_node ? &object + 1 : nullptr;
        // Axis and virtual axis of a channel take turns in its command queue.
        object.index = i;
        object.next_index = i < 2 * channels_per_node ? (i + channels_per_node) % (2 * channels_per_node) : i;

        nc_depl_rec* const record = deployment_of(manager, node, object);
        const bool module_object = object.object_type == nc_object_type::module_object;
        if (!(module_object ? bind_module_object(object, cursor)
                            : bind_axis(manager, object, record, cursor)))
            return;
        if (record == nullptr)
            continue;
        object.deployed = 1;
        object.depl_rec = record;
        record->object = &object;
        node.channel_state[channel].deployed = 1;
        nc_user_head& head = *object.user_structure;
        copy_nc_xml_text_to_string(record->name, head.name, sizeof head.name);
        if (!module_object)
            apply_deployment(manager, node, object, *record);
    }
}

} // namespace nc_manager
