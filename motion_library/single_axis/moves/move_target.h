/// Where a movement on a periodic axis ends.
#pragma once

#include "state/periodic_position.h"

#include <cstdint>

namespace motion_library
{

/// From this `Direction` on, a target is reached with the drive's cam automat, and the library chooses its period.
inline constexpr uint8_t automat_directions = 100;

/// 0 or an error: is the direction known, and the target in the period?
uint16_t check_direction(const ModuloRecord&, int32_t target, uint8_t direction);

/// Period in which an axis reaches a target in the given direction. A target within the tolerance (user units) is taken
/// the short way round, unless it lies in another period. The base may lie behind the end of what the drive can count.
int64_t period_base_of_target(const ModuloRecord&, float tolerance, int32_t target, uint8_t direction);

/// A distance further.
PeriodicPosition split_target(PeriodicPosition from, int32_t distance, uint32_t period);

} // namespace motion_library
