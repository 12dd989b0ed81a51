#pragma once
// Parameters that the axis and its virtual axis have alike, each under a number of its own.

#include <span>

#include "parameters/parameter_table.h"

namespace drive_emulation
{

/// Accepts a speed whose way in one cycle fits into whole units. Returns true when refused.
bool check_speed(float speed);
/// Returns the speed in units/s at which the step of a cycle just fits a position.
float highest_speed();

std::span<const parameter_binding> profile_parameters();

} // namespace drive_emulation
