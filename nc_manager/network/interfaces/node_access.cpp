/*
 * Prepares the acyclic access to real nodes and their timing. The idents must be known before the
 * station flags are asked, and the nodes must already be bound to their interface, which supplies
 * bus, version and cycle times. A node with an init error is passed over by the loops, so one bad
 * station doesn't stop the others. The broadcast channels are opened once by the first suitable
 * node of a bus and shared with the later ones.
 */
#include "network/interfaces/node_access.h"

#include "core/channels/net_phase.h"
#include "core/state/participation.h"
#include "error_numbers.h"
#include "network/drive_access/drive_waits.h"
#include "network/drive_access/node_errors.h"
#include "network/interfaces/cycle_ratio.h"
#include "network/interfaces/old_driver.h"

namespace nc_manager
{
namespace
{

constexpr uint32_t station_is_multiplexed = 0x20;

/// An unanswered cyclic request ends this many NC cycles after the network should have brought the answer.
constexpr uint16_t spare_cycles = 5;

/// The driver of version 1 has other channels and modes.
constexpr uint32_t own_channel_mode(uint32_t version) { return version == 1 ? 2 : 66; }
constexpr uint32_t broadcast_channel_mode(uint32_t version) { return version == 1 ? 1 : 17; }
constexpr unsigned message_node(uint32_t version) { return version == 1 ? 255 : 252; }
constexpr uint32_t message_channel_mode = 1;

// Logs, keeps the node out with the driver's status as info, and returns true for the caller to
// pass on.
bool node_question_failed(drive_node& node, const char* name, const char* question, Status status,
                          uint16_t error)
{
    log_error(name);
    log_error(question, status);
    keep_out(node, {0, error, status});
    return true;
}

bool open_channel(drive_node& node, const char* name, uint32_t mode, uint32_t& handle)
{
    const Status status = node.powerlink->plAcycOpen(name, mode, &handle);
    if (status == 0)
        return false;
    // 0 means not open for the code that looks at the handle later.
    handle = 0;
    return node_question_failed(node, name, "plAcycOpen (see info)", status, error::acyclic_open_failed);
}

/// Broadcasts serve only the download: a driver without them is no error.
void open_broadcast_channels(drive_node& node)
{
    const uint32_t version = node.interface->protocol_version;
    // If this fails, the node is only marked as without broadcasts. The message channel isn't
    // opened then, and the node isn't entered as the interface's first.
    if (node.powerlink->plAcycOpen(log_text("PL%u/255/253", node.bus), broadcast_channel_mode(version),
                                   &node.broadcast_channel) != 0) {
        node.broadcast_channel = 0;
        node.no_broadcast = 1;
        log_old_driver("'AcycBroadcast' not implemented", "Powerlink Library Info:", node.bus);
        return;
    }
    node.interface->first_node = &node;
    // Unlike the broadcast channel, this one is required: a failure keeps the node out, and the
    // sharing passes that on to the rest of the bus.
    open_channel(node, log_text("PL%u/%u/252", node.bus, message_node(version)), message_channel_mode,
                 node.message_channel);
}

void share_broadcast_channels(global_block& manager, const drive_node& first)
{
    for (drive_node& node : nodes(manager)) {
        // Comparing addresses works because the nodes lie in one array: the opening node and those
        // before it are left out, as are virtual nodes, other buses and nodes that have already
        // failed.
        if (&node <= &first || is_virtual(node) || node.bus != first.bus || node.init_error.number != 0)
            continue;
        // With the handle or the mark copied, the later nodes don't open broadcast channels of
        // their own.
        node.broadcast_channel = first.broadcast_channel;
        node.message_channel = first.message_channel;
        node.no_broadcast = first.no_broadcast;
        if (first.init_error.number != 0)
            keep_out(node, first.init_record);
    }
}

bool is_reachable(const drive_node& node) { return !is_virtual(node) && node.init_error.number == 0; }

/// Returns true when it has failed. An older driver answers that the station isn't multiplexed.
bool read_station_flags(drive_node& node, nc_err_rec& error)
{
    if (node.net_phase > net_phase::system_requested)
        node.acyclic_trace = 1;
    uint32_t flags = 0;
    const Status status = node.powerlink->plAction(node.plk_ident, platform::pl_action::get_station_flags,
                                                   &flags, sizeof flags);
    if (status == platform::status::not_implemented) {
        flags = 0;
        log_old_driver("'Multiplexed' not implemented", "Powerlink Library Info (Node):", node.node);
    } else if (status != 0) {
        log_error("NodeNr (see info)", node.node);
        log_error("plAction(GET_STATIONFLAG) (see info)", status);
        error = {0, error::powerlink_station_flag_failed, status};
        return true;
    }
    node.multiplexed_station = (flags & station_is_multiplexed) != 0;
    return false;
}

/// A multiplexed station has its turn only every few network cycles.
uint32_t time_between_turns(const drive_node& node)
{
    const nc_plk_if_info& interface = *node.interface;
    // With a prescale of 4 and a cycle of 400 us, a multiplexed station has its turn every 1600
    // us.
    return node.multiplexed_station ? interface.prescale * interface.cycle_us : interface.cycle_us;
}

/// The ratio of the interface itself was looked at when it was set up.
bool turns_fit_network_cycle(drive_node& node, uint32_t turn_us)
{
    const nc_plk_if_info& interface = *node.interface;
    // For a station that isn't multiplexed this repeats a ratio already found to fit; only a
    // longer turn can bring a new result.
    if (has_integral_ratio(turn_us, interface.network_cycle_us))
        return true;
    enter_node_error(node, error::cycle_ratio_not_integral_multiplexed, interface.network_cycle_us);
    const log_text name = station_name(node);
    log_warning(log_text("%s: No integral ratio between PlkMuxCycle=%u (%u*%u) and NetCycCycle=%u", name.text,
                         turn_us, interface.prescale, interface.cycle_us, interface.network_cycle_us));
    log_warning(log_text("%s: NetCyc is disabled for this module", name.text));
    return false;
}

void set_network_cycle(drive_node& node, uint32_t turn_us)
{
    const uint32_t multiple = manager_of(node).network_cycle.mode;
    const uint32_t own_cycle_us = node.interface->network_cycle_us;
    // Converts the timeout from NC cycles to network cycles: with an NC cycle of 800 us and a
    // network cycle of 400 us the count doubles.
    node.net_cycle_timeout = node.cyclic_timeout_cycles * (node.cycle_us / own_cycle_us);
    // The factor is the mode times the network cycles per turn, at least one. Mode 2, a turn of
    // 1600 us and a network cycle of 400 us give 4 * 2 = 8; mode 1 with both at 400 us gives 1.
    node.net_cycle_factor = own_cycle_us < multiple * turn_us
                                ? (turn_us <= own_cycle_us ? 1 : turn_us / own_cycle_us) * multiple
                                : 1;
}

void set_timing(drive_node& node)
{
    const uint32_t turn_us = time_between_turns(node);
    const uint32_t turns_until_timeout = node.multiplexed_station ? 5 : 10;
    // The 1 makes up for the remainder lost in the division. With an NC cycle of 800 us, a turn of
    // 400 us gives a delay of 2 and a timeout of 5 + 1 + 5 = 11 cycles; a multiplexed turn of 1600
    // us gives 5 and 10 + 1 + 5 = 16. The NC cycle must not be 0.
    node.cyclic_response_delay = 2 * turn_us / node.cycle_us + 1;
    node.cyclic_timeout_cycles = turns_until_timeout * turn_us / node.cycle_us + 1 + spare_cycles;
    // Adds to the value that bind_nodes has set, so the binding must come first and each further
    // call adds another turn.
    node.acyclic_timeout_us += turn_us;
    if (!node.net_cycle_enabled)
        return;
    // Can only take away what the setup of the interface has granted.
    node.net_cycle_enabled = turns_fit_network_cycle(node, turn_us);
    if (node.net_cycle_enabled)
        set_network_cycle(node, turn_us);
}

} // namespace

// A configured name IF3 and node 5 give "IF3.ST5". The text is returned by value, so a caller must
// keep it while its characters are in use.
log_text station_name(const drive_node& node)
{
    return log_text("%.32s.ST%u", manager_of(node).interfaces.powerlink[node.interface_index].name,
                    node.node);
}

void nc_net_GetPlActionIdentAllNcMod(global_block& manager)
{
    for (drive_node& node : nodes(manager)) {
        if (!is_reachable(node))
            continue;
        const log_text name("PL%u/%u", node.bus, node.node);
        NameQuestion ident{name, 0};
        const Status status =
            node.powerlink->plAction(0, platform::pl_action::get_ident, &ident, sizeof ident);
        if (status != 0)
            node_question_failed(node, name, "plAction(GET_IDENT) (see info)", status,
                                 error::powerlink_ident_failed);
        node.plk_ident = ident.answer;
    }
}

void nc_net_AcycOpenAllNcMod(global_block& manager)
{
    for (drive_node& node : nodes(manager)) {
        // A node whose channel is open is skipped, so a repeated call opens just what is still
        // closed.
        if (!is_reachable(node) || node.node_channel != 0)
            continue;
        if (open_channel(node, log_text("PL%u/%u/253", node.bus, node.node),
                         own_channel_mode(node.interface->protocol_version), node.node_channel))
            continue;
        // Either an earlier node of the bus has shared its channels, or the driver has none to
        // offer.
        if (node.broadcast_channel != 0 || node.no_broadcast)
            continue;
        open_broadcast_channels(node);
        share_broadcast_channels(manager, node);
    }
}

Failed nc_net_properties_NcMod(drive_node& node, nc_err_rec& error)
{
    // Cleared first, so that a node whose driver can't be asked counts as not multiplexed when the
    // timing is set.
    node.multiplexed_station = 0;
    if (!node.multiplex_not_implemented && read_station_flags(node, error))
        return true;
    set_timing(node);
    return false;
}

} // namespace nc_manager
