/*
 * Chooses the function that carries out a drive command from the state stored in the object, and
 * hands its progress back unchanged. Normal and urgent commands have separate states and entry
 * points, so an object can hold one of each.
 */
#include "core/commands/commands.h"

namespace nc_manager
{

progress command_execute(drive_node& node, nc_object& object)
{
    // Only the state counts: flags and lock are not tested here, so the caller has to pass an
    // object whose command is due.
    switch (object.command_state) {
    case command_state::limits:
    case command_state::controller:
    case command_state::encoder:
    case command_state::digital_inputs:
    case command_state::basis_move:
    case command_state::stop_config:
    // One function serves all these parameter groups and can tell them apart only by what the
    // object holds.
    case command_state::homing: return cmd_init(node, object, on_error::carry_on);
    case command_state::simulation_model: return cmd_simulation_init(node, object);

    case command_state::simulation:
    case command_state::controller_command:
    case command_state::force_inputs:
    case command_state::write_override:
    case command_state::trigger_stop:
    case command_state::error_reaction:
    case command_state::end_autotuning: return cmd_write(node, object);
    case command_state::read_error: return cmd_read(node, object);

    case command_state::start_homing:
    case command_state::start_move: return cmd_move(node, object);
    case command_state::read_homing_results: return cmd_read_homing_status(node, object);

    case command_state::service:
    case command_state::service_text: return cmd_service(node, object);
    case command_state::global_init: return cmd_global_init(node, object);
    case command_state::global_save: return cmd_global_save(node, object);
    case command_state::report_error: return cmd_action_error(node, object);
    case command_state::start_sequence: return cmd_par_sequ_init(node, object);
    case command_state::write_list: return cmd_par_list_init(node, object);
    case command_state::read_list: return cmd_par_list_read(node, object);
    case command_state::controller_init_on: return cmd_contr_init_sw_on(node, object);

    case command_state::setup: return cmd_ax_setup(node, object);
    case command_state::setup_save: return cmd_ax_setup_save(node, object);
    case command_state::setup_state: return cmd_read_pident_state(node, object);
    case command_state::network_coupling: return cmd_drx_par_nw_coupl(node, object);
    case command_state::broadcast_point: return cmd_drx_par_brc_dp(node, object);
    // A state without a case ends at once: the caller sees a finished command although no function
    // has run, so a new state needs a case here.
    default: return finished;
    }
}

progress hprio_command_execute(drive_node& node, nc_object& object)
{
    switch (object.hprio_state) {
    case command_state::stop:
    case command_state::halt:
    case command_state::setup_stop: return hprio_cmd_move_stop(node, object);
    case command_state::live_sign: return hprio_cmd_set_t_nw_ctrl(node, object);
    // Normal states such as start_move end here too, since only the four urgent ones have a case.
    default: return finished;
    }
}

} // namespace nc_manager
