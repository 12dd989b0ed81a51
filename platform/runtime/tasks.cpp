// Tasks, their sleep and their events.

#include "complaints.h"
#include "kernel.h"
#include "platform_call.h"
#include "scheduler.h"

using namespace platform;

namespace
{

/// Id 0 names the caller where the kernel allows it.
Task* caller_or(uint32_t id)
{
    // Without a running kernel, id 0 goes to `find`, which returns nullptr, so the callers answer
    // `no_such_object`.
    return id == 0 && kernel.running() ? &kernel.current() : kernel.find<Task>(id);
}

} // namespace

Status RtkCreateTask(const char* name, uint32_t priority, uint32_t, uint32_t, uint32_t mode,
                     void (*body)(void*), void* argument, uint32_t* id)
{
    PLATFORM_CALL(RtkCreateTask);
    // Only mode 1 creates the task suspended; any other value lets it be ready at once.
    return kernel.create_task(name, priority, mode == 1, body, argument, id);
}

Status RtkDeleteTask(uint32_t id)
{
    PLATFORM_CALL(RtkDeleteTask);
    Task* task = caller_or(id);
    if (!task)
        return status::no_such_object;
    kernel.delete_task(*task);
    return status::done;
}

Status RtkSuspendTask(uint32_t id)
{
    PLATFORM_CALL(RtkSuspendTask);
    Task* task = caller_or(id);
    if (!task)
        return status::no_such_object;
    task->suspended = true;
    // The flag alone switches nothing; this call lets the kernel choose again.
    kernel.give_way();
    return status::done;
}

Status RtkResumeTask(uint32_t id)
{
    PLATFORM_CALL(RtkResumeTask);
    // Id 0 does not mean the caller here and is answered with `no_such_object`.
    Task* task = kernel.find<Task>(id);
    if (!task)
        return status::no_such_object;
    // A flag, not a count: one resume undoes any number of suspends. What the task waits for is
    // untouched, so it may still have to wait.
    task->suspended = false;
    kernel.give_way();
    return status::done;
}

Status RtkSetTaskPriority(uint32_t id, uint32_t priority)
{
    PLATFORM_CALL(RtkSetTaskPriority);
    Task* task = caller_or(id);
    if (!task)
        return status::no_such_object;
    kernel.set_priority(*task, priority);
    return status::done;
}

Status RtkGetIdent(const char* name, uint32_t* id)
{
    PLATFORM_CALL(RtkGetIdent);
    if (!name || !*name || !id)
        return status::wrong_argument;
    // All kinds of objects share the names, so the id may belong to something other than a task.
    const KernelObject* object = kernel.find_by_name(name);
    if (!object)
        return status::no_such_object;
    *id = object->id;
    return status::done;
}

Status RtkReceiveTaskEvent(uint32_t id, uint32_t mask, uint32_t, int32_t timeout, uint32_t* got)
{
    PLATFORM_CALL(RtkReceiveTaskEvent);
    if (!kernel.running())
        return status::no_such_object;
    Task& task = kernel.current();
    // A task can only receive its own events and must give its real id, not 0.
    if (id != task.id || !got)
        return status::wrong_argument;
    // Asking for a cycle event again ends the running cycle, even if the event is already set. It
    // has to come before the wait, as the clock stands still during a cycle.
    if (mask & task.cycle_events)
        kernel.end_cycle(task);
    // One event of the mask is enough to go on.
    if (!(task.events & mask)) {
        if (timeout == 0)
            return status::time_out;
        task.awaited_events = mask;
        const Status result = kernel.wait(WaitFor::event, nullptr, kernel.deadline(timeout));
        // Cleared after a time-out too, so that no later event is taken for an awaited one.
        task.awaited_events = 0;
        if (result)
            return result;
    }
    *got = task.events & mask;
    // Events outside the mask stay for later: with events 0x5 and mask 0x6 the caller gets 0x4,
    // and 0x1 remains.
    task.events &= ~mask;
    if (*got & task.cycle_events)
        kernel.begin_cycle(task);
    return status::done;
}

Status RtkSleepTaskUsec(uint32_t usec)
{
    PLATFORM_CALL(RtkSleepTaskUsec);
    if (!kernel.running())
        return status::no_such_object;
    // A sleep of 0 has no wake time; it ends by the task's turn, not by the clock.
    return usec ? kernel.wait(WaitFor::time, nullptr, kernel.now() + usec)
                : kernel.wait(WaitFor::turn, nullptr, never);
}
