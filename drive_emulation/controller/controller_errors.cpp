// Error flags of the controller: they keep it from being switched on and stop the axis while it is on.

#include "controller/controller.h"
#include "error_numbers.h"
#include "parameters/error_fifo.h"
#include "state/axis_state.h"

namespace drive_emulation
{

namespace
{

constexpr uint32_t reported_only = controller_error::quickstop | controller_error::without_stop;

/// The position loop already holds the axis while the brake opens, before the controller counts as on.
bool holds_axis(const controller& controller)
{
    return controller.status != 0 ||
           (controller.phase != controller_phase::off && controller.on_step == switch_on_step::brake_release);
}

void ctrl_error_info(pxc_axis& axis, uint32_t flags)
{
    if (flags & controller_error::encoder_not_ready)
        write_error_fifo(axis, error::encoder_not_ready);
    if (flags & controller_error::quickstop)
        write_error_fifo(axis, error::quickstop_active);
}

/// Reports the errors of an encoder once for each time that it fails.
void watch_encoder(pxc_axis& axis, encod_rec& encoder)
{
    if (encoder_ready(encoder)) {
        encoder.error_reported = false;
    } else if (!encoder.error_reported) {
        encoder.error_reported = true;
        if (encoder.error_info != nullptr)
            encoder.error_info(axis, encoder);
    }
}

} // namespace

void ctrl_error_set(pxc_axis& axis, uint32_t flags)
{
    controller& controller = axis.controller;
    const uint32_t added = flags & ~controller.errors;
    if (holds_axis(controller) && added != 0) {
        ctrl_error_info(axis, added);
        if (added & controller_error::encoder_not_ready)
            init_emergency_ramp(axis, controller.stop.error_ramp);
        else if (added & ~reported_only)
            init_emergency_stop(axis, controller.stop.error_ramp, true);
    }
    controller.errors |= flags;
    controller.drive_ready = 0;
}

void ctrl_error_clr(pxc_axis& axis, uint32_t flags)
{
    axis.controller.errors &= ~flags;
    if (axis.controller.errors == 0)
        axis.controller.drive_ready = drive_status::DRIVE_READY;
}

bool ctrl_chk_error(pxc_axis& axis)
{
    if (axis.simulation.only && !axis.simulation.active) {
        write_error_fifo(axis, error::only_in_simulation);
        return true;
    }
    if (axis.controller.encoder_supervision) {
        axis.encoder[0].error_reported = axis.encoder[1].error_reported = false;
        if (!encoder_ready(axis.encoder[0])) {
            write_error_fifo(axis, error::encoder_not_ready);
            return true;
        }
    }
    ctrl_error_info(axis, axis.controller.errors);
    return axis.controller.errors != 0;
}

bool check_stopping_errors(pxc_axis& axis)
{
    const uint32_t flags = axis.controller.errors & ~reported_only;
    ctrl_error_info(axis, flags);
    return flags != 0;
}

void ctrl_enc_chk(pxc_axis& axis, bool supervised)
{
    axis.controller.encoder_supervision = supervised;
    if (!supervised)
        ctrl_error_clr(axis, controller_error::encoder_not_ready | controller_error::encoder_warning);
}

void ctrl_task_middle(pxc_axis& axis)
{
    for (encod_rec& encoder : axis.encoder)
        if (encoder.present)
            watch_encoder(axis, encoder);

    if (!axis.controller.encoder_supervision)
        return;
    const bool reported = axis.controller.errors & controller_error::encoder_not_ready;
    const bool ready = encoder_ready(axis.encoder[0]);
    if (reported && ready)
        ctrl_error_clr(axis, controller_error::encoder_not_ready);
    else if (!reported && !ready)
        ctrl_error_set(axis, controller_error::encoder_not_ready);
}

} // namespace drive_emulation
