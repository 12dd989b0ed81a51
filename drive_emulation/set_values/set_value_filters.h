#pragma once
// Two filters between the profile and the set position. The jerk filter averages the speed over the jolt time;
// the zero-vibration filter adds the profile once more, delayed by half an oscillation of the mechanics.

#include <cstdint>

#include "state/position.h"

namespace drive_emulation
{

struct pxc_axis;
struct spf_rec;

/// A delay line of positions. While it fills, the positions before its start are extrapolated.
struct spf_filter
{
    bool active;
    bool filling;
    int32_t length; ///< cycles
    float extrapolation_speed;
    axis_position extrapolated;
    axis_position* current;
    axis_position* buffer; ///< from the module's heap
};

struct set_value_filters
{
    spf_filter zero_vibration; ///< comes first; length 0 = not configured
    spf_filter jerk;           ///< length 1 = no jolt time
    axis_position jerk_input;  ///< of this cycle
    float jerk_input_speed;
    int32_t jerk_units; ///< output of the jerk filter: the sum of many small steps, hence the long fraction
    double jerk_fraction;
};

enum class filter_choice
{
    none,
    jerk_only,
    all,
};

struct moving_position
{
    axis_position position;
    float speed; ///< per cycle
};

/// Makes the output of this cycle from the profile.
void filter_set_values(spf_rec& record, float acceleration);

/// A movement starts: the profile continues at the position that belongs to the present output, without a jump.
void init_spf_filter(spf_rec& record, filter_choice choice);
/// Returns where the profile would continue, and changes nothing.
moving_position inv_spf_filter_x(const spf_rec& record);
/// Returns the cycles from the last movement of the profile to the last one of the output.
int32_t filter_run_out(const spf_rec& record);

/// These set new filter lengths, only while nothing moves. They return true when refused.
bool init_axlim_t_jolt(pxc_axis& axis, spf_rec& record, float jolt_time);
bool wr_zv_filter_t2(pxc_axis& axis, spf_rec& record, float time);

} // namespace drive_emulation
