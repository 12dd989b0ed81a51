#pragma once
// Small parameters of the drive as a whole: user and test variables, test access to memory, addresses of system
// variables, the boot state and the reset.

#include <span>

#include "parameters/parameter_table.h"

namespace drive_emulation
{

std::span<const parameter_binding> service_parameters();

} // namespace drive_emulation
