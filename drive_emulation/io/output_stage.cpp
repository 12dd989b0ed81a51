/*
 * Reads an axis's inputs and produces its set value. ReadInput updates switches, encoders and
 * actual speed; LRegFunctionServo turns the lag error into speed_set_value, which WriteOutputServo
 * scales to an integer, while the stepper functions turn set_position into an absolute step
 * counter. The emergency ramps bring these same values down to zero and end in finish_ramp. In
 * simulation the outputs go to simulate_pos, which turns encoder 1 instead of the hardware.
 * pxc_init_lreg_first has to set the scales first, since the others divide by them.
 */
#include "io/output_stage.h"

#include <algorithm>
#include <cmath>

#include "brake/holding_brake.h"
#include "encoder/actual_position.h"
#include "encoder/encoder.h"
#include "error_numbers.h"
#include "inputs/digital_inputs.h"
#include "io/interfaces.h"
#include "state/axis_state.h"

namespace drive_emulation
{

namespace
{

int32_t round_half_away(float value) { return truncate(value < 0 ? value - 0.5F : value + 0.5F); }

// --- Inputs ---

void read_dig_input(pxc_axis& axis)
{
    static constexpr pxc_didoif_pv all_off{};
    const pxc_didoif_pv* bound = axis.interfaces.digital_io.variable;
    const pxc_didoif_pv& switches = bound != nullptr ? *bound : all_off;
    digital_inputs& inputs = axis.inputs;
    // Taken before follow_input changes the field, because stamp_reference_switch is given the old
    // state.
    const uint32_t reference_before = inputs.reference_switch;
    follow_input(axis, switches.reference_switch, input_bit::reference_switch, inputs.reference_switch);
    stamp_reference_switch(axis, reference_before);
    follow_input(axis, switches.positive_limit, input_bit::positive_end, inputs.positive_end);
    follow_input(axis, switches.negative_limit, input_bit::negative_end, inputs.negative_end);

    inputs.drive_input = *axis.interfaces.drive.drive_input != 0 ? input_bit::drive_input : 0;
    axis.status_bits = (axis.status_bits & ~input_bit::drive_input) | inputs.drive_input;
}

void read_encoder(encod_rec& encoder)
{
    // Compares with the count of the previous call. The mark is acknowledged even if the encoder
    // is not ready, so it is not reported late.
    encoder.mark_seen = encoder.mark_counter != encoder.mark_acknowledged;
    encoder.mark_acknowledged = encoder.mark_counter;
    if (encoder_ready(encoder))
        read_act_position(encoder);
}

// --- Stepper ---

/// One motor revolution forward or back.
void step_revolution(output_stage& output, int32_t direction)
{
    stepper_position& stepper = output.stepper;
    const auto revolutions = static_cast<int32_t>(output.motor_revolutions);
    stepper.steps += direction * static_cast<int32_t>(output.steps_per_revolution);
    stepper.output.units += direction * output.whole_units_per_revolution;
    // The part of a unit is counted in whole 1/motor_revolutions, so no rounding error builds up.
    // With 10 units in 3 revolutions, three steps forward give 3, 6 and 9 units, and the third
    // brings the remainder to 3, which carries one unit and makes 10.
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
        // A way just below the border is rounded up to the revolution, and counts as that.
        return std::max(way + revolution, 0.0F);
    }
    // A way that is still a revolution or more gives 0, so the counter rests on the full
    // revolution. With a revolution of 10 and a fixed set position 25 ahead, this cycle returns 0,
    // and the next finds 15, steps again and returns 5.
    return way < revolution ? way : 0;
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
        // Boost stays on for this cycle too and drops in the next one, unless the motor
        // accelerates again by then.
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

// set_value must point to a variable of the width that the drive type implies. The 16-bit counter
// keeps just the low bits and wraps, so 70000 is written as 4464.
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
    // Lets the next emergency ramp start from fresh values instead of those of this one.
    axis.output.ramp_armed = true;
    brake_on(axis);
    axis.controller.phase = controller_phase::switching_off;
}

float limit_deceleration(const pxc_axis& axis, bool positive)
{
    const move_para& limits = axis.generator.profile.limits;
    return positive ? limits.a2_pos : limits.a2_neg;
}

/// Against an obstacle or its load, a motor is given far more than its speed. It must not set off with that when it comes free,
/// but one that turns slows down from what it has, also if its amplifier needs more than it should.
int32_t output_in_front_of_ramp(const pxc_axis& axis)
{
    const output_stage& output = axis.output;
    const move_para& limits = axis.generator.profile.limits;
    // With v_pos of 1000 and a scale of 2, an output of 9000 is cut to 2000 at standstill, but to
    // 6000 at a speed of 1500, since twice that speed is above the limit.
    const float turning = 2 * axis.loop.actual_speed;
    return std::clamp(output.servo_output, -truncate(std::max(limits.v_neg, -turning) * output.servo_scale),
                      truncate(std::max(limits.v_pos, turning) * output.servo_scale));
}

} // namespace

