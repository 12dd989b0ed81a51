// Commands that stop the axis, and how each kind of stop decelerates.

#include <cmath>

#include "brake/holding_brake.h"
#include "controller/quickstop_input.h"
#include "controller/stops.h"
#include "error_numbers.h"
#include "movements/movement_limits.h"
#include "parameter_ids.h"
#include "parameters/error_fifo.h"
#include "state/axis_state.h"

namespace drive_emulation
{

namespace
{

void refuse_value() { write_error_resp(error::value_not_allowed); }

// --- Commands ---

void lreg_wr_cmd_quickstop(pxc_axis& axis, const parid_frame*)
{
    init_emergency_stop(axis, stop_ramp::limit, true, stop_cause::command);
}

void lreg_wr_cmd_movement_stop(pxc_axis& axis, const parid_frame* frame)
{
    stop_state& stop = axis.controller.stop;
    const uint32_t index = frame->u4();
    if (index >= std::size(stop.configurations)) {
        refuse_value();
        return;
    }
    stop.command_index = index;
    const stop_configuration& configuration = stop.configurations[index];
    init_emergency_stop(axis, configuration.ramp, !configuration.controller_stays_on, stop_cause::command);
}

/// A stop must not fail because of its deceleration: what cannot be used takes the limit value.
void lreg_wr_cmd_move_stop_a2(pxc_axis& axis, const parid_frame* frame)
{
    if (axis.controller.phase == controller_phase::stopping)
        return;
    spf_rec& profile = axis.generator.profile;
    const float deceleration = std::isfinite(frame->r4()) ? frame->r4() : 0;
    axis.controller.stop.given_deceleration =
        check_increase_b_sw_end(profile, deceleration, profile.jolt_time / 2);
    init_emergency_stop(axis, stop_ramp::given, false, stop_cause::command);
}

/// Does what a drive error would do.
void lreg_wr_cmd_error(pxc_axis& axis, const parid_frame* frame)
{
    const uint32_t reaction = frame->u4();
    switch (reaction) {
    case 0: write_error_fifo(axis, error::warning_by_command); return;
    case 1: break;
    case 2: init_emergency_stop(axis, stop_ramp::limit, false); break;
    case 3: init_emergency_stop(axis, stop_ramp::limit, true); break;
    case 4: init_emergency_ramp(axis, stop_ramp::limit); break;
    case 5:
        if (brake_is_configured(axis)) {
            write_error_resp(error::not_with_holding_brake);
            return;
        }
        init_emergency_ramp(axis, stop_ramp::power_off);
        break;
    default: refuse_value(); return;
    }
    write_error_fifo_ui4(axis, error::error_by_command, reaction);
}

// --- Configuration ---

void lreg_wr_stop_conf_index(pxc_axis& axis, const parid_frame* frame)
{
    stop_state& stop = axis.controller.stop;
    if (frame->u4() >= std::size(stop.configurations)) {
        refuse_value();
        return;
    }
    stop.edited = frame->u4();
    stop.shown = stop.configurations[stop.edited];
}

void lreg_wr_stop_conf_decel_ramp(pxc_axis& axis, const parid_frame* frame)
{
    stop_state& stop = axis.controller.stop;
    switch (frame->u4()) {
    case stop_ramp::basis:
    case stop_ramp::basis_jolt:
    case stop_ramp::limit:
    case stop_ramp::limit_jolt: stop.shown.ramp = stop.configurations[stop.edited].ramp = frame->u4(); return;
    default: refuse_value();
    }
}

void lreg_wr_stop_conf_ctrl_state(pxc_axis& axis, const parid_frame* frame)
{
    stop_state& stop = axis.controller.stop;
    if (frame->u4() > 1)
        refuse_value();
    else
        stop.shown.controller_stays_on = stop.configurations[stop.edited].controller_stays_on = frame->u4();
}

void lreg_wr_stop_err_decel_ramp(pxc_axis& axis, const parid_frame* frame)
{
    const uint32_t ramp = frame->u4();
    if (ramp != stop_ramp::limit && ramp != stop_ramp::power_off)
        refuse_value();
    else if (ramp == stop_ramp::power_off && brake_is_configured(axis))
        write_error_resp(error::not_with_holding_brake);
    else
        axis.controller.stop.error_ramp = ramp;
}

void lreg_wr_quickstop_decel_ramp(pxc_axis& axis, const parid_frame* frame)
{
    const uint32_t ramp = frame->u4();
    if (ramp == stop_ramp::limit || ramp == stop_ramp::quickstop_jolt)
        axis.controller.stop.quickstop_ramp = ramp;
    else
        refuse_value();
}

void lreg_wr_quickstop_t_jolt(pxc_axis& axis, const parid_frame* frame)
{
    if (!check_range_fl(frame->r4(), 0, axis.generator.profile.jolt_time / 2))
        axis.controller.stop.quickstop_jolt_time = frame->r4();
}

void lreg_wr_axlim_t_ctrl_stop_end(pxc_axis& axis, const parid_frame* frame)
{
    constexpr float longest = 30.0F;
    if (!check_range_fl(frame->r4(), 0, longest))
        axis.controller.stop.end_time = frame->r4();
}

} // namespace

std::span<const parameter_binding> stop_parameters()
{
    static constexpr parameter_binding rows[] = {
        {parid::quickstop, no_variable, lreg_wr_cmd_quickstop},
        {parid::stop_movement, no_variable, lreg_wr_cmd_movement_stop},
        {parid::stop_with_deceleration, no_variable, lreg_wr_cmd_move_stop_a2},
        {parid::error_reaction, no_variable, lreg_wr_cmd_error},

        {parid::stop_command_record_index, AXIS(controller.stop.command_index), nullptr},
        {parid::stop_config_index, AXIS(controller.stop.edited), lreg_wr_stop_conf_index},
        {parid::stop_ramp, AXIS(controller.stop.shown.ramp), lreg_wr_stop_conf_decel_ramp},
        {parid::stop_controller_state, AXIS(controller.stop.shown.controller_stays_on),
         lreg_wr_stop_conf_ctrl_state},
        {parid::drive_error_ramp, AXIS(controller.stop.error_ramp), lreg_wr_stop_err_decel_ramp},
        {parid::quickstop_ramp, AXIS(controller.stop.quickstop_ramp), lreg_wr_quickstop_decel_ramp},
        {parid::input_quickstop_enable, AXIS(controller.stop.quickstop_input),
         pmod_wr_dig_in_quickstop_enable},
        {parid::quickstop_jolt_time, AXIS(controller.stop.quickstop_jolt_time), lreg_wr_quickstop_t_jolt},
        {parid::limit_min_time_controller_active_after_stop, AXIS(controller.stop.end_time),
         lreg_wr_axlim_t_ctrl_stop_end},
    };
    return rows;
}

} // namespace drive_emulation
