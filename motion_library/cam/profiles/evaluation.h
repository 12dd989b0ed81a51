/// Reads a cam profile in both directions, as a coupling with these factors would run it. Positions are in drive units.
/// Both functions return 0 or an error number, and only read the profile.
#pragma once

#include "cam_profile.h"

#include <cstdint>

namespace motion_library
{

/// Gives the slave position for a master position from 0 to the scaled period. A joint belongs to the piece that ends
/// there, and the period itself gives the slave period.
uint16_t camSlavePosition(const CamProfileData* profile, float master_position, uint32_t master_factor,
                          int32_t slave_factor, float& slave_position);

/// Goes forward from `start` in whole master units, and gives the last step before the slave reaches a position. With
/// a slave factor of 0 every step is an answer for position 0, and `master_position` stays as it is.
uint16_t camMasterPosition(const CamProfileData* profile, float start, float slave_position,
                           uint32_t master_factor, int32_t slave_factor, float& master_position);

} // namespace motion_library
