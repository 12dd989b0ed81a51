#pragma once
// Every emulated axis carries a virtual one: a second set-value generator without controller, encoder or
// limit switches, whose position serves as a master.

#include <cstdint>
#include <span>

#include "parameters/parameter_table.h"
#include "set_values/set_value_generator.h"

namespace drive_emulation
{

struct virtual_axis
{
    spf_rec profile;
    axis_function state_function;
    float speed; ///< units/s
    int32_t stop_conf_index;
    int32_t configured;
    uint16_t command; ///< 176 while a stop runs
    uint8_t stop_ramp[4];
    bool override_check;
};

void init_vax1_first(pxc_axis& axis);

std::span<const parameter_binding> virtual_axis_parameters();

} // namespace drive_emulation
