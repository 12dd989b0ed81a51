#pragma once
// Set positions on their way: the position loop reads them twice, once as late as the actual position comes back
// and once earlier, for the output.

#include <cstdint>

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

struct delayed_positions
{
    axis_position delayed;
    axis_position predicted;
};

/// Empties the FIFO; all positions on their way are this one.
void fill_fifo(set_position_fifo& fifo, const axis_position& position);
/// Empties the FIFO after a change of the delays; the positions on their way lie on a movement with this speed.
void extrapolate_fifo(set_position_fifo& fifo, const axis_position& input, float speed);
/// Runs one cycle: takes the newest position and returns the delayed ones.
delayed_positions pass_through(set_position_fifo& fifo, const axis_position& input);
/// Moves all positions on their way, when the axis has been given another position.
void shift_fifo(set_position_fifo& fifo, const axis_position& delta);

} // namespace drive_emulation
