#pragma once
// How the running curve of a cam automat goes from a compensation to its cam, and how a slave changes its speed
// while no compensation is planned.

#include "state/running_curve.h"

namespace drive_emulation
{

/// Starts at `speed`, in units per cycle, with the acceleration of the first phase and the jolt time.
void init_compgear_onl_v(online_speed& online, double speed, const compensation_limits& limits);
/// Changes the speed towards `target` as far as one cycle may, without overshoot.
void approach_speed(online_speed& online, double target);

/// Runs the cam. The offsets are those of the point at the lead-in, and become those of the cam's start.
void begin_cam(running_curve& curve);
/// Moves the offsets to the end of the compensation and runs the cam from there.
void end_compensation(running_curve& curve);

} // namespace drive_emulation
