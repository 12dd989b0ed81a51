/*
 * Fills the table of driver functions, then takes one interface at a time through its start. The
 * driver's functions must be found first, because everything after that calls through the
 * manager's table. For an interface, the answers of the driver come first, since the choice of the
 * task for the network cycle and the binding of the nodes use its cycle time. Only then does the
 * code wait for cyclic operation, set up the broadcast record and trace the result. Interfaces
 * with nothing but simulated nodes skip the driver altogether.
 */
#include "network/interfaces/interface_setup.h"

#include "core/channels/net_phase.h"
#include "core/runtime/platform_functions.h"
#include "core/state/logbook_entries.h"
#include "core/state/network_trace.h"
#include "core/state/participation.h"
#include "error_numbers.h"
#include "kernel.h"
#include "network/drive_access/drive_waits.h"
#include "network/interfaces/broadcast_channel.h"
#include "network/interfaces/cycle_ratio.h"
#include "network/interfaces/old_driver.h"
#include "network/interfaces/task_class_functions.h"

#include <algorithm>
#include <cstring>

namespace nc_manager
{
namespace
{

// 10 s, counted from the last time the interface was seen starting.
constexpr uint32_t interface_limit_us = 10000000;

// Pairs the name under which a function is looked up with its place in the table.
struct driver_function
{
    const char* name;
    size_t offset;
};

// The member's own name becomes the name to look up, so a member of the table must be called
// exactly like the driver's function. A further function needs a member and an entry in the list
// below.
#define DRIVER_FUNCTION(function)                                                                            \
    driver_function { #function, offsetof(nc_plk_fkt_tab, function) }
constexpr driver_function driver_functions[] = {
    DRIVER_FUNCTION(plConfig),    DRIVER_FUNCTION(plCECreate), DRIVER_FUNCTION(plCEDelete),
    DRIVER_FUNCTION(plState),     DRIVER_FUNCTION(plAction),   DRIVER_FUNCTION(plAcycOpen),
    DRIVER_FUNCTION(plAcycClose), DRIVER_FUNCTION(plAcycRead), DRIVER_FUNCTION(plAcycInvite),
    DRIVER_FUNCTION(plAcycWrite),
};
#undef DRIVER_FUNCTION

bool is_node_of(const drive_node& node, uint8_t interface_index)
{
    return node.network_kind == powerlink_kind && node.interface_index == interface_index;
}

// Returns null when no node is on the interface.
drive_node* first_node_of(const global_block& manager, uint8_t interface_index)
{
    for (drive_node& node : nodes(manager))
        if (is_node_of(node, interface_index))
            return &node;
    return nullptr;
}

/// Returns false for an interface without nodes: that is an error of the configuration.
bool has_only_simulated_nodes(const global_block& manager, uint8_t interface_index)
{
    bool simulated = false;
    for (const drive_node& node : nodes(manager)) {
        if (!is_node_of(node, interface_index))
            continue;
        // A single node that isn't simulated settles it; nodes of other interfaces don't count.
        if (node.virtual_kind != virtual_drive::simulated)
            return false;
        simulated = true;
    }
    return simulated;
}

/// Returns true when the configured task class is none in which the library's cyclic data can be handled.
bool trace_configuration(global_block& manager, const drive_node& node, const nc_cfg_plk_if& configuration)
{
    // Traced before the check, so that the trace shows a rejected task class too. The init record
    // gets the highest permitted class, not the configured one.
    write_info_net_trace_pardat1B(node, trace_scope::interface, 0, 0, trace_info::cyclic_data_class,
                                  configuration.task_class);
    if (configuration.task_class > highest_network_class) {
        manager.init_record = {0, error::plcopen_task_class_invalid, highest_network_class};
        return true;
    }
    write_info_net_trace_pardat1B(node, trace_scope::interface, 0, 0, trace_info::extended_coupling,
                                  configuration.extended_coupling);
    return false;
}

/// Questions about one interface; the first that fails gives the manager's init record.
class interface_questions
{
public:
    // Only the pointer to the name is kept, so the text must outlive this object.
    interface_questions(global_block& manager, const char* interface_name)
        : manager_(manager), interface_name_(interface_name)
    {}

    /// Returns true when it has failed.
    bool ask(uint32_t ident, uint32_t code, const char* code_name, void* buffer, uint32_t size,
             uint16_t error)
    {
        return fails(manager_.powerlink.plAction(ident, code, buffer, size), code_name, error);
    }

    /// An older driver that doesn't know the question leaves `value` as it is.
    bool ask_if_known(uint32_t ident, uint32_t code, const char* code_name, uint32_t& value, uint16_t error,
                      bool& unknown)
    {
        // The answer goes to a local variable first, so that the caller's default survives when
        // the driver doesn't know the question. That case is no failure; `unknown` tells the
        // caller of it.
        uint32_t answer = 0;
        const Status status = manager_.powerlink.plAction(ident, code, &answer, sizeof answer);
        unknown = status == platform::status::not_implemented;
        if (unknown)
            return false;
        value = answer;
        return fails(status, code_name, error);
    }

private:
    bool fails(Status status, const char* code_name, uint16_t error)
    {
        if (status == 0)
            return false;
        log_error(interface_name_);
        log_error(log_text("plAction(%s) (see info)", code_name), status);
        manager_.init_record = {0, error, status};
        return true;
    }

    global_block& manager_;
    const char* interface_name_;
};

/// What the driver says about the interface.
struct interface_answers
{
    // The driver's handle for the interface, needed for its state and for further questions.
    uint32_t ident;
    // Handed on to the nodes, which then aren't asked for their station flags.
    bool multiplex_unknown;
};

// Each answer leads to the next question: the device name gives the bus number, the bus number a
// name such as "PL3", that name the ident, and the ident the parameters.
bool ask_for_interface(global_block& manager, const char* name, nc_plk_if_info& interface,
                       interface_answers& answers)
{
    namespace code = platform::pl_action;
    interface_questions driver(manager, name);
    NameQuestion bus{name, 0};
    if (driver.ask(0, code::device_to_bus_number, "DEV_TO_BUS_NR", &bus, sizeof bus,
                   error::powerlink_bus_number_failed))
        return true;
    const log_text bus_name("PL%u", bus.answer);
    NameQuestion ident{bus_name, 0};
    InterfaceParameters parameters{};
    if (driver.ask(0, code::get_ident, "GET_IDENT", &ident, sizeof ident, error::powerlink_ident_failed) ||
        driver.ask(ident.answer, code::get_interface_parameters, "GET_IF_PARAMETERS", &parameters,
                   sizeof parameters, error::powerlink_interface_parameters_failed))
        return true;

    // Defaults for a driver that doesn't know the next two questions: a prescale of 1 makes a
    // multiplexed turn as long as one network cycle, and version 1 selects the channel modes of
    // the old driver.
    interface.prescale = 1;
    interface.protocol_version = 1;
    bool version_unknown;
    if (driver.ask_if_known(ident.answer, code::get_prescale, "GET_IF_MUXPRESCALE", interface.prescale,
                            error::powerlink_mux_prescale_failed, answers.multiplex_unknown))
        return true;
    if (answers.multiplex_unknown)
        log_old_driver("'Multiplexed' not implemented", "Powerlink Library Info:", bus.answer);
    // Whether the version is unknown needs no further handling, as the default then stands.
    if (driver.ask_if_known(ident.answer, code::get_protocol_version, "GET_PROTOCOL_VERSION",
                            interface.protocol_version, error::powerlink_protocol_version_failed,
                            version_unknown))
        return true;

    answers.ident = ident.answer;
    interface.bus = bus.answer;
    interface.cycle_us = parameters.cycle_us;
    interface.second_cycle_us = parameters.second_cycle_us;
    interface.output_task_class = parameters.output_task_class;
    return false;
}

// Grows with the square of the cycle time until the factor reaches its limit of 256 at 5120 us,
// and linearly from there. A cycle of 2000 us gives 100 * 2 * 2000 + 400000 = 800000 us; one of
// 10000 us gives 256 * 2 * 10000 + 400000 = 5520000 us.
uint32_t acyclic_timeout(uint32_t cycle_us) { return std::min(cycle_us / 20, 256u) * 2 * cycle_us + 400000; }

void bind_nodes(global_block& manager, nc_plk_if_info& interface, bool multiplex_unknown)
{
    for (drive_node& node : nodes(manager)) {
        if (!is_node_of(node, interface.interface_index))
            continue;
        node.bus = interface.bus;
        // A virtual node gets its bus number but no interface, so code that follows
        // `node.interface` must leave such nodes out first.
        if (is_virtual(node))
            continue;
        node.interface = &interface;
        node.broadcast = &manager.network_coupling.powerlink[interface.interface_index];
        node.acyclic_timeout_us = acyclic_timeout(interface.cycle_us);
        node.multiplex_not_implemented = multiplex_unknown;
    }
}

// The result is true in each case, so that a caller can report and return in one statement.
bool interface_failed(global_block& manager, const char* name, const char* text, uint16_t error,
                      uint32_t info = 0)
{
    log_error(name);
    log_error(text, info);
    manager.init_record = {0, error, info};
    return true;
}

/// Returns true when the interface doesn't get into operation.
bool wait_for_interface(global_block& manager, const char* name, uint32_t ident)
{
    const uint32_t first_look = RtkReadUsecCounter();
    // Two times are kept: `start` moves on while the interface reports that it is starting,
    // `first_look` stays. The first limits the time without progress, the second the whole wait,
    // so an interface that starts forever is given up as well.
    uint32_t start = first_look;
    for (;;) {
        const uint32_t state = manager.powerlink.plState(ident);
        const uint32_t now = RtkReadUsecCounter();
        switch (state) {
        case plk_state::cyclic: return false;
        case plk_state::missing:
            return interface_failed(manager, name, "PlkIf not existing",
                                    error::powerlink_interface_not_available);
        case plk_state::fatal_error:
            return interface_failed(manager, name, "Fatal PlkIf Error", error::powerlink_interface_fatal);
        case plk_state::wrong_ident:
            return interface_failed(manager, name, "PlkIf Wrong Ident (see info)",
                                    error::powerlink_ident_wrong, ident);
        case plk_state::starting: start = now; break;
        default: break;
        }
        // Unsigned differences stay right when the microsecond counter wraps around between two
        // looks.
        if (now - start > interface_limit_us || now - first_look > plk_state::longest_start_us)
            return interface_failed(manager, name, "PlkIf Timeout", error::powerlink_interface_timeout);
        // The state is looked at about once a second, so a timeout can be noticed that much late.
        nc_sleep_seconds(1);
    }
}

bool report_interface_without_nodes(global_block& manager, const char* name, uint8_t interface_index)
{
    log_error("POWERLINK interface in Drx40cfg", interface_index);
    log_error(name);
    log_error("No drive node defined");
    write_global_ncman_err_net_trace(manager, {0, error::powerlink_interface_without_axis, interface_index});
    return true;
}

void trace_interface(const global_block& manager, const drive_node& node, const nc_plk_if_info& interface,
                     uint32_t ident)
{
    const auto trace = [&](uint16_t info, uint32_t value) {
        write_info_net_trace_pardat4B(node, trace_scope::interface, 0, 0, info, value);
    };
    trace(trace_info::protocol_version, interface.protocol_version);
    uint32_t value = 0;
    // A question that fails or gives 0 is left out of the trace without an error, because nothing
    // else depends on the value.
    if (manager.powerlink.plAction(ident, platform::pl_action::get_interface_value, &value, sizeof value) ==
            0 &&
        value != 0)
        trace(trace_info::interface_value, value);
    trace(trace_info::interface_cycle, interface.cycle_us);
    trace(trace_info::multiplex_prescale, interface.prescale);
}

// Network cycle.

/// The task that handles the network cycle of an interface.
struct network_cycle_handler
{
    uint8_t task_class; ///< 0 = the task on the I/O system
    uint32_t cycle_us;
    const char* name;
};

// With an output class of 0, the NC task class can do the work only if its cycle equals that of
// the interface, no tolerance is set and the mode isn't 1.
bool runs_in_nc_cycle(const global_block& manager, const nc_plk_if_info& interface)
{
    return manager.nc_cycle_us == interface.cycle_us && manager.nc_tolerance_us == 0 &&
           manager.network_cycle.mode != 1;
}

network_cycle_handler handler_of(global_block& manager, const nc_plk_if_info& interface,
                                 uint32_t class_cycle_us)
{
    // The NC task class comes first, then another output class, and the task on the I/O system
    // takes the rest. With output class 0, an interface cycle of 400 us and an NC cycle of 800 us,
    // that last task is chosen with its tick as the cycle.
    const uint8_t output_class = interface.output_task_class;
    if (output_class == manager.nc_task_class || (output_class == 0 && runs_in_nc_cycle(manager, interface)))
        return {manager.nc_task_class, manager.nc_cycle_us, manager.cyclic_task.name};
    // Task classes count from 1 and the array from 0, hence the subtraction; class 0 can't get
    // here.
    if (output_class != 0)
        return {output_class, class_cycle_us, manager.class_task[output_class - 1].task.name};
    return {0, manager.network_cycle.tick_us, manager.network_cycle_task.name};
}

} // namespace

Failed nc_net_read_plk_fkt(global_block& manager)
{
    for (const driver_function& function : driver_functions) {
        // The table is filled through byte offsets, so each slot must have the size of a function
        // pointer.
        void* slot = reinterpret_cast<uint8_t*>(&manager.powerlink) + function.offset;
        if (get_p_global_function(function.name, slot, when_missing::log_error))
            return true;
    }
    // The nodes share the manager's table and own no copy of it.
    for (drive_node& node : nodes(manager))
        node.powerlink = &manager.powerlink;
    return false;
}

Failed nc_net_if_init(global_block& manager, uint8_t interface_index)
{
    const nc_cfg_plk_if& configuration = manager.interfaces.powerlink[interface_index];
    const log_text name("%.32s", configuration.name);
    nc_bcast_if& broadcast = manager.network_coupling.powerlink[interface_index];
    // Counted for each interface, also for one that leaves early below.
    broadcast.number = ++manager.network_coupling.record_count;
    // The first node can't be null here: the condition holds only when at least one node was
    // found. The driver is never asked for such an interface.
    if (has_only_simulated_nodes(manager, interface_index))
        return trace_configuration(manager, *first_node_of(manager, interface_index), configuration);
    // An interface whose name starts with "PXC." is done without any question to the driver, and
    // that counts as success.
    if (std::strncmp(name, "PXC.", 4) == 0)
        return false;

    nc_plk_if_info& interface = manager.network_coupling.interfaces[interface_index];
    interface.interface_index = interface_index;
    interface_answers answers{};
    if (ask_for_interface(manager, name, interface, answers))
        return true;
    // Set once the answers are complete, though the interface may still fail to become cyclic.
    interface.valid = 1;
    // Needs the cycle time and output class that the driver has just given.
    if (nc_net_if_init_nc_net_cyc(manager, interface, name))
        return true;
    bind_nodes(manager, interface, answers.multiplex_unknown);
    if (wait_for_interface(manager, name, answers.ident))
        return true;
    // An interface without nodes isn't taken for a simulated one, so it has been brought up before
    // its missing nodes are reported. The traces below need a node to write to.
    const drive_node* first = first_node_of(manager, interface_index);
    if (!first)
        return report_interface_without_nodes(manager, name, interface_index);

    broadcast.cycle_us = interface.cycle_us;
    broadcast.extended = configuration.extended_coupling;
    nc_plk_if_init_MN_PRes(manager, interface_index);
    copy_MN_PRes_init_error_to_lower_levels(broadcast);
    trace_interface(manager, *first, interface, answers.ident);
    return trace_configuration(manager, *first, configuration);
}

Failed nc_net_if_init_nc_net_cyc(global_block& manager, nc_plk_if_info& interface, const char* interface_name)
{
    // Nothing to decide, and the nodes stay without a network cycle.
    if (!manager.network_cycle.enabled)
        return false;
    const uint8_t output_class = interface.output_task_class;
    // The output class may be the NC task class or one with a lower number; class 0 passes as
    // well.
    if (output_class > manager.nc_task_class) {
        log_error(log_text("%s: Output cycle task class (Cyclic #%d) > NC manager task class (Cyclic #%u)",
                           interface_name, output_class, manager.nc_task_class));
        manager.init_record = {0, error::output_trigger_task_class_invalid, manager.nc_task_class};
        return true;
    }
    uint32_t class_cycle_us = 0;
    // Class 0 has no cycle to ask for. The value then stays 0, and handler_of doesn't use it in
    // that case.
    if (const Status status = output_class ? GetTaskclassCycleTime(output_class, &class_cycle_us) : 0) {
        log_error(log_text("%s: GetTaskclassCycleTime() for output cycle task class (Cyclic #%d): Error=%d",
                           interface_name, output_class, static_cast<int>(status)));
        manager.init_record = {0, error::task_class_cycle_unreadable, status};
        return true;
    }

    const network_cycle_handler handler = handler_of(manager, interface, class_cycle_us);
    // Marks the other classes that have to do this work: class 2 sets bit 2, the value 4, and bit
    // 0 stands for the task on the I/O system. The NC task class is left out of the mask.
    if (handler.task_class != manager.nc_task_class)
        manager.network_cycle.task_mask |= 1u << handler.task_class;
    if (output_class)
        log_information(log_text("%s: NetCyc handled by '%s' (output cycle task class: 'Cyclic #%d')",
                                 interface_name, handler.name, output_class));
    else
        log_information(log_text("%s: NetCyc handled by '%s'", interface_name, handler.name));

    const bool fits = has_integral_ratio(interface.cycle_us, handler.cycle_us);
    // A cycle that doesn't fit fails neither the interface nor the start. Its nodes get an error
    // each and aren't enabled, and `network_cycle_us` isn't set; code may use that value only for
    // enabled nodes.
    if (fits) {
        interface.network_cycle_us = handler.cycle_us;
    } else {
        log_warning(log_text("%s: No integral ratio between PlkCycle=%u and NetCycCycle=%u", interface_name,
                             interface.cycle_us, handler.cycle_us));
        log_warning(log_text("%s: NetCyc is disabled for this network interface", interface_name));
    }
    for (drive_node& node : nodes(manager)) {
        if (!is_node_of(node, interface.interface_index))
            continue;
        if (fits) {
            node.net_cycle_enabled = 1;
            node.net_cycle_task_class = handler.task_class;
        } else {
            enter_node_error(node, error::cycle_ratio_not_integral, handler.cycle_us);
        }
    }
    return false;
}

} // namespace nc_manager
