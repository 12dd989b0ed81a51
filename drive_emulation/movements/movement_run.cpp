/*
 * Keeps the state of a movement in its record and mirrors it in the status bits of the axis.
 * begin_movement installs a state function, and end_movement puts the empty one back.
 * wait_for_position puts a countdown in between, after which state_wait_inpos_fct ends the
 * movement. The bits come from record.owner, so the same code serves an axis and its virtual axis.
 */
#include "movements/movement_run.h"

#include "cam/automat_cycle.h"
#include "error_numbers.h"
#include "parameter_ids.h"
#include "state/axis_state.h"

namespace drive_emulation
{

void begin_movement(pxc_axis& axis, spf_rec& record, uint16_t command, axis_function state_function)
{
    // The automat's own command must leave the automat's status as it is; another command takes
    // the owner out of it.
    if (command != parid::automat_command)
        leave_automat(axis, record);
    record.command = command;
    record.state = profile_state::moving;
    record.state_function = state_function;
    record.movement_active = record.owner.moving;
    record.target_reached = 0;
    record.event.status = 0;
    axis.status_bits = (axis.status_bits & ~record.owner.target_reached) | record.owner.moving;
}

void end_movement(pxc_axis& axis, spf_rec& record, bool target_reached)
{
    leave_automat(axis, record);
    record.state = profile_state::stopped;
    record.state_function = state_stopped_fct;
    record.movement_active = 0;
    // This holds the owner's bit mask rather than 0 or 1, so that it can be ORed into status_bits
    // below once both old bits are cleared.
    record.target_reached = target_reached ? record.owner.target_reached : 0;
    axis.status_bits &= ~(record.owner.moving | record.owner.target_reached);
    axis.status_bits |= record.target_reached;
}

void state_stopped_fct(pxc_axis&) {}

void leave_automat(pxc_axis& axis, const spf_rec& record)
{
    if (record.owner.virtual_axis)
        stop_automat(axis.virtual_axis.cam);
    else
        axis.generator.cam.status &= ~automat_status::active;
}

void wait_for_position(pxc_axis& axis)
{
    set_value_generator& generator = axis.generator;
    generator.profile.state = profile_state::waiting_for_position;
    generator.profile.state_function = state_wait_inpos_fct;
    generator.in_position_countdown = axis.loop.fifo.delayed.delay + generator.in_position_cycles;
}

void state_wait_inpos_fct(pxc_axis& axis)
{
    // The count falls after the comparison, so a countdown of 3 returns three times and the fourth
    // call ends the movement.
    if (axis.generator.in_position_countdown-- > 0)
        return;
    spf_rec& record = axis.generator.profile;
    end_movement(axis, record, is_positioning(record.command));
}

bool runs_on_parameters(const spf_rec& record)
{
    // While one of these commands runs, set_v_override_f and set_a_override_f store a new override
    // but leave the running profile alone.
    switch (record.command) {
    case parid::position_controller_start_cyclic_set_position:
    case parid::start_homing:
    case parid::stop_movement:
    case parid::automat_command: return false;
    default: return record.state != profile_state::stopped;
    }
}

bool is_positioning(uint16_t command)
{
    return command == parid::start_absolute_move || command == parid::start_relative_move;
}

Failed check_wr_move_active(pxc_axis& axis)
{
    return check_move_active(axis) && refuse(error::movement_active);
}

bool check_move_active(const pxc_axis& axis)
{
    return axis.generator.profile.state != profile_state::stopped;
}

Failed sgen_check_controller_cmd_on(pxc_axis& axis)
{
    return (axis.general_status & general_status::HOMING_ACTIVE) != 0 && refuse(error::homing_is_active);
}

} // namespace drive_emulation
