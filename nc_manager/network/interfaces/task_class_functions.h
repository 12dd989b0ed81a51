/// What the manager runs in a task class other than its own: the motion library's cyclic data, the second instance of the
/// drive emulation and the network cycle. One function for each task class, installed when it is first needed.
#pragma once

#include "core/state/manager_records.h"
#include "failed.h"

#include <cstdint>

namespace nc_manager
{

/// What belongs to the network is done in the fast task classes only.
inline constexpr uint8_t highest_network_class = 3;

/// Installs the function of a task class. Returns true when it fails.
Failed install_mc_taskclass_function(global_block& manager, mc_cyc_us_task& task, nc_err_rec& error,
                                     uint8_t task_class);

inline mc_cyc_us_task& task_of_class(global_block& manager, uint8_t task_class)
{
    return manager.class_task[task_class - 1];
}

/// Gives the task class in which the library handles the cyclic data of a channel: 0 = the NC task class, else its function
/// is installed. Returns true when it fails.
Failed init_mc_taskclass_function(global_block& manager, drive_node& node, uint8_t channel, nc_err_rec& error,
                                  uint8_t& task_class);

/// Gives the task class that the deployment of an object names. Returns false when there is none.
bool get_NcObj_tc_CycDat_PLCopen(const drive_node& node, const nc_object& object, uint32_t& task_class);

/// Has a task class call a function of the library, together with all others in which the library has installed one.
void set_library_function(global_block& manager, mc_cyc_us_task& task, const library_function& function);

/// Runs one cycle of the task class.
void mc_cyc_us_task_TK_begin_funct(void* task);

/// Body of a kernel task that runs the function in each cycle.
void mc_cyc_us_task_TK_begin(void* task);

} // namespace nc_manager
