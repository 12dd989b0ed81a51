/*
 * Connects the parameters of the position loop with their variables and checks what is written to
 * them. A write function limits a value or refuses it with an error response, and keeps derived
 * values such as the integral factor in step. The two delay times share one function, since total
 * delay and prediction depend on each other and live on as the delays of the two FIFO taps.
 * position_loop_parameters hands out the table that ties ids, variables and write functions
 * together.
 */
#include "position_loop/position_loop.h"

#include <bit>
#include <cstring>

#include "error_numbers.h"
#include "movements/movement_run.h"
#include "parameter_ids.h"
#include "parameters/block_transfer.h"
#include "state/axis_state.h"

namespace drive_emulation
{

namespace
{

// --- Controller ---

/// Stores a gain or time; values that are too small count as 0, and negative ones are reported.
float limited_to_positive(float value)
{
    // Only negative values are reported; a value from 0 to epsilon turns into 0 without an error.
    if (value < 0)
        write_error_resp(error::parameter_limited);
    return value <= epsilon ? 0 : value;
}

void lreg_wr_pos_ctrl_kv(pxc_axis& axis, const parid_frame* frame)
{
    if (!check_finite(frame->r4()))
        axis.loop.kv = limited_to_positive(frame->r4());
}

void lreg_wr_pos_ctrl_tn(pxc_axis& axis, const parid_frame* frame)
{
    if (check_finite(frame->r4()))
        return;
    position_loop& loop = axis.loop;
    loop.tn = limited_to_positive(frame->r4());
    // The factor is the share of one cycle in the integral time, so a time of four cycles gives
    // 0.25. A time of 0 switches the integral part off and must not reach the division.
    loop.integral_factor = loop.tn == 0 ? 0 : pxc.tc_cycle_time / loop.tn;
    // Without this, the sum gathered under the old time would outlast the integral part being
    // switched off.
    if (loop.tn == 0)
        loop.integral = 0;
}

/// Smaller values are accepted without effect: an axis whose structure was never filled sends 0, which must not
/// hold it still.
void lreg_wr_pos_ctrl_p_max(pxc_axis& axis, const parid_frame* frame)
{
    constexpr float smallest_effective = 1e20F;
    if (!check_finite(frame->r4()) && frame->r4() >= smallest_effective)
        axis.loop.p_max = frame->r4();
}

void lreg_wr_pos_ctrl_i_max(pxc_axis& axis, const parid_frame* frame)
{
    if (check_finite(frame->r4()))
        return;
    axis.loop.i_max = frame->r4() < 0 ? 0 : frame->r4();
    if (frame->r4() < 0)
        write_error_resp(error::parameter_limited);
}

void write_lag_limit(float& limit, float value)
{
    if (check_finite(value))
        return;
    // A limit below epsilon is refused and the old one stays, whereas gains and times are limited
    // and stored. The lag limits can therefore not be set to 0 here.
    if (value < epsilon)
        write_error_resp(error::value_not_allowed);
    else
        limit = value;
}

void lreg_wr_axlim_ds_stop(pxc_axis& axis, const parid_frame* frame)
{
    write_lag_limit(axis.loop.lag_error_stop, frame->r4());
}

void lreg_wr_axlim_ds_warning(pxc_axis& axis, const parid_frame* frame)
{
    write_lag_limit(axis.loop.lag_error_warning, frame->r4());
}

// --- Delay and prediction ---

/// Whole cycles of a time; a time that is not 0 takes at least one.
int32_t cycles_of(float time)
{
    // Adding 0.5 before truncating rounds to the nearest cycle: 2.4 cycles give 2, 2.5 give 3.
    const float cycles = time * pxc.inv_tc_cycle_time + 0.5F;
    // Compared while still a float, since converting a value beyond the range of int32_t is
    // undefined.
    if (cycles >= static_cast<float>(max_delay_cycles))
        return max_delay_cycles;
    const int32_t whole = time > 0 ? truncate(cycles) : 0;
    // A time of 0.2 cycles is cut to 0 and raised to 1 here; negative times stay 0.
    return whole == 0 && time > epsilon ? 1 : whole;
}

/// The limited value is taken and then reported.
void set_t_total_t_predict(pxc_axis& axis, uint16_t par_id, float time)
{
    if (check_finite(time))
        return;
    position_loop& loop = axis.loop;
    set_position_fifo& fifo = loop.fifo;
    const int32_t cycles = cycles_of(time);
    int32_t total = fifo.delayed.delay;
    // The prediction is not stored in cycles but follows from the gap between the two taps, so
    // both delays must be written together.
    int32_t prediction = total - fifo.predicted.delay;
    bool below_prediction = false;
    if (par_id == parid::position_total_delay_time) {
        // A total shorter than the prediction is raised to it, as the predicted tap cannot have a
        // negative delay. With a total of 5 and a prediction of 3, writing a total of 2 gives 3
        // and leaves the predicted tap a delay of 0.
        below_prediction = cycles < prediction;
        total = below_prediction ? prediction : cycles;
    } else {
        prediction = cycles;
        // A longer prediction pulls the total along without an error: with a total of 5, writing 7
        // makes both 7.
        total = total < prediction ? prediction : total;
    }
    fifo.delayed.delay = total;
    fifo.predicted.delay = total - prediction;
    // Both times are recomputed from whole cycles, so a read returns the rounded time and not the
    // one written.
    loop.t_total = static_cast<float>(total) * pxc.tc_cycle_time;
    loop.t_predict = static_cast<float>(prediction) * pxc.tc_cycle_time;
    loop.feed_forward_factor = prediction == 0 ? 0 : 1.0F / loop.t_predict;
    // Has to come after the new delays are stored, because the taps restart with them. The speed
    // is converted to units per cycle on the way.
    extrapolate_fifo(fifo, axis.generator.profile.output, loop.set_speed * pxc.tc_cycle_time);

    if (below_prediction)
        write_error_resp(error::total_delay_below_prediction);
    else if (time < 0 || time * pxc.inv_tc_cycle_time > static_cast<float>(max_delay_cycles))
        write_error_resp(error::parameter_limited);
}

void lreg_wr_pos_ctrl_t_predict(pxc_axis& axis, const parid_frame* frame)
{
    set_t_total_t_predict(axis, frame->par_id, frame->r4());
}

void lreg_wr_pos_ctrl_t_total(pxc_axis& axis, const parid_frame* frame)
{
    set_t_total_t_predict(axis, frame->par_id, frame->r4());
}

// --- Actual position ---

void lreg_wr_pctrl_s_act_parid(pxc_axis& axis, const parid_frame* frame)
{
    const auto par_id = static_cast<uint16_t>(frame->u4());
    if (check_wr_move_active(axis))
        return;
    if (check_ctrl_on(axis)) {
        write_error_resp(error::controller_is_on);
        return;
    }
    if (par_id != parid::encoder1_actual_position && par_id != parid::position_controller_set_position) {
        write_error_resp(error::value_not_allowed);
        return;
    }
    if (!get_intflo_ptr_noencerr(axis, axis.loop.actual_source, par_id))
        axis.loop.actual_par_id = par_id;
}

void lreg_wr_encod_pos_data_idx(pxc_axis& axis, const parid_frame* frame)
{
    constexpr uint32_t last_index = 2;
    if (frame->u4() > last_index)
        write_error_resp(error::value_not_allowed);
    else
        axis.loop.position_data_index = frame->u4();
}

/// Uploads what the chosen encoder knows: 0 that of the position loop, 1 or 2 by number.
void lreg_wr_encod_pos_data(pxc_axis& axis, const parid_frame*)
{
    position_loop& loop = axis.loop;
    const uint32_t index = loop.position_data_index;
    // With the set position as actual position, the loop has no encoder to report, so index 0 is
    // refused while 1 and 2 can still be used.
    if (index == 0 && loop.actual_par_id == parid::position_controller_set_position) {
        write_error_resp_ui4(error::needed_parameter_invalid,
                             parid::position_controller_encoder_position_parid);
        return;
    }
    // Index 0 and 1 both lead to the first encoder, because encoder 1 is the only encoder the loop
    // accepts as its source; index 2 leads to the second.
    const encod_rec& encoder = axis.encoder[index == 0 ? 0 : index - 1];
    if (!encoder.present) {
        write_error_resp(error::encoder_position_unavailable);
        return;
    }
    const int32_t data[] = {encoder.position_in_revolution,
                            encoder.revolutions,
                            encoder.position.units,
                            encoder.revolutions_per_range,
                            encoder.load_revolutions,
                            encoder.load_units,
                            encoder.increments,
                            encoder.count_direction_code};
    static_assert(sizeof(data) == sizeof(loop.position_data));
    // The upload is given a pointer, so the data goes into the axis and not onto the stack, where
    // it would be gone after the return.
    std::memcpy(loop.position_data, data, sizeof(data));
    init_upload_parid(axis, nullptr, sizeof(data), loop.position_data);
}

// --- Feed-forward of a torque that the emulated drive does not have: only 0 is accepted ---

void accept_only_zero(const parid_frame* frame)
{
    // A float 0 has all bits clear as well, so one integer comparison serves both kinds of
    // parameter.
    if (frame->u4() != 0)
        write_error_resp(error::value_not_allowed);
}

void lreg_wr_ffctrl_inertia_parid(pxc_axis&, const parid_frame* frame) { accept_only_zero(frame); }
void lreg_wr_ffctrl_torq_load_parid(pxc_axis&, const parid_frame* frame) { accept_only_zero(frame); }
void lreg_wr_ffctrl_inertia(pxc_axis&, const parid_frame* frame) { accept_only_zero(frame); }
void lreg_wr_ffctrl_torque_pos(pxc_axis&, const parid_frame* frame) { accept_only_zero(frame); }
void lreg_wr_ffctrl_torque_neg(pxc_axis&, const parid_frame* frame) { accept_only_zero(frame); }
void lreg_wr_ffctrl_kv_torque(pxc_axis&, const parid_frame* frame) { accept_only_zero(frame); }
void lreg_wr_ffctrl_torque_load(pxc_axis&, const parid_frame* frame) { accept_only_zero(frame); }
void lreg_wr_ffctrl_t_filter_a(pxc_axis&, const parid_frame* frame) { accept_only_zero(frame); }

} // namespace

std::span<const parameter_binding> position_loop_parameters()
{
    // Each row gives the id, the variable to read and the function for writes; nullptr stands
    // where there is no write function. The table must stay static, because the returned span only
    // points to it.
    static constexpr parameter_binding rows[] = {
        {parid::position_controller_set_position, AXIS(loop.set_position), nullptr},
        {parid::position_controller_set_position_fraction, AXIS(loop.set_position.fraction), nullptr},
        {parid::position_controller_set_speed, AXIS(loop.set_speed), nullptr},
        {parid::position_controller_actual_position, AXIS(loop.actual_position), nullptr},
        {parid::position_controller_actual_position_fraction, AXIS(loop.actual_position.fraction), nullptr},
        {parid::position_controller_actual_speed, AXIS(loop.actual_speed), nullptr},
        {parid::position_controller_lag_error, AXIS(loop.lag_error), nullptr},
        {parid::position_controller_input_set_position, AXIS(generator.profile.output), nullptr},
        {parid::position_controller_input_set_position_fraction, AXIS(generator.profile.output.fraction),
         nullptr},
        {parid::homing_offset, AXIS(loop.homing_offset), nullptr},

        {parid::lag_error_stop, AXIS(loop.lag_error_stop), lreg_wr_axlim_ds_stop},
        {parid::lag_error_warning, AXIS(loop.lag_error_warning), lreg_wr_axlim_ds_warning},
        {parid::position_gain, AXIS(loop.kv), lreg_wr_pos_ctrl_kv},
        {parid::position_integral_time, AXIS(loop.tn), lreg_wr_pos_ctrl_tn},
        {parid::position_prediction_time, AXIS(loop.t_predict), lreg_wr_pos_ctrl_t_predict},
        {parid::position_total_delay_time, AXIS(loop.t_total), lreg_wr_pos_ctrl_t_total},
        {parid::position_max_proportional, AXIS(loop.p_max), lreg_wr_pos_ctrl_p_max},
        {parid::position_max_integral, AXIS(loop.i_max), lreg_wr_pos_ctrl_i_max},

        {parid::position_controller_encoder_position_parid, AXIS(loop.actual_par_id),
         lreg_wr_pctrl_s_act_parid},
        {parid::encoder_index_position_data_block, no_variable, lreg_wr_encod_pos_data_idx},
        {parid::encoder_position_data_block, no_variable, lreg_wr_encod_pos_data},

        {parid::feed_forward_inertia_parid, constant(&zero_i4), lreg_wr_ffctrl_inertia_parid},
        {parid::feed_forward_load_torque_parid, constant(&zero_i4), lreg_wr_ffctrl_torq_load_parid},
        {parid::feed_forward_inertia, constant(&zero_r4), lreg_wr_ffctrl_inertia},
        {parid::feed_forward_torque_positive, constant(&zero_r4), lreg_wr_ffctrl_torque_pos},
        {parid::feed_forward_torque_negative, constant(&zero_r4), lreg_wr_ffctrl_torque_neg},
        {parid::feed_forward_speed_torque_factor, constant(&zero_r4), lreg_wr_ffctrl_kv_torque},
        {parid::feed_forward_load_torque, constant(&zero_r4), lreg_wr_ffctrl_torque_load},
        {parid::feed_forward_acceleration_filter_time, constant(&zero_r4), lreg_wr_ffctrl_t_filter_a},
    };
    return rows;
}

} // namespace drive_emulation
