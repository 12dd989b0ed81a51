// The task-class functions that modules call.

#include "task_classes.h"

#include "runtime/platform_call.h"
#include "task_classes/cycles.h"

#include <cstring>

using namespace platform;

namespace
{

uint32_t create_dynamic_program(void (*program)(void*), void* argument, uint32_t task_class, const char* name)
{
    // Checked here because the lambda below is never empty, so add_program could not notice a
    // missing function.
    if (!program)
        return 0;
    // The lambda copies only the pointer: what argument points to must live as long as the
    // program. A null name becomes an empty one, as std::string cannot be built from null.
    return task_classes.add_program(
        int(task_class), Stage::dynamic, [=] { program(argument); }, name ? name : "");
}

} // namespace

Status GetTaskclassCycleTime(uint32_t taskClass, uint32_t* usec)
{
    PLATFORM_CALL(GetTaskclassCycleTime);
    // Also turns away numbers outside 1 to 8; usec is then left untouched.
    if (!task_classes.configured(int(taskClass)))
        return status::task_class_not_configured;
    *usec = task_classes.cycle(int(taskClass));
    return status::done;
}

Status GetTaskclassMaxCycleTime(uint32_t taskClass, uint32_t* usec)
{
    PLATFORM_CALL(GetTaskclassMaxCycleTime);
    if (!task_classes.configured(int(taskClass)))
        return status::task_class_not_configured;
    *usec = task_classes.tolerance(int(taskClass));
    return status::done;
}

uint32_t SubscribeTaskclassHxEvent(uint32_t taskClass, uint32_t, uint32_t task, uint32_t mask,
                                   uint32_t* priority)
{
    PLATFORM_CALL(SubscribeTaskclassHxEvent);
    const uint32_t subscription = task_classes.subscribe(int(taskClass), task, mask);
    // Written only on success. For class 1 it is 254 - 4 + 1 = 251, one above the class task's
    // 250.
    if (subscription && priority)
        *priority = TaskClasses::priority_of(int(taskClass)) + 1;
    return subscription;
}

Status UnsubscribeHxEvent(uint32_t subscription)
{
    PLATFORM_CALL(UnsubscribeHxEvent);
    return task_classes.unsubscribe(subscription) ? status::done : status::no_such_object;
}

bool TcIsCyclicContext(uint32_t)
{
    PLATFORM_CALL(TcIsCyclicContext);
    // Outside a running kernel there is no current task to ask, so the answer is false.
    return kernel.running() && kernel.current().in_cycle;
}

uint32_t TcGetCurrentProgramId()
{
    PLATFORM_CALL(TcGetCurrentProgramId);
    return kernel.running() ? kernel.current().program : 0;
}

uint32_t cypGetTcNo(uint32_t programId)
{
    PLATFORM_CALL(cypGetTcNo);
    return uint32_t(task_classes.class_of_program(programId));
}

uint32_t cypCreateDynamicProg(void (*program)(void*), void* argument, uint32_t taskClass, uint32_t)
{
    PLATFORM_CALL(cypCreateDynamicProg);
    return create_dynamic_program(program, argument, taskClass, "");
}

uint32_t cypCreateDynamicProgEx(void (*program)(void*), void* argument, uint32_t taskClass, uint32_t,
                                const char* name)
{
    PLATFORM_CALL(cypCreateDynamicProgEx);
    return create_dynamic_program(program, argument, taskClass, name);
}

Status cypDeleteDynamicProg(uint32_t handle)
{
    PLATFORM_CALL(cypDeleteDynamicProg);
    // Ended programs are not found again, so deleting the same handle twice reports no_such_object
    // the second time.
    return task_classes.end_program(handle) ? status::done : status::no_such_object;
}

const char* TcNo2Name(uint32_t taskClass, char* buffer32)
{
    PLATFORM_CALL(TcNo2Name);
    const char* name = task_classes.name(int(taskClass));
    if (!name)
        return nullptr;
    // The buffer needs at least 10 bytes, nine characters such as "Cyclic #1" and the terminator.
    // Without a buffer the caller gets the constant string itself, which must not be changed.
    return buffer32 ? std::strcpy(buffer32, name) : name;
}

uint32_t TcGetHandle(const char* name)
{
    PLATFORM_CALL(TcGetHandle);
    // The handle is simply the class number. A null name ends the loop at once, and classes that
    // are not configured have no name to match, so both give 0.
    for (int number = 1; name && number <= TaskClasses::highest; ++number)
        if (const char* own = task_classes.name(number); own && std::strcmp(own, name) == 0)
            return uint32_t(number);
    return 0;
}

uint32_t TcInfoGetCyclicPriority(uint32_t handle)
{
    PLATFORM_CALL(TcInfoGetCyclicPriority);
    // Takes the handle as a class number: class 8 gives 254 - 32 = 222, and an unknown one gives
    // 0.
    return task_classes.configured(int(handle)) ? TaskClasses::priority_of(int(handle)) : 0;
}

int32_t TcInfoGetCycleOutputReleaseDisplacement(uint32_t)
{
    PLATFORM_CALL(TcInfoGetCycleOutputReleaseDisplacement);
    return 0;
}
