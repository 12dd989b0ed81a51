#include "step_trace.h"

#include "scheduler.h"

namespace platform
{
namespace
{

constexpr uint32_t most_urgent = 255;

uint32_t steps_left = 0; ///< 0 = nobody comes in
const std::function<void()>* urgent_task = nullptr;
uint32_t urgent_id = 0;

void run_urgent_task(void*) { (*urgent_task)(); }

} // namespace

void interrupt_at_step(uint32_t step, const std::function<void()>& urgent)
{
    urgent_task = &urgent;
    steps_left = step;
}

bool end_interruption()
{
    const bool reached = std::exchange(steps_left, 0) == 0;
    while (kernel.find_task(urgent_id))
        kernel.wait(WaitFor::turn, nullptr, never);
    return reached;
}

} // namespace platform

/// Called by the compiler's code at every basic block of such a module.
extern "C" void __sanitizer_cov_trace_pc()
{
    using namespace platform;
    if (steps_left && --steps_left == 0)
        kernel.create_task("urgent task", most_urgent, false, run_urgent_task, nullptr, &urgent_id);
}
