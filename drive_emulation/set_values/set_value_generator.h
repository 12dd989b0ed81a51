#pragma once
// The set-value generator of an axis: a small state machine that produces the set position which the
// position loop follows. A movement runs in its state function until it has ended; an axis that has reached its
// target waits for the position loop and then reports it.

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
/// Does step 5 of an axis's cycle: it runs cyclic functions, virtual axis, cam automat, generator.
void fctlist_sgen_cycle(pxc_axis& axis);
/// Ends every movement of the generator at once.
void stop_sgen_movement(pxc_axis& axis);
/// The set position has come to its end; the movement ends when the position loop has followed.
void wait_for_position(pxc_axis& axis);
/// Composes parameter 179.
void update_status_cyclic_bits(pxc_axis& axis);

/// Starts a movement on the profile: the parameter number of its command and start_flag bits.
/// Returns true when refused; then nothing has changed.
Failed init_nachlauffunktion_f(pxc_axis& axis, uint16_t command, uint32_t flags, int32_t basis_move_mode = 0);
/// Lets the offset of the actual period follow a set position that has been shifted or set anew.
void sgen_reset_modulo_offset(pxc_axis& axis);
/// Starts a homing movement in the direction 1 or -1; 0 stops it.
void refp_v_move_rqst(pxc_axis& axis, int32_t direction, float speed, float acceleration);
/// Lets the set position follow a parameter, without profile and limits.
void follow_cyclic_set_position(pxc_axis& axis);
/// Lets the movement brake with its own parameters and then end.
void halt_basis_movement(pxc_axis& axis);

/// These checks return true when refused; the response error is written.
Failed check_start_state(pxc_axis& axis);
Failed check_limit_switch(pxc_axis& axis, float direction);
Failed check_wr_move_active(pxc_axis& axis);         ///< 1005 while a movement is active
bool check_move_active(const pxc_axis& axis);        ///< the same without a response
Failed sgen_check_controller_cmd_on(pxc_axis& axis); ///< before the controller is switched on
/// Stops the axis with an error when a limit switch closes in the direction of movement. Returns whether it has.
bool cyclic_check_limit_switch(pxc_axis& axis);
/// Returns the deceleration of a stop per cycle squared, raised when a software end is near.
float check_increase_b_sw_end(spf_rec& record, float deceleration, float time);

/// Returns a parameter set: 0 has the limits, 1 the basis movements, 2 to 4 the move configurations.
move_para& parameter_set(set_value_generator& generator, int32_t index);

std::span<const parameter_binding> set_value_parameters();

} // namespace drive_emulation
