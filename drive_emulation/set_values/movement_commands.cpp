/*
 * Carries out the write commands that start, redirect and halt movements of the axis. The table at
 * the end binds parameter numbers to handlers, which read their arguments from the frame and work
 * on the profile record of the axis. Starts on the profile go through init_nachlauffunktion_f,
 * which returns true when refused; positioning commands wrap that call in a lambda and pass it
 * with the target to start_positioning. Values meant for one movement are put into the record
 * before the start and taken out afterwards, so the order of set, start and restore matters.
 */
#include "set_values/movement_commands.h"

#include <cmath>

#include "actions.h"
#include "error_numbers.h"
#include "movements/movement_limits.h"
#include "movements/movement_run.h"
#include "movements/movement_start.h"
#include "movements/position_period.h"
#include "parameter_ids.h"
#include "profile/profile_generator.h"
#include "set_values/set_value_generator.h"
#include "state/axis_state.h"

namespace drive_emulation
{

namespace
{

// --- Positioning ---

/// Returns true when refused.
Failed start_absolute_move(pxc_axis& axis, const axis_position& target, int32_t basis_move_mode)
{
    // The start is handed over as a callable, so start_positioning decides when it runs relative
    // to setting the target. The flags are worked out inside it, at the moment of the start.
    spf_rec& record = axis.generator.profile;
    return start_positioning(record, target, [&] {
        return init_nachlauffunktion_f(axis, parid::start_absolute_move, absolute_target_flags(record),
                                       basis_move_mode);
    });
}

void sgen_wr_cmd_abs_move(pxc_axis& axis, const parid_frame* frame)
{
    // The commanded target is remembered only after an accepted start, so a refused command leaves
    // basis_target as it was.
    if (!start_absolute_move(axis, {frame->i4(0), 0}, frame->i4(1)))
        axis.generator.profile.basis_target = frame->i4(0);
}

/// With the fraction of the automat's set position, so that a restart from the target shifts by whole units.
void sgen_wr_cmd_aut_abs_move(pxc_axis& axis, const parid_frame* frame)
{
    start_absolute_move(axis, {frame->i4(), axis.generator.cam.set_position.fraction}, 0);
}

void sgen_wr_cmd_rel_move(pxc_axis& axis, const parid_frame* frame)
{
    spf_rec& record = axis.generator.profile;
    const auto start = [&] {
        return init_nachlauffunktion_f(axis, parid::start_relative_move, start_flag::target_wraps,
                                       frame->i4(1));
    };
    axis_position target;
    // The distance is first turned into a target; if that fails, the short circuit skips the
    // start. What is remembered is the distance, not the target computed from it.
    if (!relative_target(record, frame->i4(0), target) && !start_positioning(record, target, start))
        record.basis_distance = frame->i4(0);
}

void sgen_wr_cmd_modulo_move(pxc_axis& axis, const parid_frame* frame)
{
    spf_rec& record = axis.generator.profile;
    const move_para& set = *record.command_set;
    // The position within the period is resolved to a full target, for which the decelerations of
    // both directions are needed. The movement then runs as an ordinary absolute move, while
    // basis_target below keeps the value as commanded.
    const int32_t target = init_cmd_modulo_move(record, frame->i4(0), set.a2_pos, set.a2_neg);
    const auto start = [&] {
        return init_nachlauffunktion_f(axis, parid::start_absolute_move, start_flag::target_wraps,
                                       frame->i4(1));
    };
    if (!start_positioning(record, {target, 0}, start))
        record.basis_target = frame->i4(0);
}

/// The deceleration that brings the axis to its target without turning round, as far as the limit allows.
float fitting_deceleration(const spf_rec& record, int32_t target, const moving_position& from,
                           float deceleration)
{
    // Converts units/s^2 to units per cycle squared. With a cycle of 0.001 s, 1,000,000 units/s^2
    // become 1.
    const float per_cycle = pxc.tc_cycle_time * pxc.tc_cycle_time;
    const bool forward = from.speed > 0;
    // The way is measured in the direction of travel, so a target that already lies behind the
    // axis gives a negative way. Then neither test below can succeed and the limit is returned:
    // the axis brakes as hard as allowed and has to come back.
    const float way =
        forward ? far_distance(from.position, {target, 0}) : far_distance({target, 0}, from.position);
    const auto stops_with = [&](float a2) {
        return way - std::fabs(invspf_delta_x(from.speed, a2 * per_cycle)) >= 0;
    };
    if (stops_with(deceleration))
        return deceleration;
    const float limit = forward ? record.limits.a2_pos : record.limits.a2_neg;
    // The exact deceleration is computed only when the limit would stop in time, so the result
    // does not have to be clamped. Dividing by per_cycle turns it back into units/s^2, the scale
    // of move_para.
    return stops_with(limit) ? invspf_b_ta(way, from.speed) / per_cycle : limit;
}

void sgen_wr_cmd_a2adj_move(pxc_axis& axis, const parid_frame* frame)
{
    spf_rec& record = axis.generator.profile;
    // The fitted deceleration has to act as computed; an override would scale it, so the command
    // is refused unless there is none.
    if (record.acceleration_override != no_override) {
        write_error_resp_ui4(error::needed_parameter_invalid, parid::basis_movements_acceleration_override);
        return;
    }
    const int32_t target = frame->i4();
    // The start continues the profile at the position belonging to the present output, so braking
    // is computed from that point and speed and not from the output itself.
    const moving_position from = inv_spf_filter_x(record);
    const bool forward = from.speed > 0;
    move_para& set = *record.command_set;
    // The whole set is saved because the fitted deceleration is written into the shared command
    // set and must not outlive this command.
    const move_para unchanged = set;
    uint16_t command = parid::start_absolute_move;
    if (from.speed != 0) {
        float& deceleration = forward ? set.a2_pos : set.a2_neg;
        deceleration = fitting_deceleration(record, target, from, deceleration);
        // If the set allows practically no speed in the direction of travel, the movement becomes
        // a halt with the fitted deceleration instead of a positioning.
        if ((forward ? set.v_pos : set.v_neg) * pxc.tc_cycle_time < epsilon)
            command = parid::halt_with_deceleration;
    }
    const auto start = [&] { return init_nachlauffunktion_f(axis, command, 0); };
    if (!start_positioning(record, {target, 0}, start))
        record.basis_target = target;
    // Runs after accepted and refused starts alike. It relies on the start having taken over the
    // values by the time it returns.
    set = unchanged;
}

// --- Speed ---

/// A refused start leaves the speed as it was.
void start_speed_movement(pxc_axis& axis, uint16_t command, float& speed, const parid_frame& frame)
{
    const float previous = speed;
    if (check_speed(frame.r4()))
        return;
    // The start receives only a command number, so the new speed has to be in the record before it
    // is called.
    speed = frame.r4();
    if (init_nachlauffunktion_f(axis, command, 0, frame.i4(1)))
        speed = previous;
}

void sgen_wr_cmd_pos_move(pxc_axis& axis, const parid_frame* frame)
{
    start_speed_movement(axis, parid::start_positive_move, axis.generator.profile.basis.v_pos, *frame);
}

void sgen_wr_cmd_neg_move(pxc_axis& axis, const parid_frame* frame)
{
    start_speed_movement(axis, parid::start_negative_move, axis.generator.profile.basis.v_neg, *frame);
}

void sgen_wr_cmd_v_set_move(pxc_axis& axis, const parid_frame*)
{
    spf_rec& record = axis.generator.profile;
    const bool forward = record.output_speed >= 0;
    // The present speed is lent to the basis set for the length of the start. At -2 units per
    // cycle and a cycle of 0.001 s, v_neg becomes 2000 units/s; standstill counts as forward.
    float& speed = forward ? record.basis.v_pos : record.basis.v_neg;
    const float unchanged = speed;
    speed = std::fabs(record.output_speed) * pxc.inv_tc_cycle_time;
    init_nachlauffunktion_f(axis, forward ? parid::start_positive_move : parid::start_negative_move, 0);
    speed = unchanged;
}

// --- Halt ---

void sgen_wr_cmd_basis_move_halt(pxc_axis& axis, const parid_frame*)
{
    const spf_rec& record = axis.generator.profile;
    // An axis that is not moving is no error: the command returns without a response error of its
    // own.
    if (check_start_state(axis) || record.state != profile_state::moving)
        return;
    if (runs_on_parameters(record))
        halt_basis_movement(axis);
    else
        write_error_resp(error::not_a_basis_movement);
}

void sgen_wr_cmd_move_halt_a2(pxc_axis& axis, const parid_frame* frame)
{
    spf_rec& record = axis.generator.profile;
    const float deceleration = limit_halt_a2(record, frame->r4());
    // One deceleration serves both directions, since the halt may meet the axis going either way.
    // The speeds, not named here, are 0, and the accelerations get epsilon instead of 0.
    move_para halt{.a1_pos = epsilon, .a2_pos = deceleration, .a1_neg = epsilon, .a2_neg = deceleration};
    move_para* unchanged = record.command_set;
    record.command_set = &halt;
    init_nachlauffunktion_f(axis, parid::halt_with_deceleration, 0);
    // The pointer must be put back before returning, whatever the start answered, because halt is
    // a local that ends with this function.
    record.command_set = unchanged;
}

// --- Cyclic set values ---

void sgen_wr_cmd_cyc_v_move(pxc_axis& axis, const parid_frame* frame)
{
    uint32_t flags;
    // The flags have a value only when the code was found, so the start must stay behind this
    // test.
    if (!find_start_flags(cyclic_speed_codes, frame->u4(), flags))
        init_nachlauffunktion_f(axis, parid::basis_movements_start_cyclic_speed, flags);
}

void sgen_wr_cmd_cyc_abs_move(pxc_axis& axis, const parid_frame* frame)
{
    uint32_t flags;
    if (!find_start_flags(cyclic_position_codes, frame->u4(), flags))
        init_nachlauffunktion_f(axis, parid::basis_movements_start_cyclic_position, flags);
}

/// Nothing limits this movement, so it must be clear that neither switches, automat nor ends are in use.
bool check_unlimited(const set_value_generator& generator)
{
    // Only the first unmet condition is reported, in the order switches, automat, ends. A client
    // that has to correct several of them learns of them one command at a time.
    uint16_t missing = 0;
    if (!generator.ignore_limit_switches)
        missing = parid::digital_inputs_ignore_limit_switch;
    else if (generator.cam.status != 0)
        missing = parid::automat_status;
    else if (generator.profile.sw_end_mode != sw_end_mode::passes_ends)
        missing = parid::limit_ignore_sw_ends;
    return missing != 0 && refuse(error::needed_parameter_invalid, missing);
}

void sgen_wr_cmd_pctrl_cyc_set(pxc_axis& axis, const parid_frame* frame)
{
    if (frame->u4() != ncSTART)
        write_error_resp(error::value_not_allowed);
    else if (!check_wr_move_active(axis) && !check_unlimited(axis.generator) && !check_start_state(axis))
        follow_cyclic_set_position(axis);
}

} // namespace

std::span<const parameter_binding> movement_command_parameters()
{
    // The rows have static storage, so the returned span stays valid. They name no variable,
    // because a command acts through its handler and has no stored value.
    static constexpr parameter_binding rows[] = {
        {parid::start_absolute_move, no_variable, sgen_wr_cmd_abs_move},
        {parid::automat_start_absolute, no_variable, sgen_wr_cmd_aut_abs_move},
        {parid::start_relative_move, no_variable, sgen_wr_cmd_rel_move},
        {parid::basis_movements_start_in_period, no_variable, sgen_wr_cmd_modulo_move},
        {parid::internal_1185, no_variable, sgen_wr_cmd_a2adj_move},
        {parid::start_positive_move, no_variable, sgen_wr_cmd_pos_move},
        {parid::start_negative_move, no_variable, sgen_wr_cmd_neg_move},
        {parid::basis_movements_start_current_speed, no_variable, sgen_wr_cmd_v_set_move},
        {parid::halt_movement, no_variable, sgen_wr_cmd_basis_move_halt},
        {parid::halt_with_deceleration, no_variable, sgen_wr_cmd_move_halt_a2},
        {parid::basis_movements_start_cyclic_speed, no_variable, sgen_wr_cmd_cyc_v_move},
        {parid::basis_movements_start_cyclic_position, no_variable, sgen_wr_cmd_cyc_abs_move},
        {parid::position_controller_start_cyclic_set_position, no_variable, sgen_wr_cmd_pctrl_cyc_set},
    };
    return rows;
}

} // namespace drive_emulation
