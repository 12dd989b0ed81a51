/// Where a movement ends, also on a periodic axis, and when it has reached its speed.
#pragma once

#include "state/periodic_position.h"

#include <cstdint>

namespace motion_library
{

struct McObj;

/// Returns 0 when the direction is known and the target lies in the period, else an error.
uint16_t check_direction(const ModuloRecord&, int32_t target, uint8_t direction);

/// Returns the period in which an axis reaches a target in the given direction. A target within the tolerance (user
/// units) is taken the short way round, unless it lies in another period. The base may lie behind the end of what the
/// drive can count.
int64_t period_base_of_target(const ModuloRecord&, PeriodicPosition now, float tolerance, int32_t target,
                              uint8_t direction);

/// Returns whether the drive can move the axis to a target that lies `way` from the position `from`. Its counter has 32
/// bits. It takes a periodic axis without software ends across their end, and any other the long way round.
bool is_reachable(const McObj&, int32_t from, int64_t way);

/// Returns the position that lies a distance further.
PeriodicPosition split_target(PeriodicPosition from, int32_t distance, uint32_t period);

/// Returns the position from which a distance counts: the target of a movement to a position, else where the axis is.
PeriodicPosition start_of_distance(const McObj&);

/// Notes that the axis stands at a new position: the next distance counts from there.
void InitCommandedOffsetAndPosition(McObj&, int32_t actual);

/// Returns whether an axis runs at a speed, as nearly as the drive can tell. Both are in drive units and have a sign.
bool runs_at(float actual, float speed);

} // namespace motion_library
