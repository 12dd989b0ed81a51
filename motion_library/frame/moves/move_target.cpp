/*
 * Places the target of a move on a periodic axis. One function refuses unknown direction codes and
 * targets outside the period, another picks the period base for the asked direction, and the last
 * splits start plus distance. None of them keeps state.
 */
#include "frame/moves/move_target.h"

#include "frame/unit_conversion.h"

#include "error_numbers.h"
#include "moves.h"

#include <algorithm>
#include <cstdlib>

namespace motion_library
{

uint16_t check_direction(const ModuloRecord& axis, int32_t target, uint8_t direction)
{
    if (axis.period == 0)
        return direction <= automat_directions + move_direction::beyond_period
                   ? 0
                   : error::input_parameter_invalid;

    const uint8_t way = direction >= automat_directions ? direction - automat_directions : direction;
    if (way > move_direction::shortest_way && way != move_direction::beyond_period)
        return error::input_parameter_invalid;
    const bool inside = target >= 0 && static_cast<uint32_t>(target) < axis.period;
    return inside || way == move_direction::beyond_period ? 0 : error::target_outside_period;
}

int32_t period_base_of_target(const ModuloRecord& axis, float tolerance, int32_t target, uint8_t direction)
{
    const auto period = static_cast<int32_t>(axis.period);
    const PeriodicPosition now = position_of(axis);
    const int32_t way = target - now.inside;
    const int32_t distance = std::min(std::abs(way), std::abs(period - std::abs(way)));
    int32_t near = 0;
    to_dint((tolerance + 0.5F * axis.reciprocal) * static_cast<float>(axis.units), near);

    const uint8_t d = direction % automat_directions;
    // Within the tolerance the direction does not count: a positive move to a target just behind
    // the axis would otherwise run almost a whole period.
    if (d == move_direction::shortest_way || distance <= near) {
        // With period 3600, position 3500 and target 100, way is -3400, so the next base is taken
        // and the axis goes 200 forwards. At exactly half a period the positive way wins.
        if (2 * way > period)
            return now.base - period;
        return 2 * way <= -period ? now.base + period : now.base;
    }
    if (d == move_direction::positive && way < 0)
        return now.base + period;
    if (d == move_direction::negative && way > 0)
        return now.base - period;
    return now.base;
}

PeriodicPosition split_target(PeriodicPosition from, int32_t distance, uint32_t period)
{
    PeriodicPosition target = split_position(int64_t{from.inside} + distance, period);
    target.base += from.base;
    return target;
}

} // namespace motion_library
