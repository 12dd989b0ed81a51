// Critical sections and semaphores.

#include "complaints.h"
#include "kernel.h"
#include "platform_call.h"
#include "scheduler.h"

using namespace platform;

namespace
{

struct Semaphore final : KernelObject
{
    static constexpr ObjectKind own_kind = ObjectKind::semaphore;
    Semaphore() : KernelObject(own_kind) {}

    uint32_t count = 0;
    uint32_t maximum = 1;
};

// Makes a free section the task's. Owner, depth and the task's list change together, and leaving
// or deleting takes the list entry out again.
void take(Section& section, Task& task)
{
    section.owner = &task;
    section.depth = 1;
    task.sections.push_back(&section);
}

} // namespace

Status RtkCreateCriticalSection(const char* name, uint32_t* id)
{
    PLATFORM_CALL(RtkCreateCriticalSection);
    return kernel.create<Section>(name, id);
}

Status RtkEnterCriticalSection(uint32_t id)
{
    PLATFORM_CALL(RtkEnterCriticalSection);
    Section* section = kernel.find<Section>(id);
    if (!section)
        return status::no_such_object;
    Task& task = kernel.current();
    // Entering again only counts, and each entry needs its own leave: after two entries the first
    // leave brings depth from 2 to 1 and the section stays taken.
    if (section->owner == &task) {
        ++section->depth;
        return status::done;
    }
    if (section->depth == 0) {
        take(*section, task);
        return status::done;
    }
    return kernel.wait(WaitFor::section, section, never); // whoever leaves hands it over
}

Status RtkLeaveCriticalSection(uint32_t id)
{
    PLATFORM_CALL(RtkLeaveCriticalSection);
    Section* section = kernel.find<Section>(id);
    if (!section)
        return status::no_such_object;
    Task& task = kernel.current();
    if (section->owner != &task) {
        complain("leaves section \"%s\", which it does not own", section->name.c_str());
        return status::wrong_argument;
    }
    if (--section->depth > 0)
        return status::done;
    section->owner = nullptr;
    std::erase(task.sections, section);
    if (section->waiters == 0)
        return status::done;
    // The section passes straight to the most urgent waiter, so no third task can take it in
    // between; the woken task returns from its wait as owner and calls no take of its own.
    Task& next = *kernel.most_urgent_waiter(*section);
    kernel.wake(next, status::done);
    take(*section, next);
    // Both updates follow the change of owner, and only then does give_way let another task run.
    kernel.update_urgency(next);
    kernel.update_urgency(task);
    kernel.give_way();
    return status::done;
}

Status RtkDeleteCriticalSection(uint32_t id)
{
    PLATFORM_CALL(RtkDeleteCriticalSection);
    Section* section = kernel.find<Section>(id);
    if (!section)
        return status::no_such_object;
    Task* owner = section->owner;
    // Must precede the removal, or the owner's list would keep a pointer to a section that is
    // gone.
    if (owner)
        std::erase(owner->sections, section);
    kernel.remove(*section);
    if (owner)
        kernel.update_urgency(*owner);
    kernel.give_way();
    return status::done;
}

Status RtkCreateSemaphoreEx(const char* name, uint32_t count, uint32_t maximum, uint32_t, uint32_t* id)
{
    PLATFORM_CALL(RtkCreateSemaphoreEx);
    // The start count may equal the maximum, say 3 of 3, but not exceed it.
    if (maximum == 0 || count > maximum)
        return status::wrong_argument;
    Semaphore* semaphore = nullptr;
    if (const Status failure = kernel.create<Semaphore>(name, id, &semaphore))
        return failure;
    semaphore->count = count;
    semaphore->maximum = maximum;
    return status::done;
}

Status RtkAcquireSemaphore(uint32_t id, int32_t timeout)
{
    PLATFORM_CALL(RtkAcquireSemaphore);
    Semaphore* semaphore = kernel.find<Semaphore>(id);
    if (!semaphore)
        return status::no_such_object;
    if (semaphore->count > 0) {
        --semaphore->count;
        return status::done;
    }
    // With timeout 0 the call only tries and never waits.
    return timeout == 0 ? status::time_out
                        : kernel.wait(WaitFor::semaphore, semaphore, kernel.deadline(timeout));
}

Status RtkReleaseSemaphore(uint32_t id)
{
    PLATFORM_CALL(RtkReleaseSemaphore);
    Semaphore* semaphore = kernel.find<Semaphore>(id);
    if (!semaphore)
        return status::no_such_object;
    // A waiter gets the unit directly and count stays as it is; raising it as well would let two
    // tasks through for one release.
    if (semaphore->waiters) {
        kernel.wake(*kernel.most_urgent_waiter(*semaphore), status::done);
        kernel.give_way();
    } else if (semaphore->count < semaphore->maximum) {
        // At the maximum this is left out and the call still answers done: with maximum 1, two
        // releases in a row let one task through, not two.
        ++semaphore->count;
    }
    return status::done;
}
