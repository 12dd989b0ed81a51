/*
 * Runs the profile of the virtual axis, with starts, stops and the cycle step. It shares the
 * movement functions with the real axis but passes its own record, whose owner entry directs
 * status bits and errors to the virtual axis. A start is held back by a running stop, not by
 * controller or homing state. Stops replace the movement with a ramp to speed 0, and the various
 * stop functions differ only in the ramp and cause that they hand to init_movement_stop.
 */
#include "set_values/virtual_axis.h"

#include <algorithm>

#include "drive_status.h"
#include "error_numbers.h"
#include "movements/movement_limits.h"
#include "movements/movement_run.h"
#include "movements/movement_start.h"
#include "parameter_ids.h"
#include "set_values/automat_movement.h"
#include "state/axis_state.h"

namespace drive_emulation
{

namespace
{

bool is_stopping(const spf_rec& record)
{
    // Only a movement begun as a stop counts. A halt with deceleration has another command number,
    // so a new start may replace it.
    return record.state == profile_state::moving && record.command == parid::stop_movement;
}

void state_active_spf_fct(pxc_axis& axis)
{
    spf_rec& record = axis.virtual_axis.profile;
    if (spf_cycle(axis, record))
        end_movement(axis, record, is_positioning(record.command));
    // Published after the step, in units/s, so that readers get the speed of this cycle; the
    // record itself keeps it per cycle.
    axis.virtual_axis.speed = record.output_speed * pxc.inv_tc_cycle_time;
}

} // namespace

void init_vax1_first(pxc_axis& axis)
{
    axis.virtual_errors.error_mask = drive_status::VAX_ERROR;
    axis.virtual_errors.warning_mask = drive_status::VAX_WARNING;

    spf_rec& record = axis.virtual_axis.profile;
    record.owner = {&axis.virtual_errors, drive_status::VAX_MOVING, drive_status::VAX_TARGET_REACHED,
                    drive_status::VAX_EVENT_STOP, true};
    record.state_function = state_stopped_fct;
    // Both the parameter and the mode of the running movement start out passing the ends, because
    // no limits apply before the configuration.
    record.sw_end_mode = record.move_sw_end_mode = sw_end_mode::passes_ends;
    init_spf_first(record);
    std::ranges::fill(axis.virtual_axis.stop_ramp, static_cast<uint8_t>(stop_ramp::basis_jolt));
    init_camaut_first(axis, axis.virtual_axis.cam, record, vax1_cam_abortfct);
    axis.virtual_axis.cam.message_mode = message_mode::also_while_inactive;
}

Failed check_not_stopping_vax1(const pxc_axis& axis)
{
    return is_stopping(axis.virtual_axis.profile) && refuse(error::move_stop_ramp_active);
}

Failed init_nachlauffunktion_f_vax1(pxc_axis& axis, uint16_t command, uint32_t flags)
{
    spf_rec& record = axis.virtual_axis.profile;
    const bool checks_limits = !(flags & start_flag::without_limit_check);
    if (check_not_stopping_vax1(axis) ||
        check_move_para(record, checks_limits && command != parid::halt_with_deceleration) ||
        select_basis_move_init(axis, record, command, flags))
        return true;

    init_spf_filter(record, flags & start_flag::without_filters ? filter_choice::none : filter_choice::all);
    set_move_para_basis_sgen(record);
    record.override_check = checks_limits;
    begin_movement(axis, record, command, state_active_spf_fct);
    return false;
}

void init_movement_stop(pxc_axis& axis, stop_cause cause, uint32_t ramp, float deceleration)
{
    spf_rec& record = axis.virtual_axis.profile;
    record.event.status = 0;
    // A stop under way is not restarted, so a second request cannot change its ramp. The event
    // status above is cleared in every case, even at standstill.
    if (record.state != profile_state::moving || is_stopping(record))
        return;

    const float per_cycle = pxc.tc_cycle_time * pxc.tc_cycle_time;
    const move_para& set = ramp == stop_ramp::limit ? record.limits : record.basis;
    init_spf_filter(record, ramp == stop_ramp::basis_jolt ? filter_choice::jerk_only : filter_choice::none);
    // The given deceleration is already per cycle squared and must not be scaled again. Parameter
    // sets hold units/s^2: at a cycle of 0.001 s, 2,000,000 become 2.
    if (ramp == stop_ramp::given)
        set_cycle_accelerations(record, deceleration, deceleration);
    else
        set_cycle_accelerations(record, set.a2_pos * per_cycle, set.a2_neg * per_cycle);
    record.commanded_speed = record.commanded_speed_override = 0;
    record.goal = profile_goal::speed;
    if (cause == stop_cause::drive_event)
        init_abort_drive_event_bit(axis, record);
    begin_movement(axis, record, parid::stop_movement, state_active_spf_fct);
}

void end_movement_vax1(pxc_axis& axis)
{
    spf_rec& record = axis.virtual_axis.profile;
    record.event.status = 0;
    // The speeds are zeroed here because no ramp brings them down; the output position is not
    // touched.
    record.output_speed = record.output_acceleration = axis.virtual_axis.speed = 0;
    end_movement(axis, record, false);
}

void abort_movement_vax1(pxc_axis& axis) { stop_at_limits_vax1(axis, stop_cause::drive_event); }

void stop_at_limits_vax1(pxc_axis& axis, stop_cause cause)
{
    // Without a configuration the limits do not apply, so the ramp falls back to the basis
    // decelerations.
    init_movement_stop(axis, cause,
                       axis.virtual_axis.profile.limits_apply ? stop_ramp::limit : stop_ramp::basis);
}

} // namespace drive_emulation
