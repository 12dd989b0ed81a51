/*
 * Keeps the counters and the error and home flags of both encoders. turn_encoder moves the
 * counters, and read_act_position later takes the collected increments to make units of them.
 * init_enc_first has to come first, since it fills the scaling and the function pointers
 * error_info and reload, which are called here without a test.
 */
#include "encoder/encoder.h"

#include "encoder/actual_position.h"
#include "error_numbers.h"
#include "parameters/error_fifo.h"
#include "state/axis_state.h"

namespace drive_emulation
{

namespace
{

constexpr int32_t default_increments = 0x4000000;
constexpr int32_t default_load_units = 10000;

void fct_err_enc_interface_id_invalid(pxc_axis& axis, encod_rec& encoder)
{
    write_error_fifo_enc(axis, error::encoder_not_configured, encoder.number);
}

void nothing_to_reload(pxc_axis&, encod_rec&) {}

void set_increments(encod_rec& encoder, int32_t increments)
{
    encoder.increments = increments;
    encoder.half_increments = increments / 2;
    encoder.position_in_revolution = encoder.last_position_in_revolution = 0;
    encoder.increments_moved = 0;
}

void enc_init_values(encod_rec& encoder, uint32_t number)
{
    encoder.number = number;
    // An encoder starts with an error: encod_error_check clears it once the interface shows none,
    // and enc_chk_warning then clears not_ready.
    encoder.error = encoder.not_ready = 1;
    encoder.absolute_range = 1;
    encoder.load_units = default_load_units;
    encoder.load_revolutions = 1;
    encoder.count_direction = 1;
    encoder.error_info = fct_err_enc_interface_id_invalid;
    encoder.reload = nothing_to_reload;
    set_increments(encoder, default_increments);
    ink_einh_berechnung(encoder);
}

} // namespace

void init_enc_first(pxc_axis& axis)
{
    enc_init_values(axis.encoder[0], 1);
    enc_init_values(axis.encoder[1], 2);
}

void set_home_valid(encod_rec& encoder, bool valid)
{
    encoder.home_valid = valid ? 1 : 0;
    encoder.home_status = valid ? drive_status::HOMED : 0;
}

void restart_filter(encod_rec& encoder)
{
    if (encoder.filter.active)
        init_fremdachs_pll_32(encoder.position, encoder.filter);
    else
        encoder.filter.output = encoder.position;
}

int32_t turn_encoder(encod_rec& encoder, int32_t increments)
{
    // 64 bits hold the sum even where 32 would overflow. The quotient is rounded down to bring the
    // position back to 0 up to increments - 1: with 1000 increments, 100 - 250 = -150 gives -1
    // revolution and position 850.
    int64_t position = int64_t{encoder.position_in_revolution} + increments;
    int64_t revolutions = 0;
    if (position < 0 || position >= encoder.increments) {
        revolutions = position / encoder.increments - (position % encoder.increments < 0 ? 1 : 0);
        position -= revolutions * encoder.increments;
    }
    encoder.position_in_revolution = static_cast<int32_t>(position);
    encoder.increments_moved += increments;
    return static_cast<int32_t>(revolutions);
}

Failed enc_set_inc(pxc_axis& axis, encod_rec& encoder, uint32_t increments)
{
    if (check_range_ui4(increments, 1, INT32_MAX))
        return true;
    // The counters restart at zero because old counts have no meaning in the new resolution.
    // reload runs next, before scaling and position are computed from the record.
    set_increments(encoder, static_cast<int32_t>(increments));
    encoder.reload(axis, encoder);
    ink_einh_berechnung(encoder);
    read_act_position(encoder);
    // The loop holds its own copy of encoder 1's position, which would otherwise still show the
    // old resolution.
    if (&encoder == &axis.encoder[0])
        axis.loop.actual_position = encoder.position;
    return false;
}

void enc_simu_on(encod_rec& encoder)
{
    encoder.simulation = true;
    encoder.position_in_revolution = encoder.last_position_in_revolution = 0;
    encoder.revolutions = encoder.revolution_units = encoder.revolution_remainder = 0;
    encoder.increments_moved = 0;
    encoder.carried_increments = 0;
    // Stays cleared by the interface check while simulation is set, since encod_error_check then
    // returns early.
    encoder.error = 0;
    set_home_valid(encoder, false);
    ink_einh_berechnung(encoder);
}

void enc_simu_off(pxc_axis& axis, encod_rec& encoder)
{
    encoder.simulation = false;
    encoder.reload(axis, encoder);
    // Leads the encoder back through encod_error_check, which drops the error and computes the
    // scaling again when the interface shows no error.
    encoder.error = encoder.not_ready = 1;
    set_home_valid(encoder, false);
}

void encod_error_check(encod_rec& encoder)
{
    if (encoder.simulation)
        return;
    encoder.status_copy = encoder.interface_status;
    if (interface_shows_error(encoder)) {
        encoder.error = 1;
        set_home_valid(encoder, false);
    } else if (encoder.error != 0) {
        // Reached only on the change from error to no error. The home position lost with the error
        // is not restored.
        encoder.error = 0;
        ink_einh_berechnung(encoder);
    }
}

bool enc_chk_warning(pxc_axis& axis, encod_rec& encoder)
{
    if (encoder.status_copy & encoder_status::filter_active) {
        write_error_fifo_enc(axis, error::encoder_error_filter_active, encoder.number);
        fct_err_enc_interface_id_invalid(axis, encoder);
        return true;
    }
    if (!encoder_ready(encoder)) {
        encoder.error_info(axis, encoder);
        return true;
    }
    encoder.not_ready = 0;
    return false;
}

float encod_ref_delta_pos(const encod_rec& encoder)
{
    // Takes the shorter way round, so the result is right only within half a revolution of the
    // mark. With 1000 increments, a mark at 980 and a position of 20, -960 becomes 40.
    int32_t increments = encoder.position_in_revolution - encoder.mark_position;
    if (increments < -encoder.half_increments)
        increments += encoder.increments;
    else if (increments > encoder.half_increments)
        increments -= encoder.increments;
    return static_cast<float>(increments) * encoder.units_per_increment;
}

void get_pos_revo_sum(pxc_axis& axis, encod_rec& encoder)
{
    encoder.reload(axis, encoder);
    set_pos_revo_sum(encoder, encoder.revolutions);
}

} // namespace drive_emulation
