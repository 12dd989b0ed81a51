// Proves the layout of the records.

#include "homing.h"

#include "frame/record_layout.h"

// clang-format off

namespace MC_Home_layout {
using Block = MC_Home_typ;
    // The numbers are byte offsets. AxisLatch, a pointer, has the four bytes from 12 to 16, so
    // they hold for a target with 32-bit pointers. A member inserted in the middle shifts those
    // after it.
    SIZE(48)
    AT(0, Axis) AT(4, Position) AT(8, HomingMode) AT(10, ErrorID) AT(12, AxisLatch) AT(16, DrivePosition)
    AT(20, ModeLatch) AT(21, ListLockKey) AT(22, ErrorNumber) AT(24, State) AT(25, Token)
    AT(28, PositionLatch) AT(32, StatusData) AT(36, Execute) AT(37, Done) AT(38, Busy)
    AT(39, CommandAborted) AT(40, Error) AT(41, ExecuteLatch) AT(42, DoneLatch) AT(43, AbortLatch)
    AT(44, ErrorLatch)
}

namespace MC_KQ_HomeDrxEncoder_layout {
using Block = MC_KQ_HomeDrxEncoder_typ;
    // The list need not name each byte: nothing is stated here about those between ExecuteLatch at
    // 32 and CyclicLockKey at 37.
    SIZE(80)
    AT(0, Axis) AT(4, Encoder) AT(8, HomingMode) AT(9, ReadHomingOffset) AT(12, Position)
    AT(16, ReferenceOffset) AT(20, ErrorID) AT(24, HomingOffset) AT(28, AxisLatch) AT(32, ExecuteLatch)
    AT(37, CyclicLockKey) AT(38, ErrorNumber) AT(40, HomingOffsetLatch) AT(44, ModeLatch)
    AT(47, EncoderIndex) AT(48, State) AT(49, ListLockKey) AT(50, DfxIndex) AT(52, DrivePosition)
    AT(56, OffsetLatch) AT(60, ValueOffset) AT(63, HomingNumber) AT(64, TimeStamp) AT(68, ModeCode) AT(72, Execute)
    AT(73, Done) AT(74, Busy) AT(75, CommandAborted) AT(76, Error)
}
