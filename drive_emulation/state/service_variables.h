#pragma once
// The variables behind the service parameters of an axis: those that users and tests keep values in, and the test
// access to memory.

#include <cstdint>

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

} // namespace drive_emulation
