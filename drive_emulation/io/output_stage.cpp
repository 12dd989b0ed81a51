#include "io/output_stage.h"

#include <algorithm>
#include <cmath>

#include "axis_state.h"
#include "error_numbers.h"
#include "parameter_ids.h"
#include "position_loop/actual_position.h"

namespace drive_emulation
{

namespace
{

constexpr int32_t largest_output = 32767;
constexpr uint32_t largest_u4 = 0x7FFFFFFF;

int32_t round_half_away(float value) { return truncate(value < 0 ? value - 0.5F : value + 0.5F); }

// --- Inputs ---

void read_dig_input(pxc_axis& axis)
{
    static constexpr pxc_didoif_pv all_off{};
    const pxc_didoif_pv* bound = axis.interfaces.digital_io.variable;
    const pxc_didoif_pv& switches = bound != nullptr ? *bound : all_off;
    digital_inputs& inputs = axis.inputs;
    const uint32_t reference_before = inputs.reference_switch;
    follow_input(axis, switches.reference_switch, input_bit::reference_switch, inputs.reference_switch);
    stamp_reference_switch(axis, reference_before);
    follow_input(axis, switches.positive_limit, input_bit::positive_end, inputs.positive_end);
    follow_input(axis, switches.negative_limit, input_bit::negative_end, inputs.negative_end);

    inputs.drive_input = *axis.interfaces.drive.drive_input != 0 ? input_bit::drive_input : 0;
    axis.status_bits = (axis.status_bits & ~input_bit::drive_input) | inputs.drive_input;
}

void read_encoder(pxc_axis& axis, encod_rec& encoder)
{
    encoder.mark_seen = encoder.mark_counter != encoder.mark_acknowledged;
    encoder.mark_acknowledged = encoder.mark_counter;
    if (encoder_ready(encoder))
        read_act_position(axis, encoder);
}

// --- Stepper ---

/// One motor revolution forward or back.
void step_revolution(output_stage& output, int32_t direction)
{
    stepper_position& stepper = output.stepper;
    const auto revolutions = static_cast<int32_t>(output.motor_revolutions);
    stepper.steps += direction * static_cast<int32_t>(output.steps_per_revolution);
    stepper.output.units += direction * output.whole_units_per_revolution;
    stepper.remainder += direction * output.units_remainder;
    if (stepper.remainder >= revolutions) {
        stepper.remainder -= revolutions;
        stepper.output.units++;
    } else if (stepper.remainder < 0) {
        stepper.remainder += revolutions;
        stepper.output.units--;
    }
    stepper.output.fraction = static_cast<float>(stepper.remainder) / static_cast<float>(revolutions);
}

/// Way from the last full revolution to the set position. At most one revolution is made in a cycle: a stepper
/// that has to go further catches up in the following cycles.
float way_in_revolution(output_stage& output)
{
    const float revolution = output.units_per_revolution;
    float way = distance(output.stepper.output, output.set_position);
    if (way >= revolution) {
        step_revolution(output, 1);
        way -= revolution;
    } else if (way < 0) {
        step_revolution(output, -1);
        way += revolution;
    }
    return way >= 0 && way < revolution ? way : 0;
}

struct stepper_outputs
{
    uint8_t boost;
    uint8_t standstill;
};

stepper_outputs enter(output_stage& output, stepper_phase phase)
{
    output.phase = phase;
    switch (phase) {
    case stepper_phase::standstill: return {0, 1};
    case stepper_phase::accelerating: return {1, 0};
    default: return {0, 0};
    }
}

/// More current while the motor accelerates, less while it stands still.
stepper_outputs follow_motion(output_stage& output)
{
    const bool moving = std::fabs(output.cycle_distance) > output.standstill_distance;
    const bool accelerating = output.distance_change > output.boost_change;
    switch (output.phase) {
    case stepper_phase::standstill:
        return enter(output, moving ? stepper_phase::accelerating : stepper_phase::standstill);
    case stepper_phase::moving:
        if (accelerating)
            return enter(output, stepper_phase::accelerating);
        return enter(output, moving ? stepper_phase::moving : stepper_phase::standstill);
    case stepper_phase::accelerating:
        if (!accelerating)
            output.phase = stepper_phase::leaving_boost;
        return {1, 0};
    case stepper_phase::leaving_boost:
        if (accelerating)
            return enter(output, stepper_phase::accelerating);
        return enter(output, moving ? stepper_phase::moving : stepper_phase::standstill);
    }
    return enter(output, stepper_phase::standstill);
}

void write_steps(const pxc_axis& axis, int32_t steps)
{
    const pxc_drvif_rec& drive = axis.interfaces.drive;
    if (drive.type == ncPXC_SM32 || drive.type == ncPXC_SM32_PCTRL)
        *static_cast<int32_t*>(drive.set_value) = steps;
    else
        *static_cast<int16_t*>(drive.set_value) = static_cast<int16_t>(steps);
}

// --- Emergency ramps ---

/// Standstill: the brake engages and the controller switches off.
void finish_ramp(pxc_axis& axis)
{
    axis.generator.profile.movement_active = 0;
    axis.status_bits &= ~(drive_status::MOVING | drive_status::LAG_WARNING);
    axis.output.ramp_armed = true;
    brake_on(axis);
    axis.controller.phase = controller_phase::switching_off;
}

float limit_deceleration(const pxc_axis& axis, bool positive)
{
    const move_para& limits = axis.generator.profile.limits;
    return positive ? limits.a2_pos : limits.a2_neg;
}

} // namespace

void ReadInput(pxc_axis& axis)
{
    if (axis.interfaces.drive.type == ncPXC_SIM)
        return;
    read_dig_input(axis);
    read_encoder(axis, axis.encoder[0]);
    if (axis.encoder[1].present)
        read_encoder(axis, axis.encoder[1]);

    position_loop& loop = axis.loop;
    const axis_position actual = loop.actual_source.value();
    loop.actual_speed = distance(loop.actual_position, actual) * pxc.inv_tc_cycle_time;
    loop.actual_position = actual;
}

void WriteOutputServo(pxc_axis& axis)
{
    output_stage& output = axis.output;
    output.servo_output = std::clamp(round_half_away(output.speed_set_value * output.servo_scale),
                                     -largest_output, largest_output);
    if (axis.simulation.active) {
        simulate_pos(axis, static_cast<float>(output.servo_output) * pxc.tc_cycle_time / output.servo_scale);
        return;
    }
    *static_cast<int16_t*>(axis.interfaces.drive.set_value) =
        static_cast<int16_t>(output.servo_output * output.rotation * axis.encoder[0].count_direction);
}

void WriteOutputSm(pxc_axis& axis)
{
    output_stage& output = axis.output;
    const float way = way_in_revolution(output);
    output.step_counter = output.stepper.steps + truncate(way * output.steps_per_unit);
    output.distance_change = std::fabs(output.cycle_distance) - std::fabs(output.previous_distance);
    output.previous_distance = output.cycle_distance;

    if (axis.simulation.active) {
        const int32_t steps = output.step_counter - output.last_step_counter;
        output.last_step_counter = output.step_counter;
        simulate_pos(axis, static_cast<float>(steps) / output.steps_per_unit);
        return;
    }
    write_steps(axis, output.rotation * axis.encoder[0].count_direction * output.step_counter);
    const stepper_outputs outputs = follow_motion(output);
    *axis.interfaces.drive.boost = outputs.boost;
    *axis.interfaces.drive.standstill = outputs.standstill;
}

void WriteOutputSmOhneOffset(pxc_axis& axis)
{
    output_stage& output = axis.output;
    if (output.scaling_seen != output.scaling_changes ||
        output.encoder_scaling_seen != axis.encoder[0].scaling_changes) {
        output.scaling_seen = output.scaling_changes;
        output.encoder_scaling_seen = axis.encoder[0].scaling_changes;
        const float way = distance(*output.offset_source, axis.loop.actual_position);
        const int32_t turns = truncate(way / static_cast<float>(output.load_units));
        output.stepper.output = {turns * static_cast<int32_t>(output.load_units), 0};
        output.stepper.remainder = 0;
        output.stepper.steps =
            turns * static_cast<int32_t>(output.steps_per_revolution * output.motor_revolutions);
    }
    const controller& controller = axis.controller;
    if (controller.phase == controller_phase::off || (controller.phase == controller_phase::switching_on &&
                                                      controller.on_step == switch_on_step::power_stage))
        output.set_position = axis.generator.profile.output - *output.offset_source;
    WriteOutputSm(axis);
}

void EmergencyRampServo(pxc_axis& axis)
{
    output_stage& output = axis.output;
    if (output.servo_output == 0) {
        output.speed_set_value = 0;
        finish_ramp(axis);
        return;
    }
    if (output.ramp_armed) {
        output.ramp_armed = false;
        const float deceleration = limit_deceleration(axis, output.servo_output > 0);
        output.servo_ramp_step = std::max(truncate(deceleration * pxc.tc_cycle_time * output.servo_scale), 1);
    }
    const int32_t magnitude = std::max(std::abs(output.servo_output) - output.servo_ramp_step, 0);
    output.servo_output = output.servo_output > 0 ? magnitude : -magnitude;
    output.speed_set_value = static_cast<float>(output.servo_output) / output.servo_scale;
}

void EmergencyRampSm(pxc_axis& axis)
{
    output_stage& output = axis.output;
    if (output.ramp_armed) {
        output.ramp_armed = false;
        const bool positive = output.cycle_distance >= 0;
        const float change = limit_deceleration(axis, positive) * pxc.tc_cycle_time;
        output.ramp_speed = output.cycle_distance * pxc.inv_tc_cycle_time;
        output.ramp_change = positive ? -change : change;
    }
    output.ramp_speed += output.ramp_change;
    if (output.ramp_speed * output.ramp_change >= 0) { // standstill reached or crossed
        output.ramp_speed = 0;
        finish_ramp(axis);
    }
    output.cycle_distance = output.ramp_speed * pxc.tc_cycle_time;
    advance(output.set_position, output.cycle_distance);
}

void LRegFunctionServo(pxc_axis& axis)
{
    position_loop& loop = axis.loop;
    const float amplified = loop.kv * loop.lag_error;
    const float proportional = std::clamp(amplified, -loop.p_max, loop.p_max);
    if (loop.integral_factor != 0) {
        const float limit = std::max(loop.i_max - std::fabs(proportional), 0.0F);
        loop.integral = std::clamp(loop.integral + amplified * loop.integral_factor, -limit, limit);
    }
    axis.output.speed_set_value = loop.integral + proportional + loop.feed_forward_speed;
}

void simulate_pos(pxc_axis& axis, float distance)
{
    encod_rec& encoder = axis.encoder[0];
    const float increments = encoder.carried_increments + distance * encoder.increments_per_unit;
    const int32_t whole = truncate(increments);
    encoder.carried_increments = increments - static_cast<float>(whole);

    // One reference mark in each revolution.
    if (const int32_t revolutions = turn_encoder(encoder, whole)) {
        encoder.mark_counter -= static_cast<uint32_t>(revolutions);
        encoder.mark_position = 0;
    }
}

void pxc_init_lreg_first(pxc_axis& axis)
{
    constexpr uint32_t default_delay_cycles = 5;
    constexpr float default_max_velocity = 100000.0F;

    output_stage& output = axis.output;
    const uint16_t type = axis.interfaces.drive.type;
    const bool stepper_with_controller = type == ncPXC_SM16_PCTRL || type == ncPXC_SM32_PCTRL;
    axis.controller.phase = controller_phase::off;
    axis.controller.drive_ready = drive_status::DRIVE_READY;
    output.max_velocity = default_max_velocity;
    output.servo_scale = static_cast<float>(largest_output) / default_max_velocity;
    output.ramp_armed = true;
    output.rotation = 1;
    output.feed_forward_share = stepper_with_controller ? 0.0F : 1.0F;
    output.standstill_distance = 0.05F * pxc.tc_cycle_time;
    output.boost_change = 0.5F * pxc.tc_cycle_time * pxc.tc_cycle_time;
    output.offset_source = &output.zero_offset;
    output.steps_per_revolution = output.load_units = output.motor_revolutions = 1;
    output.steps_per_unit = output.units_per_revolution = 1.0F;
    output.whole_units_per_revolution = 1;
    output.output_delay = static_cast<int32_t>(default_delay_cycles * pxc.tc_cycle_time_us);
    if (type != ncPXC_SIM)
        read_dig_input(axis);
}

namespace
{

// --- Parameters ---

void pxc_wr_servo_max_output(pxc_axis& axis, const parid_frame* frame)
{
    const float velocity = frame->r4();
    if (check_finite(velocity))
        return;
    if (velocity <= epsilon) {
        write_error_resp(error::value_not_allowed);
        return;
    }
    axis.output.max_velocity = velocity;
    axis.output.servo_scale = static_cast<float>(largest_output) / velocity;
}

void set_counter_range(pxc_axis& axis, encod_rec& encoder, uint32_t range)
{
    encoder.counter_range = range;
    pxc_calc_parameter_EncIf(axis, encoder);
}

void pxc_wr_enc_measurement_length(pxc_axis& axis, const parid_frame* frame)
{
    set_counter_range(axis, axis.encoder[0], frame->u4());
}

void pxc_wr_enc2_measurement_length(pxc_axis& axis, const parid_frame* frame)
{
    set_counter_range(axis, axis.encoder[1], frame->u4());
}

void pxc_wr_drive_if(pxc_axis& axis, const parid_frame* frame)
{
    output_stage& output = axis.output;
    const uint32_t value = frame->u4();
    if (check_range_ui4(value, 1, largest_u4))
        return;
    switch (frame->par_id) {
    case parid::stepper_steps_per_motor_rev: output.steps_per_revolution = value; break;
    case parid::stepper_units_per_motor_revs: output.load_units = value; break;
    default: output.motor_revolutions = value;
    }
    const auto units = static_cast<float>(output.load_units);
    const auto revolutions = static_cast<float>(output.motor_revolutions);
    output.steps_per_unit = static_cast<float>(output.steps_per_revolution) * revolutions / units;
    output.units_per_revolution = units / revolutions;
    output.whole_units_per_revolution = static_cast<int32_t>(output.load_units / output.motor_revolutions);
    output.units_remainder = static_cast<int32_t>(output.load_units % output.motor_revolutions);
    output.scaling_changes++;
    // A rest counted in the old revolutions means nothing in the new ones.
    for (stepper_position* stepper : {&output.stepper, &axis.simulation.stepper}) {
        stepper->remainder = 0;
        stepper->output.fraction = 0;
    }
}

void cmParId_PARID_SETPOS_OUT_DELAY_US(pxc_axis& axis, const parid_frame* frame)
{
    constexpr uint32_t default_delay_cycles = 5;
    const int32_t delay = frame->i4();
    axis.output.output_delay =
        delay < 0 ? static_cast<int32_t>(default_delay_cycles * pxc.tc_cycle_time_us) : delay;
}

/// Mode 1: the steps follow encoder 1's position without an offset of their own.
void pxc_wr_drive_mode(pxc_axis& axis, const parid_frame* frame)
{
    output_stage& output = axis.output;
    const uint32_t mode = frame->u4();
    if (mode > 1) {
        write_error_resp(error::value_not_allowed);
        return;
    }
    const uint16_t type = axis.interfaces.drive.type;
    const bool open_loop_stepper = type == ncPXC_SM16 || type == ncPXC_SM32;
    if (!open_loop_stepper || output.drive_mode != 0) {
        write_error_resp(error::drive_mode_not_changeable);
        return;
    }
    if (mode == 1) {
        output.drive_mode = 1;
        output.write_output = WriteOutputSmOhneOffset;
        output.offset_source = &axis.encoder[0].offset;
    }
}

/// Parameters that the maker of a drive sets.
void oem_wr_para(pxc_axis& axis, const parid_frame* frame)
{
    constexpr float longest_brake_delay = 1.0F;
    constexpr uint32_t reversed = 255;
    switch (frame->par_id) {
    case parid::motor_holding_brake_engaging_delay:
        if (!check_range_fl(frame->r4(), 0, longest_brake_delay))
            axis.brake.engaging_delay = frame->r4();
        break;
    case parid::motor_holding_brake_release_delay:
        if (!check_range_fl(frame->r4(), 0, longest_brake_delay))
            axis.brake.release_delay = frame->r4();
        break;
    case parid::motor_rotational_direction_current:
        if (frame->u4() != 0 && frame->u4() != reversed) {
            write_error_resp(error::value_not_allowed);
            break;
        }
        axis.output.rotation_code = frame->u4();
        axis.output.rotation = frame->u4() == reversed ? -1 : 1;
        break;
    default: write_error_resp(error::parameter_unknown);
    }
}

void ios_wr_scale_encod_incr(pxc_axis& axis, const parid_frame* frame)
{
    enc_set_inc(axis, axis.encoder[0], frame->u4());
}

void ios_wr_scale_encod2_incr(pxc_axis& axis, const parid_frame* frame)
{
    enc_set_inc(axis, axis.encoder[1], frame->u4());
}

void set_absolute_range(encod_rec& encoder, uint32_t revolutions)
{
    if (!check_range_ui4(revolutions, 1, largest_u4))
        encoder.absolute_range = static_cast<int32_t>(revolutions);
}

void ios_wr_encod_range_rev(pxc_axis& axis, const parid_frame* frame)
{
    set_absolute_range(axis.encoder[0], frame->u4());
}

void ios_wr_encod2_range_rev(pxc_axis& axis, const parid_frame* frame)
{
    set_absolute_range(axis.encoder[1], frame->u4());
}

/// The emulated drive has no speed controller: its parameters are taken without effect.
void wr_sctrl_kv(pxc_axis&, const parid_frame*) {}
void wr_sctrl_tn(pxc_axis&, const parid_frame*) {}
void wr_sctrl_ti_fil(pxc_axis&, const parid_frame*) {}
void wr_axlim_dv_stop(pxc_axis&, const parid_frame*) {}

void accept_only_zero(const parid_frame* frame)
{
    if (frame->u4() != 0)
        write_error_resp(error::value_not_allowed);
}

void ctrl_wr_isq_filter_type(pxc_axis&, const parid_frame* frame) { accept_only_zero(frame); }

void wr_axlim_dv_stop_mode(pxc_axis&, const parid_frame* frame) { accept_only_zero(frame); }

} // namespace

std::span<const parameter_binding> output_parameters()
{
    constexpr parameter_variable always_zero = constant(&zero_i4);
    static constexpr parameter_binding rows[] = {
        {parid::servo_velocity_at_max_output, AXIS(output.max_velocity), pxc_wr_servo_max_output},
        {parid::encoder1_position_range, AXIS(encoder[0].counter_range), pxc_wr_enc_measurement_length},
        {parid::encoder2_position_range, AXIS(encoder[1].counter_range), pxc_wr_enc2_measurement_length},
        {parid::stepper_steps_per_motor_rev, AXIS(output.steps_per_revolution), pxc_wr_drive_if},
        {parid::stepper_units_per_motor_revs, AXIS(output.load_units), pxc_wr_drive_if},
        {parid::stepper_motor_revs, AXIS(output.motor_revolutions), pxc_wr_drive_if},
        {parid::set_position_output_delay, AXIS(output.output_delay), cmParId_PARID_SETPOS_OUT_DELAY_US},
        {parid::drive_mode, AXIS(output.drive_mode), pxc_wr_drive_mode},

        {parid::motor_holding_brake_engaging_delay, AXIS(brake.engaging_delay), oem_wr_para},
        {parid::motor_holding_brake_release_delay, AXIS(brake.release_delay), oem_wr_para},
        {parid::motor_rotational_direction_current, AXIS(output.rotation_code), oem_wr_para},

        {parid::encoder1_increments_per_rev, AXIS(encoder[0].increments), ios_wr_scale_encod_incr},
        {parid::encoder2_increments_per_rev, AXIS(encoder[1].increments), ios_wr_scale_encod2_incr},
        {parid::encoder1_absolute_measuring_range, AXIS(encoder[0].absolute_range), ios_wr_encod_range_rev},
        {parid::encoder2_absolute_measuring_range, AXIS(encoder[1].absolute_range), ios_wr_encod2_range_rev},

        {parid::speed_gain, always_zero, wr_sctrl_kv},
        {parid::speed_integral_time, always_zero, wr_sctrl_tn},
        {parid::speed_filter_time, always_zero, wr_sctrl_ti_fil},
        {parid::speed_error_stop, always_zero, wr_axlim_dv_stop},
        {parid::speed_error_mode, always_zero, wr_axlim_dv_stop_mode},
        {parid::current_filter1_type, always_zero, ctrl_wr_isq_filter_type},
        {parid::current_filter2_type, always_zero, ctrl_wr_isq_filter_type},
        {parid::current_filter3_type, always_zero, ctrl_wr_isq_filter_type},
    };
    return rows;
}

} // namespace drive_emulation
