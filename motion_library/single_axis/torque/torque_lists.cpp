/*
 * Converts torque inputs into the drive's units and sense of rotation, and builds the list entries
 * that set, change and end torque control. Most entries are compared with the shadows in the
 * axis's object, which hold for the axis and not for one block, so that only changed values are
 * sent. Entries are added in the order in which they are to act, and the end of torque control
 * depends on that order.
 */
#include "single_axis/torque/torque_lists.h"

#include "frame/parameter_list.h"
#include "frame/unit_conversion.h"
#include "single_axis/motor.h"
#include "state/library_records.h"

#include "parameter_ids.h"

#include <algorithm>

namespace motion_library
{

namespace
{

// Used for a ramp input of 0. It is finite and fits into a float, which ends near 3.4e38.
constexpr float no_ramp = 1e37F;

StartShadows& shadows_of(const DRX40AXIS_typ& axis) { return object_of(&axis).startShadow; }

} // namespace

bool may_control_torque(uint16_t state)
{
    // Relies on the numeric order of the states: one below state_discrete_motion is refused unless
    // it is named here.
    return state == state_disabled || state == state_standstill ||
           (state >= state_discrete_motion && state != state_velocity_control);
}

std::optional<TorqueValues> torque_values(const DRX40AXIS_typ& axis, float torque, float ramp,
                                          float acceleration)
{
    // A negative ramp is refused, but a negative acceleration is not: like 0, it selects the
    // axis's limit below.
    if (!has_scaling(axis) || !all_finite(torque, ramp, acceleration) || ramp < 0)
        return std::nullopt;
    const float limit = axis.limits.accel_pos;
    // With a limit of 100 drive units, an acceleration of 0 gives 100, 40 stays 40, and 250 is cut
    // to 100.
    const float limited =
        acceleration > 0 ? std::min(to_drive_speed(object_of(&axis).modulo, acceleration), limit) : limit;
    const TorqueValues values = {.torque = counts_inverted(axis) ? -torque : torque,
                                 .ramp = ramp != 0 ? ramp : no_ramp,
                                 .acceleration = to_revolutions(axis, limited),
                                 .end_deceleration = limited};
    return std::isfinite(values.acceleration) ? std::optional(values) : std::nullopt;
}

float to_motor_speed(const DRX40AXIS_typ& axis, float speed)
{
    // The sense of rotation is not applied here; the caller has to give the result its sign or
    // pass it through motor_window.
    return to_revolutions(axis, to_drive_speed(object_of(&axis).modulo, speed));
}

SpeedWindow motor_window(const DRX40AXIS_typ& axis, float lower, float upper)
{
    // Inverting swaps the bounds as well as their signs, so that lower stays below upper: -10 to
    // 20 becomes -20 to 10.
    return counts_inverted(axis) ? SpeedWindow{-upper, -lower} : SpeedWindow{lower, upper};
}

SpeedWindow axis_speed_window(const DRX40AXIS_typ& axis)
{
    // The negative limit is stored as a magnitude, hence the minus sign.
    return motor_window(axis, -to_revolutions(axis, axis.limits.speed_neg),
                        to_revolutions(axis, axis.limits.speed_pos));
}

void add_standard_decelerations(ParameterList& list, const DRX40AXIS_typ& axis)
{
    StartShadows& shadow = shadows_of(axis);
    list.set_changed(parid::limit_enable_input_decel_positive, axis.limits.decel_pos,
                     shadow.enableInputDecelPos);
    list.set_changed(parid::limit_enable_input_decel_negative, axis.limits.decel_neg,
                     shadow.enableInputDecelNeg);
}

void add_end_deceleration(ParameterList& list, const DRX40AXIS_typ& axis, float deceleration)
{
    StartShadows& shadow = shadows_of(axis);
    list.set_changed(parid::limit_enable_input_decel_positive, deceleration, shadow.enableInputDecelPos);
    list.set_changed(parid::limit_enable_input_decel_negative, deceleration, shadow.enableInputDecelNeg);
    // What follows in the list must not be compared with the values from before.
    list.overwrites(shadow.enableInputDecelPos);
    list.overwrites(shadow.enableInputDecelNeg);
}

void add_window(ParameterList& list, const DRX40AXIS_typ& axis, const SpeedWindow& window, bool upper_first)
{
    StartShadows& shadow = shadows_of(axis);
    if (upper_first)
        list.set_changed(parid::torque_control_speed_max, window.upper, shadow.torqueSpeedPos);
    list.set_changed(parid::torque_control_speed_min, window.lower, shadow.torqueSpeedNeg);
    if (!upper_first)
        list.set_changed(parid::torque_control_speed_max, window.upper, shadow.torqueSpeedPos);
}

bool add_torque(ParameterList& list, const DRX40AXIS_typ& axis, float torque)
{
    // The count grows only if the torque differs from its shadow, which tells the caller that an
    // older status word no longer applies.
    const uint16_t before = list.count();
    list.set_changed(parid::torque_control_set_value, torque, shadows_of(axis).torque);
    return list.count() != before;
}

void add_end_of_torque(ParameterList& list, const DRX40AXIS_typ& axis, float deceleration)
{
    add_end_deceleration(list, axis, deceleration);
    // This entry and the next are set without a comparison, so they are in the list even if the
    // drive is already in that state.
    list.set(parid::basis_movements_event_start_mode, event_start::off);
    list.set(parid::torque_control_command, ncSWITCH_OFF);
    // Comes after the switch-off, so the special deceleration serves this end alone: with 40 for
    // the end and limits of 100, the list holds 40, the switch-off, then 100.
    add_standard_decelerations(list, axis);
}

void void_torque_shadows(const DRX40AXIS_typ& axis) { void_shadow(shadows_of(axis)); }

} // namespace motion_library
