/*
 * Filters a position in two stages that can each be off: a lead by the travel expected in
 * extrapolation_time, and a second-order smoothing. init_fremdachs_pll_32 computes the
 * coefficients and puts the state at rest, so it has to run after each change of a filter time.
 * fremdachs_pll_32 then advances that state by one cycle per call.
 */
#include "encoder/position_filter.h"

#include <cmath>

#include "state/emulation.h"

namespace drive_emulation
{

namespace
{

constexpr float shortest_time_constant = 7; ///< cycles
constexpr float bandwidth = 4.25F;

void init_extrapolation(encod_pll& filter)
{
    filter.k = filter.c = 0;
    if (filter.extrapolation_time >= epsilon) {
        // At a steady speed, way settles at step * c / (1 - k)^2, about the travel in
        // extrapolation_time. For 20 cycles, ratio is 0.1, k 0.905 and c 0.181, which gives about
        // 20 steps.
        const float ratio = 2 * pxc.tc_cycle_time / filter.extrapolation_time;
        filter.k = std::exp(-ratio);
        filter.c = filter.k * 2 * ratio;
    }
    filter.way = filter.previous_way = 0;
}

void init_smoothing(encod_pll& filter)
{
    filter.w1 = filter.w2 = 0;
    if (filter.time_constant < shortest_time_constant * pxc.tc_cycle_time) {
        filter.time_constant = 0;
        filter.g2 = filter.d = 0;
        filter.g1 = 1;
        return;
    }
    const float h = bandwidth * pxc.tc_cycle_time / filter.time_constant;
    filter.g2 = h * h / 2;
    filter.g1 = 4 * filter.g2;
    filter.d = 1 - 2 * h;
}

} // namespace

void init_fremdachs_pll_32(const axis_position& position, encod_pll& filter)
{
    init_extrapolation(filter);
    init_smoothing(filter);
    filter.input = filter.output = position;
    // Has to follow init_smoothing, which sets too short a time constant to 0.
    filter.active = filter.time_constant > 0 || filter.extrapolation_time >= epsilon;
}

void fremdachs_pll_32(axis_position& output, const axis_position& position, encod_pll& filter)
{
    const float last_way = filter.way;
    const float step = distance(filter.input, position);
    filter.input = position;
    filter.way = filter.c * step + filter.k * (2 * filter.way - filter.k * filter.previous_way);
    filter.previous_way = last_way;

    if (filter.time_constant == 0) {
        filter.output = position;
        advance(filter.output, last_way);
    } else {
        advance(filter.output, filter.w1 + filter.w2);
        const float error = distance(filter.output, position) + last_way;
        // w2 collects the travel per cycle while w1 fades, so the error goes to zero at a steady
        // speed.
        filter.w2 += error * filter.g2;
        filter.w1 = filter.w1 * filter.d + error * filter.g1;
    }
    output = filter.output;
}

} // namespace drive_emulation
