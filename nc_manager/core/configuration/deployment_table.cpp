/*
 * Reads the deployment tables, XML texts in data modules, into an array of object records.
 * for_each_object walks the elements of the tables for two passes: count_nc_obj_depl gives the
 * upper limit of records, read_nc_depl then fills them, so the count has to stand in
 * summary.deployment_count before the second pass. Each element goes through read_nc_depl_rec,
 * which takes its attributes and has finish_record tie the object to its interface, compare it
 * with the records before it and enter its node. The first error ends a pass and leaves the place
 * in the logbook.
 */
#include "core/configuration/deployment_table.h"

#include "axis_structure.h"
#include "core/configuration/deployment_attributes.h"
#include "core/runtime/platform_modules.h"
#include "core/state/logbook_entries.h"
#include "data_module.h"
#include "variables.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <string_view>

namespace nc_manager
{

using namespace deployment;

namespace
{

constexpr uint8_t table_section = 2;
constexpr unsigned channels = 3;
constexpr std::string_view virtual_interface_prefix = "PXC:"; ///< in tables of the CNC software

// not_given marks an attribute that wasn't written, given_empty one written with empty text; both
// count as missing.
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
    // enter_node doesn't raise the interface's node_count, so a place filled by an axis isn't
    // taken for a configured one later.
    nodes = {interface->node, static_cast<unsigned>(std::size(interface->node)), interface->node_count};
    return outcome::go_on;
}

outcome bind_to_interface(object_reader& reader, node_list& nodes)
{
    const interface_summary& interfaces = reader.summary.interfaces;
    nc_depl_rec& record = reader.record;
    // Emulated axes of a CNC table are taken only from interfaces with the prefix, which is cut
    // off before the search: "PXC:IF3" is looked up as "IF3".
    if (record.interface_type == interface_type::emulated && !reader.own_table()) {
        if (!std::string_view(record.interface_name).starts_with(virtual_interface_prefix))
            return outcome::ignore_object;
        record.interface_name.text += virtual_interface_prefix.size();
        record.interface_name.length -= virtual_interface_prefix.size();
    }

    // The upper limit for a node number is the length of the interface's node array. 0 is refused
    // because it marks a free place in that array and also stands for an unreadable number.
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

// Objects at one node may differ in channel or in type; they clash when interface, node, type and
// channel all agree. Managers are exempt, as finish_record sets these fields to 0 for them, but
// their names must still differ from those of the other records.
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
    // Example with nodes 3 and 4 configured: an ncAXIS at node 7 takes the third place and raises
    // the count of nodes; a second channel at 7 finds it there and changes nothing. An ncAXIS on
    // channel 0 at node 3 is refused, as the configuration already lists that node; on channel 1
    // it passes.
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

// The order matters: binding supplies the interface index that check_against compares, and only a
// record that has passed both may change the node list and the counters of bound axes.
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

/// Walks through the elements of all tables. Returns true for an error, with the entries that say where.
template <typename ReadObject>
bool for_each_object(const nc_cfg_info& summary, ReadObject read_object)
{
    module_position position;
    nc_mod_props module;
    // To read CNC tables as well, the search runs with owner 0 in place of the manager's id; the
    // test of software_id below then lets just these two owners through.
    const uint8_t owner = summary.read_cnc_tables ? 0 : software_id::nc;
    while (!search_next_nc_mod(summary.functions, data_module_type::deployment, owner, position, module)) {
        const nc_module_info* const info = read_module_info(module.address);
        if (info == nullptr)
            continue;
        const uint8_t found_owner = info->software_id;
        if (found_owner != software_id::nc && found_owner != software_id::cnc)
            continue;

        nc_xml_scan scan;
        uint32_t number = 0;
        Failed failed = init_xml_nc_obj_depl(scan, module.address);
        char element[80];
        while (!failed && nc_xmlElOpenNext_GetName(scan, element, sizeof element) == 0) {
            ++number;
            if (std::strcmp(element, "NcObject") != 0) {
                refuse(element, "Element name not 'NcObject'");
                failed = true;
            } else {
                failed = read_object(scan, found_owner);
            }
            // A failed close isn't reported here; the loop ends and is_whole decides whether the
            // table was complete.
            if (nc_xmlElClose(scan) != 0)
                break;
        }
        if (!failed && !is_whole(scan)) {
            refuse("'NcDeployment' is not closed, or too early");
            failed = true;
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

// Opens the text in the module's table section and leaves the scan inside the root element, ready
// for the first object. Returns true for an error, which is already in the logbook by then.
Failed init_xml_nc_obj_depl(nc_xml_scan& scan, const void* module)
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

// Counts disabled and ignored objects too, as the attributes aren't looked at. The result can
// therefore be higher than the number of records kept later; -1 stands for a faulty table.
int32_t count_nc_obj_depl(const nc_cfg_info& summary)
{
    int32_t count = 0;
    const bool failed = for_each_object(summary, [&](nc_xml_scan&, uint8_t) {
        ++count;
        return false;
    });
    return failed ? -1 : count;
}

Failed read_nc_depl(nc_cfg_info& summary)
{
    const uint32_t counted = summary.deployment_count;
    uint32_t met = 0;
    uint32_t kept = 0;
    const bool failed = for_each_object(summary, [&](nc_xml_scan& scan, uint8_t owner) {
        if (met++ == counted) {
            log_error("CntNcObjDepl exceeded");
            return true;
        }
        nc_depl_rec& record = summary.deployment[kept];
        if (read_nc_depl_rec(scan, summary, record, kept, owner))
            return true;
        // An ignored object leaves an empty record and doesn't raise kept, so the next object
        // reuses the place. A record that counts has a name, since check_completeness demands one.
        if (record.name.length == 0)
            return false;
        // The setting for the whole target applies just to axes without a DraxisSimulation
        // attribute of their own.
        if (summary.simulation_target && is_any_axis(record) &&
            record.simulation_source == simulation_source::none) {
            record.simulation_source = simulation_source::target;
            record.simulation_mode = simulation_mode::standard;
        }
        ++kept;
        return false;
    });
    summary.deployment_count = kept;
    // The list of CNC axes starts right behind the last kept record, so no record may be added
    // after this.
    summary.cnc_axes = reinterpret_cast<cnc_axis_list*>(summary.deployment + kept);
    return failed;
}

Failed read_nc_depl_rec(nc_xml_scan& scan, nc_cfg_info& summary, nc_depl_rec& record, uint32_t kept,
                        uint8_t owner)
{
    // These fields start with a marker rather than 0, so that check_completeness can tell which
    // attributes were never written.
    record = {.interface_type = nc_depl_rec::not_given,
              .node = nc_depl_rec::not_given,
              .object_type = nc_depl_rec::not_given,
              .owner = owner};
    record.interface_name.length = nc_depl_rec::not_given;

    // Tested for the whole element first, because some attributes change the shared summary as
    // soon as they are read.
    if (const std::string_view faulty = faulty_attribute(scan); !faulty.empty()) {
        refuse(log_text("%.*s", static_cast<int>(faulty.size()), faulty.data()),
               "Repeated, or no value in quotes");
        return true;
    }
    object_reader reader{summary, record, owner, {}};
    attribute& current = reader.current;
    int length = 0;
    outcome result = outcome::go_on;
    while (result == outcome::go_on &&
           nc_xmlAttrNext_GetData(scan, current.name, sizeof current.name, current.value,
                                  sizeof current.value, &length, &current.text.text) == 0) {
        current.text.length = static_cast<uint32_t>(length);
        result = read_attribute(reader);
    }
    if (result == outcome::go_on)
        result = finish_record(reader, kept);
    // The emptied record is the sign to read_nc_depl that the object was dropped; the return value
    // stays false.
    if (result == outcome::ignore_object)
        record = {};
    return result == outcome::error;
}

// Ties an axis to the user's variable of the same name. This is optional: with no such variable,
// or with an array or one of another size, the record stays unbound and nothing is logged.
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
