/*
 * Runs the set-value generator of the axis: each cycle, the state function stored in the profile
 * record produces the next set position. A start passes all its checks first, then prepares
 * filters and parameters, and finally installs the state function through begin_movement. While a
 * profile movement runs, an armed trigger can replace its target, which is how a movement ends a
 * given distance after an event. The virtual axis and the cam automat are stepped from the same
 * cycle function, ahead of the generator.
 */
#include "set_values/set_value_generator.h"

#include <algorithm>
#include <cfloat>

#include "cam/automat_cycle.h"
#include "controller/stops.h"
#include "drive_status.h"
#include "error_numbers.h"
#include "inputs/digital_inputs.h"
#include "movements/movement_limits.h"
#include "movements/movement_run.h"
#include "movements/movement_start.h"
#include "parameter_ids.h"
#include "parameters/error_fifo.h"
#include "parameters/parameter_sequences.h"
#include "set_values/automat_movement.h"
#include "state/axis_state.h"

namespace drive_emulation
{

namespace
{

constexpr float default_sw_end_deceleration = 500000.0F;
constexpr float unlimited_acceleration = 1e30F;

/// What a movement does when the trigger comes.
namespace basis_move_mode
{
constexpr int32_t shorten_only = 1; // a positioning never goes further than its target
constexpr int32_t always = 2;
} // namespace basis_move_mode

/// Whether the trigger's target lies behind the one that the positioning has.
bool is_further(const spf_rec& record, int32_t target)
{
    // Compares signs along the direction of travel. With output 100 and target 500, a trigger
    // target of 600 is further and 300 is not; going back from 500 to 100, a trigger target of 50
    // is further. A remaining way of 0 counts as forward.
    const int32_t old_way = record.internal_target.units - record.output.units;
    const int32_t difference = target - record.internal_target.units;
    return old_way >= 0 ? difference > 0 : difference < 0;
}

void take_trigger_target(pxc_axis& axis, int32_t target)
{
    set_value_generator& generator = axis.generator;
    spf_rec& record = generator.profile;
    // Only a positioning can reject the trigger as too far. A movement with a speed as its goal
    // has no target to compare with and takes any.
    if (record.goal == profile_goal::target && generator.basis_move_mode == basis_move_mode::shorten_only &&
        is_further(record, target))
        return;
    // A target beyond the ends is reported in the error list and the movement carries on as
    // before.
    if (check_sw_hw_end_x_z(axis, record, {target, 0}, true)) {
        write_error_fifo(axis, error::trigger_distance_exceeds_sw_end);
        return;
    }
    // Has to be taken before set_target replaces internal_target. With an old target of 500 and a
    // trigger target of 300 the difference is 200.
    generator.trigger_stop_difference = record.internal_target.units - target;
    set_target(record, {target, 0}, true);
    record.command = parid::start_absolute_move;
    // Applies to the running movement only; the sw_end_mode parameter keeps its value. The new
    // target has passed the end check above.
    record.move_sw_end_mode |= sw_end_mode::passes_ends;
    record.end_countdown = filter_run_out(record);
}

void watch_trigger(pxc_axis& axis)
{
    trigger_stop& trigger = axis.generator.armed_trigger;
    // A null stamp means that nothing is armed. An event shows itself by a time stamp that differs
    // from the one seen at the start.
    if (trigger.stamp == nullptr || *trigger.stamp == trigger.stamp_seen)
        return;
    const uint32_t time = *trigger.stamp;
    // Disarms before acting, so one start reacts to one event at most, even if the new target is
    // then refused. The time must be copied first, as the pointer is gone afterwards.
    trigger.stamp = nullptr;
    take_trigger_target(axis, get_trig_latch_pos(axis, time) + trigger.distance);
}

void state_active_spf_fct(pxc_axis& axis)
{
    // When the limit switch check takes over, this cycle makes no profile step. The trigger is
    // looked at before the step, so a new target already shapes the same cycle.
    if (cyclic_check_limit_switch(axis))
        return;
    watch_trigger(axis);
    if (spf_cycle(axis, axis.generator.profile))
        wait_for_position(axis);
}

void state_pctrl_cyc_set_fct(pxc_axis& axis)
{
    spf_rec& record = axis.generator.profile;
    const axis_position position = sound_position(axis.generator.cyclic_set_position, record.output);
    // Speed and acceleration are derived backwards from the position, so the order counts: speed
    // needs the old output, and acceleration the old speed. With output 100, speed 8 and a new
    // position of 110, speed becomes 10 and acceleration 2.
    const float speed = distance(record.output, position);
    record.output_acceleration = speed - record.output_speed;
    record.output_speed = speed;
    record.output = position;
}

/// Returns true when there is no such mode or event.
Failed find_trigger(pxc_axis& axis, int32_t mode, trigger_stop& trigger)
{
    const set_value_generator& generator = axis.generator;
    if (mode < 0 || mode > basis_move_mode::always)
        return refuse(error::value_not_allowed);
    // Mode 0 asks for no trigger; the caller's record stays zeroed, and its null stamp keeps
    // watch_trigger idle.
    if (mode == 0)
        return false;
    if (set_trig_ts_ptr(axis, &trigger.stamp, static_cast<uint32_t>(generator.trigger_stop_event)))
        return true;
    // Remembers the present stamp, so an event from before the start does not count as the
    // trigger.
    trigger.stamp_seen = trigger.stamp != nullptr ? *trigger.stamp : 0;
    trigger.distance = generator.trigger_stop_distance;
    return false;
}

} // namespace

void init_sgen_first(pxc_axis& axis)
{
    set_value_generator& generator = axis.generator;
    spf_rec& record = generator.profile;
    record.owner = {&axis.errors, drive_status::MOVING, drive_status::TARGET_REACHED,
                    drive_status::EVENT_STOP, false};
    record.limits_apply = 1;
    // The cycle calls the state function without testing it, so it must be set before the first
    // cycle.
    record.state_function = state_stopped_fct;
    record.sw_end_a_pos = record.sw_end_a_neg = default_sw_end_deceleration;
    init_spf_first(record);

    generator.max_stop_acceleration = unlimited_acceleration;
    generator.move_conf_index = 2;
    generator.command_move_conf_index = 1;
    // Speeds start at 0, but accelerations and decelerations at epsilon, so no set holds a zero
    // acceleration before it is written.
    for (move_para& set : generator.move_conf)
        set = {0, 0, epsilon, epsilon, epsilon, epsilon};
    generator.cyclic_set_position = no_position;
    init_camaut_download(axis);
    init_camaut_first(axis, generator.cam, record, sgen_cam_abortfct);
    init_parseq_first(axis);
}

void fctlist_sgen_cycle(pxc_axis& axis)
{
    // The order decides which values a step sees. The virtual axis can serve as a master, so it
    // moves before the automat and the generator, which then work with its position of this cycle.
    execute_cycfctlist(axis);
    axis.virtual_axis.profile.state_function(axis);
    if (axis.generator.cam.state != nullptr)
        camaut_cycle(axis, axis.generator.cam);
    axis.generator.profile.state_function(axis);
}

void update_status_cyclic_bits(pxc_axis& axis)
{
    // The sources are joined by OR, so a bit set in one of them appears whatever the others hold.
    // Only the brake bit is made here, from a nonzero output.
    axis.generator.cyclic_bits = axis.trace.trace_bit | axis.status_bits | axis.controller.status |
                                 axis.encoder[0].home_status | axis.controller.drive_ready |
                                 (axis.brake.output != 0 ? drive_status::BRAKE_RELEASED : 0);
}

Failed init_nachlauffunktion_f(pxc_axis& axis, uint16_t command, uint32_t flags, int32_t basis_move_mode)
{
    set_value_generator& generator = axis.generator;
    spf_rec& record = generator.profile;
    const bool checks_limits = !(flags & start_flag::without_limit_check);
    trigger_stop trigger{};
    // Everything that can refuse stands in this one chain, which ends at the first refusal. The
    // trigger is collected in a local, so a refused start leaves the trigger of a running movement
    // armed.
    if (check_start_state(axis) || check_move_para(record, checks_limits) ||
        find_trigger(axis, basis_move_mode, trigger) || select_basis_move_init(axis, record, command, flags))
        return true;

    generator.basis_move_mode = basis_move_mode;
    generator.armed_trigger = trigger;
    // The difference of the last trigger stays readable after starts without a trigger and is
    // cleared only when a new one is armed.
    if (basis_move_mode != 0)
        generator.trigger_stop_difference = 0;
    init_spf_filter(record, flags & start_flag::without_filters ? filter_choice::none : filter_choice::all);
    set_move_para_basis_sgen(record);
    record.override_check = checks_limits;
    begin_movement(axis, record, command, state_active_spf_fct);
    return false;
}

void follow_cyclic_set_position(pxc_axis& axis)
{
    // The state function writes the output directly, so the filters are left out. Callers must
    // have checked the start conditions.
    init_spf_filter(axis.generator.profile, filter_choice::none);
    begin_movement(axis, axis.generator.profile, parid::position_controller_start_cyclic_set_position,
                   state_pctrl_cyc_set_fct);
}

void halt_basis_movement(pxc_axis& axis)
{
    spf_rec& record = axis.generator.profile;
    // No new movement begins: the state function and the parameters of the running one stay, and
    // only its goal becomes speed 0. Any target reached earlier is withdrawn, in the record and in
    // the status word.
    record.commanded_speed = record.commanded_speed_override = 0;
    record.command = parid::halt_movement;
    record.goal = profile_goal::speed;
    record.target_reached = 0;
    axis.status_bits &= ~record.owner.target_reached;
}

Failed check_start_state(pxc_axis& axis)
{
    // Tested before the general phase test, which would otherwise report a running stop as a
    // controller that is not on.
    if (axis.controller.phase == controller_phase::stopping)
        return refuse(error::move_stop_ramp_active);
    if (axis.controller.phase != controller_phase::on)
        return refuse(error::controller_not_on);
    if (axis.general_status & general_status::HOMING_ACTIVE)
        return refuse(error::move_homing_active);
    // An axis without a home position may move only if sw_end_mode is not 0.
    return axis.encoder[0].home_status == 0 && axis.generator.profile.sw_end_mode == 0 &&
           refuse(error::move_axis_not_homed);
}

move_para& parameter_set(set_value_generator& generator, int32_t index)
{
    if (index == 0)
        return generator.profile.limits;
    // Index 1 is the basis set, and from 2 on the configurations follow: index 3 gives
    // move_conf[1]. Callers must keep the index within 0 to 4.
    return index == 1 ? generator.profile.basis : generator.move_conf[index - 2];
}

} // namespace drive_emulation
