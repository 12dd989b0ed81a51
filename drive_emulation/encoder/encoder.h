#pragma once
// The two encoders of an emulated axis: scaling, home position, filter. Their counters come from the encoder
// interfaces (io/) or from the simulation; actual_position makes units of them.

#include <cstdint>
#include <span>

#include "encoder/position_filter.h"
#include "failed.h"
#include "parameters/cyclic_function_list.h"
#include "parameters/parameter_table.h"
#include "state/encoder.h"
#include "state/position.h"

namespace drive_emulation
{

/// Gives the encoders their first values, before the interfaces are bound.
void init_enc_first(pxc_axis& axis);
/// Moves the encoder on by increments. Returns the revolutions that it has completed, negative when backward.
int32_t turn_encoder(encod_rec& encoder, int32_t increments);
/// Sets the increments per revolution. Returns true when refused.
Failed enc_set_inc(pxc_axis& axis, encod_rec& encoder, uint32_t increments);
void enc_simu_on(encod_rec& encoder);
void enc_simu_off(pxc_axis& axis, encod_rec& encoder);
/// Checks the encoder for errors; its interface calls this in each cycle.
void encod_error_check(encod_rec& encoder);
/// Returns true when the encoder cannot be used; its errors are reported.
bool enc_chk_warning(pxc_axis& axis, encod_rec& encoder);
/// Returns the distance since the reference pulse, in units.
float encod_ref_delta_pos(const encod_rec& encoder);
/// Computes the units that the revolutions of an absolute encoder stand for.
void get_pos_revo_sum(pxc_axis& axis, encod_rec& encoder);

/// Lets the filtered position begin at a position that has been set anew.
void restart_filter(encod_rec& encoder);
/// Sets or clears `home_valid` together with its status bit.
void set_home_valid(encod_rec& encoder, bool valid);

std::span<const parameter_binding> encoder_parameters();

} // namespace drive_emulation
