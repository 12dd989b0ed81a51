// Proves the layout of the records.

#include "brake.h"

#include "frame/record_layout.h"

// clang-format off

namespace BrakeConfig_layout {
using Block = BrakeConfig_typ;
    // `MC_KQ_BrakeControl_typ` holds this record at offset 24, and its next listed field is at 40,
    // so a new size would move the fields behind it.
    SIZE(16)
    AT(0, Flag) AT(8, FilterTime) AT(12, HighModeBits)
}

namespace MC_KQ_BrakeOperation_layout {
using Block = MC_KQ_BrakeOperation_typ;
    SIZE(24)
    AT(0, Axis) AT(4, Command) AT(6, ErrorID) AT(8, AxisLatch) AT(12, CommandLatch) AT(13, ListLockKey)
    AT(14, ErrorNumber) AT(16, State) AT(17, Execute) AT(18, Done) AT(19, Busy) AT(20, Error)
    AT(21, ExecuteLatch)
}

namespace MC_KQ_BrakeControl_layout {
using Block = MC_KQ_BrakeControl_typ;
    // `ConfigLatch` and the `Drive` values of the test are not listed; moving them shows only if a
    // listed offset or the size changes.
    SIZE(116)
    AT(0, Axis) AT(4, Command) AT(8, TestTorque) AT(12, TestDuration) AT(16, PositionErrorLimit)
    AT(20, TestModeFlag) AT(24, BrakeConfig) AT(40, ErrorID) AT(44, MaxPositionError) AT(48, AxisLatch)
    AT(52, ExecuteLatch) AT(53, CommandLatch) AT(89, ListLockKey) AT(90, ErrorNumber) AT(98, DriveStatus)
    AT(103, State) AT(104, TimeStamp) AT(108, Execute) AT(109, Done) AT(110, Busy) AT(111, Error)
    AT(112, BrakeStatus)
}
