/// Makes a cam profile of a table of points: as a spline, as quintics with the table's own derivatives, or as polynomials
/// of least squares that are blended at their joints.
#pragma once

#include "cam/profiles/linear_equations.h"

#include "cam_profile_records.h"

#include <cstdint>

namespace motion_library
{

/// Returns 0, or an error after which the profile may be partly written. `masters` may be 0; the options then give the
/// period. The lock must be held.
uint16_t CalculateCamFromPoints(const EquationLock& lock, const float* masters, const float* slaves,
                                uint16_t count, const CamPointsOptions& options, CamProfileData& profile);

} // namespace motion_library
