#pragma once
// Homing gives the axis its position: directly, at an edge of a switch, at the encoder's reference pulse, at a
// mechanical block or from an absolute encoder. A search moves the axis from phase to phase; the position is set
// when the axis stands again.

#include <cstdint>
#include <span>

#include "axis_structure.h"
#include "parameters/cyclic_function_list.h"
#include "parameters/parameter_table.h"
#include "state/homing.h"
#include "state/position.h"

namespace drive_emulation
{

/// Serves the command that starts homing (167).
void refp_wr_cmd_homing(pxc_axis& axis, const parid_frame* frame);
/// Runs in each cycle while homing is active.
void refp_cyclic_action(pxc_axis& axis, void* argument);
/// Tells homing that its movement has come to its end.
void exec_v_move_ack(pxc_axis& axis);
/// Ends homing when it is active.
void stop_refp(pxc_axis& axis);

/// Starts a homing movement in the direction 1 or -1; 0 stops it.
void refp_v_move_rqst(pxc_axis& axis, int32_t direction, float speed, float acceleration);
/// Moves the axis in a direction with the homing acceleration and notes the speed.
void move_homing(pxc_axis& axis, int32_t direction, float speed);

std::span<const parameter_binding> homing_parameters();

} // namespace drive_emulation
