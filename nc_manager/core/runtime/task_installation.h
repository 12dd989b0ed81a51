/// The manager's periodic activities run in step with a task class: as a program of the class where the controller offers
/// that, else as a kernel task that the class wakes.
#pragma once

#include "core/state/manager_records.h"
#include "failed.h"

#include <cstdint>

namespace nc_manager
{

/// Both return true after a failure, with an entry in the logbook.
Failed nc_task_install(uint8_t task_class, nc_task& task, void (*body)(void*), void* parameter);
Failed nc_task_function_install_cyp(const HxFunct& functions, uint8_t task_class, nc_task& task,
                                    void (*function)(void*), void* parameter, uint8_t option);

/// Removes what either of them has installed.
void nc_task_delete(const HxFunct& functions, nc_task& task);

/// One activity in both forms: `function` does the work of one cycle, `body` waits for the cycles.
struct periodic_activity
{
    void (*function)(void*);
    void (*body)(void*);
    void* parameter;
};

/// Installs it in the form that the controller offers. Returns true when it fails.
Failed install_in_task_class(const HxFunct& functions, uint8_t task_class, nc_task& task,
                             const periodic_activity& activity);

/// Waits for the cycles of the task's class and calls the function once in each.
[[noreturn]] void run_every_cycle(const nc_task& task, void (*function)(void*), void* parameter);

/// Gives cycle time and tolerance of a task class. Returns 0, or 32059, 32506, 32507 with an entry in the logbook.
uint16_t nc_get_taskclass_info(uint8_t task_class, uint32_t& cycle_us, uint32_t& tolerance_us);

/// Fills the node's timing values and returns the cycles of 100 ms.
uint16_t init_tk_values(drive_node& node, uint32_t cycle_us);

} // namespace nc_manager
