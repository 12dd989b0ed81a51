/// Finds cam profiles: a data object by its name, and what a drive holds under a download index. Both can be called in
/// a cycle, and return 0 or the error number for the block to show.
#pragma once

#include "axis_structure.h"
#include "cam_profile.h"

#include <cstdint>

namespace motion_library
{

/// Looks up a cam data object; at most 12 characters of the name are read. The profile that it gives has a valid count
/// of polynomials, and all of them are there.
uint16_t getCamProfileDataAddress(const char* name, const CamProfileData*& profile);

/// Gives the periods of the profile that was downloaded to the axis's channel under an index. The master period is at
/// least 1. A period that is not wanted may be 0.
uint16_t getCamMasterSlavePeriod(const DRX40AXIS_typ* axis, uint16_t index, int32_t* master_period,
                                 int32_t* slave_period);

} // namespace motion_library
