#include "movements/movement_start.h"

#include <algorithm>
#include <cmath>

#include "error_numbers.h"
#include "state/axis_state.h"

namespace drive_emulation
{

namespace
{

constexpr int32_t highest_override = 20000;
constexpr float slow = 0.1F; ///< units/s; slower movements need no way to brake
constexpr uint32_t cycles_without_target_acceleration = 2;

struct decelerations
{
    float pos;
    float neg;
};

/// Towards the software ends; the basis set of an axis has its own.
decelerations towards_sw_ends(const spf_rec& record, const move_para& set)
{
    if (&set == &record.basis && !record.owner.virtual_axis)
        return {record.sw_end_a_pos, record.sw_end_a_neg};
    return {set.a2_pos, set.a2_neg};
}

bool is_limited(const spf_rec& record) { return record.limits_apply && record.command_set == &record.basis; }

bool speeds_exceed_limits(const spf_rec& record, float factor)
{
    return factor * record.basis.v_pos > record.limits.v_pos ||
           factor * record.basis.v_neg > record.limits.v_neg;
}

bool accelerations_exceed_limits(const spf_rec& record, float factor)
{
    const move_para& basis = record.basis;
    const move_para& limits = record.limits;
    return factor * basis.a1_pos > limits.a1_pos || factor * basis.a2_pos > limits.a2_pos ||
           factor * basis.a1_neg > limits.a1_neg || factor * basis.a2_neg > limits.a2_neg;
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

void apply_speed_override(spf_rec& record, float factor)
{
    // The speeds of a virtual axis have no limit of their own.
    record.max_speed = std::min(record.current.v_pos * factor * pxc.tc_cycle_time, farthest_step);
    record.min_speed = std::max(record.current.v_neg * factor * pxc.tc_cycle_time, -farthest_step);
    record.commanded_speed_override = record.commanded_speed * factor;
}

void apply_acceleration_override(spf_rec& record, float factor)
{
    const float per_cycle = factor * pxc.tc_cycle_time * pxc.tc_cycle_time;
    record.cycle_a1_pos = record.current.a1_pos * per_cycle;
    record.cycle_a2_pos = record.current.a2_pos * per_cycle;
    record.cycle_a1_neg = record.current.a1_neg * per_cycle;
    record.cycle_a2_neg = record.current.a2_neg * per_cycle;
    record.cycle_sw_end_a_pos = record.current_sw_end_a_pos * per_cycle;
    record.cycle_sw_end_a_neg = record.current_sw_end_a_neg * per_cycle;
}

bool select_positioning(pxc_axis& axis, spf_rec& record, bool target_wraps)
{
    if (check_sw_hw_end_x_z(axis, record, record.absolute_target, target_wraps))
        return true;
    set_target(record, record.absolute_target, target_wraps);
    // The target is within the ends, so the way there needs no watching.
    record.move_sw_end_mode = record.sw_end_mode != 0 ? record.sw_end_mode : sw_end_mode::passes_ends;
    return false;
}

bool select_speed(pxc_axis& axis, spf_rec& record, float direction, float speed)
{
    if (check_sw_hw_end_v(axis, record, direction))
        return true;
    record.commanded_speed = speed * pxc.tc_cycle_time;
    record.goal = profile_goal::speed;
    record.move_sw_end_mode = record.sw_end_mode;
    return false;
}

bool select_cyclic_position(pxc_axis& axis, spf_rec& record, bool follow)
{
    const axis_position target = sound_position(record.cyclic_position, record.output);
    if (check_sw_hw_end_x_z(axis, record, target, true))
        return true;
    follow_source(record, record.cyclic_position, follow);
    return false;
}

} // namespace

bool runs_on_parameters(const spf_rec& record)
{
    switch (record.command) {
    case parid::position_controller_start_cyclic_set_position:
    case parid::start_homing:
    case parid::stop_movement:
    case parid::automat_command: return false;
    default: return record.state != profile_state::stopped;
    }
}

Failed check_basis_move_para(const spf_rec& record)
{
    if (accelerations_exceed_limits(record, record.acceleration_factor))
        return refuse(error::move_exceeds_acceleration_limit);
    return speeds_exceed_limits(record, record.speed_factor) && refuse(error::move_exceeds_speed_limit);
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

bool check_move_para(const spf_rec& record, bool check_limits)
{
    if (check_limits && is_limited(record) && check_basis_move_para(record))
        return true;
    const decelerations ends = towards_sw_ends(record, *record.command_set);
    return runs_on_parameters(record) && check_b_sw_end(record, ends.pos * record.acceleration_factor,
                                                        ends.neg * record.acceleration_factor);
}

Failed check_limit_switch(pxc_axis& axis, float direction)
{
    if (axis.generator.ignore_limit_switches)
        return false;
    if (direction > 0 && axis.inputs.positive_end)
        return refuse(error::move_positive_limit_switch_closed);
    return direction < 0 && axis.inputs.negative_end && refuse(error::move_negative_limit_switch_closed);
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

Failed set_v_override_f(spf_rec& record, uint32_t raw)
{
    if (raw > highest_override)
        return refuse(error::value_not_allowed);
    const float factor = static_cast<float>(raw) / no_override;
    if (runs_on_parameters(record)) {
        if (record.override_check && is_limited(record) && speeds_exceed_limits(record, factor))
            return refuse(error::move_exceeds_speed_limit);
        apply_speed_override(record, factor);
    }
    record.speed_override = static_cast<int32_t>(raw);
    record.speed_factor = factor;
    return false;
}

Failed set_a_override_f(spf_rec& record, uint32_t raw)
{
    if (raw == 0 || raw > highest_override)
        return refuse(error::value_not_allowed);
    const float factor = static_cast<float>(raw) / no_override;
    if (runs_on_parameters(record)) {
        if (record.override_check && is_limited(record) && accelerations_exceed_limits(record, factor))
            return refuse(error::move_exceeds_acceleration_limit);
        if (check_b_sw_end(record, record.current_sw_end_a_pos * factor,
                           record.current_sw_end_a_neg * factor))
            return true;
        apply_acceleration_override(record, factor);
    }
    record.acceleration_override = static_cast<int32_t>(raw);
    record.acceleration_factor = factor;
    return false;
}

Failed select_basis_move_init(pxc_axis& axis, spf_rec& record, uint16_t command, uint32_t flags)
{
    switch (command) {
    case parid::start_absolute_move:
    case parid::start_relative_move:
        return select_positioning(axis, record, (flags & start_flag::target_wraps) != 0);
    case parid::start_positive_move: return select_speed(axis, record, 1, record.basis.v_pos);
    case parid::start_negative_move: return select_speed(axis, record, -1, -record.basis.v_neg);
    case parid::basis_movements_start_cyclic_speed:
        if (flags & start_flag::force_lag_error)
            return refuse(error::value_not_allowed); // an emulated drive cannot force one
        if (select_speed(axis, record, *record.cyclic_speed, 1))
            return true;
        record.goal = profile_goal::speed_of_source;
        record.speed_source = record.cyclic_speed;
        return false;
    case parid::basis_movements_start_cyclic_position:
        return select_cyclic_position(axis, record, (flags & start_flag::follow) != 0);
    default: // halt
        record.commanded_speed = 0;
        record.goal = profile_goal::speed;
        record.move_sw_end_mode = record.sw_end_mode;
        return false;
    }
}

void set_target(spf_rec& record, const axis_position& target, bool wraps)
{
    record.internal_target = target;
    record.target = {&record.internal_target.units, &record.internal_target.fraction, &zero_i4};
    record.target_wraps = wraps;
    record.follow = false;
    record.commanded_speed = record.commanded_speed_override = 0;
    record.goal = profile_goal::target;
}

void follow_source(spf_rec& record, const position_source& source, bool follow)
{
    record.internal_target = sound_position(source, record.output);
    record.target = source;
    record.target_wraps = true;
    record.follow = follow;
    record.target_acceleration_hold = cycles_without_target_acceleration;
    record.commanded_speed = record.commanded_speed_override = 0;
    record.goal = profile_goal::target_of_source;
    record.move_sw_end_mode = record.sw_end_mode;
}

void set_move_para(spf_rec& record, const move_para& set, float speed_factor, float acceleration_factor)
{
    const decelerations ends = towards_sw_ends(record, set);
    record.current = set;
    record.current.v_neg = -record.current.v_neg;
    record.current_sw_end_a_pos = ends.pos;
    record.current_sw_end_a_neg = ends.neg;
    apply_speed_override(record, speed_factor);
    apply_acceleration_override(record, acceleration_factor);
}

void set_move_para_basis_sgen(spf_rec& record)
{
    set_move_para(record, *record.command_set, record.speed_factor, record.acceleration_factor);
}

void set_cycle_accelerations(spf_rec& record, float a_pos, float a_neg)
{
    record.cycle_a1_pos = record.cycle_a2_pos = record.cycle_sw_end_a_pos = a_pos;
    record.cycle_a1_neg = record.cycle_a2_neg = record.cycle_sw_end_a_neg = a_neg;
}

Failed relative_target(const spf_rec& record, int32_t distance, axis_position& target)
{
    const bool continues = record.state == profile_state::moving && is_positioning(record.command);
    const int32_t base = continues ? record.internal_target.units : record.output.units;
    target = {base + distance, 0};
    int32_t units;
    // Only an endless axis may count over the end of the number range.
    if (record.sw_end_mode != 0 || !__builtin_add_overflow(base, distance, &units))
        return false;
    return refuse(distance > 0 ? error::target_beyond_positive_sw_end : error::target_beyond_negative_sw_end);
}

Failed find_start_flags(std::span<const start_code> codes, uint32_t code, uint32_t& flags)
{
    for (const start_code& known : codes)
        if (known.code == code) {
            flags = known.flags;
            return false;
        }
    return refuse(error::value_not_allowed);
}

} // namespace drive_emulation
