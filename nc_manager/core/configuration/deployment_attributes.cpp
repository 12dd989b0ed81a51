/*
 * Checks and stores the attributes of one object in a deployment table. read_attribute looks the
 * name up in a table of rules, which decides by the object's kind and the table's owner whether
 * the attribute is skipped, refused or taken; it is then stored as text or given to a handler.
 * Handlers write into the object's record or, for settings of the manager, into the shared
 * configuration summary. Attributes act in the order they are written, so Type has to stand before
 * those limited to certain kinds, and InterfaceType before PXC_AX_HwPv.
 */
#include "core/configuration/deployment_attributes.h"

#include "axis_structure.h"
#include "core/state/logbook_entries.h"
#include "core/xml/counted_text.h"

#include <cctype>
#include <iterator>

namespace nc_manager::deployment
{
namespace
{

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

bool equal_in_any_case(std::string_view left, std::string_view right)
{
    // The four-iterator form of std::equal also compares the lengths, so "TRUE" doesn't match
    // "TRUE1". The characters are taken as unsigned because std::toupper is undefined for negative
    // values other than EOF.
    return std::equal(left.begin(), left.end(), right.begin(), right.end(),
                      [](unsigned char a, unsigned char b) { return std::toupper(a) == std::toupper(b); });
}

/// "<interface>,<number>", as two attributes of the manager have it.
struct interface_setting
{
    char name[32];
    uint32_t number;
};

// Splits the text at its comma: "IF3,4" gives the name "IF3" and the number 4. On a fault it logs
// the expected form first, then what is wrong with the number, and returns error with the number
// left unset.
outcome read_interface_setting(const attribute& attribute, const char* interface_word,
                               const char* number_word, interface_setting& setting)
{
    const char* const end = attribute.text.text + attribute.text.length;
    const char* const comma = string_copy_until_separator(setting.name, sizeof setting.name,
                                                          attribute.text.text, end, ',', blanks::trim);
    // No comma counts as a missing number; a comma at the end, or followed by anything but a
    // digit, even a blank, counts as no decimal number.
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
    // Empty text gets its own marker in place of length 0. For all objects but a manager,
    // check_completeness refuses it like a name that was never given.
    reader.record.interface_name = reader.current.text;
    if (reader.current.text.length == 0)
        reader.record.interface_name.length = nc_depl_rec::given_empty;
    return outcome::go_on;
}

outcome read_interface_type(object_reader& reader)
{
    // The empty word lets a manager carry InterfaceType=""; other objects with it are refused
    // later by check_completeness.
    static constexpr keyword own_types[] = {{"CAN", interface_type::can},
                                            {"Powerlink", interface_type::powerlink},
                                            {"PXC", interface_type::emulated},
                                            {"", nc_depl_rec::given_empty}};
    static constexpr keyword cnc_types[] = {{"Powerlink", interface_type::powerlink},
                                            {"Virtual", interface_type::emulated}};
    // An unknown type is an error in the manager's own tables, while in a CNC table it just drops
    // the object.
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
    // The 0 passes here and is refused by the range check in bind_to_interface; a manager's node
    // is overwritten with 0 anyway.
    if (!nc_text_is_UINT(reader.current.text, reader.record.node))
        reader.record.node = 0; // which no drive has
    return outcome::go_on;
}

outcome read_channel(object_reader& reader)
{
    uint16_t number = 0;
    if (!nc_text_is_UINT(reader.current.text, number))
        number = 0; // which no drive has
    // Channels are numbered from 1 in the table and from 0 in the record: "1" becomes 0, "3"
    // becomes 2. A 0 wraps to 65535, which bind_to_interface refuses as too high.
    reader.record.channel = static_cast<uint16_t>(number - 1);
    return outcome::go_on;
}

outcome read_type(object_reader& reader)
{
    static constexpr keyword types[] = {
        {"ncAXIS", ncAXIS},     {"ncACHSE", ncAXIS},   {"ncV_AXIS", ncV_AXIS},  {"ncV_ACHSE", ncV_AXIS},
        {"ncMODULE", ncMODULE}, {"ncMODUL", ncMODULE}, {"ncMANAGER", ncMANAGER}};
    const keyword* type = find_keyword(types, reader.current.text);
    // From a CNC table only ncAXIS objects are taken; everything else there is dropped without an
    // entry in the logbook.
    if (!reader.own_table() && (type == nullptr || type->value != ncAXIS))
        return outcome::ignore_object;
    if (type == nullptr)
        return refuse(reader.current.value, "Invalid NC Object Type");
    reader.record.object_type = type->value;
    return outcome::go_on;
}

outcome read_disabled(object_reader& reader)
{
    // Ends the reading of this element at once; read_nc_depl_rec then empties the record. Any
    // other word, such as "1", leaves the object enabled.
    return equal_in_any_case(reader.current.text, "TRUE") ? outcome::ignore_object : outcome::go_on;
}

outcome read_plcopen_disabled(object_reader& reader)
{
    // The same conflict is tested in read_cnc_enabled, because either attribute may come first and
    // only the second one can see both.
    if (reader.record.cnc_enabled && nc_text_to_UINT(reader.current.text) != 0)
        return refuse(reader.current.name, "Not, if also 'CNC_Enabled' is set");
    reader.record.disabled_or_group = reader.current.text;
    return outcome::go_on;
}

outcome read_hardware_variable(object_reader& reader)
{
    // InterfaceType must already have been read, or the record still holds not_given and the
    // attribute is refused.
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
    // A task_class of 0 means that none has been set yet, which is why 0 is refused as a value. A
    // second attribute may set another number for the same interface only if it agrees with the
    // first.
    if (interface->task_class != 0 && interface->task_class != setting.number)
        return refuse("Different values for TaskClassNumber for one PXC IF");
    log_information(
        log_text("%s: TaskClassNumber = %lu", setting.name, static_cast<unsigned long>(setting.number)),
        manager_info);
    // Limited, not cut to eight bits: 300 is stored as 255, where a plain cast would give 44.
    interface->task_class = static_cast<uint8_t>(std::min<uint32_t>(setting.number, UINT8_MAX));
    return outcome::go_on;
}

outcome read_simulation(object_reader& reader)
{
    // The position of a word is the value stored, so the order must not change: "complete", in
    // capitals or not, gives 2.
    static constexpr std::string_view modes[] = {"OFF", "STANDARD", "COMPLETE"};
    const auto* mode = std::find_if(std::begin(modes), std::end(modes), [&](std::string_view word) {
        return equal_in_any_case(reader.current.text, word);
    });
    if (mode == std::end(modes))
        return refuse(reader.current.value, "Invalid for 'DraxisSimulation':");
    reader.record.simulation_mode = static_cast<uint8_t>(mode - modes);
    // Marks the mode as chosen by the table, so read_nc_depl doesn't replace it with standard
    // simulation, not even an "OFF".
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

// A type that is still not_given falls to not_known, whose bit is in no mask but all; attributes
// with a narrower mask are therefore refused before Type.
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

// One line of the table below. ignored is tested before allowed, and either text or read is set,
// since read_attribute uses text without a check when there is no read.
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

// Two members of the record serve two attributes each: disabled_or_group holds PLCopen_Disabled
// for axes and NetBasisInitNr for a manager, control_or_modulo holds PLCopen_ModPos and NcManCtrl.
// This works because the allowed kinds don't overlap; keep it so when adding a rule. Name and
// AccessName share a member too, and the later one wins.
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

} // namespace

outcome refuse(const char* text, uint32_t info)
{
    log_error(text, info);
    return outcome::error;
}

outcome refuse(const char* subject, const char* text)
{
    log_error(subject);
    return refuse(text);
}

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

outcome read_attribute(object_reader& reader)
{
    // An unknown attribute is passed over, and so is one for the manager's own tables when it
    // appears in a CNC table.
    const auto* rule = std::find_if(std::begin(rules), std::end(rules), [&](const attribute_rule& rule) {
        return rule.name == reader.current.name;
    });
    const object_kind kind = kind_of(reader.record);
    if (rule == std::end(rules) || (rule->table == own_table && !reader.own_table()) ||
        (rule->ignored & kind))
        return outcome::go_on;
    // For an ncMODULE, kind 4, the mask of PLCopen_Disabled is axis | virtual_axis = 3; 3 & 4 is
    // 0, so it is refused. An ncAXIS, kind 1, passes.
    if (!(rule->allowed & kind))
        return refuse(reader.current.name, rule->refusal);
    if (rule->read)
        return rule->read(reader);
    // Takes over pointer and length, not the characters, so the text must outlive the record.
    reader.record.*rule->text = reader.current.text;
    return outcome::go_on;
}

} // namespace nc_manager::deployment
