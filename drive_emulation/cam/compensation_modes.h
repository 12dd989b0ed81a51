#pragma once
// The compensation modes of a state. Each says where the compensation begins and what its two distances mean;
// compensation_curve then plans the way between.

#include <cstdint>

#include "cam/automat_transitions.h"

namespace drive_emulation
{

/// Returns the change function of a compensation mode, null when there is no such mode.
change_function change_function_of(uint32_t mode);

/// Returns whether the state can take over a slave that is moving.
bool can_start_online(const camaut_state& state);
/// Begins the compensation of such a state at the offsets of the running curve; `speed` is in units per cycle.
void start_online(camaut_rec& automat, const state_change& change, double speed);

} // namespace drive_emulation
