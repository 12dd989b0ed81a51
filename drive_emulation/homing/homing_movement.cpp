// The movements of a search. When one has come to its end, homing goes on.

#include "homing/homing.h"
#include "movements/movement_run.h"
#include "movements/movement_start.h"
#include "state/axis_state.h"

namespace drive_emulation
{

namespace
{

// Takes over once the profile is finished and passes the end of the movement to homing.
// HOMING_ACTIVE is tested because stop_refp can end homing while its movement still runs.
void state_wait_inpos_homing_fct(pxc_axis& axis)
{
    state_wait_inpos_fct(axis);
    if (!check_move_active(axis) && (axis.general_status & general_status::HOMING_ACTIVE))
        exec_v_move_ack(axis);
}

void state_active_homing_fct(pxc_axis& axis)
{
    if (!spf_cycle(axis, axis.generator.profile))
        return;
    wait_for_position(axis);
    axis.generator.profile.state_function = state_wait_inpos_homing_fct;
}

} // namespace

void refp_v_move_rqst(pxc_axis& axis, int32_t direction, float speed, float acceleration)
{
    spf_rec& record = axis.generator.profile;
    // The profile counts in cycles, so a speed is scaled by the cycle time once and an
    // acceleration twice.
    const float cycle_speed = speed * pxc.tc_cycle_time;
    const float cycle_acceleration = acceleration * pxc.tc_cycle_time * pxc.tc_cycle_time;
    init_spf_filter(record, filter_choice::all);
    // Direction 0 gives a commanded speed of 0, so a stop takes the same path as a search
    // movement.
    record.commanded_speed = record.commanded_speed_override = static_cast<float>(direction) * cycle_speed;
    record.max_speed = cycle_speed;
    record.min_speed = -cycle_speed;
    set_cycle_accelerations(record, cycle_acceleration, cycle_acceleration);
    record.goal = profile_goal::speed;
    // Until homing is done the position has no valid reference, so the software ends must not
    // limit the search.
    record.move_sw_end_mode = sw_end_mode::passes_ends;
    axis.generator.armed_trigger.stamp = nullptr;
    begin_movement(axis, record, parid::start_homing, state_active_homing_fct);
}

void move_homing(pxc_axis& axis, int32_t direction, float speed)
{
    axis.homing.speed = speed;
    refp_v_move_rqst(axis, direction, speed, axis.homing.acceleration);
}

} // namespace drive_emulation
