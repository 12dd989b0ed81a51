#pragma once
// The commands that start, change and end movements of an axis.

#include <span>

#include "parameters/parameter_table.h"

namespace drive_emulation
{

std::span<const parameter_binding> movement_command_parameters();

} // namespace drive_emulation
