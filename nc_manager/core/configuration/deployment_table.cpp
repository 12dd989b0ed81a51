#include "core/configuration/deployment_table.h"

#include "axis_structure.h"
#include "core/startup/platform_modules.h"
#include "core/state/logbook_entries.h"
#include "data_module.h"
#include "variables.h"

#include <algorithm>
#include <cctype>
#include <cstring>
#include <iterator>
#include <string_view>

namespace nc_manager
{
namespace
{

constexpr uint8_t table_section = 2;
constexpr unsigned channels = 3;
constexpr std::string_view standard_table_name = "DRX40MAP";
constexpr std::string_view virtual_interface_prefix = "PXC:"; ///< in tables of the CNC software

/// Text of an attribute, with a terminated copy for the logbook.
struct attribute
{
    char name[80];
    char value[80];
    nc_xml_txt text;
};

enum class outcome
{
    go_on,
    ignore_object,
    error
};

/// Everything that the attributes of one element may look at or change.
struct object_reader
{
    nc_cfg_info& summary;
    nc_depl_rec& record;
    uint8_t owner;
    attribute current;

    bool own_table() const { return owner == software_id::nc; }
};

outcome refuse(const char* text, uint32_t info = 0)
{
    log_error(text, info);
    return outcome::error;
}

outcome refuse(const char* subject, const char* text)
{
    log_error(subject);
    return refuse(text);
}

bool equal_in_any_case(std::string_view left, std::string_view right)
{
    return std::equal(left.begin(), left.end(), right.begin(), right.end(),
                      [](unsigned char a, unsigned char b) { return std::toupper(a) == std::toupper(b); });
}

std::string_view name_of(const char (&name)[32]) { return {name, strnlen(name, sizeof name)}; }

/// A word that an attribute may hold, and what it stands for.
struct keyword
{
    std::string_view text;
    uint16_t value;
};

template <size_t Count>
const keyword* find_keyword(const keyword (&words)[Count], std::string_view text)
{
    const keyword* found =
        std::find_if(words, words + Count, [&](const keyword& word) { return word.text == text; });
    return found == words + Count ? nullptr : found;
}

// Interfaces: the attributes and the check of the finished record look them up by name.

outcome interface_not_found(std::string_view name, uint16_t type)
{
    log_error(log_text("%.*s", static_cast<int>(name.size()), name.data()));
    switch (type) {
    case interface_type::powerlink: log_error("IF Type: Powerlink"); break;
    case interface_type::can: log_error("IF Type: CAN"); break;
    case interface_type::emulated: log_error("IF Type: PXC"); break;
    default: log_error(log_text("IF Type: %u (invalid ?)", type)); break;
    }
    return refuse("IF not in NC configuration");
}

template <typename Interface>
Interface* find_interface(Interface* interfaces, unsigned count, std::string_view name)
{
    Interface* const end = interfaces + count;
    Interface* const found = std::find_if(
        interfaces, end, [&](const Interface& interface) { return name_of(interface.name) == name; });
    return found == end ? nullptr : found;
}

/// "<interface>,<number>", as two attributes of the manager have it.
struct interface_setting
{
    char name[32];
    uint32_t number;
};

outcome read_interface_setting(const attribute& attribute, const char* interface_word,
                               const char* number_word, interface_setting& setting)
{
    const char* const end = attribute.text.text + attribute.text.length;
    const char* const comma = string_copy_until_separator(setting.name, sizeof setting.name,
                                                          attribute.text.text, end, ',', blanks::trim);
    const char* problem = nullptr;
    if (comma == nullptr)
        problem = "missing";
    else if (comma + 1 == end || !std::isdigit(static_cast<unsigned char>(comma[1])))
        problem = "is no decimal number";
    if (problem != nullptr) {
        log_error(log_text("%s=\"<%s>,<%s>\"", attribute.name, interface_word, number_word));
        return refuse(log_text("Syntax error: %s %s", number_word, problem));
    }
    setting.number = nc_text_to_ulong({comma + 1, static_cast<size_t>(end - comma - 1)});
    return outcome::go_on;
}

// The attributes that do more than being stored.

outcome read_interface_name(object_reader& reader)
{
    reader.record.interface_name = reader.current.text;
    if (reader.current.text.length == 0)
        reader.record.interface_name.length = nc_depl_rec::given_empty;
    return outcome::go_on;
}

outcome read_interface_type(object_reader& reader)
{
    static constexpr keyword own_types[] = {{"CAN", interface_type::can},
                                            {"Powerlink", interface_type::powerlink},
                                            {"PXC", interface_type::emulated},
                                            {"", nc_depl_rec::given_empty}};
    static constexpr keyword cnc_types[] = {{"Powerlink", interface_type::powerlink},
                                            {"Virtual", interface_type::emulated}};
    const keyword* type = reader.own_table() ? find_keyword(own_types, reader.current.text)
                                             : find_keyword(cnc_types, reader.current.text);
    if (type == nullptr)
        return reader.own_table() ? refuse(reader.current.value, "Invalid Interface Type")
                                  : outcome::ignore_object;
    reader.record.interface_type = type->value;
    return outcome::go_on;
}

outcome read_node_number(object_reader& reader)
{
    reader.record.node = nc_text_to_UINT(reader.current.text);
    return outcome::go_on;
}

outcome read_channel(object_reader& reader)
{
    reader.record.channel = static_cast<uint16_t>(nc_text_to_UINT(reader.current.text) - 1);
    return outcome::go_on;
}

outcome read_type(object_reader& reader)
{
    static constexpr keyword types[] = {
        {"ncAXIS", ncAXIS},     {"ncACHSE", ncAXIS},   {"ncV_AXIS", ncV_AXIS},  {"ncV_ACHSE", ncV_AXIS},
        {"ncMODULE", ncMODULE}, {"ncMODUL", ncMODULE}, {"ncMANAGER", ncMANAGER}};
    const keyword* type = find_keyword(types, reader.current.text);
    if (!reader.own_table() && (type == nullptr || type->value != ncAXIS))
        return outcome::ignore_object;
    if (type == nullptr)
        return refuse(reader.current.value, "Invalid NC Object Type");
    reader.record.object_type = type->value;
    return outcome::go_on;
}

outcome read_disabled(object_reader& reader)
{
    return equal_in_any_case(reader.current.text, "TRUE") ? outcome::ignore_object : outcome::go_on;
}

outcome read_plcopen_disabled(object_reader& reader)
{
    if (reader.record.cnc_enabled && nc_text_to_UINT(reader.current.text) != 0)
        return refuse(reader.current.name, "Not, if also 'CNC_Enabled' is set");
    reader.record.disabled_or_group = reader.current.text;
    return outcome::go_on;
}

outcome read_hardware_variable(object_reader& reader)
{
    if (reader.record.interface_type != interface_type::emulated)
        return refuse(reader.current.name, "Only for 'ncAXIS' at PXC IF");
    reader.record.hardware_variable = reader.current.text;
    return outcome::go_on;
}

outcome read_emulation_class(object_reader& reader)
{
    interface_setting setting;
    if (read_interface_setting(reader.current, "PXC_IF_Name", "TaskClassNumber", setting) == outcome::error)
        return outcome::error;
    interface_summary& interfaces = reader.summary.interfaces;
    nc_cfg_pxc_if* interface = find_interface(interfaces.emulated, interfaces.emulated_count, setting.name);
    if (interface == nullptr)
        return interface_not_found(setting.name, interface_type::emulated);
    if (setting.number == 0)
        return refuse("\"TaskClassNumber = 0\" is not allowed");
    if (interface->task_class != 0 && interface->task_class != setting.number)
        return refuse("Different values for TaskClassNumber for one PXC IF");
    log_information(
        log_text("%s: TaskClassNumber = %lu", setting.name, static_cast<unsigned long>(setting.number)),
        manager_info);
    interface->task_class = static_cast<uint8_t>(std::min<uint32_t>(setting.number, UINT8_MAX));
    return outcome::go_on;
}

outcome read_simulation(object_reader& reader)
{
    static constexpr std::string_view modes[] = {"OFF", "STANDARD", "COMPLETE"};
    const auto* mode = std::find_if(std::begin(modes), std::end(modes), [&](std::string_view word) {
        return equal_in_any_case(reader.current.text, word);
    });
    if (mode == std::end(modes))
        return refuse(reader.current.value, "Invalid for 'DraxisSimulation':");
    reader.record.simulation_mode = static_cast<uint8_t>(mode - modes);
    reader.record.simulation_source = simulation_source::attribute;
    return outcome::go_on;
}

outcome read_cnc_enabled(object_reader& reader)
{
    if (!reader.own_table())
        return refuse(reader.current.name, "Not for axis of CNC software");
    const uint8_t enabled = static_cast<uint8_t>(nc_text_to_ulong(reader.current.text));
    if (enabled && nc_text_to_UINT(reader.record.disabled_or_group) != 0)
        return refuse(reader.current.name, "Not, if also 'PLCopen_Disabled' is set");
    reader.record.cnc_enabled = enabled;
    return outcome::go_on;
}

outcome read_cyclic_data_class(object_reader& reader)
{
    if (reader.record.interface_type == interface_type::emulated)
        return refuse(reader.current.name, "Not for axes at PXC IF");
    reader.record.cyclic_data_task_class = reader.current.text;
    return outcome::go_on;
}

outcome read_drive_parameters_disabled(object_reader& reader)
{
    reader.summary.drive_parameters_disabled = static_cast<uint8_t>(nc_text_to_ulong(reader.current.text));
    log_warning(log_text("%s=\"%s\"", reader.current.name, reader.current.value), manager_info);
    return outcome::go_on;
}

outcome read_idle_task_priority(object_reader& reader)
{
    reader.summary.idle_task_priority = nc_text_to_UINT(reader.current.text);
    log_warning(log_text("%s: %u", reader.current.name, reader.summary.idle_task_priority), manager_info);
    return outcome::go_on;
}

outcome read_cycle_time_mode(object_reader& reader)
{
    interface_setting setting;
    if (read_interface_setting(reader.current, "PLK_IF_Name", "DriveCycleTimeMode", setting) ==
        outcome::error)
        return outcome::error;
    interface_summary& interfaces = reader.summary.interfaces;
    nc_cfg_plk_if* interface = find_interface(interfaces.powerlink, interfaces.powerlink_count, setting.name);
    if (interface == nullptr)
        return interface_not_found(setting.name, interface_type::powerlink);
    interface->drive_cycle_mode = static_cast<uint8_t>(setting.number);
    log_information(log_text("%s: DraxisCycleTimeMode = %u", setting.name, interface->drive_cycle_mode),
                    manager_info);
    return outcome::go_on;
}

/// Kinds of object for which an attribute is allowed, or silently ignored.
enum object_kind : uint8_t
{
    axis = 1,
    virtual_axis = 2,
    module_object = 4,
    manager_object = 8,
    not_known = 16, ///< `Type` has not been read yet
    all = 31
};

object_kind kind_of(const nc_depl_rec& record)
{
    switch (record.object_type) {
    case ncAXIS: return axis;
    case ncV_AXIS: return virtual_axis;
    case ncMODULE: return module_object;
    case ncMANAGER: return manager_object;
    default: return not_known;
    }
}

enum table_kind : bool
{
    any_table,
    own_table
};

struct attribute_rule
{
    std::string_view name;
    uint8_t allowed;
    uint8_t ignored;
    table_kind table;
    const char* refusal; ///< for all other objects
    nc_xml_txt nc_depl_rec::*text;
    outcome (*read)(object_reader&); ///< when storing the text is not all
};

constexpr const char* only_axes = "Only for 'ncAXIS', 'ncV_AXIS'";
constexpr const char* only_manager = "Only for 'ncMANAGER'";
constexpr const char* attribute_only_manager = "Attribute only for 'ncMANAGER'";

constexpr attribute_rule rules[] = {
    {"Name", all, 0, any_table, nullptr, &nc_depl_rec::name},
    {"AccessName", all, 0, any_table, nullptr, &nc_depl_rec::name},
    {"InterfaceName", all, 0, any_table, nullptr, nullptr, read_interface_name},
    {"InterfaceType", all, 0, any_table, nullptr, nullptr, read_interface_type},
    {"NodeNumber", all, 0, any_table, nullptr, nullptr, read_node_number},
    {"Channel", all, 0, any_table, nullptr, nullptr, read_channel},
    {"Type", all, 0, any_table, nullptr, nullptr, read_type},
    {"DraxisParameterModule", all, 0, any_table, nullptr, &nc_depl_rec::drive_parameter_module},
    {"Disabled", all, 0, any_table, nullptr, nullptr, read_disabled},
    {"PLCopen_Disabled", axis | virtual_axis, manager_object, any_table, only_axes, nullptr,
     read_plcopen_disabled},
    {"PXC_AX_HwPv", axis, manager_object, any_table, "Only for 'ncAXIS' at PXC IF", nullptr,
     read_hardware_variable},
    {"PXC_IF_TaskClass", manager_object, 0, any_table, only_manager, nullptr, read_emulation_class},
    {"DraxisSimulation", axis | virtual_axis, manager_object, any_table, only_axes, nullptr, read_simulation},
    {"CNC_Enabled", axis, manager_object, any_table, "Only for 'ncAXIS'", nullptr, read_cnc_enabled},
    {"PLCopen_CyclicData_TaskClass", axis | virtual_axis, manager_object, any_table, only_axes, nullptr,
     read_cyclic_data_class},
    {"InitParameterModule", all, 0, own_table, nullptr, &nc_depl_rec::init_parameter_module},
    {"NcManCtrl", manager_object, 0, own_table, only_manager, &nc_depl_rec::control_or_modulo},
    {"DraxisPar_Drx40cfg_Disabled", manager_object, 0, own_table, attribute_only_manager, nullptr,
     read_drive_parameters_disabled},
    {"NetBasisInitNr", manager_object, 0, own_table, only_manager, &nc_depl_rec::disabled_or_group},
    {"PLCopen_ModPos", axis | virtual_axis, manager_object, own_table, only_axes,
     &nc_depl_rec::control_or_modulo},
    {"NetworkInit", axis | manager_object, 0, own_table, "Only for 'ncAXIS', 'ncMANAGER'",
     &nc_depl_rec::network_init},
    {"PrioNcIdleTask", manager_object, 0, own_table, attribute_only_manager, nullptr,
     read_idle_task_priority},
    {"DraxisCycleTimeMode", manager_object, 0, own_table, only_manager, nullptr, read_cycle_time_mode},
};

outcome read_attribute(object_reader& reader)
{
    const auto* rule = std::find_if(std::begin(rules), std::end(rules), [&](const attribute_rule& rule) {
        return rule.name == reader.current.name;
    });
    const object_kind kind = kind_of(reader.record);
    if (rule == std::end(rules) || (rule->table == own_table && !reader.own_table()) ||
        (rule->ignored & kind))
        return outcome::go_on;
    if (!(rule->allowed & kind))
        return refuse(reader.current.name, rule->refusal);
    if (rule->read)
        return rule->read(reader);
    reader.record.*rule->text = reader.current.text;
    return outcome::go_on;
}

// The finished record.

bool missing(uint16_t value) { return value == nc_depl_rec::not_given || value == nc_depl_rec::given_empty; }

outcome check_completeness(const nc_depl_rec& record)
{
    if (record.name.length == 0)
        return refuse("'AccessName' not defined");
    if (record.object_type == nc_depl_rec::not_given)
        return refuse("'Type' not defined");
    if (record.object_type == ncMANAGER)
        return outcome::go_on;
    if (record.interface_name.length == nc_depl_rec::not_given ||
        record.interface_name.length == nc_depl_rec::given_empty)
        return refuse("'InterfaceName' not defined");
    if (missing(record.interface_type))
        return refuse("'InterfaceType' not defined");
    if (record.node == nc_depl_rec::not_given)
        return refuse("'NodeNumber' not defined");
    return outcome::go_on;
}

/// Places of the nodes of the interface, in the manager's copy of the configuration.
struct node_list
{
    int16_t* node;
    unsigned capacity;
    unsigned configured; ///< so many are listed by the configuration itself
};

template <typename Interface>
outcome bind_to(Interface* interfaces, unsigned count, nc_depl_rec& record, node_list& nodes)
{
    Interface* interface = find_interface(interfaces, count, record.interface_name);
    if (interface == nullptr)
        return interface_not_found(record.interface_name, record.interface_type);
    record.interface_index = static_cast<uint16_t>(interface - interfaces);
    nodes = {interface->node, static_cast<unsigned>(std::size(interface->node)), interface->node_count};
    return outcome::go_on;
}

outcome bind_to_interface(object_reader& reader, node_list& nodes)
{
    const interface_summary& interfaces = reader.summary.interfaces;
    nc_depl_rec& record = reader.record;
    if (record.interface_type == interface_type::emulated && !reader.own_table()) {
        if (!std::string_view(record.interface_name).starts_with(virtual_interface_prefix))
            return outcome::ignore_object;
        record.interface_name.text += virtual_interface_prefix.size();
        record.interface_name.length -= virtual_interface_prefix.size();
    }

    const unsigned highest = record.interface_type == interface_type::can ? std::size(interfaces.can->node)
                             : record.interface_type == interface_type::powerlink
                                 ? std::size(interfaces.powerlink->node)
                                 : std::size(interfaces.emulated->node);
    if (record.node == 0 || record.node > highest) {
        log_error(reader.current.value);
        return refuse("NodeNr invalid (see info)", record.node);
    }
    if (record.channel >= channels)
        return refuse("'Channel' invalid");

    switch (record.interface_type) {
    case interface_type::can: return bind_to(interfaces.can, interfaces.can_count, record, nodes);
    case interface_type::powerlink:
        if (std::string_view(record.interface_name).starts_with("PXC."))
            return refuse("Powerlink Interface \"PXC.\"", "Interface for NcObj not allowed");
        return bind_to(interfaces.powerlink, interfaces.powerlink_count, record, nodes);
    default: return bind_to(interfaces.emulated, interfaces.emulated_count, record, nodes);
    }
}

outcome check_against(const nc_depl_rec& other, const nc_depl_rec& record)
{
    const bool same_object = other.interface_type == record.interface_type &&
                             other.interface_index == record.interface_index && other.node == record.node &&
                             other.object_type == record.object_type && other.channel == record.channel;
    if (same_object && record.object_type != ncMANAGER)
        return refuse("NC object repeatedly defined");
    if (nc_xml_txt_compare(other.name, record.name) == 0)
        return refuse(log_text("%.*s", static_cast<int>(record.name.length), record.name.text),
                      "AccessName multiple used");
    return outcome::go_on;
}

/// An axis brings its drive with it when the configuration doesn't list it.
outcome enter_node(object_reader& reader, const node_list& nodes)
{
    int16_t* const end = nodes.node + nodes.capacity;
    int16_t* const place =
        std::find_if(nodes.node, end, [&](int16_t node) { return node == reader.record.node || node == 0; });
    if (place == end)
        return outcome::go_on;
    if (*place == 0) {
        *place = static_cast<int16_t>(reader.record.node);
        ++reader.summary.node_count;
    } else if (place < nodes.node + nodes.configured && reader.record.channel == 0 &&
               reader.record.object_type == ncAXIS) {
        log_error(reader.current.value);
        return refuse("NodeNr also in HwCfg (see info)", reader.record.node);
    }
    return outcome::go_on;
}

bool is_any_axis(const nc_depl_rec& record)
{
    return record.object_type == ncAXIS || record.object_type == ncV_AXIS;
}

outcome finish_record(object_reader& reader, uint32_t kept)
{
    nc_depl_rec& record = reader.record;
    outcome result = check_completeness(record);
    if (result != outcome::go_on)
        return result;
    node_list nodes{};
    if (record.object_type == ncMANAGER) {
        record.interface_type = record.interface_index = record.node = record.channel = 0;
        record.interface_name = {};
    } else {
        result = bind_to_interface(reader, nodes);
    }
    for (uint32_t i = 0; i < kept && result == outcome::go_on; ++i)
        result = check_against(reader.summary.deployment[i], record);
    if (result == outcome::go_on && is_any_axis(record)) {
        result = enter_node(reader, nodes);
        if (result == outcome::go_on)
            get_nc_depl_rec_PV(reader.summary, record);
    }
    return result;
}

/// Walks through the elements of all tables. True = error, with the entries that say where.
template <typename ReadObject>
bool for_each_object(const nc_cfg_info& summary, ReadObject read_object)
{
    module_position position;
    nc_mod_props module;
    const uint8_t owner = summary.read_cnc_tables ? 0 : software_id::nc;
    while (!search_next_nc_mod(summary.functions, data_module_type::deployment, owner, position, module)) {
        void* info = nullptr;
        constexpr uint32_t owner_offset = 29;
        if (MO_read(module.address, 0, owner_offset, &info) != 0)
            continue;
        const uint8_t found_owner = *static_cast<const uint8_t*>(info);
        if (found_owner != software_id::nc && found_owner != software_id::cnc)
            continue;

        nc_xml_scan scan;
        uint32_t number = 0;
        bool failed = init_xml_nc_obj_depl(scan, module.address);
        char element[80];
        while (!failed && nc_xmlElOpenNext_GetName(scan, element, sizeof element) == 0) {
            ++number;
            if (std::strcmp(element, "NcObject") != 0) {
                refuse(element, "Element name not 'NcObject'");
                failed = true;
            } else {
                failed = read_object(scan, module, found_owner);
            }
            if (nc_xmlElClose(scan) != 0)
                break;
        }
        if (failed) {
            if (number != 0)
                log_error("NC object number (see info)", number);
            log_error(log_text("NC Mapping table: %s", module.name));
            return true;
        }
    }
    return false;
}

} // namespace

bool init_xml_nc_obj_depl(nc_xml_scan& scan, const void* module)
{
    const auto refuse_table = [](const char* text, uint32_t info = 0) {
        log_error(text, info);
        return true;
    };
    void* text = nullptr;
    uint32_t length = 0;
    if (const Status status = MO_read(module, table_section, 0, &text))
        return refuse_table("MO_read(DeplSection)", status);
    if (MO_section_lng(module, table_section, &length) != 0 || length == 0)
        return refuse_table("DeplSection empty");
    if (nc_xmlMemOpen(static_cast<const char*>(text), length, &scan, sizeof scan) == nullptr)
        return refuse_table("Error nc_xmlMemOpen");
    char root[80];
    if (nc_xmlElOpenNext_GetName(scan, root, sizeof root) != 0)
        return refuse_table("Error first nc_xmlElOpenNext");
    if (std::strcmp(root, "NcDeployment") != 0)
        return refuse_table("First elem. not 'NcDeployment'");
    return false;
}

int32_t count_nc_obj_depl(const nc_cfg_info& summary)
{
    int32_t count = 0;
    const bool failed = for_each_object(summary, [&](nc_xml_scan&, const nc_mod_props&, uint8_t) {
        ++count;
        return false;
    });
    return failed ? -1 : count;
}

bool read_nc_depl(nc_cfg_info& summary)
{
    const uint32_t counted = summary.deployment_count;
    uint32_t met = 0;
    uint32_t kept = 0;
    const bool failed =
        for_each_object(summary, [&](nc_xml_scan& scan, const nc_mod_props& module, uint8_t owner) {
            if (met++ == counted) {
                log_error("CntNcObjDepl exceeded");
                return true;
            }
            nc_depl_rec& record = summary.deployment[kept];
            if (read_nc_depl_rec(scan, summary, record, kept, owner))
                return true;
            if (record.name.length == 0)
                return false;
            record.standard_table = equal_in_any_case(module.name, standard_table_name);
            if (summary.simulation_target && is_any_axis(record) &&
                record.simulation_source == simulation_source::none) {
                record.simulation_source = simulation_source::target;
                record.simulation_mode = simulation_mode::standard;
            }
            ++kept;
            return false;
        });
    summary.deployment_count = kept;
    summary.cnc_axes = reinterpret_cast<cnc_axis_list*>(summary.deployment + kept);
    return failed;
}

bool read_nc_depl_rec(nc_xml_scan& scan, nc_cfg_info& summary, nc_depl_rec& record, uint32_t kept,
                      uint8_t owner)
{
    record = {.interface_type = nc_depl_rec::not_given,
              .node = nc_depl_rec::not_given,
              .object_type = nc_depl_rec::not_given,
              .owner = owner};
    record.interface_name.length = nc_depl_rec::not_given;

    object_reader reader{summary, record, owner, {}};
    attribute& current = reader.current;
    int length = 0;
    outcome result = outcome::go_on;
    while (result == outcome::go_on &&
           nc_xmlAttrNext_GetData(scan, current.name, sizeof current.name, current.value,
                                  sizeof current.value, &length, &current.text.text) == 0) {
        current.text.length = static_cast<uint32_t>(std::max(length, 0));
        result = read_attribute(reader);
    }
    if (result == outcome::go_on)
        result = finish_record(reader, kept);
    if (result == outcome::ignore_object)
        record = {};
    return result == outcome::error;
}

void get_nc_depl_rec_PV(nc_cfg_info& summary, nc_depl_rec& record)
{
    if (summary.header->bind_axes != 1 || !is_any_axis(record))
        return;
    char name[256];
    if (record.name.length >= sizeof name)
        return;
    copy_nc_xml_text_to_string(record.name, name, sizeof name);
    void* variable = nullptr;
    uint32_t length = 0;
    uint32_t dimension = 0;
    if (PVx_access(0, name, 0, &variable, &length, &dimension) != 0 || dimension != 1 ||
        length != sizeof(DRX40AXIS_typ))
        return;
    record.user_variable = static_cast<DRX40AXIS_typ*>(variable);
    ++(record.object_type == ncAXIS ? summary.bound_axes : summary.bound_virtual_axes);
}

} // namespace nc_manager
