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
/// Waits until the urgent task has ended; false when the step was not reached.
bool end_interruption();

} // namespace platform
