/// Lets a more urgent task come in at any step of another one, in modules as they are shipped. Priorities and the virtual
/// clock alone only change tasks inside platform calls; this shows what pre-emption does anywhere else.
///
/// A step is an instruction that touches memory other than the task's own stack. The build lists them beside the module
/// (`memory_steps.py`), and a breakpoint stops the task there. So nothing is compiled for the sweeps, and they also meet what
/// the optimiser has moved. For x86.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <vector>

namespace sweep
{

/// The steps of one task in some modules. The program itself can be one of them.
class Steps
{
public:
    /// `modules` has any address of each.
    Steps(std::string task, const std::vector<const void*>& modules);

    /// Runs `call` again and again, each time with `urgent_task` coming in at another of the steps that the first run has
    /// passed, or after the call when it does not come by. Of a loop, the first round counts. Ends with the first failure;
    /// returns the number of steps.
    int interrupt(const std::function<void()>& prepare, const std::function<void()>& call,
                  const std::function<void()>& urgent_task, const std::function<void()>& check);

private:
    void add_steps_of(const void* module);
    void at_each_step(std::function<void(uint8_t* step)> action);
    std::vector<uint8_t*> passed_by(const std::function<void()>& call);
    void interrupt_at(uint8_t* step, const std::function<void()>& call,
                      const std::function<void()>& urgent_task);

    const std::string task_;
    std::map<uint8_t*, uint8_t> code_; ///< the first byte of each step
};

} // namespace sweep
