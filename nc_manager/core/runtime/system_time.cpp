/*
 * Has the driver create the data point for the cycle time, and notes in the network coupling block
 * which times the controller cannot supply. The query for the task class comes first and serves as
 * a probe.
 */
#include "core/runtime/system_time.h"

#include "core/state/logbook_entries.h"

namespace nc_manager
{

Status create_system_time(const global_block& manager, uint32_t& word, uint8_t task_class)
{
    uint32_t handle = 0;
    return manager.powerlink.plCECreate(system_time_name, &word, task_class, &handle);
}

void nwc_init_global_timing_conditions(global_block& manager)
{
    network_coupling_block& coupling = manager.network_coupling;
    TaskClassTiming timing{.task_class = manager.nc_task_class};
    const Status timing_status = manager.powerlink.plAction(
        0, platform::pl_action::get_task_class_information, &timing, sizeof timing);
    // Only this status ends the set-up early; after any other one the data point is still tried.
    if (timing_status == platform::status::not_implemented) {
        coupling.no_network_time = 1;
        coupling.no_system_time = 1;
        return;
    }
    const Status status = create_system_time(manager, manager.nc_time_stamp, manager.nc_task_class);
    if (status == 0)
        return;
    coupling.no_system_time = 1;
    // Outside simulation the flag alone records the failure.
    if (manager.simulation_target)
        log_information(log_text("plCECreate(%s)=%lu", system_time_name, static_cast<unsigned long>(status)));
}

} // namespace nc_manager
