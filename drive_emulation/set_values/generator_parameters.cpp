// Parameters that only the set-value generator of an axis has. Its virtual axis has other ranges or none of them.

#include "error_numbers.h"
#include "inputs/digital_inputs.h"
#include "movements/movement_limits.h"
#include "movements/movement_run.h"
#include "movements/movement_start.h"
#include "parameter_ids.h"
#include "profile/profile_generator.h"
#include "set_values/automat_movement.h"
#include "set_values/set_value_generator.h"
#include "state/axis_state.h"

namespace drive_emulation
{

namespace
{

// Sets are numbered from 0. The automat and the basis movements may choose any of 0 to 4.
constexpr uint32_t last_parameter_set = 4;
// The move configuration parameters can only change sets 2 to 4; sets 0 and 1 are out of their
// reach.
constexpr uint32_t first_move_configuration = 2;
constexpr uint32_t longest_event_stop_time = 200000; // us

// The check has already run as an argument, and has reported its error, when this function is
// entered. A refused write leaves the old value in place.
void store_unless(Failed refused, pxc_axis& axis, const parid_frame* frame)
{
    if (!refused)
        store(axis, frame);
}

/// A code that must not exceed `last`.
void store_code(pxc_axis& axis, const parid_frame* frame, uint32_t last)
{
    // The error is entered only when the code is too large, as `&&` skips refuse otherwise.
    store_unless(frame->u4() > last && refuse(error::value_not_allowed), axis, frame);
}

void sgen_wr_axlim_a(pxc_axis& axis, const parid_frame* frame)
{
    // The checks run in this order and stop at the first refusal, so one write enters one error.
    // Zero is refused as well, because a limit has to be at least epsilon.
    if (!check_wr_move_active(axis) && !check_min_fl(frame->r4(), epsilon))
        store_limit(axis, frame);
}

void sgen_wr_axlim_t_jolt(pxc_axis& axis, const parid_frame* frame)
{
    // The finite check has to come before the comparison below, which is false for a NaN and would
    // let it pass.
    if (check_wr_move_active(axis) || check_finite(frame->r4()))
        return;
    // The quickstop jolt time may be at most half the jolt time: with a quickstop time of 0.02,
    // anything below 0.04 is refused. An accepted time is stored by init_axlim_t_jolt itself, once
    // the filter has its buffer.
    if (axis.controller.stop.quickstop_jolt_time > frame->r4() / 2)
        write_error_resp_ui4(error::limiting_parameter_exceeded, parid::quickstop_jolt_time);
    else
        init_axlim_t_jolt(axis, axis.generator.profile, frame->r4());
}

void sgen_wr_stop_t_jolt(pxc_axis& axis, const parid_frame* frame)
{
    // The same rule seen from the other side: a jolt time of 0.04 allows up to 0.02 here.
    const float longest = axis.generator.profile.jolt_time / 2;
    store_unless(check_wr_move_active(axis) || check_range_fl(frame->r4(), 0, longest), axis, frame);
}

void sgen_wr_sgen_sw_end_ignore(pxc_axis& axis, const parid_frame* frame)
{
    // Refused during a movement, because an axis on its automat reads the mode in every cycle and
    // would change between direct steps and the profile on the way.
    if (!check_wr_move_active(axis))
        store_code(axis, frame, sw_end_mode::last);
}

void sgen_wr_limit_switch_ignore(pxc_axis& axis, const parid_frame* frame) { store_code(axis, frame, 1); }

void sgen_wr_axlim_t_inpos(pxc_axis& axis, const parid_frame* frame)
{
    constexpr float most_cycles = 2147483648.0F;
    const float time = frame->r4();
    if (check_wr_move_active(axis) || check_range_fl(time, 0, most_cycles * pxc.tc_cycle_time))
        return;
    // The time is kept as written, with its whole cycles beside it: 3.7 cycles become 3. The two
    // belong together, so a plain store of the time would not be enough.
    axis.generator.in_position_time = time;
    axis.generator.in_position_cycles = truncate(time / pxc.tc_cycle_time);
}

void sgen_wr_basis_move_v(pxc_axis& axis, const parid_frame* frame)
{
    // Not tied to standstill, unlike the axis limits: the basis values may be written while the
    // axis moves.
    store_unless(check_speed(frame->r4()), axis, frame);
}

void sgen_wr_basis_move_a1(pxc_axis& axis, const parid_frame* frame)
{
    store_unless(check_min_fl(frame->r4(), epsilon), axis, frame);
}

/// A new deceleration also holds towards the software end.
void sgen_wr_basis_move_a2_pos(pxc_axis& axis, const parid_frame* frame)
{
    // The order of writes matters: a separate value for the software end has to be written after
    // this one, which overwrites it.
    if (!check_min_fl(frame->r4(), epsilon))
        axis.generator.profile.basis.a2_pos = axis.generator.profile.sw_end_a_pos = frame->r4();
}

void sgen_wr_basis_move_a2_neg(pxc_axis& axis, const parid_frame* frame)
{
    if (!check_min_fl(frame->r4(), epsilon))
        axis.generator.profile.basis.a2_neg = axis.generator.profile.sw_end_a_neg = frame->r4();
}

void sgen_wr_sw_end_a2_pos(pxc_axis& axis, const parid_frame* frame)
{
    // The upper bound is the deceleration limit of the axis and not that of the basis movement, so
    // a steeper ramp than the basis one is possible at the end.
    store_unless(check_range_fl(frame->r4(), epsilon, axis.generator.profile.limits.a2_pos), axis, frame);
}

void sgen_wr_sw_end_a2_neg(pxc_axis& axis, const parid_frame* frame)
{
    store_unless(check_range_fl(frame->r4(), epsilon, axis.generator.profile.limits.a2_neg), axis, frame);
}

void sgen_wr_lim_a_set_stop(pxc_axis& axis, const parid_frame* frame)
{
    // This is the value against which check_set_acceleration holds the steps of an automat.
    store_unless(check_min_fl(frame->r4(), epsilon), axis, frame);
}

// --- Parameter sets ---

void sgen_wr_move_conf_idx(pxc_axis& axis, const parid_frame* frame)
{
    store_unless(check_range_ui4(frame->u4(), first_move_configuration, last_parameter_set), axis, frame);
}

// One function serves both directions, with the member chosen by the table row. The value goes to
// the set that move_conf_index selects at this moment, so the index has to be written first: after
// index 3, a speed lands in set 3.
template <float move_para::*member>
void sgen_wr_move_conf_v(pxc_axis& axis, const parid_frame* frame)
{
    if (!check_speed(frame->r4()))
        parameter_set(axis.generator, axis.generator.move_conf_index).*member = frame->r4();
}

template <float move_para::*member>
void sgen_wr_move_conf_a(pxc_axis& axis, const parid_frame* frame)
{
    // A speed has its own check, but an acceleration only has to reach epsilon, which keeps zero
    // out of the sets.
    if (!check_min_fl(frame->r4(), epsilon))
        parameter_set(axis.generator, axis.generator.move_conf_index).*member = frame->r4();
}

void sgen_wr_aut_move_conf_idx(pxc_axis& axis, const parid_frame* frame)
{
    store_code(axis, frame, last_parameter_set);
    // After a refused index this takes the old set over once more, which is the one still
    // selected.
    if (axis.generator.cam.status & automat_status::active)
        set_move_para_cam_sgen(axis);
}

/// A running movement takes the new set over at once.
void sgen_wr_cmd_move_conf_idx(pxc_axis& axis, const parid_frame* frame)
{
    if (check_range_ui4(frame->u4(), 0, last_parameter_set))
        return;
    spf_rec& record = axis.generator.profile;
    // Kept so that a refusal can be undone. The record has to point to the new set before
    // check_move_para runs, since the check is given only the record.
    move_para* previous = record.command_set;
    record.command_set = &parameter_set(axis.generator, frame->i4());
    // Without a movement that uses these parameters, the new set is only noted, and its values are
    // not checked here.
    if (runs_on_parameters(record)) {
        if (check_move_para(record, record.override_check)) {
            // Pointer and stored index have to name the same set, so the pointer goes back and the
            // index is not stored.
            record.command_set = previous;
            return;
        }
        set_move_para_basis_sgen(record);
    }
    store(axis, frame);
}

// --- Stops ---

void sgen_wr_t_stop_event_bit(pxc_axis& axis, const parid_frame* frame)
{
    // The longest time allowed is 0.2 s.
    store_code(axis, frame, longest_event_stop_time);
}

/// The distance holds even when the event is refused.
void sgen_wr_basis_trg_stop(pxc_axis& axis, const parid_frame* frame)
{
    // The frame carries two values, first the distance and then the event. After a refused event,
    // the new distance stands beside the old event.
    axis.generator.trigger_stop_distance = frame->i4(0);
    if (!set_trig_ts_ptr(axis, nullptr, frame->u4(1)))
        axis.generator.trigger_stop_event = frame->i4(1);
}

void sgen_wr_pctrl_cyc_set_parid(pxc_axis& axis, const parid_frame* frame)
{
    // Only at standstill, so that the source of the set position does not change under a running
    // movement.
    if (!check_wr_move_active(axis))
        get_intflo_ptr_noencerr(axis, axis.generator.cyclic_set_position, static_cast<uint16_t>(frame->u4()));
}

} // namespace

// Each row joins a parameter to its variable and its write function. For rows without a variable,
// the write function has to put the value in place itself, as a store would have no target. Rows
// with a null pointer have no write function of their own; among them are the trigger distance and
// event, which the stop_after_trigger row sets.
std::span<const parameter_binding> set_value_parameters()
{
    static constexpr parameter_binding rows[] = {
        {parid::max_acceleration_positive, AXIS(generator.profile.limits.a1_pos), sgen_wr_axlim_a},
        {parid::max_deceleration_positive, AXIS(generator.profile.limits.a2_pos), sgen_wr_axlim_a},
        {parid::max_acceleration_negative, AXIS(generator.profile.limits.a1_neg), sgen_wr_axlim_a},
        {parid::max_deceleration_negative, AXIS(generator.profile.limits.a2_neg), sgen_wr_axlim_a},
        {parid::jolt_time, AXIS(generator.profile.jolt_time), sgen_wr_axlim_t_jolt},
        {parid::movement_stop_jolt_time, AXIS(generator.stop_jolt_time), sgen_wr_stop_t_jolt},
        {parid::limit_ignore_sw_ends, AXIS(generator.profile.sw_end_mode), sgen_wr_sgen_sw_end_ignore},
        {parid::digital_inputs_ignore_limit_switch, AXIS(generator.ignore_limit_switches),
         sgen_wr_limit_switch_ignore},
        {parid::in_position_time, AXIS(generator.in_position_time), sgen_wr_axlim_t_inpos},

        {parid::move_speed_positive, AXIS(generator.profile.basis.v_pos), sgen_wr_basis_move_v},
        {parid::move_speed_negative, AXIS(generator.profile.basis.v_neg), sgen_wr_basis_move_v},
        {parid::move_acceleration_positive, AXIS(generator.profile.basis.a1_pos), sgen_wr_basis_move_a1},
        {parid::move_deceleration_positive, AXIS(generator.profile.basis.a2_pos), sgen_wr_basis_move_a2_pos},
        {parid::move_acceleration_negative, AXIS(generator.profile.basis.a1_neg), sgen_wr_basis_move_a1},
        {parid::move_deceleration_negative, AXIS(generator.profile.basis.a2_neg), sgen_wr_basis_move_a2_neg},
        {parid::limit_decel_at_positive_sw_end, AXIS(generator.profile.sw_end_a_pos), sgen_wr_sw_end_a2_pos},
        {parid::limit_decel_at_negative_sw_end, AXIS(generator.profile.sw_end_a_neg), sgen_wr_sw_end_a2_neg},
        {parid::stop_acceleration, AXIS(generator.max_stop_acceleration), sgen_wr_lim_a_set_stop},

        {parid::move_configuration_index, AXIS(generator.move_conf_index), sgen_wr_move_conf_idx},
        {parid::move_configuration_max_speed_positive, no_variable, sgen_wr_move_conf_v<&move_para::v_pos>},
        {parid::move_configuration_max_speed_negative, no_variable, sgen_wr_move_conf_v<&move_para::v_neg>},
        {parid::move_configuration_max_acceleration_positive, no_variable,
         sgen_wr_move_conf_a<&move_para::a1_pos>},
        {parid::move_configuration_max_deceleration_positive, no_variable,
         sgen_wr_move_conf_a<&move_para::a2_pos>},
        {parid::move_configuration_max_acceleration_negative, no_variable,
         sgen_wr_move_conf_a<&move_para::a1_neg>},
        {parid::move_configuration_max_deceleration_negative, no_variable,
         sgen_wr_move_conf_a<&move_para::a2_neg>},
        {parid::automat_move_configuration_index, AXIS(generator.cam_move_conf_index),
         sgen_wr_aut_move_conf_idx},
        {parid::basis_movements_move_configuration_index, AXIS(generator.command_move_conf_index),
         sgen_wr_cmd_move_conf_idx},

        {parid::stop_min_time_drive_event_bit, AXIS(generator.stop_event_time), sgen_wr_t_stop_event_bit},
        {parid::stop_after_trigger, no_variable, sgen_wr_basis_trg_stop},
        {parid::position_controller_cyclic_set_position_parid, no_variable, sgen_wr_pctrl_cyc_set_parid},

        {parid::basis_movements_trigger_remaining_distance, AXIS(generator.trigger_stop_distance), nullptr},
        {parid::basis_movements_trigger_event, AXIS(generator.trigger_stop_event), nullptr},
        {parid::basis_movements_trigger_position_difference, AXIS(generator.trigger_stop_difference),
         nullptr},
        {parid::basis_movements_mode, AXIS(generator.basis_move_mode), nullptr},
        {parid::basis_movements_status_target_reached, AXIS(generator.profile.target_reached), nullptr},
        {parid::status_movement_active, AXIS(generator.profile.movement_active), nullptr},
        {parid::basis_movements_profile_set_position, AXIS(generator.profile.profile), nullptr},
        {parid::basis_movements_profile_set_position_change, AXIS(generator.profile.profile_speed), nullptr},
        {parid::cyclic_status, AXIS(generator.cyclic_bits), nullptr},
    };
    return rows;
}

} // namespace drive_emulation
