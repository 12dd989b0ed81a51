#pragma once
// Simulation mode: encoder 1 follows the output instead of the hardware.

#include <cstdint>
#include <span>

#include "io/output_stage.h"
#include "parameters/parameter_table.h"

namespace drive_emulation
{

struct simulation_state
{
    bool active;
    bool only;          ///< the axis has no hardware variable
    uint32_t permanent; ///< 1 or 2: kind of the permanent simulation, 0 = none

    // The state of the real output, which is given back at the end: the motor has not moved.
    stepper_position stepper;
    axis_position set_position;
    int32_t step_counter;
};

void ctrl_init_sim_on(pxc_axis& axis);

std::span<const parameter_binding> simulation_parameters();

} // namespace drive_emulation
