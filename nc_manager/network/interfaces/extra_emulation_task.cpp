/*
 * Ties an emulation instance to the function of its own task class. Installing creates the system
 * time where it is used, then the class function, and links the record into the class last, so a
 * failure on the way leaves the link unset. The begin function then runs the parts that its bits
 * select.
 */
#include "network/interfaces/extra_emulation_task.h"

#include "core/runtime/system_time.h"
#include "core/state/clocks.h"
#include "core/state/logbook_entries.h"
#include "error_numbers.h"
#include "network/interfaces/coupling_copy.h"
#include "network/interfaces/task_class_functions.h"

namespace nc_manager
{

void extra_PXC_task_install(global_block& manager)
{
    nc_extra_pxc_task& extra = manager.extra_emulation;
    const uint8_t task_class = extra.task.task_class;
    if (!manager.network_coupling.no_system_time) {
        if (const Status status = create_system_time(manager, extra.time_stamp, task_class)) {
            ER_write_string(log_number::error_text, 0, platform::severity::information, 0,
                            log_text("plCECreate(%s)=%lu for tc_no=%u", system_time_name,
                                     static_cast<unsigned long>(status), task_class));
            extra.error.number = error::emulation_init_failed;
            return;
        }
    }
    mc_cyc_us_task& class_task = task_of_class(manager, task_class);
    if (install_mc_taskclass_function(manager, class_task, extra.error, task_class))
        return;
    // Reached only after both earlier steps have succeeded.
    class_task.extra_emulation = &extra;
    class_task.cyclic_data = library_cyclic_data(manager);
}

void extra_PXC_task_TK_begin_funct(nc_extra_pxc_task& extra, uint8_t parts)
{
    global_block& manager = *extra.manager;
    const network_coupling_block& coupling = manager.network_coupling;
    if (parts & extra_emulation_time) {
        // Without a system time the stamp comes from cycleTime; otherwise the coupling function is
        // called for it when the mode has the bit for the extra class.
        if (coupling.no_system_time)
            extra.time_stamp = cycleTime(manager.functions);
        else if (coupling.time_stamp_mode & network_coupling_block::stamp_extra_class)
            nw_coupling_timestamp_function(manager, extra.task.task_class, extra.time_stamp);
        if (coupling.extra_copy_mode != 0)
            nw_coupling_copy_function(manager, extra.task.task_class, coupling.extra_copy_mode);
    }
    // With both bits set, the drives run after the time and the couplings.
    if (parts & extra_emulation_drives && extra.emulation->cyclic != nullptr)
        extra.emulation->cyclic();
}

} // namespace nc_manager
