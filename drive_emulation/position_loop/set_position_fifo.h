#pragma once
// Set positions on their way: the position loop reads them twice, once as late as the actual position comes back
// and once earlier, for the output.

#include <cstdint>

#include "state/position.h"
#include "state/position_loop.h"

namespace drive_emulation
{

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
