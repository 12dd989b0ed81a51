// Parameters and commands of the virtual axis, as far as they differ from those of the axis itself.

#include <cfloat>
#include <cmath>

#include "error_numbers.h"
#include "movements/movement_limits.h"
#include "movements/movement_start.h"
#include "movements/position_period.h"
#include "parameter_ids.h"
#include "parameters/error_fifo.h"
#include "set_values/virtual_axis.h"
#include "state/axis_state.h"

namespace drive_emulation
{

namespace
{

constexpr float highest_acceleration = 1e30F;
// Highest index of the stop configurations, which are numbered from 0. It bounds both the index
// parameter and the argument of the stop command.
constexpr uint32_t last_stop_configuration = 3;

bool check_wr_move_active_vax1(const pxc_axis& axis)
{
    // Every state other than stopped refuses, so a movement that has yet to end blocks the write
    // as well.
    return axis.virtual_axis.profile.state != profile_state::stopped && refuse(error::movement_active);
}

// --- Parameters ---

void vax1_wr_axlim_a(pxc_axis& axis, const parid_frame* frame)
{
    // Limits stay fixed while the axis moves. The lower bound is epsilon, so a limit can never be
    // written as 0.
    if (!check_wr_move_active_vax1(axis) && !check_range_fl(frame->r4(), epsilon, highest_acceleration))
        store_limit(axis, frame);
}

void vax1_wr_axlim_t_jolt(pxc_axis& axis, const parid_frame* frame)
{
    if (!check_wr_move_active_vax1(axis))
        init_axlim_t_jolt(axis, axis.virtual_axis.profile, frame->r4());
}

/// Limits exist only after the configuration, so an axis without it always passes the ends.
void vax1_wr_sgen_sw_end_ignore(pxc_axis& axis, const parid_frame* frame)
{
    if (check_wr_move_active_vax1(axis))
        return;
    const uint32_t mode = frame->u4();
    // Tests a bit, not the whole value, so passing the ends may be combined with other bits.
    // Before the configuration, mode 2 is refused because it lacks this bit, while mode 1 has it.
    const bool passes = (mode & sw_end_mode::passes_ends) != 0;
    if (mode > sw_end_mode::last || (!axis.virtual_axis.profile.limits_apply && !passes))
        write_error_resp(error::value_not_allowed);
    else
        store(axis, frame);
}

void vax1_wr_basis_move_v(pxc_axis& axis, const parid_frame* frame)
{
    // A speed of 0 is allowed here, whereas accelerations below must reach epsilon. Neither
    // handler asks whether the axis is moving.
    if (!check_min_fl(frame->r4(), 0))
        store_limit(axis, frame);
}

void vax1_wr_basis_move_a(pxc_axis& axis, const parid_frame* frame)
{
    if (!check_min_fl(frame->r4(), epsilon))
        store_limit(axis, frame);
}

void vax1_wr_config(pxc_axis& axis, const parid_frame* frame)
{
    // Accepts 1 alone, so once the limits apply, this parameter cannot switch them off again.
    if (frame->u4() != 1)
        write_error_resp(error::value_not_allowed);
    else
        store(axis, frame);
}

void vax1_wr_stop_conf_index(pxc_axis& axis, const parid_frame* frame)
{
    // First of two steps: the index chosen here decides which entry the next write of the stop
    // ramp changes.
    if (!check_range_ui4(frame->u4(), 0, last_stop_configuration))
        store(axis, frame);
}

void vax1_wr_stop_conf_ramp(pxc_axis& axis, const parid_frame* frame)
{
    const uint32_t ramp = frame->u4();
    // Only the two ramps that brake with the basis set can be configured; limit and given ramps
    // are chosen by the code itself.
    if (ramp != stop_ramp::basis && ramp != stop_ramp::basis_jolt)
        write_error_resp(error::value_not_allowed);
    else
        axis.virtual_axis.stop_ramp[axis.virtual_axis.stop_conf_index] = static_cast<uint8_t>(ramp);
}

// --- Movements ---

void vax1_wr_cmd_abs_move(pxc_axis& axis, const parid_frame* frame)
{
    spf_rec& record = axis.virtual_axis.profile;
    // The record gets the command number of the real axis, not the vax_ number from the table, so
    // the shared movement functions can treat both axes alike.
    const auto start = [&] {
        return init_nachlauffunktion_f_vax1(axis, parid::start_absolute_move, absolute_target_flags(record));
    };
    if (!start_positioning(record, {frame->i4(), 0}, start))
        record.basis_target = frame->i4();
}

void vax1_wr_cmd_rel_move(pxc_axis& axis, const parid_frame* frame)
{
    spf_rec& record = axis.virtual_axis.profile;
    const auto start = [&] {
        return init_nachlauffunktion_f_vax1(axis, parid::start_relative_move, start_flag::target_wraps);
    };
    axis_position target;
    // A distance that gives no target ends the command before any start, and basis_distance
    // changes only when the movement was accepted.
    if (!relative_target(record, frame->i4(), target) && !start_positioning(record, target, start))
        record.basis_distance = frame->i4();
}

void vax1_wr_cmd_modulo_move(pxc_axis& axis, const parid_frame* frame)
{
    spf_rec& record = axis.virtual_axis.profile;
    // Takes the decelerations from the basis set directly, where the command of the real axis goes
    // through command_set.
    const int32_t target =
        init_cmd_modulo_move(record, frame->i4(), record.basis.a2_pos, record.basis.a2_neg);
    const auto start = [&] {
        return init_nachlauffunktion_f_vax1(axis, parid::start_absolute_move, start_flag::target_wraps);
    };
    if (!start_positioning(record, {target, 0}, start))
        record.basis_target = frame->i4();
}

/// A refused start leaves the speed as it was.
void start_speed_movement(pxc_axis& axis, uint16_t command, float& speed, float value)
{
    const float previous = speed;
    // The value is checked before it is stored, so an invalid speed never reaches the basis set.
    if (check_min_fl(value, 0))
        return;
    // The start has no speed argument and finds the value in the record, which is why it is stored
    // first and put back on refusal.
    speed = value;
    if (init_nachlauffunktion_f_vax1(axis, command, 0))
        speed = previous;
}

void vax1_wr_cmd_pos_move(pxc_axis& axis, const parid_frame* frame)
{
    start_speed_movement(axis, parid::start_positive_move, axis.virtual_axis.profile.basis.v_pos,
                         frame->r4());
}

void vax1_wr_cmd_neg_move(pxc_axis& axis, const parid_frame* frame)
{
    start_speed_movement(axis, parid::start_negative_move, axis.virtual_axis.profile.basis.v_neg,
                         frame->r4());
}

void vax1_wr_cmd_v_set_move(pxc_axis& axis, const parid_frame*)
{
    move_para& basis = axis.virtual_axis.profile.basis;
    // This speed is already in units/s, so it needs no conversion. A standing axis counts as
    // moving forward.
    const bool forward = axis.virtual_axis.speed >= 0;
    float& speed = forward ? basis.v_pos : basis.v_neg;
    const float unchanged = speed;
    // The basis speeds are magnitudes, with the direction in the command: at -500 units/s, v_neg
    // becomes 500 and a negative move starts.
    speed = std::fabs(axis.virtual_axis.speed);
    init_nachlauffunktion_f_vax1(axis, forward ? parid::start_positive_move : parid::start_negative_move, 0);
    // Restored after success as well as refusal: the present speed was meant for this start only,
    // not as a new parameter value.
    speed = unchanged;
}

void vax1_wr_cmd_cyc_abs_move(pxc_axis& axis, const parid_frame* frame)
{
    uint32_t flags;
    // An unknown code leaves flags without a value, so nothing may start in that case.
    if (!find_start_flags(cyclic_position_codes, frame->u4(), flags))
        init_nachlauffunktion_f_vax1(axis, parid::basis_movements_start_cyclic_position, flags);
}

void vax1_wr_cmd_cyc_v_move(pxc_axis& axis, const parid_frame* frame)
{
    uint32_t flags;
    // The virtual axis supports only the first codes of the shared table, so their order in that
    // table matters.
    const std::span codes = std::span(cyclic_speed_codes).first(virtual_cyclic_speed_codes);
    if (!find_start_flags(codes, frame->u4(), flags))
        init_nachlauffunktion_f_vax1(axis, parid::basis_movements_start_cyclic_speed, flags);
}

// --- Halt and stop ---

/// Without limits, what is no sound deceleration becomes that of the basis movements.
float basis_deceleration_instead(const spf_rec& record, float deceleration)
{
    // Written as a positive range test so that NaN, which fails every comparison, also falls
    // through to the basis value, as do infinity, negative numbers and 0.
    if (deceleration >= epsilon && deceleration <= FLT_MAX)
        return deceleration;
    // The replacement follows the direction of travel, with standstill taken as forward.
    return record.output_speed >= 0 ? record.basis.a2_pos : record.basis.a2_neg;
}

void vax1_wr_cmd_move_halt_a2(pxc_axis& axis, const parid_frame* frame)
{
    spf_rec& record = axis.virtual_axis.profile;
    // With limits, the requested value is fitted to them; without, only unusable values are
    // replaced, and any other is taken as it stands.
    const float deceleration = record.limits_apply ? limit_halt_a2(record, frame->r4())
                                                   : basis_deceleration_instead(record, frame->r4());
    const move_para unchanged = record.basis;
    // Both directions get the value, because the halt uses whichever matches the motion. The copy
    // of the set is put back below whether or not the start was accepted.
    record.basis.a2_pos = record.basis.a2_neg = deceleration;
    init_nachlauffunktion_f_vax1(axis, parid::halt_with_deceleration, 0);
    record.basis = unchanged;
}

void vax1_wr_cmd_movement_stop(pxc_axis& axis, const parid_frame* frame)
{
    // The argument indexes the stop ramps directly, so the range check has to come first. It
    // selects a configuration by itself and ignores stop_conf_index.
    if (!check_range_ui4(frame->u4(), 0, last_stop_configuration))
        init_movement_stop(axis, stop_cause::command, axis.virtual_axis.stop_ramp[frame->u4()]);
}

void vax1_wr_cmd_move_stop_a2(pxc_axis& axis, const parid_frame* frame)
{
    spf_rec& record = axis.virtual_axis.profile;
    const float per_cycle = pxc.tc_cycle_time * pxc.tc_cycle_time;
    // Both branches must deliver units per cycle squared, as stop_ramp::given takes the value
    // unscaled. Only the basis branch still holds units/s^2 and is multiplied here.
    const float deceleration = record.limits_apply
                                   ? check_increase_b_sw_end(record, frame->r4(), 0)
                                   : basis_deceleration_instead(record, frame->r4()) * per_cycle;
    init_movement_stop(axis, stop_cause::command, stop_ramp::given, deceleration);
}

// --- Position and errors ---

void vax1_wr_cmd_homing(pxc_axis& axis, const parid_frame* frame)
{
    spf_rec& record = axis.virtual_axis.profile;
    // The position is set in one step, without a profile, which would be a jump for a running
    // movement.
    if (record.state != profile_state::stopped) {
        write_error_resp(error::homing_movement_active);
        return;
    }
    record.event.status = 0;
    // A target reached earlier means nothing at the new position, so the flag is cleared both in
    // the record and in the status word.
    record.target_reached = 0;
    axis.status_bits &= ~record.owner.target_reached;
    record.output = {frame->i4(), 0};
    // Comes after the new output is in place, so that the offset is reset against the new
    // position.
    reset_modulo_offset(record);
}

void vax1_wr_cmd_error(pxc_axis& axis, const parid_frame* frame)
{
    constexpr uint32_t warning = 0;
    constexpr uint32_t error_with_stop = 2;
    // Reaction 0 records a warning, 1 an error, and 2 an error and also stops the movement. Higher
    // values are refused before anything happens.
    const uint32_t reaction = frame->u4();
    if (reaction > error_with_stop) {
        write_error_resp(error::value_not_allowed);
        return;
    }
    // The stop is started before the entry is written. If a stop is already running, its ramp goes
    // on unchanged and only the entry is added.
    if (reaction == error_with_stop)
        abort_movement_vax1(axis);
    write_error_fifo_ui4_vax1(axis, reaction == warning ? error::warning_by_command : error::error_by_command,
                              reaction);
}

} // namespace

std::span<const parameter_binding> virtual_axis_parameters()
{
    // Rows with a variable tie the parameter to a field of the axis, and their handler checks a
    // write before storing it. The speed has no write handler, as the cycle produces it. Commands
    // have no variable. Static storage keeps the returned span valid.
    static constexpr parameter_binding rows[] = {
        {parid::vax_limit_max_acceleration_positive, AXIS(virtual_axis.profile.limits.a1_pos),
         vax1_wr_axlim_a},
        {parid::vax_limit_max_deceleration_positive, AXIS(virtual_axis.profile.limits.a2_pos),
         vax1_wr_axlim_a},
        {parid::vax_limit_max_acceleration_negative, AXIS(virtual_axis.profile.limits.a1_neg),
         vax1_wr_axlim_a},
        {parid::vax_limit_max_deceleration_negative, AXIS(virtual_axis.profile.limits.a2_neg),
         vax1_wr_axlim_a},
        {parid::vax_jolt_time, AXIS(virtual_axis.profile.jolt_time), vax1_wr_axlim_t_jolt},
        {parid::vax_limit_ignore_sw_ends, AXIS(virtual_axis.profile.sw_end_mode), vax1_wr_sgen_sw_end_ignore},

        {parid::vax_move_speed_positive, AXIS(virtual_axis.profile.basis.v_pos), vax1_wr_basis_move_v},
        {parid::vax_move_speed_negative, AXIS(virtual_axis.profile.basis.v_neg), vax1_wr_basis_move_v},
        {parid::vax_move_acceleration_positive, AXIS(virtual_axis.profile.basis.a1_pos),
         vax1_wr_basis_move_a},
        {parid::vax_move_deceleration_positive, AXIS(virtual_axis.profile.basis.a2_pos),
         vax1_wr_basis_move_a},
        {parid::vax_move_acceleration_negative, AXIS(virtual_axis.profile.basis.a1_neg),
         vax1_wr_basis_move_a},
        {parid::vax_move_deceleration_negative, AXIS(virtual_axis.profile.basis.a2_neg),
         vax1_wr_basis_move_a},
        {parid::vax_speed, AXIS(virtual_axis.speed), nullptr},

        {parid::vax_configuration, AXIS(virtual_axis.profile.limits_apply), vax1_wr_config},
        {parid::vax_stop_config_index, AXIS(virtual_axis.stop_conf_index), vax1_wr_stop_conf_index},
        {parid::vax_stop_ramp, no_variable, vax1_wr_stop_conf_ramp},

        {parid::vax_start_absolute_move, no_variable, vax1_wr_cmd_abs_move},
        {parid::vax_start_relative_move, no_variable, vax1_wr_cmd_rel_move},
        {parid::vax_basis_movements_start_in_period, no_variable, vax1_wr_cmd_modulo_move},
        {parid::vax_start_positive_move, no_variable, vax1_wr_cmd_pos_move},
        {parid::vax_start_negative_move, no_variable, vax1_wr_cmd_neg_move},
        {parid::vax_basis_movements_start_current_speed, no_variable, vax1_wr_cmd_v_set_move},
        {parid::vax_basis_movements_start_cyclic_position, no_variable, vax1_wr_cmd_cyc_abs_move},
        {parid::vax_basis_movements_start_cyclic_speed, no_variable, vax1_wr_cmd_cyc_v_move},
        {parid::vax_halt_with_deceleration, no_variable, vax1_wr_cmd_move_halt_a2},
        {parid::vax_stop_movement, no_variable, vax1_wr_cmd_movement_stop},
        {parid::vax_stop_with_deceleration, no_variable, vax1_wr_cmd_move_stop_a2},
        {parid::vax_start_homing, no_variable, vax1_wr_cmd_homing},
        {parid::vax_error_reaction, no_variable, vax1_wr_cmd_error},
    };
    return rows;
}

} // namespace drive_emulation
