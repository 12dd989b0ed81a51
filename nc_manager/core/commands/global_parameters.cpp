// Commands that deal with all parameters of an axis at once, and with the model of a simulated one.

#include "core/commands/axis_parameters.h"
#include "core/commands/idle_job_step.h"
#include "parameter_ids.h"

#include <iterator>

namespace nc_manager
{
namespace
{

// The model that the simulated motor follows decides which of its parameters the drive has.
bool has_second_mass(const axis_source& source)
{
    // Model 2 has the second mass, 3 the gearbox and 4 both; with any other number neither group
    // is written.
    return source.axis.simulation.model == 2 || source.axis.simulation.model == 4;
}
bool has_gearbox(const axis_source& source)
{
    return source.axis.simulation.model == 3 || source.axis.simulation.model == 4;
}

constexpr axis_parameter additive_load[] = {
    {parid::simulation_additive_load, AXIS_FIELD(simulation.additive_load)}};
constexpr axis_parameter first_mass[] = {
    {parid::simulation_inertia1, AXIS_FIELD(simulation.inertia1)},
    {parid::simulation_static_friction1, AXIS_FIELD(simulation.static_friction1)},
    {parid::simulation_viscous_friction1, AXIS_FIELD(simulation.viscous_friction1)},
};
constexpr axis_parameter second_mass[] = {
    {parid::simulation_inertia2, AXIS_FIELD(simulation.inertia2)},
    {parid::simulation_static_friction2, AXIS_FIELD(simulation.static_friction2)},
    {parid::simulation_viscous_friction2, AXIS_FIELD(simulation.viscous_friction2)},
    {parid::simulation_damping, AXIS_FIELD(simulation.damping)},
    {parid::simulation_stiffness, AXIS_FIELD(simulation.stiffness)},
};
constexpr axis_parameter gearbox[] = {
    {parid::simulation_gearbox_direction, AXIS_FIELD(simulation.gearbox_direction)},
    {parid::simulation_gearbox_input_revs, AXIS_FIELD(simulation.gearbox_input_revs)},
    {parid::simulation_gearbox_output_revs, AXIS_FIELD(simulation.gearbox_output_revs)},
};
constexpr axis_parameter model[] = {{parid::simulation_model, AXIS_FIELD(simulation.model)}};
// A new table has to be added to this check too, or a field whose width does not fit its parameter
// would go unnoticed.
static_assert(widths_fit(additive_load) && widths_fit(first_mass) && widths_fit(second_mass) &&
              widths_fit(gearbox) && widths_fit(model));

// A read asks for all groups, whatever the model: 1 + 3 + 5 + 3 + 1 = 13 entries. A write sends
// only what the model has: model 3 without `also_init` gives the load, three gearbox values and
// the model, 5 entries.
void build_simulation_list(parameter_list& list, nc_object& object)
{
    const uint16_t action = object.command_argument;
    const bool read = action == ncREAD;
    const axis_source source{axis_structure(object), *object.axis_record};
    const auto add = [&](std::span<const axis_parameter> table) {
        if (read)
            add_reads(list, table, axis_structure(object));
        else
            add_writes(list, table, source);
    };
    list.clear();
    add(additive_load);
    // The first mass is written only on request, and not for model 0.
    if (read || ((action & action_flag::also_init) && source.axis.simulation.model != 0))
        add(first_mass);
    if (read || has_second_mass(source))
        add(second_mass);
    if (read || has_gearbox(source))
        add(gearbox);
    add(model);
    // Comes last, so the simulation is switched on with its model and parameters already sent.
    if (action == ncINIT_AND_SWITCH_ON)
        list.add(parid::simulation_command, ncSWITCH_ON);
}

/// In this order: the ranges of later groups depend on the limits.
constexpr uint16_t groups_of_axis[] = {command_state::limits,      command_state::controller,
                                       command_state::encoder,     command_state::digital_inputs,
                                       command_state::stop_config, command_state::homing,
                                       command_state::basis_move};
// A virtual axis gets no controller, encoder, input or homing parameters.
constexpr uint16_t groups_of_virtual_axis[] = {command_state::limits, command_state::stop_config,
                                               command_state::basis_move};

// `command_substep` counts the groups from 1, so it must not be 0 here. For an axis it runs from 1
// to 7, and 8 ends the loop. A group that finishes is followed by the next in the same call.
progress send_all_groups(drive_node& node, nc_object& object)
{
    const std::span<const uint16_t> order = is_axis(object)
                                                ? std::span<const uint16_t>(groups_of_axis)
                                                : std::span<const uint16_t>(groups_of_virtual_axis);
    while (object.command_substep <= order.size()) {
        // `cmd_init` takes the group from `command_state`. The state is put back right after the
        // call, even when busy, so that the next cycle comes back to this command and not to the
        // single group.
        object.command_state = order[object.command_substep - 1];
        const progress group = cmd_init(node, object, on_error::carry_on);
        object.command_state = command_state::global_init;
        if (group == busy)
            return busy;
        // With the library, the first group that leaves an error ends the command. Without it, the
        // remaining groups are still sent.
        if (node.library_present && object.axis_record->command_error)
            return finished;
        ++object.command_substep;
    }
    return finished;
}

} // namespace

progress cmd_simulation_init(drive_node& node, nc_object& object)
{
    parameter_list& list = channel_of(node, object).list;
    // The list is built in the first call only; building it again would throw away the progress of
    // the transfers.
    if (!object.command_step) {
        build_simulation_list(list, object);
        object.command_step = 1;
    }
    const auto execute = object.command_argument == ncREAD ? par_read_execute : par_init_execute;
    if (execute(node, object, list, on_error::stop) == busy)
        return busy;
    // Set after a read as well, and cleared when the list has failed.
    axis_structure(object).simulation.init_done = list.result;
    if (list.result)
        report_command_done(node, object);
    else
        report_command_error(node, object);
    return finished;
}

// Starts in one of two ways, chosen by `command_substep`: 255 loads the data module first, 1 goes
// straight to the groups of the axis structure.
progress cmd_global_init(drive_node& node, nc_object& object)
{
    if (object.command_substep == from_module) {
        switch (run_idle_job(node, object, idle_job::load_init_parameters, &node, &object)) {
        case transfer::waiting: return busy;
        case transfer::failed: object.par_module_part->error = 1; return finished;
        case transfer::done: object.par_module_part->done = 1; break;
        }
        // Without this flag, loading is all that was asked, and nothing is sent to the drive from
        // here.
        if (!(object.command_argument & action_flag::also_init))
            return finished;
        // Must be set before the groups are sent: 255 lies beyond the last group, so the loop
        // would end without sending any.
        object.command_substep = from_axis_structure;
    }
    return send_all_groups(node, object);
}

// Called each cycle until the idle job has ended. Success and failure both finish the command and
// differ only in the flag set in `par_module_part`.
progress cmd_global_save(drive_node& node, nc_object& object)
{
    switch (run_idle_job(node, object, idle_job::save_init_parameters, &node, &object)) {
    case transfer::waiting: return busy;
    case transfer::failed: object.par_module_part->error = 1; break;
    case transfer::done: object.par_module_part->done = 1; break;
    }
    return finished;
}

} // namespace nc_manager
