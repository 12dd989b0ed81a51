#pragma once
// Homing gives the axis its position: directly, at a switch, at the encoder's reference pulse, at a block or
// from an absolute encoder.

#include <cstdint>
#include <span>

#include "parameters/cyclic_function_list.h"
#include "parameters/parameter_table.h"
#include "position.h"

namespace drive_emulation
{

struct homing_state
{
    float reference_pulse_distance; ///< encoder revolutions
    int32_t reference_position;
    float switch_speed;
    float trigger_speed;
    float acceleration;
    int32_t mode;
    int32_t mode_bits;
    float blocking_distance; ///< encoder revolutions
    float block_lag_error;
    float stop_lag_error;
    int16_t phase;
    bool moves; ///< the controller is on, homing moves the axis
    float speed;
    uint32_t switches_seen;
    uint32_t watched_switches;
    bool watch_pulse;
    bool done;
    int8_t edge_side;
    int8_t direction;
    bool position_pending;
    bool speed_lowered;
    bool positive_end_is_reference;
    bool negative_end_is_reference;
    axis_position latched;
    axis_position correction;
    cycfct_el node;
    float saved_lag_error_stop;
    float saved_speed_error_stop;
};

/// A homing movement has come to its end.
void exec_v_move_ack(pxc_axis& axis);
/// Ends homing when it is active.
void stop_refp(pxc_axis& axis);

std::span<const parameter_binding> homing_parameters();

} // namespace drive_emulation
