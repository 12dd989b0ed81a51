#pragma once
// The digital inputs of an axis.

#include <cstdint>

#include "state/parameters.h"

namespace drive_emulation
{

/// Times of the last edges, us of the position controller's time. Every edge changes its word.
struct edge_times
{
    uint32_t rising;
    uint32_t falling;
};

struct digital_inputs
{
    uint32_t reference_switch; ///< each state is 0 or the input's bit (460 to 464)
    uint32_t positive_end;
    uint32_t negative_end;
    uint32_t trigger1;
    uint32_t trigger2;
    uint32_t drive_input;

    edge_times trigger1_edges;
    edge_times trigger2_edges;
    edge_times reference_edges;

    uint32_t force_enable;
    uint32_t forced_values;
    uint32_t active_level;
};

} // namespace drive_emulation
