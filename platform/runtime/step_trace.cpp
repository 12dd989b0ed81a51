#include "step_trace.h"

#include "scheduler.h"

#include <map>

namespace platform
{
namespace
{

constexpr uint32_t most_urgent = 255;

uint32_t steps_left = 0; ///< 0 = nobody comes in
const std::function<void()>* urgent_task = nullptr;
uint32_t urgent_id = 0;
uint32_t most_visits = 0;
/// By address and depth of the stack, which tells most callers of a function apart.
std::map<std::pair<const void*, const void*>, uint32_t> visits_so_far;

void run_urgent_task(void*) { (*urgent_task)(); }

bool is_step(const void* code, const void* frame)
{
    return most_visits == 0 || ++visits_so_far[{code, frame}] <= most_visits;
}

} // namespace

void interrupt_at_step(uint32_t step, const std::function<void()>& urgent)
{
    urgent_task = &urgent;
    steps_left = step;
    visits_so_far.clear();
}

void limit_steps_of_loops(uint32_t visits) { most_visits = visits; }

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
    if (steps_left && is_step(__builtin_return_address(0), __builtin_frame_address(0)) && --steps_left == 0)
        kernel.create_task("urgent task", most_urgent, false, run_urgent_task, nullptr, &urgent_id);
}
