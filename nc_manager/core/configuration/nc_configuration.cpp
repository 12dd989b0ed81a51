/*
 * Reads the NC configuration module into a summary that the rest of the start can work with. The
 * section is checked and measured first, then copied into one cleared allocation that also holds
 * the deployment records, because node lists, counts and task classes are changed afterwards. The
 * node lists are checked before the deployment is read and settled after it. Only then are the
 * task classes of the emulation and the size of the trace worked out, since both depend on the
 * final number of nodes.
 */
#include "core/configuration/nc_configuration.h"

#include "core/configuration/deployment_table.h"
#include "core/configuration/version_check.h"
#include "core/runtime/platform_functions.h"
#include "core/runtime/platform_modules.h"
#include "core/state/logbook_entries.h"
#include "core/state/network_trace.h"
#include "data_module.h"
#include "error_numbers.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <string_view>

namespace nc_manager
{
namespace
{

constexpr const char* configuration_name = "drx40cfg";
// A smaller buffer size in the configuration is raised to this, so 100 becomes 252.
constexpr uint16_t smallest_buffer = 252;
constexpr std::string_view emulated_prefix = "PXC.";

// The most entries for which the small ring header is used.
constexpr uint32_t small_ring_capacity = 65535;

/// What a kind of interface allows.
struct interface_limits
{
    // The two error numbers below belong to this kind of interface, which lets check_nodes serve
    // all three.
    unsigned highest_node;
    uint16_t node_too_high;
    uint16_t node_repeated;
};
constexpr interface_limits can_limits = {32, error::cfg_can_node_invalid, error::cfg_can_node_repeated};
constexpr interface_limits powerlink_limits = {253, error::cfg_powerlink_node_invalid,
                                               error::cfg_powerlink_node_repeated};
constexpr interface_limits emulated_limits = {200, error::cfg_emulated_node_invalid,
                                              error::cfg_emulated_node_repeated};

/// Positions of the three record arrays in the data section, from their counts.
struct section_layout
{
    uint32_t can;
    uint32_t powerlink;
    uint32_t emulated;
    uint32_t end;
};

/// Returns false when the section is shorter than its counts require.
bool measure_section(const uint8_t* section, uint32_t length, section_layout& layout)
{
    constexpr uint32_t count_offset = offsetof(nc_cfg_count, count);
    layout.can = sizeof(nc_cfg_header);
    const uint32_t powerlink_head =
        layout.can + section[offsetof(nc_cfg_header, can_count)] * sizeof(nc_cfg_can_if);
    layout.powerlink = powerlink_head + sizeof(nc_cfg_count);
    if (layout.powerlink > length)
        return false;
    const uint32_t emulated_head =
        layout.powerlink + section[powerlink_head + count_offset] * sizeof(nc_cfg_plk_if);
    layout.emulated = emulated_head + sizeof(nc_cfg_count);
    if (layout.emulated > length)
        return false;
    layout.end = layout.emulated + section[emulated_head + count_offset] * sizeof(nc_cfg_pxc_if);
    return layout.end <= length;
}

// A list ends at its first 0 or with the array: {3, 7, 0, 9} has two nodes.
template <typename Interface>
unsigned listed_nodes(const Interface& interface)
{
    return static_cast<unsigned>(std::find(std::begin(interface.node), std::end(interface.node), 0) -
                                 std::begin(interface.node));
}

/// Checks the node lists of one kind of interface and counts them. Returns true for an error.
template <typename Interface>
bool check_nodes(Interface* interfaces, unsigned count, const interface_limits& limits, nc_cfg_info& summary,
                 configuration_error& error)
{
    // `error.number` must be 0 on entry, because it is what tells after each node whether a check
    // failed.
    for (unsigned i = 0; i < count; ++i) {
        Interface& interface = interfaces[i];
        const unsigned nodes = listed_nodes(interface);
        // A new set for each interface: the same node number may occur on two interfaces, but not
        // twice on one.
        node_set used;
        for (unsigned k = 0; k < nodes; ++k) {
            // A negative number becomes a large one here and is refused as too high: -1 turns into
            // 65535.
            const uint16_t node = static_cast<uint16_t>(interface.node[k]);
            // The info holds the node in the low byte and the index of the interface above it:
            // node 5 on the second interface gives 261.
            if (node > limits.highest_node)
                error = {limits.node_too_high, node + 256 * i};
            else if (used.node_nr_used(node))
                error = {limits.node_repeated, node + 256 * i};
            if (error.number != 0)
                return true;
        }
        interface.node_count = static_cast<uint8_t>(nodes);
        summary.node_count = static_cast<uint16_t>(summary.node_count + nodes);
    }
    return false;
}

/// The deployment has added nodes: their final number and order.
template <typename Interface>
void settle_nodes(Interface* interfaces, unsigned count)
{
    // Only the interface's own count is renewed here; `summary.node_count` isn't touched.
    for (unsigned i = 0; i < count; ++i) {
        const unsigned nodes = listed_nodes(interfaces[i]);
        sort_node_nr(interfaces[i].node, nodes);
        interfaces[i].node_count = static_cast<uint8_t>(nodes);
    }
}

/// An emulated interface may stand among the POWERLINK interfaces, as "PXC.<name>": it gets a record of its own kind in
/// the spare room behind the section. Returns true for an error.
bool move_emulated_interface(interface_summary& interfaces, configuration_error& error)
{
    // Only the first POWERLINK interface is looked at. Its name may fill the whole field without a
    // closing zero, hence the bounded length.
    const std::string_view name =
        interfaces.powerlink_count != 0
            ? std::string_view(interfaces.powerlink->name,
                               strnlen(interfaces.powerlink->name, sizeof interfaces.powerlink->name))
            : std::string_view();
    if (name.substr(0, emulated_prefix.size()) != emulated_prefix)
        return false;
    if (interfaces.emulated_count != 0) {
        log_error("PXC IF also in NC configuration");
        log_error("PLK IF with \"PXC.\" not allowed");
        error.number = error::emulation_configuration_failed;
        return true;
    }
    // With no emulated interface in the section, this pointer stands where the first record would
    // begin, and the allocation has room for one there.
    nc_cfg_pxc_if& emulated = *interfaces.emulated;
    emulated = {};
    // "PXC.IF3" becomes "IF3". The new record has no nodes yet, and the POWERLINK record stays in
    // its list.
    const std::string_view own_name = name.substr(emulated_prefix.size());
    text_string_copy(own_name.data(), own_name.size(), emulated.name, sizeof emulated.name);
    interfaces.emulated_count = 1;
    ++interfaces.count;
    return false;
}

/// Task classes of the emulation: the NC task class and at most one other, which must be more urgent. Returns true for an
/// error.
bool settle_emulation_classes(nc_cfg_info& summary)
{
    const uint8_t nc_class = nc_task_class_of(*summary.header);
    interface_summary& interfaces = summary.interfaces;
    for (unsigned i = 0; i < interfaces.emulated_count; ++i) {
        nc_cfg_pxc_if& interface = interfaces.emulated[i];
        // An interface without nodes has no say in the task classes, whatever its record holds.
        if (interface.node_count == 0)
            continue;
        interfaces.emulated_nodes = static_cast<uint16_t>(interfaces.emulated_nodes + interface.node_count);
        interfaces.emulated_data_size += interface.data_size;
        // Class 0 stands for the NC task class. If that is 3, then 0 and 3 run in it, 2 becomes
        // the other class, and 4 is refused.
        if (interface.task_class == 0 || interface.task_class == nc_class) {
            interface.task_class = nc_class;
            summary.emulation_in_nc_class = nc_class;
            continue;
        }
        if (interface.task_class > nc_class) {
            log_error(log_text("PXC IF TaskClassNumber > %u (NcMan TaskClassNumber) not allowed",
                               summary.header->nc_task_class));
            return true;
        }
        // Interfaces may share the other class, but a second different one is refused: after 2, a
        // 1 fails.
        if (summary.other_emulation_class != 0 && summary.other_emulation_class != interface.task_class) {
            log_error("Only one PXC IF TaskClassNumber different to NcMan TaskClassNumber allowed");
            return true;
        }
        summary.other_emulation_class = interface.task_class;
    }
    return false;
}

void measure_trace(nc_cfg_info& summary)
{
    const bool large_allowed = summary.header->large_trace != 0;
    // 10 nodes with 8000 entries each make 80000. Without permission for a large trace this is cut
    // to 65535, which keeps the small header; otherwise the large header is chosen.
    summary.trace_entries = static_cast<uint32_t>(summary.node_count) * summary.header->trace_entries;
    if (!large_allowed)
        summary.trace_entries = std::min(summary.trace_entries, small_ring_capacity);
    summary.trace_ring_header =
        summary.trace_entries > small_ring_capacity ? sizeof(large_ring_header) : sizeof(small_ring_header);
}

} // namespace

// Tells whether the node was there before and enters it in the same call. Node 13 is bit 5 of byte
// 1. The remainder keeps the index inside the array, so numbers beyond its range would share bits
// with smaller ones.
bool node_set::node_nr_used(unsigned node)
{
    uint8_t& byte = bits_[node / 8 % sizeof bits_];
    const uint8_t bit = static_cast<uint8_t>(1u << node % 8);
    const bool used = byte & bit;
    byte |= bit;
    return used;
}

// `count` must stop before the first 0. A 0 that is sorted to the front would make the list look
// empty to listed_nodes.
void sort_node_nr(int16_t* node, unsigned count) { std::sort(node, node + count); }

// The result can be an error while `error` is still unset: failures in the deployment and in the
// task classes are only written to the logbook.
configuration_result read_nc_cfg(const nc_mod_props& own_module, nc_cfg_info& summary,
                                 configuration_error& error)
{
    const auto refuse = [&](uint16_t number, uint32_t info = 0) {
        error = {number, info};
        return configuration_result::error;
    };

    nc_mod_props module;
    nc_err_rec search_error{};
    void* section_address = nullptr;
    uint32_t length = 0;
    // The search's own number is added to the first number of a group, so the numbers after
    // `cfg_missing` must keep the order of the search errors.
    if (search_nc_mod(summary.functions, configuration_name, data_module_type::configuration, search_error,
                      data_section, section_address, length, module))
        return refuse(static_cast<uint16_t>(error::cfg_missing + search_error.number), search_error.info);
    if (!versions_fit(module.version, own_module.version))
        return refuse(error::cfg_version_incompatible);

    const auto* const section = static_cast<const uint8_t*>(section_address);
    uint16_t marker = 0;
    // A section shorter than the marker leaves the remaining bytes 0. The marker is tested before
    // the length, so foreign data are reported as invalid and not as too short.
    std::memcpy(&marker, section, std::min<size_t>(length, sizeof marker));
    if (marker != cfg_format_marker)
        return refuse(error::cfg_invalid, marker);
    section_layout layout{};
    if (length < sizeof(nc_cfg_header) + 2 * sizeof(nc_cfg_count) ||
        !measure_section(section, length, layout))
        return refuse(error::cfg_data_too_short, data_section);

    // These must be set before the objects are counted, since count_nc_obj_depl gets nothing but
    // the summary.
    summary.module = module.address;
    summary.section_length = length;
    const int32_t object_count = count_nc_obj_depl(summary);
    if (object_count < 0)
        return configuration_result::error;

    // The copy, room for one more interface, the deployment records and the list of the CNC software's axes.
    constexpr uint32_t interface_room = sizeof(nc_cfg_pxc_if);
    // Rounded up to a multiple of four, so that what follows the copy begins on such a boundary:
    // 101 becomes 104.
    const uint32_t copied = (length + 3) / 4 * 4;
    const uint32_t size =
        copied + interface_room + sizeof(cnc_axis_list::count) +
        static_cast<uint32_t>(object_count) * (sizeof(nc_depl_rec) + sizeof(DRX40AXIS_typ*));
    void* memory = nullptr;
    if (nc_mem_alloc_and_clear(size, &memory) != 0)
        return refuse(log_number::out_of_memory, size);
    auto* const copy = static_cast<uint8_t*>(memory);
    // From here on the copy is used and changed; the module itself is not written to.
    std::memcpy(copy, section, length);

    nc_cfg_header& header = *reinterpret_cast<nc_cfg_header*>(copy);
    header.buffer_size = std::max(header.buffer_size, smallest_buffer);
    summary.header = &header;
    summary.deployment_count = static_cast<uint32_t>(object_count);
    summary.deployment = reinterpret_cast<nc_depl_rec*>(copy + copied + interface_room);

    interface_summary& interfaces = summary.interfaces;
    interfaces.can_count = header.can_count;
    interfaces.can = reinterpret_cast<nc_cfg_can_if*>(copy + layout.can);
    // The count is the byte just before its array. This holds only while `count` is the last byte
    // of nc_cfg_count.
    interfaces.powerlink_count = copy[layout.powerlink - 1];
    interfaces.powerlink = reinterpret_cast<nc_cfg_plk_if*>(copy + layout.powerlink);
    interfaces.emulated_count = copy[layout.emulated - 1];
    interfaces.emulated = reinterpret_cast<nc_cfg_pxc_if*>(copy + layout.emulated);
    interfaces.count =
        static_cast<uint16_t>(interfaces.can_count + interfaces.powerlink_count + interfaces.emulated_count);

    // The order matters: a moved interface has to be in place before the emulated ones are
    // checked, and the deployment is read only when all node lists are valid. The first failure
    // skips the rest.
    if (move_emulated_interface(interfaces, error) ||
        check_nodes(interfaces.can, interfaces.can_count, can_limits, summary, error) ||
        check_nodes(interfaces.powerlink, interfaces.powerlink_count, powerlink_limits, summary, error) ||
        check_nodes(interfaces.emulated, interfaces.emulated_count, emulated_limits, summary, error) ||
        read_nc_depl(summary))
        return configuration_result::error;

    if (summary.node_count == 0) {
        ER_write_string(log_number::error_text, 0, platform::severity::warning, 0,
                        "DRX40MAN: No axis configured");
        return configuration_result::no_drive;
    }
    // Must come before the task classes are settled, which pass over interfaces whose node count
    // is 0.
    settle_nodes(interfaces.can, interfaces.can_count);
    settle_nodes(interfaces.powerlink, interfaces.powerlink_count);
    settle_nodes(interfaces.emulated, interfaces.emulated_count);
    if (settle_emulation_classes(summary))
        return configuration_result::error;
    measure_trace(summary);
    return configuration_result::usable;
}

} // namespace nc_manager
