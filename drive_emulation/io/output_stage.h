#pragma once
// The power stage of an emulated drive: reads the inputs at the start of a cycle and turns the position
// loop's result into a speed for a servo amplifier or a step counter for a stepper.

#include <cstdint>
#include <span>

#include "parameters/parameter_table.h"
#include "state/io.h"
#include "state/position.h"

namespace drive_emulation
{

/// The set value of a servo amplifier at its highest speed.
inline constexpr int32_t largest_output = 32767;

/// Reads inputs, actual positions and speed of this cycle.
void ReadInput(pxc_axis& axis);

void WriteOutputServo(pxc_axis& axis);
void WriteOutputSm(pxc_axis& axis);
void WriteOutputSmOhneOffset(pxc_axis& axis);
void EmergencyRampServo(pxc_axis& axis);
void EmergencyRampSm(pxc_axis& axis);
void LRegFunctionServo(pxc_axis& axis);

/// Moves the simulated encoder 1 by a distance in units.
void simulate_pos(pxc_axis& axis, float distance);
void pxc_init_lreg_first(pxc_axis& axis);
/// Returns the delay in us of the set values on their way through the output module.
int32_t default_output_delay();

std::span<const parameter_binding> output_parameters();

} // namespace drive_emulation
