#pragma once
// Simulation mode: encoder 1 follows the output instead of the hardware.

#include <cstdint>
#include <span>

#include "parameters/parameter_table.h"
#include "state/position_loop.h"

namespace drive_emulation
{

void ctrl_init_sim_on(pxc_axis& axis);

std::span<const parameter_binding> simulation_parameters();

} // namespace drive_emulation
