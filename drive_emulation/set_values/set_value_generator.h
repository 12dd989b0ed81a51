#pragma once
// The set-value generator of an axis: a small state machine that produces the set position which the
// position loop follows.

#include <cstdint>
#include <span>

#include "parameters/parameter_table.h"
#include "set_values/profile_generator.h"

namespace drive_emulation
{

using axis_function = void (*)(pxc_axis& axis);

struct set_value_generator
{
    spf_rec profile;  ///< profile.output is the input set position of the position loop (428, 1049)
    uint16_t command; ///< parameter number of the running command
    uint32_t in_position_cycles;
    float in_position_time; ///< s
    uint32_t cyclic_bits;   ///< parameter 179, composed in each cycle
    int32_t trigger_stop_distance;
    int32_t trigger_stop_difference;
    int32_t trigger_stop_event;
    int32_t basis_move_mode;
    int32_t ignore_limit_switches;
    uint32_t target_reached; ///< 0 or 1024
    float sw_end_a_pos;      ///< decelerations of basis movements towards the software ends
    float sw_end_a_neg;
    float max_stop_acceleration;
    int32_t move_conf_index; ///< 2 to 4: which set the parameters 911 to 916 write
    int32_t cam_move_conf_index;
    int32_t command_move_conf_index;
    int32_t stop_event_time; ///< us, least time of the bit "stopped by a drive event"
    float stop_jolt_time;
    int32_t in_position_countdown;
    int32_t latched_distance;
    const uint32_t* trigger_stamp;
    uint32_t trigger_stamp_seen;
    axis_function state_function;
    axis_function cam_cycle;
    move_para move_conf[3]; ///< sets 2, 3 and 4
    const move_para* cam_parameters;
    move_para* command_parameters;
    bool override_check;
    const int32_t* pctrl_set_units; ///< cyclic set position of the position controller
    const float* pctrl_set_fraction;
};

void init_sgen_first(pxc_axis& axis);
/// Step 5 of an axis's cycle: cyclic functions, virtual axis, cam automat, generator.
void fctlist_sgen_cycle(pxc_axis& axis);
/// Ends every movement of the generator at once.
void stop_sgen_movement(pxc_axis& axis);
/// Composes parameter 179.
void update_status_cyclic_bits(pxc_axis& axis);

/// Checks answer true when refused; the response error is written.
bool check_wr_move_active(pxc_axis& axis);         ///< 1005 while a movement is active
bool check_move_active(const pxc_axis& axis);      ///< the same without a response
bool sgen_check_controller_cmd_on(pxc_axis& axis); ///< before the controller is switched on
/// Stops the axis with an error when a limit switch closes in the direction of movement; true = stopped.
bool cyclic_check_limit_switch(pxc_axis& axis);
/// Deceleration per cycle squared of a stop, raised when a software end is near.
float check_increase_b_sw_end(pxc_axis& axis, spf_rec& record, float deceleration, float time);
/// Raises the status bit "stopped by a drive event" for its least time.
void init_abort_drive_event_bit(pxc_axis& axis, spf_rec& record);
void sgen_reset_modulo_offset(pxc_axis& axis);
/// Homing movement: direction 1 or -1, 0 = stop.
void refp_v_move_rqst(pxc_axis& axis, int32_t direction, float speed, float acceleration);

std::span<const parameter_binding> set_value_parameters();

} // namespace drive_emulation
