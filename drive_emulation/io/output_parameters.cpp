// Parameters of the power stage and of the interfaces: scaling of output and encoders, delays, drive mode.

#include "encoder/encoder.h"
#include "error_numbers.h"
#include "io/interfaces.h"
#include "io/output_stage.h"
#include "parameter_ids.h"
#include "state/axis_state.h"

namespace drive_emulation
{

namespace
{

// Takes written parameters for output scaling, encoder ranges, brake delays and drive mode into
// the axis. The table at the end pairs a parameter number with the variable that holds its value
// and with a write function, which receives the axis and the frame. Where a write function has a
// limit, it checks the value first and leaves the old one in place if it is refused. Accepted
// values are stored together with the numbers derived from them, so a write function must keep
// both in step. Some parameters are taken without effect.
constexpr uint32_t largest_u4 = 0x7FFFFFFF;

void pxc_wr_servo_max_output(pxc_axis& axis, const parid_frame* frame)
{
    const float velocity = frame->r4();
    if (check_finite(velocity))
        return;
    // The velocity becomes a divisor below, so zero, tiny and negative values are refused.
    if (velocity <= epsilon) {
        write_error_resp(error::value_not_allowed);
        return;
    }
    axis.output.max_velocity = velocity;
    // Maps max_velocity to largest_output, so that half that velocity gives half the output.
    axis.output.servo_scale = largest_output / velocity;
}

void set_counter_range(pxc_axis& axis, encod_rec& encoder, uint32_t range)
{
    encoder.counter_range = range;
    // The derived numbers depend on the range, and the encoder's position is read anew from its
    // counter. A range of 0 stands for 2^32.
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
    // The lower limit keeps the divisors below from being 0; the upper one lets the results fit
    // into int32_t.
    if (check_range_ui4(value, 1, largest_u4))
        return;
    switch (frame->par_id) {
    case parid::stepper_steps_per_motor_rev: output.steps_per_revolution = value; break;
    case parid::stepper_units_per_motor_revs: output.load_units = value; break;
    // The table binds one further parameter to this function, stepper_motor_revs.
    default: output.motor_revolutions = value;
    }
    const auto units = static_cast<float>(output.load_units);
    const auto revolutions = static_cast<float>(output.motor_revolutions);
    // All results are computed anew whichever of the three values has changed. With 200 steps,
    // 1000 units and 3 revolutions there are 0.6 steps per unit.
    output.steps_per_unit = static_cast<float>(output.steps_per_revolution) * revolutions / units;
    output.units_per_revolution = units / revolutions;
    // Whole units and rest are kept as integers beside the rounded float: 1000 units on 3
    // revolutions are 333 and a rest of 1, from which the exact ratio can be restored.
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
    const int32_t delay = frame->i4();
    // A negative value, such as -1, selects the default. pxc_cyc_DrvIf adds the delay to the
    // system time for the drive's time stamp.
    axis.output.output_delay = delay < 0 ? default_output_delay() : delay;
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
    // Mode 1 cannot be left again, and even writing 1 a second time is refused. Steppers with a
    // position controller, servos and simulated drives stay in mode 0. Writing 0 in mode 0 passes
    // without effect on an open-loop stepper.
    if (!open_loop_stepper || output.drive_mode != 0) {
        write_error_resp(error::drive_mode_not_changeable);
        return;
    }
    if (mode == 1) {
        output.drive_mode = 1;
        // Replaces the output function that pxc_pv_init_DrvIf entered, so this has to come after
        // the binding.
        output.write_output = WriteOutputSmOhneOffset;
        // A pointer rather than a copy, so later changes of encoder 1's offset count here too.
        output.offset_source = &axis.encoder[0].offset;
    }
}

/// Parameters that the maker of a drive sets.
void oem_wr_para(pxc_axis& axis, const parid_frame* frame)
{
    constexpr float longest_brake_delay = 1.0F;
    constexpr uint32_t reversed = 255;
    // The parameter number also decides how the frame is read: the delays are floats, the
    // direction is an integer.
    switch (frame->par_id) {
    case parid::motor_holding_brake_engaging_delay:
        // The check returns true for a refused value, in which case the old delay stays.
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
        // The code is kept as written, because the table reads it back; `rotation` holds the sign
        // for it, so 255 becomes -1 and 0 becomes 1.
        axis.output.rotation_code = frame->u4();
        axis.output.rotation = frame->u4() == reversed ? -1 : 1;
        break;
    default: write_error_resp(error::parameter_unknown);
    }
}

void ios_wr_scale_encod_incr(pxc_axis& axis, const parid_frame* frame)
{
    // Goes through enc_set_inc, as the default at the binding does, because other numbers of the
    // encoder are derived from the increments.
    enc_set_inc(axis, axis.encoder[0], frame->u4());
}

void ios_wr_scale_encod2_incr(pxc_axis& axis, const parid_frame* frame)
{
    enc_set_inc(axis, axis.encoder[1], frame->u4());
}

void set_absolute_range(encod_rec& encoder, uint32_t revolutions)
{
    // The limit keeps the cast from giving a negative range, and 0 is refused as well.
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

// Zero agrees with what these parameters read back; any other value would ask for a function that
// is not emulated, so it is answered with an error.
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
    // Reading one of these parameters gives 0, whatever has been written before.
    constexpr parameter_variable always_zero = constant(&zero_i4);
    // Static, because the returned span points to the rows and must stay valid after the return.
    // Two parameters may share a write function if it tells them apart by par_id, as
    // pxc_wr_drive_if and oem_wr_para do.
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
