#pragma once
// The ways of an axis to its hardware: the interfaces to I/O modules, the output stage, and their simulation.

#include <cstdint>

#include "emulation_hardware.h"
#include "state/position.h"

namespace drive_emulation
{

struct pxc_axis;
struct encod_rec;

/// The interface of an encoder counter. The pointers lead into the interface variable; null = no variable.
struct pxc_encif_rec
{
    const uint8_t* life_sign;
    const uint8_t* status;
    const uint16_t* time_stamp;
    const void* counter;         ///< u16 or u32 by type
    const void* latched_counter; ///< at the reference mark
    const uint8_t* mark_counter;
    encod_rec* encoder;
    int64_t range;
    int64_t half_range;
    int64_t last_counter;
    int32_t tolerance; ///< us between time stamps
    uint16_t type;
    uint16_t last_time_stamp;
    bool has_time_stamp; ///< false until the first reading
    uint8_t last_life_sign;
};

/// The interface of the power stage.
struct pxc_drvif_rec
{
    const uint8_t* life_sign;
    const uint8_t* drive_ok;
    const uint8_t* drive_input;
    uint16_t* time_stamp;
    void* set_value; ///< i16 or i32 by type
    uint8_t* boost;
    uint8_t* standstill;
    uint8_t* brake;
    uint16_t type;
    bool supervised;
    uint8_t last_life_sign;
};

struct pxc_trigif_rec
{
    const uint8_t* life_sign;
    const uint8_t* level;
    const uint8_t* edge_counter[2];
    const uint16_t* edge_time[2];
    uint16_t type;
    bool supervised;
    uint8_t last_life_sign;
    uint8_t last_counter[2];
};

struct pxc_didoif_rec
{
    pxc_didoif_pv* variable; ///< null: all inputs are 0
    uint16_t type;
    bool supervised;
    uint8_t last_life_sign[5];
};

struct pxc_axis_if
{
    pxc_encif_rec encoder[2];
    pxc_drvif_rec drive;
    pxc_trigif_rec trigger[2];
    pxc_didoif_rec digital_io;
};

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

struct simulation_state
{
    bool active;
    bool only;          ///< the axis has no hardware variable
    uint32_t permanent; ///< 1 or 2: kind of the permanent simulation, 0 = none

    // The state of the real output, which is given back at the end: the motor has not moved.
    stepper_position stepper;
    axis_position set_position;
    int32_t step_counter;
};

} // namespace drive_emulation
