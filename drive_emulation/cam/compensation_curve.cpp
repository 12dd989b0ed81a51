/*
 * Plans movements between two slave speeds in time and hands them to the cubic curve as phases
 * over the master position. The accelerations of both phases keep the ratio acceleration1 /
 * acceleration2, so they reach their limits together and one check covers both. init_compgear
 * first finds the speed between the phases, then derives acceleration and durations from it. The
 * bound functions solve the same equations for a distance without planning a curve; they leave the
 * jolt time out.
 */
#include "cam/compensation_curve.h"

#include <algorithm>
#include <cmath>

#include "state/position.h"

namespace drive_emulation
{

namespace
{

using enum compensation_result;

constexpr double shortest_time = epsilon;
constexpr compensation_bound no_compensation{0, true};

double squared(double value) { return value * value; }

double acceleration_ratio(const compensation_limits& limits)
{
    return limits.acceleration1 / limits.acceleration2;
}

/// Speeds come from slopes in single precision: one that is meant to be the limit may lie a little above it.
bool exceeds(double value, double limit)
{
    return std::fabs(value) > limit * (1 + double{epsilon}) + epsilon;
}

compensation_result check_outer_speeds(const compensation_block& block)
{
    if (exceeds(block.end_speed, block.limits.max_speed))
        return end_speed_too_high;
    return exceeds(block.start_speed, block.limits.max_speed) ? start_speed_too_high : within_limits;
}

struct peak
{
    double speed;
    compensation_result result;
};

/// Returns the speed between the two phases of a movement that has this mean speed.
peak find_peak(const compensation_block& block, double mean)
{
    const double start = block.start_speed;
    const double end = block.end_speed;
    const double ratio = acceleration_ratio(block.limits);
    // Both phases together have to last the whole time and cover mean * time, which gives (ratio +
    // 1) * squared(peak - mean) = squared(start - mean) + ratio * squared(end - mean). From rest
    // to rest with the mean 10 and the ratio 1 the excess is 10 and the peak 20.
    const double excess = std::sqrt((squared(start - mean) + ratio * squared(end - mean)) / (ratio + 1));
    // When the outer speeds average more than the mean, the slave has to dip below the mean
    // instead of rising above it.
    const double unlimited = start + end <= 2 * mean ? mean + excess : mean - excess;

    // The speeds at both ends are given, so they widen the bounds.
    const double fastest = std::max({block.limits.max_speed, std::fabs(start), std::fabs(end)});
    const double upper = mean >= 0 ? fastest : std::max({block.limits.min_speed, start, end});
    const double lower = mean >= 0 ? std::min({block.limits.min_speed, start, end}) : -fastest;
    // No peak within the bounds can give this mean. One halfway between the mean and the unlimited
    // peak still meets both distances, and the result reports the limit.
    if (mean > upper || mean < lower)
        return {(unlimited + mean) / 2, mean > upper ? above_max_speed : below_min_speed};
    return {std::clamp(unlimited, lower, upper), check_outer_speeds(block)};
}

/// Returns whether a slave that is to rest may just stop: no position shows the way on which it loses these speeds. The
/// slopes at the ends of a cam from rest to rest are seldom exactly 0.
bool just_rests(const compensation_block& block)
{
    // The way lost in braking is squared(speed) / (2 * acceleration): at 1000 units/s² speeds
    // below about 1.41 units/s pass.
    constexpr double visible_way = 1e-3;
    const double speed = std::max(std::fabs(block.start_speed), std::fabs(block.end_speed));
    return block.slave_distance == 0 &&
           squared(speed) <
               2 * visible_way * std::min(block.limits.acceleration1, block.limits.acceleration2);
}

acceleration_phase fastest_change(double change, const compensation_limits& limits)
{
    // The area under the acceleration has to equal the change. For 100 units/s at 1000 units/s², a
    // jolt time of 0.05 s gives 0.15 s with the full acceleration, while 0.4 s gives two ramps of
    // 0.2 s that peak at 500. A jolt time of 0 takes the first branch, so it is not divided by.
    const double time = std::fabs(change) / limits.acceleration1;
    if (time >= limits.jolt_time)
        return {time + limits.jolt_time, limits.jolt_time, std::copysign(limits.acceleration1, change)};
    const double jerk_time = std::sqrt(time * limits.jolt_time);
    return {2 * jerk_time, jerk_time,
            std::copysign(jerk_time * limits.acceleration1 / limits.jolt_time, change)};
}

/// Returns how much less a slave covers on its ramps to and from the maximum speed than at that speed.
double lost_on_ramps(double start, double end, const compensation_limits& limits)
{
    // Each ramp loses half its speed difference times its duration. From rest to 10 units/s and
    // back at 100 units/s², that is 0.5 for each ramp and 1 together.
    return (acceleration_ratio(limits) * squared(limits.max_speed - end) +
            squared(limits.max_speed - start)) /
           (2 * limits.acceleration1);
}

/// Returns the longest slave distance in the direction 1 or -1.
compensation_bound longest_slave_distance(const compensation_block& block, double direction)
{
    if (check_outer_speeds(block) != within_limits)
        return no_compensation;
    const compensation_limits& limits = block.limits;
    const double start = direction * block.start_speed;
    const double end = direction * block.end_speed;
    const double ratio = acceleration_ratio(limits);
    const double time = block.master_distance / block.master_speed;
    // This peak uses up the whole time at full acceleration: from rest to rest in 1 s at 100
    // units/s² it is 50, and the distance 25. With a maximum speed of 10 the distance is 10 - 1 =
    // 9.
    const double peak = (start + time * limits.acceleration1 + ratio * end) / (ratio + 1);
    // An outer speed above the peak means that the time is too short even for the change of speed.
    if (start > peak || end > peak)
        return no_compensation;
    const double distance = peak > limits.max_speed
                                ? limits.max_speed * time - lost_on_ramps(start, end, limits)
                                : (squared(peak) - squared(start) + ratio * (squared(peak) - squared(end))) /
                                      (2 * limits.acceleration1);
    return distance >= 0 ? compensation_bound{direction * distance, false} : no_compensation;
}

} // namespace

compensation_result init_compgear(const compensation_block& block, cubic_curve& curve)
{
    const double time = std::max(block.master_distance / block.master_speed, shortest_time);
    // A master that is too fast for the shortest time still has to find the whole curve within its distance.
    const double master_speed = block.master_distance > 0
                                    ? std::min(block.master_speed, block.master_distance / time)
                                    : block.master_speed;
    compensation_block slowed = block;
    // Slowing slave and master by the same factor leaves the slopes at both ends unchanged.
    slowed.start_speed *= master_speed / block.master_speed;
    slowed.end_speed *= master_speed / block.master_speed;

    const double mean = block.slave_distance / time;
    const double noise = epsilon * (std::fabs(mean) + master_speed);
    const bool keeps_speed =
        std::fabs(slowed.start_speed - mean) <= noise && std::fabs(slowed.end_speed - mean) <= noise;
    const peak top = find_peak(slowed, mean);
    const double rise = top.speed - slowed.start_speed;
    const double fall = top.speed - slowed.end_speed;
    const double ratio = acceleration_ratio(block.limits);
    // This follows from the same two conditions once the peak is fixed. From rest to rest over 10
    // units in 1 s with a peak of 15 it is 450 / 10 = 45, so each phase and the constant speed
    // between them last 1/3 s.
    const double acceleration = (squared(rise) + ratio * squared(fall)) / (2 * time * (top.speed - mean));
    // A peak equal to the mean divides by 0. The constant mean speed still covers the distance in
    // the time.
    if (keeps_speed || acceleration == 0 || !std::isfinite(acceleration)) {
        start_curve(curve, mean, master_speed);
        add_constant_speed(curve, time);
        return keeps_speed || just_rests(slowed) ? check_outer_speeds(block) : acceleration_too_high;
    }

    const double first = rise / acceleration;
    const double last = ratio * fall / acceleration;
    start_curve(curve, slowed.start_speed, master_speed);
    add_phase(curve, shape_phase(first, acceleration, block.limits.acceleration1));
    add_constant_speed(curve, time - first - last);
    add_phase(curve, shape_phase(last, -acceleration / ratio, block.limits.acceleration2));
    return exceeds(acceleration, block.limits.acceleration1) ? acceleration_too_high : top.result;
}

compensation_result init_compgear_v(const compensation_block& block, speed_change kind, cubic_curve& curve)
{
    const double change = block.end_speed - block.start_speed;
    const double sum = block.end_speed + block.start_speed;
    start_curve(curve, block.start_speed, block.master_speed);

    // A slave that ends as fast backwards as it began forwards comes back to where it was.
    const bool covers_nothing = kind == speed_change::over_slave_distance && std::fabs(sum) < epsilon;
    if (kind == speed_change::fastest || covers_nothing) {
        add_phase(curve, fastest_change(change, block.limits));
        return covers_nothing && std::fabs(block.slave_distance) > epsilon ? distance_impossible
                                                                           : check_outer_speeds(block);
    }
    // The mean speed of the phase is sum / 2: going from 10 to 30 units/s over 40 units takes 2 s.
    // A sum near 0 has already been handled above.
    const double time =
        std::max(kind == speed_change::over_master_distance ? block.master_distance / block.master_speed
                                                            : std::fabs(2 * block.slave_distance / sum),
                 shortest_time);
    add_phase(curve, shape_phase(time, change / time, block.limits.acceleration1));
    return exceeds(change / time, block.limits.acceleration1) ? acceleration_too_high
                                                              : check_outer_speeds(block);
}

compensation_bound sx_min_compgear(const compensation_block& block)
{
    const compensation_limits& limits = block.limits;
    if (limits.max_speed < epsilon || check_outer_speeds(block) != within_limits)
        return no_compensation;
    const double direction = block.slave_distance >= 0 ? 1 : -1;
    const double distance = direction * block.slave_distance;
    const double start = direction * block.start_speed;
    const double end = direction * block.end_speed;
    const double ratio = acceleration_ratio(limits);
    // This peak covers the distance without a constant speed. From rest to rest at 100 units/s²,
    // 0.25 units peak at 5 and take 0.1 s. 9 units would peak at 30, so with a maximum speed of 10
    // they take (9 + 1) / 10 = 1 s.
    const double peak = std::sqrt(
        (squared(start) + 2 * limits.acceleration1 * distance + ratio * squared(end)) / (ratio + 1));
    if (peak > limits.max_speed)
        return {block.master_speed / limits.max_speed * (distance + lost_on_ramps(start, end, limits)),
                false};
    if (start > peak || end > peak)
        return no_compensation;
    return {block.master_speed / limits.acceleration1 * (peak - start + ratio * (peak - end)), false};
}

compensation_bound sy_pos_max_compgear(const compensation_block& block)
{
    return longest_slave_distance(block, 1);
}

compensation_bound sy_neg_max_compgear(const compensation_block& block)
{
    return longest_slave_distance(block, -1);
}

} // namespace drive_emulation
