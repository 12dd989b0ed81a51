/*
 * Binds the parameters of both encoders to their variables and checks what is written to them. A
 * write function gets its encoder at compile time, asks check_encod_wr whether a change is allowed
 * now, checks the value and stores it. Then the derived data is computed anew: the scaling by
 * ink_einh_berechnung, the filter by init_fremdachs_pll_32. A refused value leaves the record as
 * it was.
 */
#include "encoder/actual_position.h"
#include "encoder/encoder.h"
#include "encoder/encoder_homing.h"
#include "error_numbers.h"
#include "parameter_ids.h"
#include "state/axis_state.h"

namespace drive_emulation
{

namespace
{

// These are codes of the parameter, not factors: 255 is stored as the code and becomes a
// count_direction of -1.
constexpr uint32_t count_forward = 0;
constexpr uint32_t count_backward = 255;
constexpr float longest_extrapolation = 1;    // s
constexpr float longest_time_constant = 1000; // s

/// Which encoder a write function is for.
using encoder_of = encod_rec& (*)(pxc_axis&);
// Passed as template arguments, so that each instance is a plain function that the table can point
// to.
encod_rec& encoder1(pxc_axis& axis) { return axis.encoder[0]; }
encod_rec& encoder2(pxc_axis& axis) { return axis.encoder[1]; }

/// The encoder that closes the loops keeps its parameters while the controller is on.
Failed check_encod_wr(pxc_axis& axis, const encod_rec& encoder)
{
    // The order matters: refuse is called only for encoder 1 with the controller on. For encoder 2
    // the first comparison already ends the check.
    return &encoder == &axis.encoder[0] && check_ctrl_on(axis) && refuse(error::controller_is_on);
}

template <encoder_of encoder>
void wr_count_dir(pxc_axis& axis, const parid_frame* frame)
{
    encod_rec& record = encoder(axis);
    const uint32_t code = frame->u4();
    if (check_encod_wr(axis, record))
        return;
    if (code != count_forward && code != count_backward) {
        write_error_resp(error::value_not_allowed);
        return;
    }
    record.count_direction_code = frame->i4();
    record.count_direction = code == count_forward ? 1 : -1;
    // The direction is part of units_per_increment and its inverse, which would keep the old sign
    // without this call.
    ink_einh_berechnung(record);
}

/// Units per load revolution, or encoder revolutions.
template <encoder_of encoder, int32_t encod_rec::*member>
void wr_scale(pxc_axis& axis, const parid_frame* frame)
{
    encod_rec& record = encoder(axis);
    // load_revolutions is a divisor in ink_einh_berechnung, and load_units is one for the inverse
    // factors, so 0 is refused. Negative numbers are caught too: -5 read as unsigned is
    // 4294967291, above INT32_MAX.
    if (check_encod_wr(axis, record) || check_range_ui4(frame->u4(), 1, INT32_MAX))
        return;
    record.*member = frame->i4();
    ink_einh_berechnung(record);
}

// time has to refer to a member of encoder.filter, since the restart reads the new value from
// there.
void write_filter_time(pxc_axis& axis, encod_rec& encoder, float& time, float value, float longest)
{
    if (check_encod_wr(axis, encoder) || check_range_fl(value, 0, longest))
        return;
    time = value;
    // Restarts the filter at the unfiltered position, so its output may jump. A time constant
    // shorter than seven cycles becomes 0 there and also reads back as 0.
    init_fremdachs_pll_32(encoder.position, encoder.filter);
}

template <encoder_of encoder>
void wr_s_filter_te(pxc_axis& axis, const parid_frame* frame)
{
    encod_rec& record = encoder(axis);
    write_filter_time(axis, record, record.filter.extrapolation_time, frame->r4(), longest_extrapolation);
}

template <encoder_of encoder>
void wr_s_filter_t10(pxc_axis& axis, const parid_frame* frame)
{
    encod_rec& record = encoder(axis);
    write_filter_time(axis, record, record.filter.time_constant, frame->r4(), longest_time_constant);
}

} // namespace

// Rows with nullptr have no write function; the homing start is the reverse, a function without a
// variable. The filtered positions are kept up with the filter off too, since read_act_position
// then copies the position into filter.output.
std::span<const parameter_binding> encoder_parameters()
{
    // Static storage keeps the array alive after the return; the span only refers to it.
    static constexpr parameter_binding rows[] = {
        {parid::encoder1_actual_position, AXIS(encoder[0].position), nullptr},
        {parid::encoder1_filtered_actual_position, AXIS(encoder[0].filter.output), nullptr},
        {parid::encoder1_actual_position_per_revolution, AXIS(encoder[0].position_in_revolution), nullptr},
        {parid::encoder1_inc_reference_pulse_state, AXIS(encoder[0].mark_state), nullptr},
        {parid::homing_status_homed, AXIS(encoder[0].home_status), nullptr},
        {parid::encoder_count_direction, AXIS(encoder[0].count_direction_code), wr_count_dir<encoder1>},
        {parid::encoder_units_per_load_revs, AXIS(encoder[0].load_units),
         wr_scale<encoder1, &encod_rec::load_units>},
        {parid::encoder_revs_per_load_rev, AXIS(encoder[0].load_revolutions),
         wr_scale<encoder1, &encod_rec::load_revolutions>},
        {parid::encoder1_position_filter_extrapolation_time, AXIS(encoder[0].filter.extrapolation_time),
         wr_s_filter_te<encoder1>},
        {parid::encoder1_position_filter_time, AXIS(encoder[0].filter.time_constant),
         wr_s_filter_t10<encoder1>},

        {parid::encoder2_actual_position, AXIS(encoder[1].position), nullptr},
        {parid::encoder2_filtered_actual_position, AXIS(encoder[1].filter.output), nullptr},
        {parid::encoder2_filtered_position_fraction, AXIS(encoder[1].filter.output.fraction), nullptr},
        {parid::encoder2_actual_position_per_revolution, AXIS(encoder[1].position_in_revolution), nullptr},
        {parid::encoder2_inc_reference_pulse_state, AXIS(encoder[1].mark_state), nullptr},
        {parid::encoder2_status_homed, AXIS(encoder[1].home_valid), nullptr},
        {parid::encoder2_homing_offset, AXIS(encoder[1].offset.units), nullptr},
        {parid::encoder2_count_direction, AXIS(encoder[1].count_direction_code), wr_count_dir<encoder2>},
        {parid::encoder2_units_per_load_rev, AXIS(encoder[1].load_units),
         wr_scale<encoder2, &encod_rec::load_units>},
        {parid::encoder2_encoder_revs_per_load_rev, AXIS(encoder[1].load_revolutions),
         wr_scale<encoder2, &encod_rec::load_revolutions>},
        {parid::encoder2_position_filter_extrapolation_time, AXIS(encoder[1].filter.extrapolation_time),
         wr_s_filter_te<encoder2>},
        {parid::encoder2_position_filter_time, AXIS(encoder[1].filter.time_constant),
         wr_s_filter_t10<encoder2>},
        {parid::encoder2_homing_start, no_variable, lreg_wr_encod2_cmd_homing},
    };
    return rows;
}

} // namespace drive_emulation
