// The axis cycle functions: what the controller does in each of its phases.

#include "brake/holding_brake.h"
#include "controller/controller.h"
#include "error_numbers.h"
#include "parameters/error_fifo.h"
#include "position_loop/position_loop.h"
#include "state/axis_state.h"

namespace drive_emulation
{

namespace
{

void set_enable_output(pxc_axis& axis, uint8_t value)
{
    pxc_didoif_pv* outputs = axis.interfaces.digital_io.variable;
    if (outputs != nullptr && !axis.simulation.active)
        outputs->enable = value;
}

/// The interfaces have to work while the controller is on.
void supervise_interfaces(pxc_axis& axis, bool on)
{
    axis.interfaces.drive.supervised = on;
    axis.interfaces.trigger[0].supervised = on;
    axis.interfaces.trigger[1].supervised = on;
    axis.interfaces.digital_io.supervised = on;
}

void switched_on(pxc_axis& axis)
{
    axis.controller.phase = controller_phase::on;
    axis.controller.status = drive_status::CONTROLLER_ON;
}

void switched_off(pxc_axis& axis)
{
    ctrl_state_off(axis);
    axis.controller.phase = controller_phase::off;
}

/// An axis that cannot follow its set position stops on the output stage's ramp. All phases share this one function, so the
/// compiler can put the loop into it.
[[gnu::noinline]] void control_position(pxc_axis& axis)
{
    if (!lreg_cycle_loop_active(axis))
        init_emergency_ramp(axis, axis.controller.stop.error_ramp);
}

/// The axis follows its actual position; the output holds.
void follow_actual_position(pxc_axis& axis)
{
    copy_act_to_set(axis);
    axis.output.speed_set_value = axis.output.cycle_distance = 0;
    axis.output.write_output(axis);
}

// --- Real drive interfaces ---

void switch_off(pxc_axis& axis)
{
    const controller& controller = axis.controller;
    const bool ends = !wait_brake_on(axis);
    if (ends || controller.stop.output_ramp || controller.on_step == switch_on_step::power_stage)
        follow_actual_position(axis);
    else
        control_position(axis);
    if (ends)
        switched_off(axis);
}

void stop(pxc_axis& axis)
{
    if (!axis.controller.stop.output_ramp) {
        emergency_stop(axis);
        control_position(axis);
        return;
    }
    axis.output.emergency_ramp(axis);
    axis.output.write_output(axis);
    copy_act_to_set(axis);
}

struct power_stage_state
{
    bool drive_ok;
    bool drive_ready;

    bool ready() const { return drive_ok && drive_ready; }
};

power_stage_state power_stage(const pxc_axis& axis)
{
    if (axis.simulation.active)
        return {true, true};
    const pxc_didoif_pv* inputs = axis.interfaces.digital_io.variable;
    return {*axis.interfaces.drive.drive_ok != 0, inputs != nullptr && inputs->drive_ready != 0};
}

void wait_for_power_stage(pxc_axis& axis)
{
    controller& controller = axis.controller;
    const power_stage_state state = power_stage(axis);
    follow_actual_position(axis);
    if (state.ready()) {
        if (check_stopping_errors(axis)) { // they have come during the wait
            lreg_controller_off(axis);
            return;
        }
        brake_off(axis);
        take_actual_position(axis);
        controller.on_step = switch_on_step::brake_release;
    } else if (controller.switch_on_cycles == 0) {
        if (!state.drive_ok)
            write_error_fifo(axis, error::drive_not_ok);
        if (!state.drive_ready)
            write_error_fifo(axis, error::power_stage_not_ready);
        lreg_controller_off(axis);
        if (!wait_brake_on(axis))
            switched_off(axis);
    }
}

void switch_on(pxc_axis& axis)
{
    controller& controller = axis.controller;
    // Also while the brake opens: a power stage that comes and goes gets no more time.
    if (controller.switch_on_cycles > 0)
        controller.switch_on_cycles--;
    if (controller.on_step == switch_on_step::brake_release && !power_stage(axis).ready()) {
        brake_on(axis); // until the power stage holds the load again
        controller.on_step = switch_on_step::power_stage;
    }
    if (controller.on_step == switch_on_step::power_stage) {
        wait_for_power_stage(axis);
        return;
    }
    control_position(axis);
    // A lag error in this very cycle has already started a stop.
    if (controller.phase == controller_phase::switching_on && !wait_brake_off(axis))
        switched_on(axis);
}

/// A simulated drive is where its set position is.
void follow_set_position(pxc_axis& axis)
{
    const spf_rec& profile = axis.generator.profile;
    position_loop& loop = axis.loop;
    loop.set_speed = loop.actual_speed = profile.output_speed * pxc.inv_tc_cycle_time;
    loop.set_position = loop.actual_position = axis.encoder[0].position = profile.output;
}

} // namespace

void pxc_lreg_std_cycle(pxc_axis& axis)
{
    switch (axis.controller.phase) {
    case controller_phase::off: return follow_actual_position(axis);
    case controller_phase::switching_off: return switch_off(axis);
    case controller_phase::stopping: return stop(axis);
    case controller_phase::switching_on: return switch_on(axis);
    case controller_phase::on: return control_position(axis);
    }
}

void pxc_lreg_simulation_cycle(pxc_axis& axis)
{
    stop_state& stop = axis.controller.stop;
    switch (axis.controller.phase) {
    case controller_phase::off: return;
    case controller_phase::switching_off:
        if (stop.finished)
            switched_off(axis);
        else
            EmergencyRampSimulate(axis);
        break;
    case controller_phase::stopping:
        if (stop.output_ramp)
            EmergencyRampSimulate(axis);
        else
            emergency_stop(axis);
        break;
    case controller_phase::switching_on: switched_on(axis); break;
    case controller_phase::on: break;
    }
    follow_set_position(axis);
}

void ctrl_state_on(pxc_axis& axis)
{
    constexpr float power_stage_time_out = 3.0F; // s
    controller& controller = axis.controller;
    controller.switch_on_cycles = truncate(power_stage_time_out * pxc.inv_tc_cycle_time);
    controller.on_step = switch_on_step::power_stage;
    controller.phase = controller_phase::switching_on;
    controller.status = 0;
    controller.stop.output_ramp = controller.stop.finished = false;
    set_enable_output(axis, 1);
    if (!axis.simulation.active)
        supervise_interfaces(axis, true);
}

void ctrl_state_off(pxc_axis& axis)
{
    set_enable_output(axis, 0);
    axis.controller.status = 0;
    axis.status_bits &= ~drive_status::LAG_WARNING;
    supervise_interfaces(axis, false);
    brake_on(axis);
}

void lreg_controller_off(pxc_axis& axis)
{
    axis.controller.stop.output_ramp = false;
    brake_on(axis);
    if (axis.controller.phase != controller_phase::off)
        axis.controller.phase = controller_phase::switching_off;
}

} // namespace drive_emulation
