#pragma once
// The position loop: compares the delayed set position with the actual position and outputs a set position
// that is less delayed, so that the prediction makes up for the way through the I/O modules.

#include <cstdint>
#include <span>

#include "parameters/parameter_sources.h"
#include "parameters/parameter_table.h"
#include "position_loop/set_position_fifo.h"
#include "state/position.h"
#include "state/position_loop.h"

namespace drive_emulation
{

void init_lreg_first(pxc_axis& axis);
/// Runs one cycle of the closed loop. Returns false when the axis cannot follow and has to be stopped.
bool lreg_cycle_loop_active(pxc_axis& axis);
/// Lets the axis stand where it is: set position, input set position and output follow the actual position.
void copy_act_to_set(pxc_axis& axis);
/// All set positions, those on their way included, take the actual position; the controller starts anew.
void take_actual_position(pxc_axis& axis);

/// Moves the encoder's position and all set positions alike, for homing and position shifts.
void lreg_delta_position(pxc_axis& axis, const axis_position& delta);
void lreg_init_abs_pos_offs(pxc_axis& axis, const axis_position& offset, bool into_window);

std::span<const parameter_binding> position_loop_parameters();

} // namespace drive_emulation