void ReadInput(pxc_axis& axis)
{
    if (axis.interfaces.drive.type == ncPXC_SIM)
        return;
    read_dig_input(axis);
    read_encoder(axis.encoder[0]);
    if (axis.encoder[1].present)
        read_encoder(axis.encoder[1]);

    position_loop& loop = axis.loop;
    const axis_position actual = loop.actual_source.value();
    // Needs the position of the previous cycle, so it comes before actual_position is overwritten.
    loop.actual_speed = distance(loop.actual_position, actual) * pxc.inv_tc_cycle_time;
    loop.actual_position = actual;
}

void WriteOutputServo(pxc_axis& axis)
{
    output_stage& output = axis.output;
    // The symmetrical limit leaves room for a change of sign: the negative of -32767 still fits
    // into 16 bits, that of -32768 would not.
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
    // Must run before stepper.steps is read below, because it may move that count by a revolution
    // and returns the way that fits the new count.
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
        // The old counts do not fit a new scaling, so counting starts again from whole load turns
        // near the actual position. With 10 load units in 3 revolutions of 200 steps, a way of 47
        // gives 4 turns, 40 units and 2400 steps; way_in_revolution makes up the rest.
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
    // Cuts the output only on the first call, and before the zero test, as an output cut to 0
    // finishes the ramp at once.
    if (output.ramp_armed)
        output.servo_output = output_in_front_of_ramp(axis);
    if (output.servo_output == 0) {
        output.speed_set_value = 0;
        finish_ramp(axis);
        return;
    }
    if (output.ramp_armed) {
        output.ramp_armed = false;
        const float deceleration = limit_deceleration(axis, output.servo_output > 0);
        // At least 1, or a low deceleration would truncate to 0 and the ramp would never end.
        output.servo_ramp_step = std::max(truncate(deceleration * pxc.tc_cycle_time * output.servo_scale), 1);
    }
    // Stops at 0 instead of crossing it: with a step of 6, an output of 20 goes to 14, 8, 2 and 0,
    // and the call after that finishes the ramp.
    const int32_t magnitude = std::max(std::abs(output.servo_output) - output.servo_ramp_step, 0);
    output.servo_output = output.servo_output > 0 ? magnitude : -magnitude;
    // WriteOutputServo computes servo_output from this speed again, so the two have to agree.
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
    // The change is opposed to the speed until zero is crossed: 10 with a change of -4 goes to 6,
    // 2 and -2, where the product turns positive. A change of 0 also ends the ramp here.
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
        // The integral gets what the proportional part leaves of i_max: with 300 and a part of 200
        // it may reach 100, and from a part of 300 on it is forced to 0.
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
    // Keeps the part of an increment for the next call, or slow movements would be lost: 2.6 twice
    // gives 2 and then 3, with 0.2 left.
    encoder.carried_increments = increments - static_cast<float>(whole);

    // One reference mark in each revolution.
    if (const int32_t revolutions = turn_encoder(encoder, whole)) {
        // read_encoder only looks for a changed counter, so counting down or wrapping past zero
        // also shows as a new mark.
        encoder.mark_counter -= static_cast<uint32_t>(revolutions);
        encoder.mark_position = 0;
    }
}

int32_t default_output_delay()
{
    constexpr uint32_t cycles = 5;
    return static_cast<int32_t>(cycles * pxc.tc_cycle_time_us);
}

void pxc_init_lreg_first(pxc_axis& axis)
{
    constexpr float default_max_velocity = 100000.0F;

    output_stage& output = axis.output;
    const uint16_t type = axis.interfaces.drive.type;
    const bool stepper_with_controller = type == ncPXC_SM16_PCTRL || type == ncPXC_SM32_PCTRL;
    axis.controller.phase = controller_phase::off;
    axis.controller.drive_ready = drive_status::DRIVE_READY;
    output.max_velocity = default_max_velocity;
    output.servo_scale = largest_output / default_max_velocity;
    output.ramp_armed = true;
    output.rotation = 1;
    output.feed_forward_share = stepper_with_controller ? 0.0F : 1.0F;
    output.standstill_distance = 0.05F * pxc.tc_cycle_time;
    output.boost_change = 0.5F * pxc.tc_cycle_time * pxc.tc_cycle_time;
    // WriteOutputSmOhneOffset reads through this pointer in every call, so it must never be null.
    output.offset_source = &output.zero_offset;
    // Neutral values of 1 rather than 0, because the stepper functions divide by
    // motor_revolutions, load_units and steps_per_unit.
    output.steps_per_revolution = output.load_units = output.motor_revolutions = 1;
    output.steps_per_unit = output.units_per_revolution = 1.0F;
    output.whole_units_per_revolution = 1;
    output.output_delay = default_output_delay();
    if (type != ncPXC_SIM)
        read_dig_input(axis);
}

} // namespace drive_emulation
