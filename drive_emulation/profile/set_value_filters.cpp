/*
 * Smooths the set position with two delay lines in series: the profile passes the zero-vibration
 * filter, the result passes the jerk filter, and what comes out is the output. init_spf_filter has
 * to run when a movement begins; it works backwards from the present output to the profile
 * position that belongs to it and gives the lines a past at the present speed. After that,
 * filter_set_values puts one sample per cycle into each active line. init_axlim_t_jolt and
 * wr_zv_filter_t2 replace the buffers, so they must not run during a movement.
 */
#include "profile/set_value_filters.h"

#include "error_numbers.h"
#include "parameters/error_fifo.h"
#include "profile/profile_generator.h"
#include "state/axis_state.h"
#include "state/module_heap.h"

namespace drive_emulation
{

namespace
{

constexpr float longest_filter = 1000.0F; ///< cycles

double exact_distance(const axis_position& from, const axis_position& to)
{
    return static_cast<double>(to.units - from.units) +
           (static_cast<double>(to.fraction) - static_cast<double>(from.fraction));
}

/// For distances over many cycles, whose fraction a float would lose.
axis_position moved(const axis_position& position, double distance)
{
    // The sum stays in double until its whole part has gone to the units: a fraction of 0.75 moved
    // by 2.5 gives 3.25, which is 3 units more and a fraction of 0.25.
    const double fraction = position.fraction + distance;
    const int32_t whole = truncate(fraction);
    return {position.units + whole, static_cast<float>(fraction - whole)};
}

/// Stores a sample and answers the one that is as many cycles old as the line is long.
axis_position common_filter_fct(spf_filter& filter, const axis_position& sample)
{
    // The slot has to be read before the new sample overwrites it. While the line is filling, the
    // slot holds nothing from this movement, so a position that advances at the starting speed
    // stands in for it.
    axis_position oldest = *filter.current;
    if (filter.filling) {
        oldest = filter.extrapolated;
        advance(filter.extrapolated, filter.extrapolation_speed);
    }
    *filter.current = sample;
    if (++filter.current == filter.buffer + filter.length) {
        filter.current = filter.buffer;
        filter.filling = false;
    }
    return oldest;
}

void start(spf_filter& filter, const axis_position& before_start, float speed)
{
    filter.active = filter.filling = true;
    filter.current = filter.buffer;
    filter.extrapolated = before_start;
    filter.extrapolation_speed = speed;
}

axis_position shape_zero_vibration(spf_rec& record)
{
    // The result equals (1 - a2) * profile + a2 * delayed. With a2 at 0.25, a profile at 120 and a
    // delayed position of 80, it is 110.
    const axis_position delayed = common_filter_fct(record.filters.zero_vibration, record.profile);
    return moved(record.profile, record.zero_vibration_a2 * exact_distance(record.profile, delayed));
}

/// The output advances by the mean of the steps that the filter holds.
moving_position average_speed(set_value_filters& filters)
{
    const axis_position oldest = common_filter_fct(filters.jerk, filters.jerk_input);
    // The steps in the line add up to newest minus oldest, so the buffer need not be summed. The
    // position is carried on in double, because float rounding would add up from cycle to cycle.
    const double step = exact_distance(oldest, filters.jerk_input) / filters.jerk.length;
    filters.jerk_fraction += step;
    const int32_t whole = truncate(filters.jerk_fraction);
    filters.jerk_units += whole;
    filters.jerk_fraction -= whole;
    return {{filters.jerk_units, static_cast<float>(filters.jerk_fraction)}, static_cast<float>(step)};
}

/// Half the length of the jerk filter: how far its input is ahead of its output at constant speed.
double jerk_filter_lead(const spf_rec& record)
{
    return record.output_speed * (record.filters.jerk.length - 1) / 2.0;
}

// The active flag alone does not tell, since nothing in the filters clears it when a movement
// ends. A start from rest must fill the line afresh.
bool keeps_running(const spf_rec& record, const spf_filter& filter)
{
    return record.state == profile_state::moving && filter.active;
}

moving_position inv_ruck_filter_x(const spf_rec& record)
{
    if (keeps_running(record, record.filters.jerk))
        return {record.filters.jerk_input, record.filters.jerk_input_speed};
    return {moved(record.output, jerk_filter_lead(record)), record.output_speed};
}

moving_position inv_zv_filter_x(const spf_rec& record, const moving_position& behind)
{
    if (keeps_running(record, record.filters.zero_vibration))
        return {record.profile, record.profile_speed};
    // At constant speed the filter lags by a2 * length cycles: 0.25 * 4 cycles at speed 10 put the
    // profile 10 ahead.
    const double lead = static_cast<double>(record.zero_vibration_a2) * behind.speed;
    return {moved(behind.position, record.filters.zero_vibration.length * lead), behind.speed};
}

void init_ruck_filter(spf_rec& record)
{
    set_value_filters& filters = record.filters;
    // A running filter keeps its samples, so that the new movement continues from them. A length
    // of 1 would average a single step and change nothing.
    if (keeps_running(record, filters.jerk) || filters.jerk.length <= 1)
        return;
    // Output 100, speed 10 and length 5 give a lead of 20: the input starts at 120 and the past at
    // 80. The next input, 130, makes a step of (130 - 80) / 5 = 10, which is the old speed.
    start(filters.jerk, moved(record.output, -jerk_filter_lead(record)), record.output_speed);
    filters.jerk_units = record.output.units;
    filters.jerk_fraction = record.output.fraction;
}

void init_zv_filter(spf_rec& record, const moving_position& start_point)
{
    spf_filter& filter = record.filters.zero_vibration;
    if (keeps_running(record, filter) || filter.length == 0)
        return;
    // One step less than the length, because the first sample is already one step past the start
    // point.
    const double back = -static_cast<double>(start_point.speed) * (filter.length - 1);
    start(filter, moved(start_point.position, back), start_point.speed);
}

/// Gives a filter, which must not be running, room for its new length; true when there is none.
Failed resize(pxc_axis& axis, const spf_rec& record, spf_filter& filter, int32_t length)
{
    if (length == filter.length)
        return false;
    // The new buffer is obtained before the old one is freed, so a refusal leaves the filter as it
    // was. Length 0 needs no buffer, and a null pointer is then no error.
    void* buffer = drx_malloc(static_cast<uint32_t>(length) * sizeof(axis_position));
    if (buffer == nullptr && length > 0) {
        internal_write_error_fifo(axis, *record.owner.errors, error::out_of_drive_memory, 0, 0);
        return refuse(error::out_of_drive_memory);
    }
    drx_free(filter.buffer);
    // This also clears the active flag, so a filter that has become too short to start stays off.
    filter = {.length = length, .buffer = static_cast<axis_position*>(buffer)};
    return false;
}

Failed check_filter_time(float time)
{
    return check_range_fl(time, 0, longest_filter * pxc.tc_cycle_time + epsilon);
}

} // namespace

void filter_set_values(spf_rec& record, float acceleration)
{
    set_value_filters& filters = record.filters;
    if (!filters.zero_vibration.active && !filters.jerk.active) {
        record.output = record.profile;
        record.output_speed = record.profile_speed;
        record.output_acceleration = acceleration;
        return;
    }
    moving_position output{record.profile, record.profile_speed};
    if (filters.zero_vibration.active) {
        output.position = shape_zero_vibration(record);
        // The profile speed does not hold behind this filter, so the speed is the step from the
        // previous filtered position. That is the jerk filter's last input or, without a jerk
        // filter, the last output; both are overwritten only further down.
        output.speed = distance(filters.jerk.active ? filters.jerk_input : record.output, output.position);
    }
    if (filters.jerk.active) {
        filters.jerk_input = output.position;
        filters.jerk_input_speed = output.speed;
        output = average_speed(filters);
    }
    record.output = output.position;
    record.output_acceleration = output.speed - record.output_speed;
    record.output_speed = output.speed;
}

void init_spf_filter(spf_rec& record, filter_choice choice)
{
    set_value_filters& filters = record.filters;
    moving_position start_point{record.output, record.output_speed};
    if (choice == filter_choice::none) {
        filters.jerk.active = filters.zero_vibration.active = false;
    } else {
        // The start point has to be worked out before the filter is started: once the filter is
        // active in a moving record, inv_ruck_filter_x would answer its stored input instead. The
        // same order holds for the zero-vibration filter below.
        start_point = inv_ruck_filter_x(record);
        init_ruck_filter(record);
        filters.jerk_input = start_point.position;
        filters.jerk_input_speed = start_point.speed;
        if (choice == filter_choice::all) {
            const moving_position profile = inv_zv_filter_x(record, start_point);
            init_zv_filter(record, profile);
            start_point = profile;
        } else {
            filters.zero_vibration.active = false;
        }
    }
    record.profile = start_point.position;
    record.profile_speed = start_point.speed;
    record.end_countdown = filter_run_out(record);
}

moving_position inv_spf_filter_x(const spf_rec& record)
{
    return inv_zv_filter_x(record, inv_ruck_filter_x(record));
}

int32_t filter_run_out(const spf_rec& record)
{
    const set_value_filters& filters = record.filters;
    if (!filters.jerk.active && !filters.zero_vibration.active)
        return 0;
    return filters.jerk.length + (filters.zero_vibration.active ? filters.zero_vibration.length : 0);
}

Failed init_axlim_t_jolt(pxc_axis& axis, spf_rec& record, float jolt_time)
{
    if (check_filter_time(jolt_time))
        return true;
    // A time of 4.5 cycles gives length 5; a time of 0 gives length 1, with which the jerk filter
    // is not started.
    const int32_t length = truncate(jolt_time / pxc.tc_cycle_time) + 1;
    if (resize(axis, record, record.filters.jerk, length))
        return true;
    record.jolt_time = jolt_time;
    return false;
}

Failed wr_zv_filter_t2(pxc_axis& axis, spf_rec& record, float time)
{
    if (check_filter_time(time))
        return true;
    // Rounded to the nearest cycle: 2.5 cycles give 3, and less than half a cycle gives 0, which
    // leaves the filter off.
    const int32_t length = truncate(time / pxc.tc_cycle_time + 0.5F);
    if (resize(axis, record, record.filters.zero_vibration, length))
        return true;
    record.zero_vibration_time = time;
    return false;
}

} // namespace drive_emulation
