/*
 * Decides in which task class a channel's cyclic data are handled and installs one cyclic function
 * for that class when it is first needed. The choice comes from the deployment or the interface;
 * the installed function then works through whatever its mc_cyc_us_task record holds at that
 * moment. Callers add work by filling in that record, so a class needs a single installation
 * however many users it has.
 */
#include "network/interfaces/task_class_functions.h"

#include "core/runtime/task_installation.h"
#include "core/state/logbook_entries.h"
#include "core/state/network_trace.h"
#include "core/streams/network_cycle.h"
#include "core/xml/counted_text.h"
#include "error_numbers.h"
#include "network/interfaces/extra_emulation_task.h"
#include "publish.h"

#include <algorithm>

namespace nc_manager
{
namespace
{

// The pointer arrives as a copy, so the check and the call see the same function even if another
// is published in between. Null simply means nothing to do.
void run(const mc_cyc_us_task& task, const library_function* function)
{
    if (function && function->call)
        function->call(task.task.task_class, function->argument);
}

/// The class named for the channel's axis or virtual axis, or else for their interface. Returns true when they contradict
/// each other.
bool configured_class(const global_block& manager, const drive_node& node, uint8_t channel, nc_err_rec& error,
                      uint32_t& task_class)
{
    uint32_t axis_class = 0;
    uint32_t virtual_class = 0;
    const bool axis_found = get_NcObj_tc_CycDat_PLCopen(node, axis_of(node, channel), axis_class);
    const bool virtual_found =
        get_NcObj_tc_CycDat_PLCopen(node, virtual_axis_of(node, channel), virtual_class);
    // A named class 0 counts as well, so axis 2 and virtual axis 0 contradict each other.
    if (axis_found && virtual_found && axis_class != virtual_class) {
        error = {0, error::plcopen_task_classes_differ, channel + 1u};
        return true;
    }
    // A class that was not found is still 0 and cannot affect the maximum.
    if (std::max(axis_class, virtual_class) > highest_network_class) {
        error = {0, error::plcopen_task_class_out_of_range, highest_network_class};
        return true;
    }
    if (axis_found)
        task_class = axis_class;
    else if (virtual_found)
        task_class = virtual_class;
    else
        task_class = manager.interfaces.powerlink[node.interface_index].task_class;
    return false;
}

} // namespace

bool get_NcObj_tc_CycDat_PLCopen(const drive_node& node, const nc_object& object, uint32_t& task_class)
{
    // Without a named class, task_class stays untouched; configured_class relies on that for its
    // zeros.
    if (!object.depl_rec || object.depl_rec->cyclic_data_task_class.length == 0)
        return false;
    task_class = nc_text_to_ulong(object.depl_rec->cyclic_data_task_class);
    write_info_net_trace_pardat4B(node, trace_scope::node, object.object_type, object.channel,
                                  trace_info::cyclic_data_class, task_class);
    return true;
}

Failed init_mc_taskclass_function(global_block& manager, drive_node& node, uint8_t channel, nc_err_rec& error,
                                  uint8_t& task_class)
{
    uint32_t wanted = 0;
    task_class = 0;
    if (configured_class(manager, node, channel, error, wanted))
        return true;
    // The result 0 stands for the NC task class, which needs no function of its own here.
    if (wanted == 0 || wanted == manager.nc_task_class)
        return false;
    if (node.virtual_kind == virtual_drive::simulated) {
        error = {0, error::simulation_task_class_differs, wanted};
        return true;
    }
    mc_cyc_us_task& task = task_of_class(manager, wanted);
    if (!task.cyclic_data)
        log_information(log_text("%s: PLCopen_CyclicData activated", task.task.name));
    if (install_mc_taskclass_function(manager, task, error, wanted))
        return true;
    // Set after the installation has succeeded. Until then the cyclic function may already run and
    // finds null, which run() passes over.
    task.cyclic_data = library_cyclic_data(manager);
    task_class = wanted;
    return false;
}

Failed install_mc_taskclass_function(global_block& manager, mc_cyc_us_task& task, nc_err_rec& error,
                                     uint8_t task_class)
{
    tc_entry& entry = manager.task_class[task_class - 1];
    // A cycle time other than 0 marks the class as installed, so repeated calls do nothing.
    // task_class must be at least 1, as the index is one lower.
    if (entry.cycle_us != 0)
        return false;
    uint32_t cycle_us = 0;
    if (const Status status = GetTaskclassCycleTime(task_class, &cycle_us)) {
        error = {0, error::task_class_cycle_unreadable, status};
        return true;
    }
    if (install_in_task_class(manager.functions, task_class, task.task,
                              {mc_cyc_us_task_TK_begin_funct, mc_cyc_us_task_TK_begin, &task})) {
        error = {0, error::plcopen_task_failed, 0};
        return true;
    }
    // Written last: after a failure the entry stays empty and a later call tries again.
    entry = {cycle_us, &task};
    return false;
}

void set_library_function(global_block& manager, mc_cyc_us_task& task, const library_function& function)
{
    // The other classes call the one before at any moment.
    library_function& next = manager.installed_functions[++manager.installations % 2];
    // The two records are used in turn, so the one published last is not overwritten while others
    // may be calling it.
    next = function;
    for (mc_cyc_us_task& each : manager.class_task) {
        // Classes that already have a function move to the new record too; those without one stay
        // without, except the given task.
        if (&each == &task || each.installed != nullptr)
            publish(each.installed, &next);
    }
}

void mc_cyc_us_task_TK_begin_funct(void* argument)
{
    const auto& task = *static_cast<mc_cyc_us_task*>(argument);
    // The emulation encloses the rest of the cycle: its time part runs first, its drives part
    // last.
    if (task.extra_emulation)
        extra_PXC_task_TK_begin_funct(*task.extra_emulation, extra_emulation_time);
    run(task, task.installed);
    if (task.network_cycle)
        NcNetCyc_Global_Funct(*task.network_cycle, task.task.task_class);
    run(task, task.cyclic_data);
    if (task.extra_emulation)
        extra_PXC_task_TK_begin_funct(*task.extra_emulation, extra_emulation_drives);
}

void mc_cyc_us_task_TK_begin(void* argument)
{
    const auto& task = *static_cast<mc_cyc_us_task*>(argument);
    run_every_cycle(task.task, mc_cyc_us_task_TK_begin_funct, argument);
}

} // namespace nc_manager
