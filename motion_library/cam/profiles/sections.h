/// Makes a cam profile of sections with a motion law each. Every law becomes one or more polynomials; no memory is
/// needed but the caller's.
#pragma once

#include "cam_profile_records.h"

#include <cstdint>

namespace motion_library
{

struct SectionResult
{
    uint16_t error; ///< 0 = the profile is complete; otherwise it may be partly written
    uint16_t index; ///< the point at which the error was found

    bool operator==(const SectionResult&) const = default;
};

/// Returns whether a straight line is allowed between two absolute points, with their derivatives.
bool line_can_join(const CamSectionPoint& start, const CamSectionPoint& end);

/// Reads the points up to the first one without a law, 129 at most.
SectionResult CalculateCamFromSections(const CamSectionPoint* points, CamProfileData& profile);

} // namespace motion_library
