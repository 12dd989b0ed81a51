/*
 * Runs periodic work in a task class, either as a dynamic cyclic program or as a kernel task that
 * an event wakes. install_in_task_class() chooses between them, run_every_cycle() waits for the
 * event that nc_task_install() subscribes to, and nc_task_delete() undoes either kind by what is
 * stored in nc_task. Two further functions read the times of a task class and derive a cycle count
 * from them.
 */
#include "core/runtime/task_installation.h"

#include "core/state/logbook_entries.h"
#include "error_numbers.h"
#include "kernel.h"

namespace nc_manager
{
namespace
{

constexpr uint32_t first_priority = 2; ///< until the class has told its own
constexpr uint32_t stack_size = 8192;
constexpr uint32_t cycle_event = 1;
constexpr uint8_t last_task_class = 4;

Failed refuse(const char* text, uint32_t info = 0)
{
    log_error(text, info);
    return true;
}

} // namespace

Failed nc_task_install(uint8_t task_class, nc_task& task, void (*body)(void*), void* parameter)
{
    uint32_t found = 0;
    // Status 0 means that the name is already taken, so here a failed look-up is the good case.
    if (RtkGetIdent(task.name, &found) == 0)
        return refuse("NC Task already exists");
    // The task needs a provisional priority: the real one comes from the subscription, which in
    // turn needs the task's identifier.
    if (const Status status =
            RtkCreateTask(task.name, first_priority, stack_size, stack_size, 0, body, parameter, &task.task))
        return refuse("Create NC Task (see info)", status);
    task.task_class = task_class;
    uint32_t priority = 0;
    task.subscription = SubscribeTaskclassHxEvent(task_class, 1, task.task, cycle_event, &priority);
    // From here on a failure leaves the task in place with its identifier in `task`, where
    // nc_task_delete() finds it.
    if (task.subscription == 0)
        return refuse("Subscribe NC Task");
    if (const Status status = RtkSetTaskPriority(task.task, priority))
        return refuse("Priority NC Task (see info)", status);
    return false;
}

Failed nc_task_function_install_cyp(const HxFunct& functions, uint8_t task_class, nc_task& task,
                                    void (*function)(void*), void* parameter, uint8_t option)
{
    const uint32_t handle =
        functions.cypCreateDynamicProgEx
            ? functions.cypCreateDynamicProgEx(function, parameter, task_class, option, task.name)
            : functions.cypCreateDynamicProg(function, parameter, task_class, option);
    if (handle == 0) {
        log_error(log_text("Too few cyclic objects configured or task class 'Cyclic #%u' not configured",
                           task_class));
        return refuse(log_text("%s: installation: cypCreateDynamicProg() failed", task.name));
    }
    task.task_class = task_class;
    // The field holds the program's handle here, not an event subscription; `is_program` tells
    // nc_task_delete() which of the two it is.
    task.subscription = handle;
    task.is_program = 1;
    // The older call takes no name, so this entry ties the task's name to the handle: 0x1a2b
    // appears as Cyclic_00001a2b.
    if (!functions.cypCreateDynamicProgEx)
        log_information(log_text("NC task \"%s\" created (Cyclic_%.8lx in task class 'Cyclic #%u')",
                                 task.name, static_cast<unsigned long>(handle), task_class));
    return false;
}

void nc_task_delete(const HxFunct& functions, nc_task& task)
{
    if (task.is_program) {
        functions.cypDeleteDynamicProg(task.subscription);
    } else {
        // The subscription goes first, so that no event is sent to a task that is already deleted.
        if (task.subscription != 0)
            UnsubscribeHxEvent(task.subscription);
        if (task.task != 0)
            RtkDeleteTask(task.task);
    }
    // With all three cleared, a second call does nothing.
    task.is_program = 0;
    task.subscription = 0;
    task.task = 0;
}

Failed install_in_task_class(const HxFunct& functions, uint8_t task_class, nc_task& task,
                             const periodic_activity& activity)
{
    if (functions.dynamic_programs)
        return nc_task_function_install_cyp(functions, task_class, task, activity.function,
                                            activity.parameter, 0);
    // nc_task_install() has logged the cause without a name; the entry below adds which task it
    // was.
    if (!nc_task_install(task_class, task, activity.body, activity.parameter))
        return false;
    return refuse(log_text("%s: Installation", task.name));
}

void run_every_cycle(const nc_task& task, void (*function)(void*), void* parameter)
{
    for (;;) {
        uint32_t event = 0;
        // When the wait fails, the work is skipped and the loop waits again. It never returns, so
        // the task ends only by being deleted.
        if (RtkReceiveTaskEvent(task.task, cycle_event, 0, -1, &event) == 0)
            function(parameter);
    }
}

uint16_t nc_get_taskclass_info(uint8_t task_class, uint32_t& cycle_us, uint32_t& tolerance_us)
{
    if (task_class > last_task_class) {
        log_error(log_text("Invalid task class number: %u", task_class));
        return error::task_class_number_invalid;
    }
    const Status cycle_status = GetTaskclassCycleTime(task_class, &cycle_us);
    // A cycle of 0 is refused even with a good status, because init_tk_values() divides by it.
    if (cycle_status != 0 || cycle_us == 0) {
        log_error(log_text("GetTaskclassCycleTime(%u)", task_class), cycle_status);
        return error::task_class_cycle_unreadable;
    }
    if (const Status status = GetTaskclassMaxCycleTime(task_class, &tolerance_us)) {
        log_error(log_text("GetTaskclassMaxCycleTime(%u)", task_class), status);
        return error::task_class_tolerance_unreadable;
    }
    return 0;
}

uint16_t init_tk_values(drive_node& node, uint32_t cycle_us)
{
    node.cycle_us = cycle_us;
    // The extra cycle makes the count span more than 100 ms: 3000 us gives 33 + 1 = 34 cycles, or
    // 102 ms. `cycle_us` must not be 0, and from 2 us upwards the count fits into 16 bits.
    node.cycles_per_100ms = static_cast<uint16_t>(100000 / cycle_us + 1);
    return node.cycles_per_100ms;
}

} // namespace nc_manager
