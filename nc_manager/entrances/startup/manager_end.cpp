#include "core/runtime/manager_chain.h"
#include "core/runtime/task_installation.h"
#include "entrances/startup/manager_start.h"

namespace nc_manager
{

void end_manager()
{
    nc_list_ele* element = nullptr;
    nc_list_ele* previous = nullptr;
    get_p_nc_list_ele(element, previous);
    // A second phase that failed has taken the address out of the element, but its tasks may run.
    if (element == nullptr || the_manager == nullptr)
        return;
    global_block& manager = *the_manager;
    const HxFunct& functions = manager.functions;
    for (nc_task* task : {&manager.link_task, &manager.cyclic_task, &manager.idle_task})
        nc_task_delete(functions, *task);
    if (manager.network_cycle.subscription != 0) {
        functions.siosUnsubscribeNotification(manager.network_cycle.subscription);
        manager.network_cycle.subscription = 0;
    }
    nc_task_delete(functions, manager.network_cycle_task);
    for (mc_cyc_us_task& task : manager.class_task)
        nc_task_delete(functions, task.task);
    nc_task_delete(functions, manager.diagnostics.task);
    if (manager.diagnostics.exit_function != nullptr)
        manager.diagnostics.exit_function(manager.diagnostics.exit_argument);
    nc_task_delete(functions, manager.cam_task);
    nc_task_delete(functions, manager.extra_emulation.task);
    reset_nc_list_ele();
    element->kind = nc_list_kind::none;
}

} // namespace nc_manager
