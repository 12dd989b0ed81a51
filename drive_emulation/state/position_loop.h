#pragma once
// The position loop of an axis.

#include <cstdint>

#include "state/parameters.h"
#include "state/position.h"

namespace drive_emulation
{

/// Most cycles between the set position and its comparison with the actual position.
inline constexpr int32_t max_delay_cycles = 150;

inline constexpr int32_t fifo_size = max_delay_cycles + 1;

/// One reading point. Until the FIFO holds enough positions they are extrapolated.
struct fifo_tap
{
    int32_t delay;   ///< cycles
    int32_t missing; ///< cycles that still give the fill value
    axis_position fill;
};

struct set_position_fifo
{
    axis_position entries[fifo_size];
    int32_t write;
    fifo_tap delayed;   ///< set position, compared with the actual position
    fifo_tap predicted; ///< goes to the output, delayed less by the prediction
    float fill_speed;   ///< per cycle
};

struct position_loop
{
    axis_position set_position;    ///< 113, 1716
    float set_speed;               ///< 114, units/s
    axis_position actual_position; ///< 111, 130
    float actual_speed;            ///< 92, units/s
    float lag_error;               ///< 112
    position_source actual_source;
    int32_t homing_offset;  ///< 172: whole units of the encoder's offset
    uint32_t actual_par_id; ///< 230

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

} // namespace drive_emulation
