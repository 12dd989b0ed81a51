#pragma once
// Records up to ten parameters of an axis into a buffer that is read back as one data block.

#include <cstdint>
#include <span>

#include "parameters/parameter_table.h"

namespace drive_emulation
{

struct status_trace
{
    uint32_t trace_bit; ///< 0 or 64, part of the status word
    void (*state_function)(pxc_axis& axis);
};

void init_trac_first(pxc_axis& axis);

std::span<const parameter_binding> trace_parameters();

} // namespace drive_emulation
