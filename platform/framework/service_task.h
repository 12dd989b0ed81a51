/// A task of the framework that sleeps until there is something to do. It is made when it is first needed, runs below
/// the cyclic tasks and ends with the controller.
#pragma once

#include <cstdint>
#include <functional>

namespace platform
{

class ServiceTask
{
public:
    /// `step` does one piece of work and returns false when there was none.
    ServiceTask(const char* name, uint32_t priority, std::function<bool()> step)
        : name_(name), priority_(priority), step_(std::move(step))
    {}

    /// The task never begins inside this call. Returns false when there is no task to be had.
    bool wake();
    /// Ends the task wherever it is; the next `wake` makes a new one.
    void end();
    /// For a new controller, which doesn't know the task.
    void forget() { id_ = 0; }

private:
    static void run(void* self);

    const char* name_;
    uint32_t priority_;
    std::function<bool()> step_;
    uint32_t id_ = 0;
    bool idle_ = false;
};

} // namespace platform
