/*
 * Puts the cam automats of an axis and its virtual axis into their initial state and binds their
 * status, state index and message mode to parameters. Only the message mode has a write function,
 * which refuses values above 3.
 */
#include "set_values/cam_automat.h"

#include "error_numbers.h"
#include "parameter_ids.h"
#include "state/axis_state.h"

namespace drive_emulation
{

namespace
{

constexpr uint32_t no_state = 255;
constexpr uint32_t last_message_mode = 3;

void wr_message_mode(pxc_axis& axis, const parid_frame* frame)
{
    if (frame->u4() > last_message_mode)
        write_error_resp(error::value_not_allowed);
    else
        store(axis, frame);
}

} // namespace

void init_cam_automats(pxc_axis& axis)
{
    // Assigns the whole record, so members that are not named lose their old values too. The
    // message mode starts at 1 only for the virtual axis.
    axis.generator.cam = {.state_index = no_state};
    axis.virtual_axis.cam = {.state_index = no_state, .message_mode = 1};
}

std::span<const parameter_binding> cam_automat_parameters()
{
    static constexpr parameter_binding rows[] = {
        {parid::automat_status, AXIS(generator.cam.status), nullptr},
        {parid::automat_actual_state, AXIS(generator.cam.state_index), nullptr},
        {parid::automat_message_mode, AXIS(generator.cam.message_mode), wr_message_mode},
        {parid::vax_automat_status, AXIS(virtual_axis.cam.status), nullptr},
        {parid::vax_automat_actual_state, AXIS(virtual_axis.cam.state_index), nullptr},
        {parid::vax_automat_message_mode, AXIS(virtual_axis.cam.message_mode), wr_message_mode},
    };
    return rows;
}

} // namespace drive_emulation
