#pragma once
// Parameter sequences: lists of parameter writes that the drive stores and then carries out, one in a cycle.

#include <cstdint>
#include <span>

#include "parameters/cyclic_function_list.h"
#include "parameters/parameter_table.h"
#include "state/parameters.h"

namespace drive_emulation
{

struct pxc_error_fifo;

void init_parseq_first(pxc_axis& axis);

std::span<const parameter_binding> sequence_parameters();

} // namespace drive_emulation
