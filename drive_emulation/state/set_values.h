#pragma once
// The set-value generator of an axis and that of its virtual axis, each with a cam automat.

#include <cstdint>

#include "state/cam_automat.h"
#include "state/parameters.h"
#include "state/profile.h"

namespace drive_emulation
{

/// Ends or redirects a movement some way behind an edge of a digital input.
struct trigger_stop
{
    const uint32_t* stamp; ///< time word of the edge; null = not armed
    uint32_t stamp_seen;
    int32_t distance; ///< from the position at the edge to the new target
};

struct set_value_generator
{
    spf_rec profile;      ///< profile.output is the input set position of the position loop (428, 1049)
    uint32_t cyclic_bits; ///< parameter 179, composed in each cycle

    float in_position_time; ///< s
    int32_t in_position_cycles;
    int32_t in_position_countdown;

    int32_t ignore_limit_switches;
    int32_t trigger_stop_distance;   ///< 417
    int32_t trigger_stop_event;      ///< 418
    int32_t trigger_stop_difference; ///< 1549, old minus new target
    int32_t basis_move_mode;         ///< 419
    trigger_stop armed_trigger;

    float max_stop_acceleration;
    int32_t stop_event_time; ///< us, least time of the bit "stopped by a drive event"
    float stop_jolt_time;

    move_para move_conf[3]; ///< parameter sets 2, 3 and 4
    int32_t move_conf_index;
    int32_t cam_move_conf_index;
    int32_t command_move_conf_index;

    position_source cyclic_set_position; ///< for movements that bypass the profile
    camaut_rec cam;
};

struct virtual_axis
{
    spf_rec profile; ///< profile.limits_apply: the axis has been configured (629)
    float speed;     ///< units/s
    int32_t stop_conf_index;
    uint8_t stop_ramp[4]; ///< stop_ramp::basis or basis_jolt
    camaut_rec cam;
};

} // namespace drive_emulation
