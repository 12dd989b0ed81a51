#pragma once
// From encoder increments to units.

#include "position.h"

namespace drive_emulation
{

struct pxc_axis;
struct encod_rec;

/// The encoder's position in this cycle, with its filter.
void read_act_position(pxc_axis& axis, encod_rec& encoder);
/// Computes the unit scaling again after one of its parameters has changed.
void ink_einh_berechnung(pxc_axis& axis, encod_rec& encoder);
/// Units of a raw position.
axis_position pos_inc2unit(const encod_rec& encoder, int32_t revolutions, int32_t increments);
/// Sets the revolutions so that the encoder shows this position within its counting range.
void set_pos_revo_sum(encod_rec& encoder, int32_t revolutions, int32_t increments);

} // namespace drive_emulation
