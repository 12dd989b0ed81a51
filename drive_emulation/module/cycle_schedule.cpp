// The cycle of the emulation: every axis of every interface runs the same steps, in this order.

#include <algorithm>

#include "channels/frame_exchange.h"
#include "controller/controller.h"
#include "io/interfaces.h"
#include "io/output_stage.h"
#include "module/emulation_start.h"
#include "set_values/set_value_generator.h"
#include "state/axis_state.h"

namespace drive_emulation
{

namespace
{

void cycle(pxc_axis& axis)
{
    pxc_cyc_EncIf(axis, axis.interfaces.encoder[0]);
    pxc_cyc_EncIf(axis, axis.interfaces.encoder[1]);
    ReadInput(axis);
    pxc_cyc_DiDoIf(axis);
    pxc_cyc_TrigIf(axis, 0);
    pxc_cyc_TrigIf(axis, 1);
    pxc_com_cycle_start(axis);
    fctlist_sgen_cycle(axis);
    axis.controller.cycle(axis);
    pxc_cyc_DrvIf(axis);
    ctrl_task_middle(axis);
    pxc_com_cycle_end(axis);
    axis.trace.state_function(axis);
}

/// Reported once in a run; resetting the peak value does not repeat it.
void watch_run_time(uint32_t run_time)
{
    pxc.low_prior_sw0_cycle = static_cast<int32_t>(run_time);
    pxc.low_prior_sw0_max_cycle = std::max(pxc.low_prior_sw0_max_cycle, pxc.low_prior_sw0_cycle);
    if (pxc.low_prior_sw0_max_cycle > static_cast<int32_t>(pxc.tc_cycle_time_us) && !pxc.cycle_time_error) {
        pxc.cycle_time_error = true;
        log_warning(static_cast<uint32_t>(pxc.low_prior_sw0_max_cycle),
                    "Maximum cycle time exceeded - CPU load too high");
    }
}

} // namespace

void pxc_cyclic()
{
    const uint32_t start = pxc.time_stamp();
    pxc.sys_time = pxc.pctrl_sys_time = *pxc.time_source;
    pxc.sync0_time_us += pxc.tc_cycle_time_us;
    for (uint32_t g = 0; g < pxc.group_count; g++)
        for (uint32_t k = 0; k < pxc.groups[g].axis_count; k++)
            cycle(pxc.groups[g].axes[k]);
    watch_run_time(pxc.time_stamp() - start);
}

} // namespace drive_emulation
