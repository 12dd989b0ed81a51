/// Cam profiles in a drive, and the equations from which profiles are computed.
#pragma once

#include "state/try_locks.h"

#include <cstdint>

namespace motion_library
{

inline constexpr int cam_profiles = 20;

/// Stands in place of the name of a profile that was no data object.
inline constexpr char cam_from_memory = 1;

/// Profile that was loaded into a drive channel under the index of its place + 1. Never cleared.
struct CamProfileTableEntry
{
    char name[11]; ///< of the data object; empty = none, or `cam_from_memory`
    uint8_t periodic;
    int32_t masterPeriod; ///< only of profiles from memory
    int32_t slavePeriod;
};

inline constexpr int most_equations = 129;

/// One system of linear equations for the whole library. Row, column and place 0 are not used.
struct McEquSysArea
{
    KeyedLock lock;
    uint8_t solved;
    int32_t dimension;
    double coefficient[most_equations + 1][most_equations + 1];
    double rightSide[most_equations + 1]; ///< the solution afterwards
};

} // namespace motion_library
