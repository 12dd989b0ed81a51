/*
 * Maps a parameter to the bytes that remember its value, so that callers can compare and update
 * any of them without knowing its type. Parameters with an axis function are found by slot, which
 * serves real and virtual axes alike; the others are found by their number. An empty span means
 * that nothing is remembered for the parameter.
 */
#include "state/movement_shadows.h"

#include "parameter_ids.h"

namespace motion_library
{

namespace
{

using Shadow = std::span<std::byte>;

// The span refers to the field itself and has its size: 4 bytes for a float, 5 for a `StartValue`.
// Writing to it changes the shadow, and it must not outlive the structure.
template <class Value>
Shadow shadow_in(Value& value)
{
    return std::as_writable_bytes(std::span(&value, 1));
}

Shadow shadow_of(MovementShadows& movement, StartShadows& start, Slot slot)
{
    switch (slot) {
    case Slot::speed_pos:
    case Slot::start_positive:
        return shadow_in(movement.shadowSpeedPos); // a start leaves its speed in the drive
    case Slot::speed_neg:
    case Slot::start_negative: return shadow_in(movement.shadowSpeedNeg);
    case Slot::accel_pos: return shadow_in(movement.shadowAccelPos);
    case Slot::decel_pos: return shadow_in(movement.shadowDecelPos);
    case Slot::accel_neg: return shadow_in(movement.shadowAccelNeg);
    case Slot::decel_neg: return shadow_in(movement.shadowDecelNeg);
    case Slot::period_direction: return shadow_in(start.periodDirection);
    case Slot::event_source: return shadow_in(start.eventSource);
    case Slot::event_target_position: return shadow_in(start.eventTargetPosition);
    case Slot::event_target_speed: return shadow_in(start.eventTargetSpeed);
    case Slot::event_command: return shadow_in(start.eventCommand);
    // Other slots, such as `halt` or `start_absolute`, have no shadow.
    default: return {};
    }
}

/// Finds those of the parameters that only a real axis has.
Shadow servo_shadow(StartShadows& start, uint16_t par_id)
{
    switch (par_id) {
    case parid::stop_after_trigger: return shadow_in(start.stopAfterTrigger);
    case parid::limit_enable_input_decel_positive: return shadow_in(start.enableInputDecelPos);
    case parid::limit_enable_input_decel_negative: return shadow_in(start.enableInputDecelNeg);
    case parid::torque_control_set_value_parid: return shadow_in(start.torqueSource);
    case parid::torque_control_set_value: return shadow_in(start.torque);
    case parid::torque_control_ramp: return shadow_in(start.torqueRamp);
    case parid::torque_control_speed_min: return shadow_in(start.torqueSpeedNeg);
    case parid::torque_control_speed_max: return shadow_in(start.torqueSpeedPos);
    case parid::torque_control_max_acceleration: return shadow_in(start.torqueAcceleration);
    default: return {};
    }
}

} // namespace

std::span<std::byte> shadow_of(MovementShadows& movement, StartShadows& start,
                               std::optional<AxisFunction> function, uint16_t par_id)
{
    // Only a parameter without a function is looked up by number, so a slot that has no shadow
    // ends with an empty span.
    return function ? shadow_of(movement, start, function->slot) : servo_shadow(start, par_id);
}

} // namespace motion_library
