/*
 * Switches an axis between hardware and simulation by command. Entering saves the stepper's counts
 * and set position and resets encoder 1; leaving puts the saved values back, so the step counter
 * goes on where it stood. simulation.active, which the output functions test, marks the state in
 * both modes, while a non-zero simulation.permanent makes the ordinary on and off commands do
 * nothing.
 */
#include "io/simulation.h"

#include "actions.h"
#include "controller/controller.h"
#include "encoder/encoder.h"
#include "error_numbers.h"
#include "parameter_ids.h"
#include "parameters/error_fifo.h"
#include "state/axis_state.h"

namespace drive_emulation
{

namespace
{

/// Values of the simulation command besides on and off.
constexpr uint32_t permanent1 = 1;
constexpr uint32_t permanent2 = 2;

void leave_simulation(pxc_axis& axis)
{
    simulation_state& simulation = axis.simulation;
    simulation.active = false;
    axis.output.stepper = simulation.stepper;
    axis.output.set_position = simulation.set_position;
    axis.output.step_counter = simulation.step_counter;
    if (axis.interfaces.drive.brake != nullptr)
        axis.brake.output = *axis.interfaces.drive.brake;
    enc_simu_off(axis, axis.encoder[0]);
    if (axis.interfaces.encoder[0].life_sign == nullptr)
        axis.encoder[0].error = axis.encoder[0].not_ready = 0;
    ctrl_enc_chk(axis, true);
    axis.general_status &= ~general_status::SIMULATION;
    axis.status_bits &= ~drive_status::SIMULATION_ON;
}

void enter_simulation(pxc_axis& axis)
{
    // A second entry would overwrite the saved hardware state with simulated values.
    if (axis.simulation.active)
        return;
    axis.simulation.active = true;
    ctrl_init_sim_on(axis);
}

void lreg_wr_cmd_simulation(pxc_axis& axis, const parid_frame* frame)
{
    simulation_state& simulation = axis.simulation;
    switch (frame->u4()) {
    case permanent1:
    case permanent2:
        // No command here sets this back to 0, so the axis then stays in simulation.
        simulation.permanent = frame->u4();
        enter_simulation(axis);
        break;
    case ncSWITCH_ON:
        if (simulation.permanent != 0 || simulation.active)
            break;
        enter_simulation(axis);
        axis.general_status |= general_status::SIMULATION;
        axis.status_bits |= drive_status::SIMULATION_ON;
        break;
    case ncSWITCH_OFF:
        if (simulation.permanent == 0 && simulation.active)
            leave_simulation(axis);
        break;
    default: write_error_resp(error::value_not_allowed);
    }
}

} // namespace

void ctrl_init_sim_on(pxc_axis& axis)
{
    encod_rec& encoder = axis.encoder[0];
    axis.simulation.stepper = axis.output.stepper;
    axis.simulation.set_position = axis.output.set_position;
    axis.simulation.step_counter = axis.output.step_counter;
    // Makes the first simulated cycle count just the steps made from now on, not the whole
    // counter.
    axis.output.last_step_counter = axis.output.step_counter;
    enc_simu_on(encoder);
    ctrl_enc_chk(axis, false);
    // An axis may be simulated because its hardware is missing: that is no error any more.
    withdraw_encoder_errors(axis, encoder.number);
    encoder.last_position_in_revolution = encoder.position_in_revolution;
    // The simulated encoder starts at position zero, so remainders from the hardware must not be
    // carried into it.
    encoder.revolution_units = encoder.revolution_remainder = 0;
    encoder.offset = encoder.position = encoder.filter.output = {};
}

std::span<const parameter_binding> simulation_parameters()
{
    static constexpr parameter_binding rows[] = {
        {parid::simulation_command, no_variable, lreg_wr_cmd_simulation},
    };
    return rows;
}

} // namespace drive_emulation
