/*
 * Makes an axis or its virtual axis follow the positions of a cam automat. A write to the command
 * parameter checks the state, starts the automat and lets begin_following install a state
 * function, which then makes the step of each cycle. Depending on the software-end mode, that step
 * goes straight to the automat's position or runs through the profile, which takes this position
 * as its target. The automat reports its end or an error through the abort functions; they choose
 * between a stop and letting the direct step finish the movement. Both axes use the same helpers,
 * each with its own profile record and automat.
 */
#include "set_values/automat_movement.h"

#include <cmath>

#include "actions.h"
#include "cam/automat_cycle.h"
#include "controller/stops.h"
#include "error_numbers.h"
#include "movements/movement_run.h"
#include "movements/movement_start.h"
#include "parameter_ids.h"
#include "parameters/error_fifo.h"
#include "set_values/set_value_generator.h"
#include "set_values/virtual_axis.h"
#include "state/axis_state.h"

namespace drive_emulation
{

namespace
{

constexpr uint32_t restart_command = 273;

// False as soon as a stop or another command has taken over the record, even if the automat itself
// is still running.
bool follows_automat(const spf_rec& record)
{
    return record.state == profile_state::moving && record.command == parid::automat_command;
}

bool follows_through_profile(const spf_rec& record)
{
    return (record.sw_end_mode & sw_end_mode::stays_at_end) != 0;
}

void begin_following(pxc_axis& axis, spf_rec& record, camaut_rec& automat, axis_function state_function)
{
    if (follows_through_profile(record)) {
        follow_source(record, {&automat.set_position.units, &automat.set_position.fraction, &zero_i4}, true);
        // The first cycle compares the automat's speed with this value, so it has to start at the
        // present speed; otherwise the check would see a false acceleration.
        record.target_speed = record.output_speed;
    }
    // With no filter, the profile is set to the present output and both run together from there.
    init_spf_filter(record, filter_choice::none);
    begin_movement(axis, record, parid::automat_command, state_function);
    automat.status = automat_status::started | automat_status::active;
}

/// Makes `position` the set position, as far as the software ends allow. Returns true when it rests at one of them.
bool step_to(pxc_axis& axis, spf_rec& record, const axis_position& position)
{
    const float last_speed = record.output_speed;
    record.output = position;
    // The profile still holds the position of the last cycle here, because each step ends by
    // copying the output to it. From 100 at speed 10, a step to 112 gives speed 12 and
    // acceleration 2.
    record.output_speed = distance(record.profile, position);
    // Only mode 0 checks the ends here. The acceleration is worked out afterwards, so that a speed
    // changed at the end is counted.
    const bool at_end = record.sw_end_mode == 0 && spf_sw_end(axis, record);
    record.output_acceleration = record.output_speed - last_speed;
    record.profile = record.output;
    record.profile_speed = record.output_speed;
    return at_end;
}

// --- The axis ---

/// Returns true and enters the error when `acceleration`, per cycle squared, is more than the axis may be asked for.
bool check_set_acceleration(pxc_axis& axis, float acceleration)
{
    // Two factors, because the value is per cycle squared: 0.001 at 1000 cycles per second becomes
    // 1000. A NaN fails the comparison below and counts as exceeded.
    const float per_second = acceleration * pxc.inv_tc_cycle_time * pxc.inv_tc_cycle_time;
    if (std::fabs(per_second) <= axis.generator.max_stop_acceleration)
        return false;
    write_error_fifo_r4(axis, error::stop_acceleration_exceeded, per_second);
    return true;
}

void stop_after_error(pxc_axis& axis) { init_emergency_stop(axis, axis.controller.stop.error_ramp, false); }

void follow_directly(pxc_axis& axis)
{
    spf_rec& record = axis.generator.profile;
    const moving_position before{record.output, record.output_speed};
    const float acceleration_before = record.output_acceleration;
    // The step is made first and judged afterwards, which is why position, speed and acceleration
    // are saved above. Resting at a software end is exempt from the acceleration check. An automat
    // whose status is 0 has ended, but its last position is still taken before the axis stands
    // still.
    const bool at_end = step_to(axis, record, axis.generator.cam.set_position);
    if (!at_end && check_set_acceleration(axis, record.output_acceleration)) {
        // The step is not made: the stop begins where the axis is.
        record.output = record.profile = before.position;
        record.output_speed = record.profile_speed = before.speed;
        record.output_acceleration = acceleration_before;
        stop_after_error(axis);
    } else if (at_end || axis.generator.cam.status == 0) {
        stand_still(record);
        leave_automat(axis, record);
        wait_for_position(axis);
    }
}

void state_active_cam_fct(pxc_axis& axis)
{
    spf_rec& record = axis.generator.profile;
    if (cyclic_check_limit_switch(axis))
        return;
    if (!follows_through_profile(record))
        return follow_directly(axis);
    // How far the automat has moved the target since the last cycle. The check applies to this
    // demand and not to the axis, which follows within the limits of the profile: a target speed
    // going from 10 to 13 asks for 3.
    const float target_speed = distance(record.internal_target, axis.generator.cam.set_position);
    if (check_set_acceleration(axis, target_speed - record.target_speed))
        stop_after_error(axis);
    else
        spf_cycle(axis, record);
}

void end_automat_with_ramp(pxc_axis& axis)
{
    stop_automat(axis.generator.cam);
    // If the axis has already left the automat for another movement, only the automat ends and
    // that movement goes on.
    if (follows_automat(axis.generator.profile))
        init_emergency_stop(axis, stop_ramp::limit, false, stop_cause::command);
}

void start_automat(pxc_axis& axis, bool restart)
{
    spf_rec& record = axis.generator.profile;
    camaut_rec& automat = axis.generator.cam;
    // Read before the automat is started, and stored only once the start is accepted. An axis at
    // 500 and an automat at 200 give 300; fractions are not counted.
    const int32_t shift = record.output.units - automat.set_position.units;
    if (check_start_state(axis))
        return;
    if (restart && !can_restart(automat))
        return write_error_resp(error::automat_restart_not_possible);
    if (restart)
        init_camaut_restart(axis, automat, record.output);
    else if (init_camaut_start(axis, automat))
        return;
    automat.start_shift = shift;
    set_move_para_cam_sgen(axis);
    begin_following(axis, record, automat, state_active_cam_fct);
}

void sgen_wr_cmd_aut_start(pxc_axis& axis, const parid_frame* frame)
{
    switch (frame->u4()) {
    case ncSTART: return start_automat(axis, false);
    case restart_command: return start_automat(axis, true);
    case ncSTOP: return end_automat_with_ramp(axis);
    default: write_error_resp(error::value_not_allowed);
    }
}

// --- The virtual axis ---

void state_active_aut_fct(pxc_axis& axis)
{
    spf_rec& record = axis.virtual_axis.profile;
    camaut_rec& automat = axis.virtual_axis.cam;
    // The automat runs first, so the step uses the position of this cycle. It can also end the
    // following through vax1_cam_abortfct, which is why the command is looked at only afterwards.
    camaut_cycle(axis, automat);
    if (record.command != parid::automat_command) // a stop has begun, and makes the step of this cycle
        return record.state_function(axis);

    if (follows_through_profile(record))
        spf_cycle(axis, record);
    else if (step_to(axis, record, automat.set_position) || automat.state == nullptr)
        end_movement_vax1(axis);
    axis.virtual_axis.speed = record.output_speed * pxc.inv_tc_cycle_time;
}

void vax1_wr_cmd_aut_start(pxc_axis& axis, const parid_frame* frame)
{
    spf_rec& record = axis.virtual_axis.profile;
    if (frame->u4() == ncSTOP) {
        if (follows_automat(record))
            stop_at_limits_vax1(axis, stop_cause::command);
    } else if (frame->u4() != ncSTART) {
        write_error_resp(error::value_not_allowed);
    } else if (!check_not_stopping_vax1(axis) && !init_camaut_start(axis, axis.virtual_axis.cam)) {
        set_move_para(record, record.limits_apply ? record.limits : record.basis, 1, 1);
        begin_following(axis, record, axis.virtual_axis.cam, state_active_aut_fct);
    }
}

} // namespace

void sgen_cam_abortfct(pxc_axis& axis, abort_reason reason)
{
    const spf_rec& record = axis.generator.profile;
    if (reason == abort_reason::error) {
        // An axis that no longer follows the automat is not stopped by the automat's error.
        if (follows_automat(record))
            stop_after_error(axis);
    } else if (follows_through_profile(record)) {
        end_automat_with_ramp(axis);
    } else {
        stop_automat(axis.generator.cam); // the axis still takes the position of this cycle
    }
}

void vax1_cam_abortfct(pxc_axis& axis, abort_reason reason)
{
    if (reason == abort_reason::error)
        abort_movement_vax1(axis);
    else if (follows_through_profile(axis.virtual_axis.profile))
        stop_at_limits_vax1(axis, stop_cause::command);
    else
        stop_automat(axis.virtual_axis.cam); // as above
}

void set_move_para_cam_sgen(pxc_axis& axis)
{
    spf_rec& record = axis.generator.profile;
    set_move_para(record, parameter_set(axis.generator, axis.generator.cam_move_conf_index),
                  record.speed_factor, record.acceleration_factor);
}

std::span<const parameter_binding> automat_command_parameters()
{
    // Static, because the returned span points to these rows after the function has ended.
    static constexpr parameter_binding rows[] = {
        {parid::automat_command, no_variable, sgen_wr_cmd_aut_start},
        {parid::vax_automat_command, no_variable, vax1_wr_cmd_aut_start},
    };
    return rows;
}

} // namespace drive_emulation
