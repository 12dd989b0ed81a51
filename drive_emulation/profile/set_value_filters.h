#pragma once
// Two filters between the profile and the set position. The jerk filter averages the speed over the jolt time;
// the zero-vibration filter adds the profile once more, delayed by half an oscillation of the mechanics.

#include <cstdint>

#include "failed.h"
#include "state/position.h"
#include "state/profile.h"

namespace drive_emulation
{

struct pxc_axis;
struct spf_rec;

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
Failed init_axlim_t_jolt(pxc_axis& axis, spf_rec& record, float jolt_time);
Failed wr_zv_filter_t2(pxc_axis& axis, spf_rec& record, float time);

} // namespace drive_emulation
