/// Lets a task come in between two steps of another one. Steps are the basic blocks of a module that was built with
/// -fsanitize-coverage=trace-pc. Priorities and the virtual clock alone only change tasks inside platform calls; this
/// shows what pre-emption does anywhere else.
#pragma once

#include <cstdint>
#include <functional>

namespace platform
{

/// At the given step from now on, `urgent` runs as the most urgent task, until it ends or waits.
void interrupt_at_step(uint32_t step, const std::function<void()>& urgent);
/// From now on a basic block is a step only the first `visits` times that a call comes by, so that long loops cost few
/// steps. 0 = every time.
void limit_steps_of_loops(uint32_t visits);
/// Waits until the urgent task has ended; false when the step was not reached.
bool end_interruption();

} // namespace platform
