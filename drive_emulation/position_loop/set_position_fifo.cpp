/*
 * Delays set positions with a ring of entries that two taps read at different distances behind the
 * newest one. After a restart each tap first hands out its fill position for as many cycles as its
 * delay, then reads entries written since. Delays must stay below fifo_size.
 */
#include "position_loop/set_position_fifo.h"

namespace drive_emulation
{

namespace
{

void restart(fifo_tap& tap, const axis_position& fill)
{
    tap.missing = tap.delay;
    tap.fill = fill;
}

axis_position read(const set_position_fifo& fifo, fifo_tap& tap)
{
    if (tap.missing > 0) {
        tap.missing--;
        const axis_position position = tap.fill;
        if (fifo.fill_speed != 0)
            advance(tap.fill, fifo.fill_speed);
        return position;
    }
    const int32_t entry = fifo.write - tap.delay;
    return fifo.entries[entry < 0 ? entry + fifo_size : entry];
}

} // namespace

void fill_fifo(set_position_fifo& fifo, const axis_position& position)
{
    fifo.fill_speed = 0;
    restart(fifo.delayed, position);
    restart(fifo.predicted, position);
}

void extrapolate_fifo(set_position_fifo& fifo, const axis_position& input, float speed)
{
    const auto first_fill = [&](const fifo_tap& tap) {
        axis_position position = input;
        // With a delay of 3, a speed of 10 and an input of 100, the tap yields 80, 90 and 100,
        // then the first new entry.
        advance(position, speed * static_cast<float>(1 - tap.delay));
        return position;
    };
    fifo.fill_speed = speed;
    restart(fifo.delayed, first_fill(fifo.delayed));
    restart(fifo.predicted, first_fill(fifo.predicted));
}

delayed_positions pass_through(set_position_fifo& fifo, const axis_position& input)
{
    // Advanced before storing, so a delay of 0 reads the input itself.
    fifo.write = fifo.write + 1 == fifo_size ? 0 : fifo.write + 1;
    fifo.entries[fifo.write] = input;
    return {read(fifo, fifo.delayed), read(fifo, fifo.predicted)};
}

void shift_fifo(set_position_fifo& fifo, const axis_position& delta)
{
    for (axis_position& entry : fifo.entries)
        advance(entry, delta);
    advance(fifo.delayed.fill, delta);
    advance(fifo.predicted.fill, delta);
}

} // namespace drive_emulation
