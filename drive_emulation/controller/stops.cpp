#include "controller/stops.h"

#include <algorithm>
#include <cmath>

#include "controller/controller.h"
#include "error_numbers.h"
#include "homing/homing.h"
#include "movements/movement_run.h"
#include "parameters/error_fifo.h"
#include "profile/profile_generator.h"
#include "state/axis_state.h"

namespace drive_emulation
{

namespace
{

constexpr int32_t settle_cycles = 10;

/// Units/s^2 to units per cycle squared.
float per_cycle(float acceleration) { return acceleration * pxc.tc_cycle_time * pxc.tc_cycle_time; }

void mark_moving(pxc_axis& axis)
{
    axis.generator.profile.movement_active = drive_status::MOVING;
    axis.status_bits |= drive_status::MOVING;
}

void mark_standing(pxc_axis& axis)
{
    axis.generator.profile.movement_active = 0;
    axis.status_bits &= ~drive_status::MOVING;
}

void interrupt_movement(pxc_axis& axis, stop_cause cause)
{
    stop_sgen_movement(axis);
    if (cause == stop_cause::drive_event)
        init_abort_drive_event_bit(axis, axis.generator.profile);
}

void hold_generator(pxc_axis& axis)
{
    axis.generator.profile.output_speed = 0;
    axis.generator.profile.output_acceleration = 0;
}

float deceleration_of(const pxc_axis& axis, uint32_t ramp)
{
    const spf_rec& profile = axis.generator.profile;
    const stop_state& stop = axis.controller.stop;
    switch (ramp) {
    case stop_ramp::given: return stop.given_deceleration;
    case stop_ramp::basis:
    case stop_ramp::basis_jolt: return per_cycle(stop.positive ? profile.basis.a2_pos : profile.basis.a2_neg);
    default: return per_cycle(stop.positive ? profile.limits.a2_pos : profile.limits.a2_neg);
    }
}

/// Returns the time in which the deceleration builds up; 0 = it is there at once.
float build_up_time(const pxc_axis& axis, uint32_t ramp)
{
    const float jolt_time = ramp == stop_ramp::quickstop_jolt ? axis.controller.stop.quickstop_jolt_time
                                                              : axis.generator.profile.jolt_time;
    const float half_jolt = jolt_time / 2;
    const bool at_once =
        ramp == stop_ramp::basis || ramp == stop_ramp::limit || half_jolt < pxc.tc_cycle_time;
    return at_once ? 0 : half_jolt;
}

/// Sets how fast the deceleration may change in a cycle.
void start_deceleration(spf_rec& profile, stop_state& stop, float build_up)
{
    float& acceleration = profile.output_acceleration;
    if (build_up > 0) {
        const float share = pxc.tc_cycle_time / (pxc.tc_cycle_time + build_up);
        stop.deceleration_rate = share * std::max(stop.max_deceleration, std::fabs(acceleration));
        return;
    }
    stop.deceleration_rate = stop.max_deceleration;
    // At the rate of a gentle stop a strong acceleration would go on for a long time.
    acceleration = stop.positive ? std::min(acceleration, 0.0F) : std::max(acceleration, 0.0F);
}

void start_profile(pxc_axis& axis, uint32_t ramp, bool off_afterwards)
{
    spf_rec& profile = axis.generator.profile;
    stop_state& stop = axis.controller.stop;
    profile.output_acceleration = std::clamp(profile.output_acceleration, -per_cycle(profile.limits.a2_pos),
                                             per_cycle(profile.limits.a2_neg));
    stop.positive = profile.output_speed >= 0;
    stop.max_deceleration = deceleration_of(axis, ramp);
    start_deceleration(profile, stop, build_up_time(axis, ramp));
    stop.ramp = ramp;
    stop.off_afterwards = off_afterwards;
    stop.settle_cycles = settle_cycles;
    stop.end_cycles = truncate(stop.end_time * pxc.inv_tc_cycle_time);
    stop.previous_speed = axis.loop.actual_speed;
    stop.filtered_acceleration = 0;
    stop.output_ramp = stop.decelerated = stop.finished = false;
    stop.settled = !off_afterwards;
}

/// Follows the deceleration profile; true once the set position stands still.
bool decelerate(pxc_axis& axis)
{
    spf_rec& profile = axis.generator.profile;
    const stop_state& stop = axis.controller.stop;
    const float rate = stop.deceleration_rate;
    const float target = std::clamp(-spf_a_ta2_jolt(profile.output_speed, rate), -stop.max_deceleration,
                                    stop.max_deceleration);
    const float limit = 1.01F * rate;
    const float change =
        std::clamp((stop.positive ? target : -target) - profile.output_acceleration, -limit, limit);
    profile.output_acceleration += change;
    profile.output_speed += profile.output_acceleration;

    const bool moving = stop.positive ? profile.output_speed > epsilon : profile.output_speed < -epsilon;
    if (!moving)
        hold_generator(axis);
    advance(profile.output, profile.output_speed);
    return !moving;
}

bool has_settled(const pxc_axis& axis)
{
    const stop_state& stop = axis.controller.stop;
    const float direction = stop.positive ? 1.0F : -1.0F;
    const bool stands = axis.loop.actual_speed * direction < epsilon;
    const bool slows_no_more = stop.settle_cycles == 0 && stop.filtered_acceleration * direction > -epsilon;
    return stands || slows_no_more;
}

void finish_stop(pxc_axis& axis)
{
    mark_standing(axis);
    if (axis.controller.stop.off_afterwards)
        lreg_controller_off(axis);
    else
        axis.controller.phase = controller_phase::on;
}

} // namespace

void init_emergency_stop(pxc_axis& axis, uint32_t ramp, bool off_afterwards, stop_cause cause)
{
    controller& controller = axis.controller;
    stop_state& stop = controller.stop;
    if (ramp == stop_ramp::power_off && controller.phase != controller_phase::off) {
        init_emergency_ramp(axis, ramp, cause);
        return;
    }
    switch (controller.phase) {
    case controller_phase::off:
        hold_generator(axis);
        stop_sgen_movement(axis);
        return;
    case controller_phase::switching_off: return;
    case controller_phase::switching_on: return init_emergency_ramp(axis, ramp, cause);
    case controller_phase::stopping:
        if (stop.output_ramp)
            return;
        if (stop.ramp == stop_ramp::limit) { // cannot stop faster
            stop.off_afterwards |= off_afterwards;
            return;
        }
        off_afterwards |= stop.off_afterwards;
        break;
    case controller_phase::on: break;
    }
    start_profile(axis, ramp, off_afterwards);
    interrupt_movement(axis, cause);
    mark_moving(axis);
    controller.phase = controller_phase::stopping;
}

void init_emergency_ramp(pxc_axis& axis, uint32_t ramp, stop_cause cause)
{
    controller& controller = axis.controller;
    stop_state& stop = controller.stop;
    if (controller.phase == controller_phase::off)
        return;
    if (ramp == stop_ramp::power_off) {
        ctrl_state_off(axis);
        axis.loop.lag_error = axis.loop.integral = 0;
        hold_generator(axis);
        interrupt_movement(axis, cause);
        controller.phase =
            axis.simulation.only && !stop.finished ? controller_phase::switching_off : controller_phase::off;
        return;
    }
    if (controller.phase == controller_phase::stopping && stop.output_ramp)
        return;
    axis.loop.lag_error = axis.loop.integral = 0;
    hold_generator(axis);
    interrupt_movement(axis, cause);
    mark_moving(axis);
    stop.output_ramp = true;
    stop.finished = false;
    axis.output.ramp_armed = true;
    controller.phase = controller_phase::stopping;
}

void init_emergency_reaction(pxc_axis& axis, uint32_t ramp) { init_emergency_stop(axis, ramp, true); }

bool cyclic_check_limit_switch(pxc_axis& axis)
{
    const float speed = axis.generator.profile.output_speed;
    if (axis.generator.ignore_limit_switches)
        return false;
    if (speed > epsilon && axis.inputs.positive_end)
        write_error_fifo(axis, error::positive_limit_switch_reached);
    else if (speed < -epsilon && axis.inputs.negative_end)
        write_error_fifo(axis, error::negative_limit_switch_reached);
    else
        return false;
    init_emergency_stop(axis, axis.controller.stop.error_ramp, false);
    return true;
}

void stop_sgen_movement(pxc_axis& axis)
{
    end_movement(axis, axis.generator.profile, false);
    axis.generator.profile.event.status = 0;
    stop_refp(axis);
}

void emergency_stop(pxc_axis& axis)
{
    stop_state& stop = axis.controller.stop;
    if (!(axis.status_bits & drive_status::EVENT_STOP) && stop.ramp != stop_ramp::limit)
        cyclic_check_limit_switch(axis);

    const float acceleration = axis.loop.actual_speed - stop.previous_speed;
    stop.previous_speed = axis.loop.actual_speed;
    stop.filtered_acceleration = (acceleration + 10.0F * stop.filtered_acceleration) / 11.0F;
    if (stop.settle_cycles > 0)
        stop.settle_cycles--;

    if (!stop.decelerated) {
        stop.decelerated = decelerate(axis);
        return;
    }
    stop.settled = stop.settled || has_settled(axis);
    if (!stop.settled)
        return;
    if (stop.end_cycles > 0)
        stop.end_cycles--;
    if (stop.end_cycles == 0)
        finish_stop(axis);
}

void EmergencyRampSimulate(pxc_axis& axis)
{
    output_stage& output = axis.output;
    spf_rec& profile = axis.generator.profile;
    if (output.ramp_armed) {
        output.ramp_armed = false;
        output.ramp_speed = axis.loop.set_speed;
        output.ramp_change = output.ramp_speed < 0 ? profile.limits.a2_neg * pxc.tc_cycle_time
                                                   : -profile.limits.a2_pos * pxc.tc_cycle_time;
    }
    output.ramp_speed += output.ramp_change;
    if (output.ramp_speed * output.ramp_change >= 0) { // standstill reached or crossed
        output.ramp_speed = 0;
        output.ramp_armed = true;
        mark_standing(axis);
        ctrl_state_off(axis);
        axis.controller.stop.finished = true;
        axis.controller.phase = controller_phase::off;
    }
    profile.output_speed = output.ramp_speed * pxc.tc_cycle_time;
    advance(profile.output, profile.output_speed);
}

} // namespace drive_emulation
