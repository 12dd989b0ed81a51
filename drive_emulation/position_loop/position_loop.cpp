#include "position_loop/position_loop.h"

#include <cmath>

#include "encoder/actual_position.h"
#include "encoder/encoder.h"
#include "error_numbers.h"
#include "movements/position_period.h"
#include "parameter_ids.h"
#include "parameters/error_fifo.h"
#include "state/axis_state.h"

namespace drive_emulation
{

namespace
{

axis_position& input_set_position(pxc_axis& axis) { return axis.generator.profile.output; }

/// Returns true, and reports it, when the lag error is too large to go on.
bool lag_error_stops(pxc_axis& axis)
{
    const position_loop& loop = axis.loop;
    const float magnitude = std::fabs(loop.lag_error);
    if (magnitude > loop.lag_error_warning)
        axis.status_bits |= drive_status::LAG_WARNING;
    else
        axis.status_bits &= ~drive_status::LAG_WARNING;
    if (magnitude <= loop.lag_error_stop)
        return false;
    write_error_fifo_r4(axis, error::lag_error_stop, loop.lag_error);
    return true;
}

/// Such a stepper is where its steps are, also when the position loop does not move it.
bool runs_without_encoder(const pxc_axis& axis)
{
    const uint16_t type = axis.interfaces.drive.type;
    return (type == ncPXC_SM16 || type == ncPXC_SM32) &&
           axis.loop.actual_par_id == parid::position_controller_set_position;
}

/// The part of a controller's work that begins anew when the axis takes its actual position.
void restart_controller(pxc_axis& axis)
{
    axis.loop.integral = 0;
    axis.output.correction = {};
}

} // namespace

void init_lreg_first(pxc_axis& axis)
{
    position_loop& loop = axis.loop;
    loop.lag_error_stop = epsilon; // the user must set it before a real axis can move
    loop.lag_error_warning = 1e30F;
    loop.kv = 50.0F;
    loop.p_max = 1e30F;
    loop.actual_par_id = parid::encoder1_actual_position;
    loop.actual_source = {&axis.encoder[0].position.units, &axis.encoder[0].position.fraction,
                          &axis.encoder[0].error};
    axis.controller.encoder_supervision = true;

    stop_state& stop = axis.controller.stop;
    for (stop_configuration& configuration : stop.configurations)
        configuration = {stop_ramp::limit, 1};
    stop.shown = stop.configurations[0];
    stop.error_ramp = stop_ramp::limit;
    stop.quickstop_ramp = stop_ramp::limit;
}

bool lreg_cycle_loop_active(pxc_axis& axis)
{
    position_loop& loop = axis.loop;
    output_stage& output = axis.output;
    const delayed_positions positions = pass_through(loop.fifo, input_set_position(axis));

    loop.feed_forward_speed = output.feed_forward_share * loop.feed_forward_factor *
                              distance(positions.delayed, positions.predicted);
    loop.set_speed = distance(loop.set_position, positions.delayed) * pxc.inv_tc_cycle_time;
    loop.set_position = positions.delayed;
    loop.lag_error = distance(loop.actual_position, loop.set_position);
    if (lag_error_stops(axis))
        return false; // the output keeps its value, from which the ramp starts in the next cycle

    output.cycle_distance = distance(output.predicted, positions.predicted);
    output.predicted = positions.predicted;
    output.position_controller(axis);
    advance(output.correction, output.speed_set_value * pxc.tc_cycle_time);
    output.set_position = output.predicted - *output.offset_source;
    advance(output.set_position, output.correction);
    output.write_output(axis);
    return true;
}

void copy_act_to_set(pxc_axis& axis)
{
    position_loop& loop = axis.loop;
    output_stage& output = axis.output;
    if (runs_without_encoder(axis)) {
        loop.actual_position = output.set_position;
        advance(loop.actual_position, *output.offset_source);
    } else {
        output.zero_offset = loop.actual_position - output.set_position;
    }
    loop.set_position = loop.actual_position;
    loop.set_speed = loop.actual_speed;
    loop.lag_error = 0;
    input_set_position(axis) = loop.actual_position;
}

void take_actual_position(pxc_axis& axis)
{
    position_loop& loop = axis.loop;
    loop.set_position = input_set_position(axis) = axis.output.predicted = loop.actual_position;
    axis.output.zero_offset = loop.actual_position - axis.output.set_position; // a stepper stays where it is
    fill_fifo(loop.fifo, loop.actual_position);
    restart_controller(axis);
}

// --- A new position for the axis ---

namespace
{

/// The set positions move with the actual position, so that the axis stands where it stood.
void init_delta_pos(pxc_axis& axis, const axis_position& delta)
{
    position_loop& loop = axis.loop;
    advance(input_set_position(axis), delta);
    advance(loop.set_position, delta);
    shift_fifo(loop.fifo, delta);
    loop.actual_position = loop.actual_source.value();
    sgen_reset_modulo_offset(axis);
}

/// The output does not move: its positions keep their distance to the steps.
void delta_sollpos_fifo(pxc_axis& axis, const axis_position& delta)
{
    advance(axis.output.zero_offset, delta);
    advance(axis.output.predicted, delta);
}

void encoder_moved(pxc_axis& axis, encod_rec& encoder, const axis_position& delta)
{
    restart_filter(encoder);
    init_delta_pos(axis, delta);
    delta_sollpos_fifo(axis, delta);
    axis.loop.homing_offset = encoder.offset.units;
}

} // namespace

void lreg_delta_position(pxc_axis& axis, const axis_position& delta)
{
    encod_rec& encoder = axis.encoder[0];
    advance(encoder.position, delta);
    advance(encoder.offset, delta);
    encoder_moved(axis, encoder, delta);
}

void lreg_init_abs_pos_offs(pxc_axis& axis, const axis_position& offset, bool into_window)
{
    encod_rec& encoder = axis.encoder[0];
    const axis_position before = encoder.position;
    encoder.offset = offset;
    axis_position position = pos_inc2unit(encoder, encoder.position_in_revolution);
    advance(position, offset);

    if (into_window) {
        // An absolute encoder shows the same position again after its counting range: take the one that lies
        // nearest to the middle between the software ends.
        const spf_rec& profile = axis.generator.profile;
        const double range = counting_range(encoder);
        const double middle = (static_cast<double>(profile.positive_sw_end) + profile.negative_sw_end) / 2;
        const auto period = static_cast<int32_t>(range);
        if (position.units > middle + range / 2) {
            position.units -= period;
            encoder.offset.units -= period;
        } else if (position.units < middle - range / 2) {
            position.units += period;
            encoder.offset.units += period;
        }
    }
    encoder.position = position;
    encoder_moved(axis, encoder, position - before);
}

} // namespace drive_emulation
