#include "controller/quickstop_input.h"

#include "controller/controller.h"
#include "error_numbers.h"
#include "inputs/digital_inputs.h"
#include "state/axis_state.h"

namespace drive_emulation
{

namespace
{

uint32_t quickstop_state(const pxc_axis& axis)
{
    const digital_inputs& inputs = axis.inputs;
    const uint32_t states = inputs.reference_switch | inputs.positive_end | inputs.negative_end |
                            inputs.trigger1 | inputs.trigger2;
    return states & axis.controller.stop.quickstop_input;
}

void quickstop_cyc_fct(pxc_axis& axis, void*)
{
    stop_state& stop = axis.controller.stop;
    const uint32_t now = quickstop_state(axis);
    if (now == stop.quickstop_last)
        return;
    stop.quickstop_last = now;
    if (now != 0) {
        init_emergency_stop(axis, stop.quickstop_ramp, true);
        ctrl_error_set(axis, controller_error::quickstop);
    } else {
        ctrl_error_clr(axis, controller_error::quickstop);
    }
}

/// Without an input, an active quickstop is released at once.
void set_quickstop_input(pxc_axis& axis, uint32_t input)
{
    stop_state& stop = axis.controller.stop;
    stop.quickstop_input = input;
    if (input != 0) {
        enter_cycsysfct(axis, stop.quickstop_node, quickstop_cyc_fct, nullptr);
    } else {
        quickstop_cyc_fct(axis, nullptr);
        delete_cycfct_el(axis, stop.quickstop_node);
    }
}

} // namespace

void init_quickstop_input(pxc_axis& axis) { set_quickstop_input(axis, input_bit::trigger2); }

void pmod_wr_dig_in_quickstop_enable(pxc_axis& axis, const parid_frame* frame)
{
    const uint32_t input = frame->u4();
    const bool one_input_or_none = (input & (input - 1)) == 0 && input <= input_bit::trigger2;
    if (one_input_or_none)
        set_quickstop_input(axis, input);
    else
        write_error_resp(error::value_not_allowed);
}

} // namespace drive_emulation
