#pragma once
// A movement profile with its filters. The axis and its virtual axis have one each. Speeds are kept in units per cycle,
// accelerations in units per cycle squared; parameters carry units/s and units/s^2.

#include <cstdint>

#include "state/parameters.h"
#include "state/position.h"

namespace drive_emulation
{

/// A delay line of positions. While it fills, the positions before its start are extrapolated.
struct spf_filter
{
    bool active;
    bool filling;
    int32_t length; ///< cycles
    float extrapolation_speed;
    axis_position extrapolated;
    axis_position* current;
    axis_position* buffer; ///< from the module's heap
};

struct set_value_filters
{
    spf_filter zero_vibration; ///< comes first; length 0 = not configured
    spf_filter jerk;           ///< length 1 = no jolt time
    axis_position jerk_input;  ///< of this cycle
    float jerk_input_speed;
    int32_t jerk_units; ///< output of the jerk filter: the sum of many small steps, hence the long fraction
    double jerk_fraction;
};

using axis_function = void (*)(pxc_axis& axis);

/// The speeds and accelerations of a movement, in units/s and units/s^2.
struct move_para
{
    float v_pos;
    float v_neg;
    float a1_pos; ///< acceleration
    float a2_pos; ///< deceleration
    float a1_neg;
    float a2_neg;
};

/// Who owns a profile record: which status bits, which error list.
struct profile_owner
{
    pxc_error_fifo* errors;
    uint32_t moving; ///< bits of the status word
    uint32_t target_reached;
    uint32_t event_stop;
    bool virtual_axis;
};

/// Starts a movement when a parameter becomes non-zero.
struct event_start
{
    uint32_t status; ///< 1 armed (1020, 1026)
    uint32_t mode;
    const int32_t* event;
    const int32_t* position;
    const float* speed;
    int32_t last_event;
    bool needs_speed;
    bool fired; ///< events are ignored until the started movement has ended
    parid_frame request;
    cycfct_el node;
};

enum class profile_state : uint8_t
{
    stopped,
    moving,
    waiting_for_position, ///< of the position loop, which follows later
};

/// What the movement aims at.
enum class profile_goal : uint8_t
{
    speed,            ///< the commanded one; 0 for halts and stops
    speed_of_source,  ///< a speed that is read in each cycle
    target,           ///< a position at which the movement ends
    target_of_source, ///< a position that is read in each cycle
};

struct spf_rec
{
    profile_owner owner;

    // Parameters
    move_para limits;
    move_para basis;               ///< of the basis movements
    int32_t speed_override;        ///< 0 to 20000 = 0 to 200 %
    int32_t acceleration_override; ///< 1 to 20000
    int32_t positive_sw_end;
    int32_t negative_sw_end;
    int32_t sw_end_mode;
    float sw_end_a_pos; ///< decelerations of basis movements towards the software ends; not of a virtual axis
    float sw_end_a_neg;
    float jolt_time;           ///< s
    float zero_vibration_time; ///< T2, s
    float zero_vibration_a2;
    int32_t basis_target;
    int32_t basis_distance;
    axis_position absolute_target;
    int32_t modulo_period;
    int32_t modulo_offset; ///< where the actual period begins
    int32_t modulo_direction;
    position_source cyclic_position;
    const float* cyclic_speed; ///< units/s
    uint32_t limits_apply;     ///< basis parameters and overrides are checked against the limits
    move_para* command_set;    ///< parameters that movements start with
    float speed_factor;        ///< of the overrides
    float acceleration_factor;

    // The running movement
    uint16_t command; ///< parameter number of the command
    profile_goal goal;
    profile_state state;
    axis_function state_function;
    uint32_t movement_active; ///< owner.moving while a movement is active
    uint32_t target_reached;  ///< owner.target_reached after a positioning
    bool override_check;      ///< changes of the overrides are checked against the limits
    move_para current;        ///< parameters in force; v_neg is negative
    float current_sw_end_a_pos;
    float current_sw_end_a_neg;
    int32_t move_sw_end_mode;
    position_source target; ///< read in each cycle of a positioning or cyclic movement
    bool target_wraps;      ///< counted from a position, so whole units are compared modulo 2^32
    const float* speed_source;
    float commanded_speed; ///< signed, per cycle
    float commanded_speed_override;
    bool follow;                       ///< the target's speed is fed forward
    uint32_t target_acceleration_hold; ///< cycles in which the target's acceleration counts as 0
    float target_speed;                ///< of the last cycle
    int32_t end_countdown;             ///< cycles that the filters still need at the end
    float max_speed;                   ///< bounds per cycle
    float min_speed;
    float cycle_a1_pos; ///< per cycle squared, with override
    float cycle_a1_neg;
    float cycle_a2_pos;
    float cycle_a2_neg;
    float cycle_sw_end_a_pos;
    float cycle_sw_end_a_neg;

    // Set values
    axis_position internal_target;
    axis_position profile; ///< in front of the filters
    float profile_speed;
    set_value_filters filters;
    axis_position output; ///< the set position
    float output_speed;
    float output_acceleration;

    event_start event;
    cycfct_el modulo_node;
    cycfct_el stop_event_node;
    int32_t stop_event_time; ///< us left
};

} // namespace drive_emulation
