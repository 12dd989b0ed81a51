#pragma once
// Turns the increments of an encoder into units.

#include "state/position.h"

namespace drive_emulation
{

struct encod_rec;

/// Computes the encoder's position in this cycle, with its filter.
void read_act_position(encod_rec& encoder);
/// Computes the unit scaling again after one of its parameters has changed.
void ink_einh_berechnung(encod_rec& encoder);
/// Returns the units of a raw position, without the encoder's offset.
axis_position pos_inc2unit(const encod_rec& encoder, int32_t increments);
/// Computes anew the units that the encoder's revolutions stand for.
void set_pos_revo_sum(encod_rec& encoder, int32_t revolutions);
/// Returns the distance after which an absolute encoder shows the same position again, in units.
double counting_range(const encod_rec& encoder);

} // namespace drive_emulation
