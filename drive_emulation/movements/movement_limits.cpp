#include "movements/movement_limits.h"

#include <algorithm>

#include "error_numbers.h"
#include "movements/movement_run.h"
#include "state/axis_state.h"

namespace drive_emulation
{

namespace
{

constexpr float slow = 0.1F; ///< units/s; slower movements need no way to brake

bool is_limited(const spf_rec& record) { return record.limits_apply && record.command_set == &record.basis; }

Failed check_basis_move_para(const spf_rec& record)
{
    return check_acceleration_limit(record, record.acceleration_factor) ||
           check_speed_limit(record, record.speed_factor);
}

/// Braking from `speed` takes more than `distance`.
bool cannot_stop(float speed, float distance, float cycle_deceleration)
{
    return distance <= 0 || 2 * distance * cycle_deceleration < speed * speed;
}

/// Towards one end: the deceleration that a stop needs, when the requested one would not do.
struct end_approach
{
    float speed; ///< towards the end
    float distance;
    float deceleration_in_force;
    float limit; ///< units/s^2
    uint16_t warning;
};

float raise_in_front_of_end(const end_approach& end, float deceleration)
{
    const float highest = end.limit * pxc.tc_cycle_time * pxc.tc_cycle_time;
    if (end.speed <= slow * pxc.tc_cycle_time || end.deceleration_in_force <= deceleration + epsilon)
        return deceleration;
    const float needed = end.distance > epsilon ? end.speed * end.speed / (2 * end.distance) : highest;
    if (needed <= deceleration)
        return deceleration;
    write_error_resp(end.warning);
    return std::min(needed, highest);
}

Failed check_limit_switch(pxc_axis& axis, float direction)
{
    if (axis.generator.ignore_limit_switches)
        return false;
    if (direction > 0 && axis.inputs.positive_end)
        return refuse(error::move_positive_limit_switch_closed);
    return direction < 0 && axis.inputs.negative_end && refuse(error::move_negative_limit_switch_closed);
}

} // namespace

Failed check_speed_limit(const spf_rec& record, float factor)
{
    const bool exceeds = factor * record.basis.v_pos > record.limits.v_pos ||
                         factor * record.basis.v_neg > record.limits.v_neg;
    return is_limited(record) && exceeds && refuse(error::move_exceeds_speed_limit);
}

Failed check_acceleration_limit(const spf_rec& record, float factor)
{
    const move_para& basis = record.basis;
    const move_para& limits = record.limits;
    const bool exceeds = factor * basis.a1_pos > limits.a1_pos || factor * basis.a2_pos > limits.a2_pos ||
                         factor * basis.a1_neg > limits.a1_neg || factor * basis.a2_neg > limits.a2_neg;
    return is_limited(record) && exceeds && refuse(error::move_exceeds_acceleration_limit);
}

bool check_move_para(const spf_rec& record, bool check_limits)
{
    if (check_limits && check_basis_move_para(record))
        return true;
    const decelerations ends = towards_sw_ends(record, *record.command_set);
    return runs_on_parameters(record) && check_b_sw_end(record, ends.pos * record.acceleration_factor,
                                                        ends.neg * record.acceleration_factor);
}

Failed check_sw_hw_end_x_z(pxc_axis& axis, const spf_rec& record, const axis_position& target, bool wraps)
{
    const float straight_way = far_distance(record.output, target);
    const float way = wraps ? distance(record.output, target) : straight_way;
    if (!record.owner.virtual_axis && check_limit_switch(axis, way))
        return true;
    if (record.sw_end_mode != 0)
        return false;
    const bool leaves_number_range = way * straight_way < 0;
    if (way > epsilon && (leaves_number_range || far_distance({record.positive_sw_end, 0}, target) > 0))
        return refuse(error::target_beyond_positive_sw_end);
    return way < -epsilon && (leaves_number_range || far_distance({record.negative_sw_end, 0}, target) < 0) &&
           refuse(error::target_beyond_negative_sw_end);
}

Failed check_sw_hw_end_v(pxc_axis& axis, const spf_rec& record, float direction)
{
    if (!record.owner.virtual_axis && check_limit_switch(axis, direction))
        return true;
    if (record.sw_end_mode != 0)
        return false;
    if (direction > 0 && far_distance(record.output, {record.positive_sw_end, 0}) <= 0)
        return refuse(error::target_beyond_positive_sw_end);
    return direction < 0 && far_distance({record.negative_sw_end, 0}, record.output) <= 0 &&
           refuse(error::target_beyond_negative_sw_end);
}

Failed check_b_sw_end(const spf_rec& record, float a_pos, float a_neg)
{
    if (record.sw_end_mode != 0)
        return false;
    const float per_cycle = pxc.tc_cycle_time * pxc.tc_cycle_time;
    const float speed = record.profile_speed;
    if (speed > slow * pxc.tc_cycle_time && a_pos * per_cycle < record.cycle_sw_end_a_pos - epsilon &&
        cannot_stop(speed, far_distance(record.profile, {record.positive_sw_end, 0}), a_pos * per_cycle))
        return refuse(error::braking_exceeds_positive_sw_end);
    return speed < -slow * pxc.tc_cycle_time && a_neg * per_cycle < record.cycle_sw_end_a_neg - epsilon &&
           cannot_stop(speed, far_distance({record.negative_sw_end, 0}, record.profile), a_neg * per_cycle) &&
           refuse(error::braking_exceeds_negative_sw_end);
}

decelerations towards_sw_ends(const spf_rec& record, const move_para& set)
{
    if (&set == &record.basis && !record.owner.virtual_axis)
        return {record.sw_end_a_pos, record.sw_end_a_neg};
    return {set.a2_pos, set.a2_neg};
}

float limit_halt_a2(const spf_rec& record, float deceleration)
{
    const float limit = record.output_speed >= 0 ? record.limits.a2_pos : record.limits.a2_neg;
    const float highest = limit / record.acceleration_factor;
    return deceleration >= epsilon && deceleration <= highest ? deceleration : highest;
}

float check_increase_b_sw_end(spf_rec& record, float deceleration, float time)
{
    const float limit = record.output_speed >= 0 ? record.limits.a2_pos : record.limits.a2_neg;
    const float per_cycle = pxc.tc_cycle_time * pxc.tc_cycle_time;
    const float requested =
        (deceleration >= epsilon && deceleration <= limit ? deceleration : limit) * per_cycle;
    if (record.sw_end_mode != 0)
        return requested;
    const bool at_once = time < pxc.tc_cycle_time;
    const axis_position& position = at_once ? record.output : record.profile;
    const float speed = at_once ? record.output_speed : record.profile_speed;
    if (speed >= 0)
        return raise_in_front_of_end({speed, far_distance(position, {record.positive_sw_end, 0}),
                                      record.cycle_sw_end_a_pos, record.limits.a2_pos,
                                      error::deceleration_increased_positive_sw_end},
                                     requested);
    return raise_in_front_of_end({-speed, far_distance({record.negative_sw_end, 0}, position),
                                  record.cycle_sw_end_a_neg, record.limits.a2_neg,
                                  error::deceleration_increased_negative_sw_end},
                                 requested);
}

} // namespace drive_emulation
