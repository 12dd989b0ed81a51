/*
 * Turns a command into the goal of a profile, and a parameter set into speeds and accelerations
 * per cycle. select_basis_move_init picks the goal, and where a movement needs a check against the
 * software ends, that check comes before the goal is written. set_move_para keeps the unscaled
 * values in record.current, from which the overrides work out the per-cycle values again at any
 * time. So a new override does not build on the factor before it.
 */
#include "movements/movement_start.h"

#include <algorithm>

#include "error_numbers.h"
#include "movements/movement_limits.h"
#include "movements/movement_run.h"
#include "state/axis_state.h"

namespace drive_emulation
{

namespace
{

constexpr int32_t highest_override = 20000;
constexpr uint32_t cycles_without_target_acceleration = 2;

void apply_speed_override(spf_rec& record, float factor)
{
    // The speeds of a virtual axis have no limit of their own.
    record.max_speed = std::min(record.current.v_pos * factor * pxc.tc_cycle_time, farthest_step);
    // current.v_neg is already negative, so std::max picks the slower of the two. With v_neg =
    // -100, a factor of 0.5 and a cycle of 0.001 s the result is -0.05 units per cycle.
    record.min_speed = std::max(record.current.v_neg * factor * pxc.tc_cycle_time, -farthest_step);
    record.commanded_speed_override = record.commanded_speed * factor;
}

void apply_acceleration_override(spf_rec& record, float factor)
{
    // An acceleration takes the cycle time twice: 1000 units/s^2 at a factor of 1 and a cycle of
    // 0.001 s become 0.001 units per cycle squared.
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
    // The speed is stored without the override. commanded_speed_override keeps its old value until
    // apply_speed_override runs, as it does within set_move_para.
    record.commanded_speed = speed * pxc.tc_cycle_time;
    record.goal = profile_goal::speed;
    record.move_sw_end_mode = record.sw_end_mode;
    return false;
}

bool select_cyclic_position(pxc_axis& axis, spf_rec& record, bool follow)
{
    // The check takes the position that the source gives at this moment; later values of the
    // source are not checked here.
    const axis_position target = sound_position(record.cyclic_position, record.output);
    if (check_sw_hw_end_x_z(axis, record, target, true))
        return true;
    follow_source(record, record.cyclic_position, follow);
    return false;
}

} // namespace

Failed set_v_override_f(spf_rec& record, uint32_t raw)
{
    // raw is unsigned, so a negative number sent by a client arrives as a huge one and is refused
    // here too. Zero is allowed and brings the speed limits down to 0.
    if (raw > highest_override)
        return refuse(error::value_not_allowed);
    const float factor = static_cast<float>(raw) / no_override;
    if (runs_on_parameters(record)) {
        if (record.override_check && check_speed_limit(record, factor))
            return true;
        apply_speed_override(record, factor);
    }
    // The factor is also kept when no movement runs on parameters, and set_move_para_basis_sgen
    // applies it later. A refusal above returns before this, so the old override stays in force.
    record.speed_override = static_cast<int32_t>(raw);
    record.speed_factor = factor;
    return false;
}

Failed set_a_override_f(spf_rec& record, uint32_t raw)
{
    // Unlike the speed override, zero is refused: the accelerations per cycle would all be 0 and
    // the profile could not change its speed any more.
    if (raw == 0 || raw > highest_override)
        return refuse(error::value_not_allowed);
    const float factor = static_cast<float>(raw) / no_override;
    if (runs_on_parameters(record)) {
        if (record.override_check && check_acceleration_limit(record, factor))
            return true;
        // This check does not depend on override_check, because a smaller factor also weakens the
        // braking towards the software ends and so lengthens the way it takes.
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
    // A parameter set holds v_neg as a positive amount, so the sign is given here; the direction
    // argument serves only the check of the ends.
    case parid::start_negative_move: return select_speed(axis, record, -1, -record.basis.v_neg);
    case parid::basis_movements_start_cyclic_speed:
        if (flags & start_flag::force_lag_error)
            return refuse(error::value_not_allowed); // an emulated drive cannot force one
        // The source's speed stands in for the direction, so that its sign counts in the check.
        // With a speed of 1, commanded_speed holds just the cycle time. The goal that select_speed
        // sets is replaced below.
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
    // The target points into this same record, so a record copied as a whole would still point at
    // the internal_target of the first one.
    record.target = {&record.internal_target.units, &record.internal_target.fraction, &zero_i4};
    record.target_wraps = wraps;
    record.follow = false;
    record.commanded_speed = record.commanded_speed_override = 0;
    record.goal = profile_goal::target;
}

void follow_source(spf_rec& record, const position_source& source, bool follow)
{
    record.internal_target = sound_position(source, record.output);
    // This takes over the pointers of the source, so its later values are seen, while
    // internal_target above holds only the position of this moment.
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
    // The set must not be record.current itself: its v_neg is already negative and would come out
    // positive here. Both override functions below read current, so they have to come after this.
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
    // These values bypass record.current and the override factor. An override given during a stop
    // or homing does not overwrite them, because runs_on_parameters is false for those commands.
    record.cycle_a1_pos = record.cycle_a2_pos = record.cycle_sw_end_a_pos = a_pos;
    record.cycle_a1_neg = record.cycle_a2_neg = record.cycle_sw_end_a_neg = a_neg;
}

Failed relative_target(const spf_rec& record, int32_t distance, axis_position& target)
{
    // A running positioning is extended from its target, not from where it is: at position 40 on
    // the way to 100, a distance of 50 leads to 150. An axis that stands still at 40 gets 90.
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
            // flags is written only for a known code; after a refusal it still has the caller's
            // value.
            flags = known.flags;
            return false;
        }
    return refuse(error::value_not_allowed);
}

} // namespace drive_emulation
