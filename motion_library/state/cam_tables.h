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

/// A download on its way. It reserves its index for as long as its key holds the axis's data-object lock.
struct PendingCam
{
    CamProfileTableEntry entry; ///< goes into the table when the drive has the profile
    uint8_t index;
    uint8_t key;
};

/// The real and the virtual axis of a channel may each download a cam at the same time.
struct CamDownloads
{
    KeyedLock lock; ///< for choosing an index and for writing the table; never held beyond a call
    PendingCam pending[2];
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
