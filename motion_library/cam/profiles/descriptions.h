/// Turns a cam profile back into the descriptions from which one is computed, so that a stored cam can be changed on the
/// controller. The profile's count of polynomials must be valid.
#pragma once

#include "cam_profile_records.h"

#include <cstdint>
#include <span>

namespace motion_library
{

/// Writes one point for each polynomial, and the end point.
void describe_as_sections(const CamProfileData& profile, CamSectionPoint* points);

/// Returns 0, or why a profile cannot be sampled at these master positions.
uint16_t check_sample_positions(std::span<const float> masters);

/// Writes the slave positions at `masters`, or at equal distances where that is 0. Returns 0 or an error number.
uint16_t describe_as_points(const CamProfileData& profile, const float* masters, std::span<float> slaves);

/// Returns the options for a spline that has the period and the end derivatives of the profile.
CamPointsOptions spline_options_of(const CamProfileData& profile);

} // namespace motion_library
