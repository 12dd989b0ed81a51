/// What the library remembers of the cam profiles in a drive, and the room for the equations from which profiles are
/// computed.
#pragma once

#include "state/try_locks.h"

#include <cstdint>

namespace motion_library
{

inline constexpr int cam_profiles = 20;

/// This character stands in place of the name of a profile that was no data object.
inline constexpr char cam_from_memory = 1;

/// A profile that was loaded into a drive channel. Its index is its place in the table + 1. An entry is never cleared.
struct CamProfileTableEntry
{
    char name[11]; ///< name of the data object; empty = none, or `cam_from_memory`
    uint8_t periodic;
    int32_t masterPeriod; ///< this and the next are kept only for profiles from memory
    int32_t slavePeriod;
};

/// A download on its way. It reserves its index for as long as its key holds the axis's data-object lock.
struct PendingCam
{
    CamProfileTableEntry entry; ///< goes into the table when the drive has the profile
    uint8_t index;
    uint8_t key;
};

/// The downloads of a drive channel. Its real and its virtual axis may each download a cam at the same time.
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
    double rightSide[most_equations + 1]; ///< holds the solution afterwards
};

} // namespace motion_library
