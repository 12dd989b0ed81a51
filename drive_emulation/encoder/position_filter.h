#pragma once
// Filter and extrapolation of an actual position: it smooths a coarse encoder, and shows where a moving axis will be
// after the extrapolation time.

#include "state/position.h"

namespace drive_emulation
{

struct encod_pll
{
    axis_position output;     ///< parameters 756 and 578
    axis_position input;      ///< of the last cycle
    float extrapolation_time; ///< s
    float time_constant;      ///< s
    bool active;

    // Way within the extrapolation time, estimated from the input's steps
    float way;
    float previous_way;
    float k;
    float c;

    // Smoothing
    float w1;
    float w2;
    float g1;
    float g2;
    float d;
};

/// Starts the filter at a position, with the times that stand in it.
void init_fremdachs_pll_32(const axis_position& position, encod_pll& filter);
/// Runs one cycle of the filter.
void fremdachs_pll_32(axis_position& output, const axis_position& position, encod_pll& filter);

} // namespace drive_emulation
