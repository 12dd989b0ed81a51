#pragma once
// The set-value generator of an axis: it produces the set position which the position loop follows. In each cycle the
// state function of the running movement makes it.

#include <cstdint>
#include <span>

#include "cam/automat_record.h"
#include "failed.h"
#include "parameters/parameter_table.h"
#include "profile/profile_generator.h"
#include "state/set_values.h"

namespace drive_emulation
{

void init_sgen_first(pxc_axis& axis);
/// Runs a cycle of all that makes set positions: cyclic functions, virtual axis, cam automat, generator.
void fctlist_sgen_cycle(pxc_axis& axis);
/// Composes parameter 179.
void update_status_cyclic_bits(pxc_axis& axis);

/// Starts a movement on the profile: the parameter number of its command and start_flag bits.
/// Returns true when refused; then nothing has changed.
Failed init_nachlauffunktion_f(pxc_axis& axis, uint16_t command, uint32_t flags, int32_t basis_move_mode = 0);
/// Lets the set position follow a parameter, without profile and limits.
void follow_cyclic_set_position(pxc_axis& axis);
/// Lets the movement brake with its own parameters and then end.
void halt_basis_movement(pxc_axis& axis);

/// Returns true, and writes the response error, while no movement can start.
Failed check_start_state(pxc_axis& axis);

/// Returns a parameter set: 0 has the limits, 1 the basis movements, 2 to 4 the move configurations.
move_para& parameter_set(set_value_generator& generator, int32_t index);

std::span<const parameter_binding> set_value_parameters();

} // namespace drive_emulation
