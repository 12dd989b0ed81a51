#pragma once
// From encoder increments to units.

#include "state/position.h"

namespace drive_emulation
{

struct encod_rec;

/// The encoder's position in this cycle, with its filter.
void read_act_position(encod_rec& encoder);
/// Computes the unit scaling again after one of its parameters has changed.
void ink_einh_berechnung(encod_rec& encoder);
/// Units of a raw position, without the encoder's offset.
axis_position pos_inc2unit(const encod_rec& encoder, int32_t increments);
/// Units that the encoder's revolutions stand for, computed anew.
void set_pos_revo_sum(encod_rec& encoder, int32_t revolutions);
/// Distance after which an absolute encoder shows the same position again, in units.
double counting_range(const encod_rec& encoder);

} // namespace drive_emulation
