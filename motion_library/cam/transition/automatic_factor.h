/// The automatic factor of `MC_KQ_CamTransition`: a pass lasts its time, at whatever speed the master runs. A pass that has begun
/// keeps its factor, so the factor is made for the speed that the master is expected to have.
#pragma once

#include "cam_transition.h"

#include <cstdint>

namespace motion_library::transition
{

inline bool follows_speed(const MC_KQ_CamTransition_typ& block)
{
    return block.AutoFactorLatch == auto_factor_mode::by_speed;
}

/// Returns whether a drive block measures the speed, because the master is a parameter.
inline bool measures_speed(const MC_KQ_CamTransition_typ& block)
{
    return follows_speed(block) && block.MasterParIDLatch != 0;
}

/// Takes the time of a pass. Returns false when that is too short for the drive.
bool take_pass_time(MC_KQ_CamTransition_typ&);

/// Returns the master factor for the speed that is expected now.
int32_t automatic_factor(const MC_KQ_CamTransition_typ&);

/// Expects no lesser speed than the master has or is commanded to.
void expect_speed(MC_KQ_CamTransition_typ&);
/// Does so in each call of a coupled block, and comes back to a lesser speed when that lasts.
void follow_speed(MC_KQ_CamTransition_typ&);

} // namespace motion_library::transition
