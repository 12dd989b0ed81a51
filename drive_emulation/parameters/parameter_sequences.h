#pragma once
// Parameter sequences: lists of parameter writes that the drive stores and then carries out, one in a cycle.

#include <cstdint>
#include <span>

#include "parameters/cyclic_function_list.h"
#include "parameters/parameter_table.h"

namespace drive_emulation
{

struct pxc_error_fifo;

struct parameter_sequence
{
    uint8_t* data; ///< from the module's heap, null = none
    uint32_t length;
};

struct sequence_runner
{
    pxc_error_fifo* errors;
    uint32_t done_bit; ///< of the status word
    uint32_t running;  ///< number of the sequence, 0 = idle
    uint32_t items;    ///< written so far
    const uint8_t* next;
    int32_t remaining; ///< bytes
    cycfct_el node;
};

struct parameter_sequences
{
    parameter_sequence stored[10];
    uint32_t index; ///< 1 to 10, for up- and download
    sequence_runner axis;
    sequence_runner virtual_axis;
};

void init_parseq_first(pxc_axis& axis);

std::span<const parameter_binding> sequence_parameters();

} // namespace drive_emulation
