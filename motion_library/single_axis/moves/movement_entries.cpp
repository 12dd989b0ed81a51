/*
 * Supplies the list entries for speeds, accelerations and halts, together with the choice of
 * direction and the note of the commanded target. Entries made with `set_changed` are paired with
 * a shadow of the value last sent, so each parameter has to go with its own shadow. The functions
 * only add to the caller's list; sending it is left to the caller.
 */
#include "single_axis/moves/movement_entries.h"

#include "frame/parameter_list.h"

#include "moves.h"

#include <bit>
#include <cmath>

namespace motion_library
{

StartValue start_speed(float speed, uint8_t mode)
{
    // The bits of the float are carried over unchanged. A conversion would cut off the fraction,
    // whereas 1.0 travels as 0x3F800000.
    return {.value = std::bit_cast<int32_t>(speed), .mode = mode};
}

uint8_t direction_of_speed(const DRX40AXIS_typ& axis, uint8_t direction)
{
    // `current` gives negative only if both speeds are below 0; an axis at rest therefore counts
    // as positive.
    const bool negative = direction == move_direction::current
                              ? object_of(&axis).lastSpeed < 0 && axis.status.speed < 0
                              : direction == move_direction::negative;
    return negative ? move_direction::negative : move_direction::positive;
}

void add_speeds_to_target(ParameterList& list, McObj& object, const MovementValues& values)
{
    MovementShadows& shadow = object.shadow;
    list.set_changed(par_id(object, Slot::speed_pos), object.speedLimitPos == 0 ? 0 : values.speedPos,
                     shadow.shadowSpeedPos);
    list.set_changed(par_id(object, Slot::speed_neg), object.speedLimitNeg == 0 ? 0 : values.speedNeg,
                     shadow.shadowSpeedNeg);
}

void limit_unused_speed(ParameterList& list, McObj& object, bool moves_negative)
{
    constexpr float highest_override = 2;
    // With a limit of 1000 the unused speed may be 500 at most, which an override of 2 takes just
    // to the limit. A last value of 300 stays, one of 800 is lowered to 500.
    const float limit = (moves_negative ? object.speedLimitPos : object.speedLimitNeg) / highest_override;
    float& last_sent = moves_negative ? object.shadow.shadowSpeedPos : object.shadow.shadowSpeedNeg;
    if (limit == 0 || may_exceed(last_sent, limit))
        list.set_changed(par_id(object, moves_negative ? Slot::speed_pos : Slot::speed_neg), limit,
                         last_sent);
}

void add_accelerations(ParameterList& list, McObj& object, const MovementValues& values)
{
    MovementShadows& shadow = object.shadow;
    list.set_changed(par_id(object, Slot::accel_pos), values.accelPos, shadow.shadowAccelPos);
    list.set_changed(par_id(object, Slot::decel_pos), values.decelPos, shadow.shadowDecelPos);
    list.set_changed(par_id(object, Slot::accel_neg), values.accelNeg, shadow.shadowAccelNeg);
    list.set_changed(par_id(object, Slot::decel_neg), values.decelNeg, shadow.shadowDecelNeg);
}

void add_limited_halt(ParameterList& list, const DRX40AXIS_typ& axis, float deceleration, Slot command)
{
    // Comparisons with NaN are false, so it could slip through a range check; 0 is a number that
    // can be limited.
    if (!std::isfinite(deceleration))
        deceleration = 0;
    CopyDecelLimit(&axis, deceleration);
    list.set(par_id(object_of(&axis), command), deceleration);
}

void set_commanded_target(McObj& object, int32_t base, int32_t inside)
{
    object.commandedOffset = base;
    object.commandedPos = inside;
    // The base is left out: the user sees the place inside the period. With 1000 units, an inside
    // of 10000 shows as 10.
    object.plcopen.CommandedPosition = static_cast<float>(inside) / static_cast<float>(object.modulo.units);
}

} // namespace motion_library
