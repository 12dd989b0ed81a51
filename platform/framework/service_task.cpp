#include "framework/service_task.h"

#include "runtime/scheduler.h"

namespace platform
{

bool ServiceTask::wake()
{
    const NoTaskSwitch no_task_switch;
    Task* task = kernel.find_task(id_);
    if (!task) {
        idle_ = false;
        return kernel.create_task(name_, priority_, false, run, this, &id_) == status::done;
    }
    if (std::exchange(idle_, false)) {
        kernel.wake(*task, status::done);
        kernel.give_way();
    }
    return true;
}

void ServiceTask::end()
{
    if (Task* task = kernel.find_task(std::exchange(id_, 0)))
        kernel.delete_task(*task);
}

void ServiceTask::run(void* self)
{
    auto& task = *static_cast<ServiceTask*>(self);
    for (;;) {
        while (task.step_()) {}
        task.idle_ = true;
        kernel.wait(WaitFor::event, nullptr, never);
    }
}

} // namespace platform
