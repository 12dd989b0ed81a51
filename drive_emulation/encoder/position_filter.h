#pragma once
// Filter and extrapolation of an actual position: it smooths a coarse encoder, and shows where a moving axis will be
// after the extrapolation time.

#include "state/encoder.h"
#include "state/position.h"

namespace drive_emulation
{

/// Starts the filter at a position, with the times that stand in it.
void init_fremdachs_pll_32(const axis_position& position, encod_pll& filter);
/// Runs one cycle of the filter.
void fremdachs_pll_32(axis_position& output, const axis_position& position, encod_pll& filter);

} // namespace drive_emulation
