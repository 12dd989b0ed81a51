/*
 * Works out which speeds and ramps a movement may use, from the limits of the axis and the values
 * of its basis movements. The stopConfigMode of the axis decides between the two sets, and where
 * it names neither, the type of the axis may decide. Values that are too small are replaced from
 * the chosen set, and real axes are also capped by their own limits. The deceleration for a stop
 * has its own rules, which the end of torque control uses as well.
 */
#include "single_axis/moves/limits.h"

#include "frame/parameter_list.h"
#include "state/library_records.h"

#include "parameter_ids.h"

#include <algorithm>

namespace motion_library
{

namespace
{

/// NaN is no value either.
bool too_small(float acceleration) { return !(static_cast<double>(acceleration) > least_acceleration); }

} // namespace

MovementValues limits_of(const DRX40AXIS_typ& axis, uint8_t set)
{
    const axis_limits& limits = axis.limits;
    const axis_basis_move& move = axis.basis_move;
    if (set == limit_set::axis)
        return {limits.speed_pos, limits.speed_neg, limits.accel_pos,
                limits.decel_pos, limits.accel_neg, limits.decel_neg};
    MovementValues values = {move.speed_pos, move.speed_neg, move.accel_pos,
                             move.decel_pos, move.accel_neg, move.decel_neg};
    // This calls limits_of again, but for the set of the axis, which returns above. The recursion
    // therefore ends after one round.
    keep_within_limits(axis, values);
    return values;
}

void keep_within_limits(const DRX40AXIS_typ& axis, MovementValues& values)
{
    if (!is_real(axis))
        return;
    const MovementValues limits = limits_of(axis, limit_set::axis);
    // Each value is capped on its own: with a limit of 800, a speed of 1000 becomes 800 and one of
    // 500 stays.
    for (float MovementValues::*const value :
         {&MovementValues::speedPos, &MovementValues::speedNeg, &MovementValues::accelPos,
          &MovementValues::decelPos, &MovementValues::accelNeg, &MovementValues::decelNeg})
        values.*value = std::min(values.*value, limits.*value);
}

MovementValues limits_by_type(const DRX40AXIS_typ& axis)
{
    return limits_of(axis, is_real(axis) ? limit_set::axis : limit_set::basis_movements);
}

float highest_speed(const DRX40AXIS_typ& master)
{
    const float limit = limits_by_type(master).speedPos;
    // If the limit now reads 600 but highestSpeedLimit is 1000, the slaves still have to reckon
    // with 1000.
    return is_real(master) ? std::max(limit, object_of(&master).highestSpeedLimit) : limit;
}

MovementValues limits_in_force(const DRX40AXIS_typ& axis)
{
    const uint8_t set = object_of(&axis).plcopen.stopConfigMode;
    return set == limit_set::axis || set == limit_set::basis_movements ? limits_of(axis, set)
                                                                       : limits_by_type(axis);
}

void replace_small_values(MovementValues& values, const MovementValues& limits, bool speeds_too)
{
    // The negated comparison also catches NaN. Only the positive speed is judged, but both
    // directions are replaced together; exactly 0.5 still counts as too small.
    if (speeds_too && !(static_cast<double>(values.speedPos) > least_speed)) {
        values.speedPos = limits.speedPos;
        values.speedNeg = limits.speedNeg;
    }
    // A float input of 0.1 counts as given, because as a double it is slightly above 0.1.
    if (too_small(values.accelPos)) {
        values.accelPos = limits.accelPos;
        values.accelNeg = limits.accelNeg;
    }
    if (too_small(values.decelPos)) {
        values.decelPos = limits.decelPos;
        values.decelNeg = limits.decelNeg;
    }
}

void replace_small_values(const DRX40AXIS_typ& axis, MovementValues& values, bool speeds_too)
{
    const uint8_t set = object_of(&axis).plcopen.stopConfigMode;
    if (set == limit_set::axis || set == limit_set::basis_movements)
        replace_small_values(values, limits_of(axis, set), speeds_too);
}

uint8_t CopyDecelLimit(const DRX40AXIS_typ* axis, float& deceleration)
{
    const McObj& object = object_of(axis);
    const bool real = !is_virtual(*axis);
    // A last speed of zero takes the values of the positive direction.
    const bool negative = object.lastSpeed < 0;
    const axis_basis_move& move = axis->basis_move;
    const float limit = negative ? axis->limits.decel_neg : axis->limits.decel_pos;
    const float substitute = negative ? move.decel_neg : move.decel_pos;

    switch (object.plcopen.stopConfigMode) {
    // In this mode the direction plays no part, and a virtual axis has no upper limit.
    case limit_set::none:
        if (!real) {
            if (too_small(deceleration))
                deceleration = move.decel_pos;
        } else if (too_small(deceleration) || deceleration > axis->limits.decel_pos) {
            deceleration = axis->limits.decel_pos;
        }
        break;
    case limit_set::axis:
        if (too_small(deceleration) || deceleration > limit)
            deceleration = limit;
        break;
    // With a substitute of 2000 and a limit of 5000, an input of 0 gives 2000, 3000 stays, and
    // 8000 gives 5000 on a real axis.
    case limit_set::basis_movements:
        if (too_small(deceleration))
            deceleration = substitute;
        else if (real && deceleration > limit)
            deceleration = limit;
        break;
    default: break;
    }
    return 1;
}

void leave_torque_control(ParameterList& list, const DRX40AXIS_typ& axis, float deceleration)
{
    StartShadows& shadow = object_of(&axis).startShadow;
    // The parameter is a copy, so the caller's deceleration stays as it was.
    CopyDecelLimit(&axis, deceleration);
    list.set_changed(parid::limit_enable_input_decel_positive, deceleration, shadow.enableInputDecelPos);
    list.set_changed(parid::limit_enable_input_decel_negative, deceleration, shadow.enableInputDecelNeg);
    // The order of the entries matters: the stopping ramp has to be set before the switch-off, and
    // the limits of the axis may return only after it.
    list.set(parid::torque_control_command, ncSWITCH_OFF);
    list.set_always(parid::limit_enable_input_decel_positive, axis.limits.decel_pos,
                    shadow.enableInputDecelPos);
    list.set_always(parid::limit_enable_input_decel_negative, axis.limits.decel_neg,
                    shadow.enableInputDecelNeg);
}

} // namespace motion_library
