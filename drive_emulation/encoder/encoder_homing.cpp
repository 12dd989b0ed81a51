/*
 * Gives encoder 2 its home position by setting its offset. cmd_encod_homing ends a waiting homing,
 * checks the command, then homes at once, homes from the absolute position, or enters a cyclic
 * action that waits for the reference pulse. home_valid is cleared before the attempt and set
 * again only by the two functions that complete it.
 */
#include "encoder/encoder_homing.h"

#include "axis_structure.h"
#include "encoder/actual_position.h"
#include "encoder/encoder.h"
#include "error_numbers.h"
#include "state/axis_state.h"

namespace drive_emulation
{

namespace
{

/// The encoder has moved this far since it was at its reference position.
void lreg23_delta_position(encod_rec& encoder, float moved)
{
    axis_position position{encoder.reference_position, 0};
    advance(position, moved);
    // The offset shifts by the same amount as the position, so the next read_act_position arrives
    // at the same value. At 700, with reference 100 and 5 units moved, the position becomes 105
    // and the offset falls by 595.
    advance(encoder.offset, position - encoder.position);
    encoder.position = position;
    restart_filter(encoder);
    set_home_valid(encoder, true);
}

void home_absolute_encoder(pxc_axis& axis, encod_rec& encoder)
{
    get_pos_revo_sum(axis, encoder);
    encoder.offset = {encoder.reference_position, 0};
    // Keeps the jump to the reloaded position from being taken as movement.
    encoder.last_position_in_revolution = encoder.position_in_revolution;
    read_act_position(encoder);
    restart_filter(encoder);
    set_home_valid(encoder, true);
}

void end_homing(pxc_axis& axis, encod_rec& encoder)
{
    delete_cycfct_el(axis, encoder.homing_node);
    axis.general_status &= ~general_status::ENCODER2_HOMING;
}

void enc123_homing_cyclic_action(pxc_axis& axis, void* argument)
{
    auto& encoder = *static_cast<encod_rec*>(argument);
    // An encoder that is no longer ready ends the wait without a home position.
    if (encoder_ready(encoder)) {
        if (!encoder.mark_seen)
            return;
        lreg23_delta_position(encoder, encod_ref_delta_pos(encoder));
    }
    end_homing(axis, encoder);
}

void cmd_encod_homing(pxc_axis& axis, encod_rec& encoder, const parid_frame& frame)
{
    const uint32_t mode = frame.u4(1);
    const uint32_t control_bits = frame.u4(2);
    // Comes before the checks, so even a refused command cancels a waiting homing, and the node is
    // out of the list before it is entered again.
    end_homing(axis, encoder);
    if (mode == homing_mode::abort)
        return;
    if (control_bits & ~homing_control::reference_pulse) {
        write_error_resp(error::value_not_allowed);
        return;
    }
    encoder.reference_position = frame.i4(0);
    set_home_valid(encoder, false);
    if (enc_chk_warning(axis, encoder)) {
        write_error_resp(error::homing_encoder_error);
        return;
    }
    if (mode == homing_mode::absolute_encoder) {
        home_absolute_encoder(axis, encoder);
    } else if (mode != homing_mode::direct) {
        write_error_resp(error::value_not_allowed);
    } else if (control_bits & homing_control::reference_pulse) {
        enter_cycsysfct_front(axis, encoder.homing_node, enc123_homing_cyclic_action, &encoder);
        axis.general_status |= general_status::ENCODER2_HOMING;
    } else {
        lreg23_delta_position(encoder, 0);
    }
}

} // namespace

void lreg_wr_encod2_cmd_homing(pxc_axis& axis, const parid_frame* frame)
{
    cmd_encod_homing(axis, axis.encoder[1], *frame);
}

} // namespace drive_emulation
