#pragma once
// The position loop: compares the delayed set position with the actual position and outputs a set position
// that is less delayed, so that the prediction makes up for the way through the I/O modules.

#include <cstdint>
#include <span>

#include "parameters/parameter_sources.h"
#include "parameters/parameter_table.h"
#include "position_loop/set_position_fifo.h"
#include "state/position.h"

namespace drive_emulation
{

struct encod_rec;

struct position_loop
{
    axis_position set_position;    ///< 113, 1716
    float set_speed;               ///< 114, units/s
    axis_position actual_position; ///< 111, 130
    float actual_speed;            ///< 92, units/s
    float lag_error;               ///< 112
    position_source actual_source;
    int32_t homing_offset;    ///< 172: whole units of the encoder's offset
    uint32_t actual_par_id;   ///< 230
    encod_rec* encoder;       ///< of the position loop
    encod_rec* speed_encoder; ///< motor encoder

    float lag_error_stop;    ///< 98
    float lag_error_warning; ///< 99
    float kv;                ///< 100
    float tn;                ///< 101, s
    float t_predict;         ///< 102, s
    float t_total;           ///< 103, s
    float p_max;             ///< 104
    float i_max;             ///< 105
    float integral;
    float integral_factor;
    float feed_forward_factor;
    float feed_forward_speed;
    set_position_fifo fifo;

    uint32_t position_data_index; ///< 1219
    uint32_t position_data[8];    ///< 999
};

void init_lreg_first(pxc_axis& axis);
/// Runs one cycle of the closed loop.
void lreg_cycle_loop_active(pxc_axis& axis);
/// Lets the axis stand where it is: set position, input set position and output follow the actual position.
void copy_act_to_set(pxc_axis& axis);
/// All set positions, those on their way included, take the actual position; the controller starts anew.
void take_actual_position(pxc_axis& axis);

/// Moves the encoder's position and all set positions alike, for homing and position shifts.
void lreg_delta_position(pxc_axis& axis, const axis_position& delta);
void lreg_init_abs_pos_offs(pxc_axis& axis, const axis_position& offset, bool into_window);

bool check_ctrl_on(const pxc_axis& axis);
/// The emulated drive cannot force a lag error: both answer 1002.
void force_lag_error();
void release_lag_error();

std::span<const parameter_binding> position_loop_parameters();

} // namespace drive_emulation
