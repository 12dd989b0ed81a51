/*
 * Does the arithmetic of targets in drive units, where a position on a periodic axis is a period
 * base plus a place inside the period. A target is first checked against direction and period,
 * then given the period in which the axis meets it, and last tested against the 32 bits of the
 * drive's counter. Sums that may leave these 32 bits are formed in 64. The commanded position in
 * the axis object links one movement to the next, since a distance may count from it.
 */
#include "single_axis/moves/move_target.h"

#include "frame/unit_conversion.h"
#include "state/library_records.h"

#include "error_numbers.h"
#include "moves.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

namespace motion_library
{

uint16_t check_direction(const ModuloRecord& axis, int32_t target, uint8_t direction)
{
    if (axis.period == 0)
        return direction <= move_direction::with_automat + move_direction::beyond_period
                   ? 0
                   : error::input_parameter_invalid;

    const uint8_t way =
        direction >= move_direction::with_automat ? direction - move_direction::with_automat : direction;
    if (way > move_direction::shortest_way && way != move_direction::beyond_period)
        return error::input_parameter_invalid;
    // The sign is tested first because a negative target would become a large unsigned number.
    // With a period of 360, 359 is inside and 360 is not.
    const bool inside = target >= 0 && static_cast<uint32_t>(target) < axis.period;
    return inside || way == move_direction::beyond_period ? 0 : error::target_outside_period;
}

int64_t period_base_of_target(const ModuloRecord& axis, PeriodicPosition now, float tolerance, int32_t target,
                              uint8_t direction)
{
    const int64_t period = axis.period;
    const int64_t base = now.base;
    const int64_t way = int64_t{target} - now.inside;
    const uint8_t d = direction % move_direction::with_automat;
    if (target < 0 || target >= period)
        return base;

    const int64_t distance = std::min(std::abs(way), period - std::abs(way));
    int32_t near = 0;
    to_dint((tolerance + 0.5F * axis.reciprocal) * static_cast<float>(axis.units), near);
    // Within the tolerance the direction is ignored, which spares the axis nearly a whole turn:
    // from 10 to 9 in the positive direction it goes back 1 instead of forward 359.
    if (d == move_direction::shortest_way || distance <= near) {
        // With a period of 360, going from 350 to 10 gives a way of -340, so the target lies in
        // the next period, 20 ahead. Exactly half a period goes in the positive direction from
        // either side.
        if (2 * way > period)
            return base - period;
        return 2 * way <= -period ? base + period : base;
    }
    if (d == move_direction::positive && way < 0)
        return base + period;
    if (d == move_direction::negative && way > 0)
        return base - period;
    return base;
}

bool is_reachable(const McObj& object, int32_t from, int64_t way)
{
    // The sum is formed in 64 bits and must survive the cast to 32. From 2147483000 a way of 1000
    // fails here, but passes below if the axis stands at that start, as only the way from the
    // actual position counts there.
    if (object.modulo.period == 0 || object.plcopen.swLimitsIgnored == 0)
        return from + way == static_cast<int32_t>(from + way);
    const int32_t ahead = from - object.modulo.actual; // wraps
    return std::abs(ahead + way) <= INT32_MAX;
}

PeriodicPosition split_target(PeriodicPosition from, int32_t distance, uint32_t period)
{
    PeriodicPosition target = split_position(int64_t{from.inside} + distance, period);
    target.base += from.base;
    return target;
}

PeriodicPosition start_of_distance(const McObj& object)
{
    // During a movement to 1000, a distance of 200 leads to 1200, even if the axis has only come
    // to 400.
    const bool behind_target =
        object.axisState == state_discrete_motion || object.axisState == state_discrete_update_error;
    return behind_target ? PeriodicPosition{object.commandedOffset, object.commandedPos}
                         : position_of(object.modulo);
}

void InitCommandedOffsetAndPosition(McObj& object, int32_t actual)
{
    const auto period = static_cast<int32_t>(object.modulo.period);
    object.commandedOffset = period != 0 ? actual / period * period : 0;
    object.commandedPos = actual;
    // Whatever starts before the next begin hook counts from here, too.
    ModuloInit(object.modulo, actual);
    Modulo(object.modulo, actual);
    object.plcopen.CommandedPosition =
        static_cast<float>(actual - object.commandedOffset) * object.modulo.reciprocal;
}

bool runs_at(float actual, float speed)
{
    // The band is 0.5 up to a speed of about 1.05 million and grows with the speed beyond: 100
    // accepts 99.5 to 100.5, and 10 million accepts 4.76 either way.
    const float band = std::max(0.5F, std::abs(speed) * 4.76e-7F);
    return actual >= speed - band && actual <= speed + band;
}

} // namespace motion_library
