#pragma once
// The power stage of an emulated drive: reads the inputs at the start of a cycle and turns the position
// loop's result into a speed for a servo amplifier or a step counter for a stepper.

#include <cstdint>
#include <span>

#include "parameters/parameter_table.h"
#include "state/position.h"

namespace drive_emulation
{

/// The set value of a servo amplifier at its highest speed.
inline constexpr int32_t largest_output = 32767;

/// Boost and standstill outputs of a stepper.
enum class stepper_phase : uint8_t
{
    standstill = 0,
    moving = 4,
    accelerating = 8,
    leaving_boost = 10,
};

/// Where a stepper's position counts from: saved while the axis is simulated.
struct stepper_position
{
    axis_position output; ///< position that the steps written so far stand for
    int32_t remainder;    ///< of units per motor revolution, in 1/motor_revolutions
    int32_t steps;
};

struct output_stage
{
    void (*write_output)(pxc_axis& axis);
    void (*emergency_ramp)(pxc_axis& axis);
    void (*position_controller)(pxc_axis& axis);

    // Servo
    float max_velocity;   ///< units/s at the highest output value (64201)
    float servo_scale;    ///< 32767 / max_velocity
    int32_t servo_output; ///< -32767 to 32767
    int32_t servo_ramp_step;
    float speed_set_value; ///< of the position controller, units/s

    // Stepper
    axis_position set_position;
    axis_position zero_offset;
    const axis_position* offset_source;
    axis_position predicted;  ///< last predicted position
    axis_position correction; ///< integrated speed of the position controller
    stepper_position stepper;
    int32_t step_counter;
    int32_t last_step_counter;
    uint32_t steps_per_revolution; ///< of the motor (64232)
    uint32_t load_units;           ///< units for motor_revolutions (64233)
    uint32_t motor_revolutions;    ///< (64234)
    float steps_per_unit;
    float units_per_revolution;
    int32_t whole_units_per_revolution;
    int32_t units_remainder;
    uint16_t scaling_changes;
    uint16_t scaling_seen;
    uint16_t encoder_scaling_seen;
    uint32_t drive_mode; ///< (64250)
    stepper_phase phase;

    float feed_forward_share; ///< 0 for steppers with position controller, else 1
    float cycle_distance;
    float previous_distance;
    float distance_change;
    float standstill_distance; ///< per cycle
    float boost_change;        ///< per cycle squared

    bool ramp_armed;  ///< the next ramp call computes its step
    float ramp_speed; ///< units/s
    float ramp_change;
    int32_t output_delay;   ///< us (64238)
    int32_t rotation;       ///< 1 or -1
    uint32_t rotation_code; ///< 0 or 255 (872)
};

/// Does step 2 of an axis's cycle: it reads inputs, actual positions and speed.
void ReadInput(pxc_axis& axis);

void WriteOutputServo(pxc_axis& axis);
void WriteOutputSm(pxc_axis& axis);
void WriteOutputSmOhneOffset(pxc_axis& axis);
void EmergencyRampServo(pxc_axis& axis);
void EmergencyRampSm(pxc_axis& axis);
void LRegFunctionServo(pxc_axis& axis);

/// Moves the simulated encoder 1 by a distance in units.
void simulate_pos(pxc_axis& axis, float distance);
void pxc_init_lreg_first(pxc_axis& axis);
/// Returns the delay in us of the set values on their way through the output module.
int32_t default_output_delay();

std::span<const parameter_binding> output_parameters();

} // namespace drive_emulation
