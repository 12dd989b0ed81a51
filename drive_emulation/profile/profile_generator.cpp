/*
 * Turns a movement goal into a set position per cycle. In spf_cycle the goal yields a wanted speed
 * with bounds for its change; the speed limits and then the software ends cut it down, and the
 * allowed change is added to the speed, then the speed to the position. The filters follow, and
 * once the speed is near 0 the goal decides whether the movement has ended. spf_sw_end guards the
 * software ends for set positions from elsewhere. Both rely on spf_vta, which counts braking in
 * whole cycles.
 */
#include "profile/profile_generator.h"

#include <algorithm>
#include <cmath>

#include "error_numbers.h"
#include "parameters/error_fifo.h"
#include "state/axis_state.h"

namespace drive_emulation
{

namespace
{

constexpr float braking_reserve = 1.01F;   ///< a profile that is late brakes a little harder than planned
constexpr float target_window = 0.1F;      ///< units
constexpr float standstill_speed = 0.1F;   ///< units/s
constexpr float default_speed = 200000.0F; ///< units/s
constexpr float default_acceleration = 500000.0F;
constexpr int32_t default_sw_end = 2000000000;
constexpr int32_t longest_period = 0x3FFFFFFF;

/// What a movement wants in this cycle: a speed, and how much the speed may change on the way there.
struct speed_request
{
    float speed;
    float least_change;
    float greatest_change;
};

float whole(float value)
{
    constexpr float all_whole = 8388608.0F; // from 2^23 on a float has no fraction
    return value < all_whole ? static_cast<float>(static_cast<int32_t>(value)) : value;
}

bool is_number(float value)
{
    constexpr uint32_t exponent = 0x7F800000;
    return (std::bit_cast<uint32_t>(value) & exponent) != exponent;
}

speed_request with_bounds(const spf_rec& record, float speed, bool forward, float reserve)
{
    // The bounds are signed: going forward, braking is the negative one, going backward the
    // positive one. The reserve widens only the braking side.
    if (forward)
        return {speed, -reserve * record.cycle_a2_pos, record.cycle_a1_pos};
    return {speed, -record.cycle_a1_neg, reserve * record.cycle_a2_neg};
}

/// A movement that stands goes where its request points.
bool moves_forward(const spf_rec& record, float request)
{
    return record.profile_speed != 0 ? record.profile_speed > 0 : request >= 0;
}

float distance_to_target(const spf_rec& record)
{
    return record.target_wraps ? distance(record.profile, record.internal_target)
                               : far_distance(record.profile, record.internal_target);
}

speed_request stop_at_target(const spf_rec& record, float distance)
{
    const bool forward = moves_forward(record, distance);
    const float deceleration = forward ? record.cycle_a2_pos : record.cycle_a2_neg;
    // Distance and deceleration must share their sign, or spf_vta would take the root of a
    // negative number; the result then points to the target.
    return with_bounds(record, spf_vta(distance, std::copysign(deceleration, distance)), forward,
                       braking_reserve);
}

/// Moves along with the target and makes up for the distance to it.
speed_request follow_target(spf_rec& record, float distance, float target_speed)
{
    float target_acceleration = target_speed - record.target_speed;
    // While the hold runs, a jump in the target's speed is not taken for an acceleration, yet the
    // speed is still stored for the next cycle.
    if (record.target_acceleration_hold > 0) {
        record.target_acceleration_hold--;
        target_acceleration = 0;
    }
    record.target_speed = target_speed;

    const bool forward = moves_forward(record, distance);
    const float deceleration = forward ? record.cycle_a2_pos : record.cycle_a2_neg;
    // The gap closes with both accelerations: a target braking with 2 leaves an axis that can
    // brake with 5 only 3 for catching up. Epsilon keeps the value off 0 and on the sign of the
    // distance, as spf_vta needs.
    const float closing = distance >= 0 ? std::max(target_acceleration + deceleration, epsilon)
                                        : std::min(target_acceleration - deceleration, -epsilon);
    return with_bounds(record, spf_vta(distance, closing) + target_speed, forward, 1);
}

speed_request towards_target(spf_rec& record)
{
    // Measured before the target is renewed: follow_target adds the target's latest step as speed,
    // so a distance to the new target would count that step twice.
    const float to_target = distance_to_target(record);
    const axis_position last_target = record.internal_target;
    record.internal_target = sound_position(record.target, last_target);
    if (!record.follow)
        return stop_at_target(record, to_target);
    return follow_target(record, to_target, distance(last_target, record.internal_target));
}

speed_request at_commanded_speed(const spf_rec& record)
{
    float speed = record.commanded_speed_override;
    if (record.goal == profile_goal::speed_of_source) {
        // The commanded speed acts as a factor on the source here. A source that is no number
        // counts as 0, so the axis brakes.
        const float source = *record.speed_source;
        speed = is_number(source) ? source * speed : 0;
    }
    return with_bounds(record, speed, moves_forward(record, speed), 1);
}

speed_request requested_speed(spf_rec& record)
{
    switch (record.goal) {
    case profile_goal::target:
    case profile_goal::target_of_source: return towards_target(record);
    default: return at_commanded_speed(record);
    }
}

/// The highest speed towards an end that is `distance` away; at least `speed` when that is not too fast.
float speed_in_front_of_end(float distance, float deceleration, float speed)
{
    // At or beyond the end only speed 0 is left in this direction; moving back is still possible,
    // as that is checked against the other end.
    if (distance <= 0)
        return 0;
    // Far away from the end, the cheap bound of the braking distance spares the exact one.
    const bool far_away = 2 * deceleration * (distance - speed) > speed * speed * braking_reserve;
    return far_away ? speed : spf_vta(distance, deceleration);
}

/// Slows down in front of a software end. Returns the error that tells so when the movement ends there.
uint16_t stop_at_sw_end(const spf_rec& record, speed_request& request)
{
    if (record.move_sw_end_mode & sw_end_mode::passes_ends)
        return 0;
    const float tolerated = record.goal == profile_goal::target_of_source ? pxc.tc_cycle_time : epsilon;
    if (request.speed >= 0) {
        const float left = far_distance(record.profile, {record.positive_sw_end, 0});
        const float highest = speed_in_front_of_end(left, record.cycle_sw_end_a_pos, request.speed);
        if (request.speed <= highest)
            return 0;
        const bool reported = request.speed > highest + tolerated;
        request.speed = highest;
        request.least_change = -braking_reserve * record.cycle_sw_end_a_pos;
        return reported ? error::positive_sw_end_reached : 0;
    }
    const float left = far_distance({record.negative_sw_end, 0}, record.profile);
    const float highest = speed_in_front_of_end(left, record.cycle_sw_end_a_neg, -request.speed);
    if (-request.speed <= highest)
        return 0;
    const bool reported = -request.speed > highest + tolerated;
    request.speed = -highest;
    request.greatest_change = braking_reserve * record.cycle_sw_end_a_neg;
    return reported ? error::negative_sw_end_reached : 0;
}

float limited_change(const speed_request& request, float speed)
{
    return std::max(request.least_change, std::min(request.greatest_change, request.speed - speed));
}

void stop_ev_bit_cyc_fct(pxc_axis& axis, void* argument)
{
    auto& record = *static_cast<spf_rec*>(argument);
    record.stop_event_time = std::max(record.stop_event_time - static_cast<int32_t>(pxc.tc_cycle_time_us), 0);
    // The bit stays for its least time and beyond it until no movement is active; then the
    // function takes itself off the list.
    if (record.stop_event_time > 0 || record.movement_active != 0)
        return;
    axis.status_bits &= ~record.owner.event_stop;
    delete_cycfct_el(axis, record.stop_event_node);
}

void sw_end_report_spf(pxc_axis& axis, spf_rec& record, uint16_t number)
{
    report_error(axis, record, number, 0);
    init_abort_drive_event_bit(axis, record);
}

bool has_run_out(spf_rec& record) { return --record.end_countdown <= 0; }

bool positioning_has_ended(spf_rec& record)
{
    // The countdown is tested last because has_run_out decrements at each call; cycles outside the
    // window must not count.
    if (std::fabs(distance_to_target(record)) >= target_window || !has_run_out(record))
        return false;
    record.output = record.profile = record.internal_target;
    stand_still(record);
    return true;
}

bool speed_movement_has_ended(pxc_axis& axis, spf_rec& record, uint16_t sw_end_report)
{
    const bool goes_on =
        record.goal == profile_goal::target_of_source || std::fabs(record.commanded_speed) > epsilon;
    // A movement that still wants to go on ends only at a software end, and only in mode 0;
    // otherwise it stays active.
    if (goes_on && (sw_end_report == 0 || record.move_sw_end_mode != 0))
        return false;
    if (!has_run_out(record))
        return false;
    stand_still(record);
    if (sw_end_report != 0)
        sw_end_report_spf(axis, record, sw_end_report);
    return true;
}

} // namespace

void init_spf_first(spf_rec& record)
{
    constexpr move_para defaults{default_speed,        default_speed,        default_acceleration,
                                 default_acceleration, default_acceleration, default_acceleration};
    record.limits = record.basis = defaults;
    record.command_set = &record.basis;
    record.speed_override = record.acceleration_override = no_override;
    record.speed_factor = record.acceleration_factor = 1;
    record.positive_sw_end = default_sw_end;
    record.negative_sw_end = -default_sw_end;
    record.zero_vibration_a2 = 0.5F;
    record.modulo_period = longest_period;
    record.filters.jerk.length = 1;
    record.target = record.cyclic_position = no_position;
    record.speed_source = record.cyclic_speed = &zero_r4;
    record.event.event = record.event.position = &zero_i4;
    record.event.speed = &zero_r4;
}

bool spf_cycle(pxc_axis& axis, spf_rec& record)
{
    speed_request request = requested_speed(record);
    request.speed = std::max(std::min(request.speed, record.max_speed), record.min_speed);
    // Comes after the speed limits so that the software end has the last word, and before the
    // change is limited so that its own deceleration applies.
    const uint16_t sw_end_report = stop_at_sw_end(record, request);

    const float acceleration = limited_change(request, record.profile_speed);
    record.profile_speed += acceleration;
    // The new speed moves the position in the same cycle; the sums in spf_vta count on this order.
    advance(record.profile, record.profile_speed);
    filter_set_values(record, acceleration);

    if (std::fabs(record.profile_speed) >= standstill_speed * pxc.tc_cycle_time)
        return false;
    if (record.goal == profile_goal::target)
        return positioning_has_ended(record);
    return speed_movement_has_ended(axis, record, sw_end_report);
}

void stand_still(spf_rec& record)
{
    record.profile_speed = record.output_speed = record.output_acceleration = 0;
}

bool spf_sw_end(pxc_axis& axis, spf_rec& record)
{
    const bool forward = record.output_speed >= 0;
    const float speed = std::fabs(record.output_speed);
    // The profile position is taken as the one before this step: the output is later rebuilt from
    // it with the lowered speed.
    const float left = forward ? far_distance(record.profile, {record.positive_sw_end, 0})
                               : far_distance({record.negative_sw_end, 0}, record.profile);
    const float highest =
        speed_in_front_of_end(left, forward ? record.cycle_a2_pos : record.cycle_a2_neg, speed);
    if (speed <= highest)
        return false;
    record.output_speed = forward ? highest : -highest;
    record.output = record.profile;
    advance(record.output, record.output_speed);
    if (highest >= standstill_speed * pxc.tc_cycle_time)
        return false;
    sw_end_report_spf(axis, record,
                      forward ? error::positive_sw_end_reached : error::negative_sw_end_reached);
    return true;
}

float spf_vta(float s, float a)
{
    // Finds the most full steps n with a * n * (n + 1) / 2 <= s. For s = 10 and a = 2 the root
    // gives 2.7, so n = 2 and the speed is 10 / 3 + 2 = 5.33; the cycles cover 5.33, 3.33 and
    // 1.33, together 10. Both arguments need the same sign, and a must not be 0.
    const float steps = whole(std::sqrt(2 * s / a + 0.25F) - 0.5F);
    return s / (steps + 1) + steps * a * 0.5F;
}

float spf_a_ta2_jolt(float s, float a) { return spf_vta(std::fabs(s), a); }

float invspf_delta_x(float v, float a)
{
    // Starting from the next speed leaves out this cycle's step. For v = 10 and a = 4 that is 6,
    // the ratio is 1.5 and the result 2 * 4 * (1.5 - 0.5) = 8, which is 6 + 2.
    const float next = v >= 0 ? std::max(v - a, 0.0F) : std::min(v + a, 0.0F);
    const float ratio = std::fabs(next / a);
    const float steps = whole(ratio);
    return std::copysign((steps + 1) * a * (ratio - steps * 0.5F), next);
}

float invspf_b_ta(float s, float v)
{
    const float speed = std::max(std::fabs(v), epsilon);
    const float way = std::fabs(s);
    // Not even one cycle at this speed fits, so the whole speed is taken off at once. Past this
    // point steps is at least 1, which the division below needs.
    if (way < speed)
        return speed;
    // For s = 10 and v = 5, steps is 3 and the result 1.67: the cycles cover 5, 3.33 and 1.67,
    // together 10.
    const float steps = whole(2 * way / speed - 1);
    return 2 * (speed - way / (steps + 1)) / steps;
}

axis_position sound_position(const position_source& source, const axis_position& otherwise)
{
    // Read once, so that the checks and the result refer to the same value. A NaN fails the
    // comparison below and reaches is_number.
    const axis_position shown = source.value();
    if (std::fabs(shown.fraction) < 1) [[likely]]
        return shown;
    if (!is_number(shown.fraction))
        return otherwise;
    axis_position position{shown.units, 0};
    if (std::fabs(shown.fraction) > farthest_step) [[unlikely]]
        return shifted(position, shown.fraction);
    advance(position, shown.fraction);
    return position;
}

float far_distance(const axis_position& from, const axis_position& to)
{
    int32_t units;
    // Subtracting whole units first keeps small distances between large positions exact. From
    // -2000000000 to 2000000000 the difference overflows int32_t, so it is formed as double.
    const float whole_units = __builtin_sub_overflow(to.units, from.units, &units)
                                  ? static_cast<float>(static_cast<double>(to.units) - from.units)
                                  : static_cast<float>(units);
    return whole_units + (to.fraction - from.fraction);
}

float highest_speed()
{
    constexpr float longest_step = 2147483648.0F; // units in a cycle
    return longest_step * pxc.inv_tc_cycle_time;
}

Failed check_speed(float speed) { return check_range_fl(speed, 0, highest_speed()); }

void report_error(pxc_axis& axis, const spf_rec& record, uint16_t number, uint32_t value)
{
    internal_write_error_fifo(axis, *record.owner.errors, number, value, 0);
}

void init_abort_drive_event_bit(pxc_axis& axis, spf_rec& record)
{
    axis.status_bits |= record.owner.event_stop;
    // Loaded anew at each event, so a second one extends the time the bit stays set.
    record.stop_event_time = axis.generator.stop_event_time;
    enter_cycsysfct(axis, record.stop_event_node, stop_ev_bit_cyc_fct, &record);
}

} // namespace drive_emulation
