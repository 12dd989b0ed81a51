// Proves the layout of the records.

#include "homing.h"
#include "position_records.h"

#include "frame/record_layout.h"

// clang-format off

namespace MC_Home_layout {
using Block = MC_Home_typ;
    SIZE(48)
    AT(0, Axis) AT(4, Position) AT(8, HomingMode) AT(10, ErrorID) AT(12, AxisLatch) AT(16, DrivePosition)
    AT(20, ModeLatch) AT(21, ListLockKey) AT(22, ErrorNumber) AT(24, State) AT(25, Token)
    AT(28, PositionLatch) AT(32, StatusData) AT(36, Execute) AT(37, Done) AT(38, Busy)
    AT(39, CommandAborted) AT(40, Error) AT(41, ExecuteLatch) AT(42, DoneLatch) AT(43, AbortLatch)
    AT(44, ErrorLatch)
}

namespace MC_KQ_InitEndlessPosition_layout {
using Block = MC_KQ_InitEndlessPosition_typ;
    SIZE(24)
    AT(0, Axis) AT(4, DataAddress) AT(8, ErrorID) AT(12, AxisLatch) AT(16, ErrorNumber) AT(18, State)
    AT(19, Execute) AT(20, Done) AT(21, Busy) AT(22, Error) AT(23, ErrorLatch)
}

namespace MC_KQ_InitEndlessPosDrxEnc_layout {
using Block = MC_KQ_InitEndlessPosDrxEnc_typ;
    SIZE(36)
    AT(0, Axis) AT(4, Encoder) AT(8, DataAddress) AT(12, ErrorID) AT(16, AxisLatch) AT(20, ErrorNumber)
    AT(22, ErrorLatch) AT(23, EncoderIndex) AT(24, State) AT(25, DataValidLatch) AT(26, BusyLatch)
    AT(27, DoneLatch) AT(28, Execute) AT(29, Done) AT(30, Busy) AT(31, Error) AT(32, DataValid)
}

namespace MC_KQ_CheckEndlessPosition_layout {
using Block = MC_KQ_CheckEndlessPosition_typ;
    SIZE(32)
    AT(0, Axis) AT(4, DataAddress) AT(8, ErrorID) AT(12, AxisLatch) AT(16, DoneLatch) AT(17, BusyLatch)
    AT(18, ErrorLatch) AT(19, RegisteredLatch) AT(20, ErrorNumber) AT(22, DataValidLatch) AT(23, State)
    AT(24, Execute) AT(25, Done) AT(26, Busy) AT(27, Error) AT(28, Registered) AT(29, DataValid)
}

namespace MC_KQ_HomeDrxEncoder_layout {
using Block = MC_KQ_HomeDrxEncoder_typ;
    SIZE(80)
    AT(0, Axis) AT(4, Encoder) AT(8, HomingMode) AT(9, ReadHomingOffset) AT(12, Position)
    AT(16, ReferenceOffset) AT(20, ErrorID) AT(24, HomingOffset) AT(28, AxisLatch) AT(32, ExecuteLatch)
    AT(37, CyclicLockKey) AT(38, ErrorNumber) AT(40, HomingOffsetLatch) AT(44, ModeLatch)
    AT(47, EncoderIndex) AT(48, State) AT(49, ListLockKey) AT(50, DfxIndex) AT(52, DrivePosition)
    AT(56, OffsetLatch) AT(60, ValueOffset) AT(63, HomingNumber) AT(64, TimeStamp) AT(68, ModeCode) AT(72, Execute)
    AT(73, Done) AT(74, Busy) AT(75, CommandAborted) AT(76, Error)
}
