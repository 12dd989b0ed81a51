#pragma once
// Parameters that the axis and its virtual axis have alike, each under a number of its own.

#include <span>

#include "parameters/parameter_table.h"

namespace drive_emulation
{

std::span<const parameter_binding> movement_parameters();

} // namespace drive_emulation
