#pragma once
// Small parameters of the message layer: user and test variables, test access to memory, addresses of system
// variables, and the boot state.

#include <cstdint>
#include <span>

#include "parameters/parameter_table.h"

namespace drive_emulation
{

struct service_variables
{
    int32_t user_i4[2];
    float user_r4[2];
    int32_t manager_index;
    int32_t manager_i4;
    float manager_r4;

    uint32_t memory_address; ///< test access to memory
    uint32_t memory_value[2];
    uint32_t memory_guard;
    uint32_t memory_type;
};

std::span<const parameter_binding> service_parameters();

} // namespace drive_emulation
