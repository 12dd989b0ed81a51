/*
 * Keeps modulo_offset at the beginning of the period that the set position is in, and turns
 * targets within a period into endless positions. reset_modulo_offset finds the offset by
 * division, and modulo_cyc_fct then moves it along by one period at a time. init_cmd_modulo_move
 * reckons from the point where a running movement would stop, so that the way chosen can still be
 * reached without turning back. modulo_period must not be 0, as it is a divisor throughout.
 */
#include "movements/position_period.h"

#include "movements/movement_start.h"
#include "state/axis_state.h"

namespace drive_emulation
{

namespace
{

constexpr double target_window = 0.1; ///< units; a target so close behind the stop position is still ahead

void modulo_cyc_fct(pxc_axis&, void* argument)
{
    auto& record = *static_cast<spf_rec*>(argument);
    const int32_t position = record.output.units - record.modulo_offset;
    // One step per call is enough while the position changes by less than a period between calls.
    // With a period of 360 and an offset of 360, position 725 lies 365 into the period, and the
    // offset becomes 720.
    if (position >= record.modulo_period)
        record.modulo_offset += record.modulo_period;
    else if (position < 0)
        record.modulo_offset -= record.modulo_period;
}

/// Where a running movement would stop: the beginning of that period and the position within it.
struct stop_point
{
    int32_t period_start;
    double position;
    bool forward;
};

stop_point stop_point_of(const spf_rec& record, float a2_pos, float a2_neg)
{
    const moving_position start = inv_spf_filter_x(record);
    const float per_cycle = record.acceleration_factor * pxc.tc_cycle_time * pxc.tc_cycle_time;
    const bool forward = start.speed >= 0;
    const float way = invspf_delta_x(start.speed, (forward ? a2_pos : a2_neg) * per_cycle);

    const double period = record.modulo_period;
    const double position = static_cast<double>(start.position.units - record.modulo_offset) +
                            static_cast<double>(start.position.fraction) + static_cast<double>(way);
    int32_t periods = truncate(position / period);
    double within = position - static_cast<double>(periods) * period;
    // A stop before the actual period belongs to an earlier one. With a period of 360 and an
    // offset of 720, a position of -30 becomes 330 and the period starts at 360.
    if (within < 0) {
        within += period;
        periods--;
    }
    return {record.modulo_offset + periods * record.modulo_period, within, forward};
}

int32_t shortest_way(int32_t target, double stop, int32_t period)
{
    target %= period;
    if (target < 0)
        target += period;
    // With a period of 360, a stop at 350 and a target of 10, the way is -340, so the result is
    // 370, only 20 ahead. A target exactly half a period away is approached in the positive
    // direction from either side.
    const double way = target - stop;
    const int32_t half = period / 2;
    if (way > half)
        return target - period;
    return way <= -half ? target + period : target;
}

int32_t positive_way(int32_t target, double stop, int32_t period)
{
    // Only a negative target is shifted: -30 becomes 330 with a period of 360. A target beyond the
    // period is kept and adds whole turns.
    if (target < 0)
        target -= (target / period - 1) * period;
    // Without the window, a stop at 100.05 would send a movement to 100 round a whole period.
    return stop > target + target_window ? target + period : target;
}

int32_t negative_way(int32_t target, double stop, int32_t period)
{
    if (target >= period)
        target -= target / period * period;
    return stop < target - target_window ? target - period : target;
}

} // namespace

void start_modulo_offset(pxc_axis& axis, spf_rec& record)
{
    enter_cycsysfct(axis, record.modulo_node, modulo_cyc_fct, &record);
    reset_modulo_offset(record);
}

void reset_modulo_offset(spf_rec& record)
{
    const int32_t position = record.output.units;
    // Integer division rounds towards zero, so a negative position needs one more period down: -30
    // with a period of 360 gives an offset of -360.
    const int32_t periods = position / record.modulo_period - (position < 0 ? 1 : 0);
    record.modulo_offset = periods * record.modulo_period;
}

void sgen_reset_modulo_offset(pxc_axis& axis) { reset_modulo_offset(axis.generator.profile); }

uint32_t absolute_target_flags(const spf_rec& record)
{
    const bool has_period = record.modulo_node.function != nullptr;
    return has_period && record.sw_end_mode != 0 ? start_flag::target_wraps : 0;
}

int32_t init_cmd_modulo_move(const spf_rec& record, int32_t target, float a2_pos, float a2_neg)
{
    const stop_point stop = stop_point_of(record, a2_pos, a2_neg);
    const int32_t period = record.modulo_period;
    switch (record.modulo_direction) {
    case modulo_direction::shortest: return stop.period_start + shortest_way(target, stop.position, period);
    case modulo_direction::positive: return stop.period_start + positive_way(target, stop.position, period);
    case modulo_direction::negative: return stop.period_start + negative_way(target, stop.position, period);
    case modulo_direction::current:
        return stop.period_start + (stop.forward ? positive_way(target, stop.position, period)
                                                 : negative_way(target, stop.position, period));
    default: return stop.period_start + target;
    }
}

} // namespace drive_emulation
