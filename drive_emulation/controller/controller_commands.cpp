// Commands that switch the controller on and off.

#include "actions.h"
#include "controller/controller.h"
#include "error_numbers.h"
#include "movements/movement_run.h"
#include "parameter_ids.h"
#include "position_loop/position_loop.h"
#include "state/axis_state.h"

namespace drive_emulation
{

namespace
{

constexpr uint32_t take_actual_position_command = ncCONTROLLER_SPECIAL;

/// Sets an error response and returns true when the controller must not be switched on.
Failed check_controller_cmd_on(pxc_axis& axis)
{
    const digital_inputs& inputs = axis.inputs;
    if (pxc.boot_state != boot_state::operating_system)
        return refuse(error::boot_state_wrong, parid::system_change_boot_state);
    if (inputs.positive_end != 0 && inputs.negative_end != 0 && axis.generator.ignore_limit_switches == 0)
        return refuse(error::both_limit_switches_active);
    if (ctrl_chk_error(axis))
        return refuse(error::drive_not_ready_for_on);
    return sgen_check_controller_cmd_on(axis);
}

Failed check_controller_cmd_off(const pxc_axis& axis)
{
    if (!check_move_active(axis) && axis.controller.phase != controller_phase::stopping)
        return false;
    return refuse(error::off_while_moving);
}

/// One that is being switched off is at rest, too, unless a simulation still slows it down: nobody would repeat a command that it
/// ignored.
bool may_come_on(const pxc_axis& axis)
{
    const controller_phase phase = axis.controller.phase;
    const bool at_rest = !axis.simulation.only || axis.generator.profile.output_speed == 0;
    return phase == controller_phase::off || (phase == controller_phase::switching_off && at_rest);
}

void controller_on(pxc_axis& axis)
{
    if (check_controller_cmd_on(axis) || !may_come_on(axis))
        return;
    ctrl_state_on(axis);
    axis.generator.profile.output_acceleration = 0;
}

void set_position_from_actual(pxc_axis& axis)
{
    if (check_wr_move_active(axis))
        return;
    if (axis.controller.phase == controller_phase::stopping) {
        write_error_resp(error::stop_active);
    } else if (axis.controller.phase != controller_phase::on) {
        write_error_resp(error::controller_not_on);
    } else {
        take_actual_position(axis);
    }
}

void lreg_wr_cmd_controller(pxc_axis& axis, const parid_frame* frame)
{
    switch (frame->u4()) {
    case ncSWITCH_ON: return controller_on(axis);
    case ncSWITCH_OFF:
        if (!check_controller_cmd_off(axis))
            lreg_controller_off(axis);
        return;
    case take_actual_position_command: return set_position_from_actual(axis);
    default: write_error_resp(error::value_not_allowed);
    }
}

void ctrl_wr_cmd_ctrl_off_brake_on(pxc_axis& axis, const parid_frame*) { power_off(axis); }

void ctrl_wr_cmd_err_state_into_fifo(pxc_axis& axis, const parid_frame*) { ctrl_chk_error(axis); }

} // namespace

void power_off(pxc_axis& axis)
{
    spf_rec& profile = axis.generator.profile;
    ctrl_state_off(axis);
    profile.output_speed = profile.output_acceleration = axis.loop.set_speed = 0;
    stop_sgen_movement(axis);
    axis.controller.phase = axis.simulation.only ? controller_phase::switching_off : controller_phase::off;
}

std::span<const parameter_binding> controller_parameters()
{
    static constexpr parameter_binding rows[] = {
        {parid::controller_command, no_variable, lreg_wr_cmd_controller},
        {parid::controller_power_off, no_variable, ctrl_wr_cmd_ctrl_off_brake_on},
        {parid::messages_enter_error_state, no_variable, ctrl_wr_cmd_err_state_into_fifo},
        {parid::controller_state, AXIS(controller.phase), nullptr},
        {parid::status_controller, AXIS(controller.status), nullptr},
        {parid::status_drive_ready, AXIS(controller.drive_ready), nullptr},
        {parid::general_status, AXIS(general_status), nullptr},
    };
    return rows;
}

} // namespace drive_emulation
