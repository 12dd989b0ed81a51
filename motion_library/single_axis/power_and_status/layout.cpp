// Proves the layout of the records.

#include "power_and_status.h"

#include "frame/record_layout.h"

// clang-format off

namespace MC_Power_layout {
using Block = MC_Power_typ;
    // `AxisLatch` at 12 and `TimeStamp` at 16 leave four bytes for a pointer, so these numbers
    // hold only for a 32-bit target. The last flag lies at 27 and fills the 28 bytes: one more
    // behind it would make the record 32 bytes long.
    SIZE(28)
    AT(0, Axis) AT(4, ErrorID) AT(6, State) AT(7, ListLockKey) AT(8, ErrorNumber) AT(12, AxisLatch) AT(16, TimeStamp)
    AT(20, TargetState) AT(22, Enable) AT(23, Status) AT(24, Busy) AT(25, Error) AT(26, ErrorLatch)
    AT(27, EnableFell)
}

namespace MC_Stop_layout {
using Block = MC_Stop_typ;
    // The last flag ends at 34, and two bytes of padding bring the record to 36, a multiple of the
    // four that its pointer needs.
    SIZE(36)
    AT(0, Axis) AT(4, Deceleration) AT(8, ErrorID) AT(12, AxisLatch) AT(16, ErrorNumber) AT(24, State)
    AT(25, Token) AT(26, Execute) AT(27, Done) AT(28, Busy) AT(29, CommandAborted) AT(30, Error)
    AT(31, ExecuteLatch) AT(32, ErrorLatch) AT(33, AbortLatch)
}

namespace MC_Reset_layout {
using Block = MC_Reset_typ;
    // `State` follows directly on the two bytes of `ErrorNumber`, and the five flags from 15 to 19
    // fill the record without padding at its end.
    SIZE(20)
    AT(0, Axis) AT(4, ErrorID) AT(6, EarlierRecords) AT(8, AxisLatch) AT(12, ErrorNumber) AT(14, State)
    AT(15, Execute) AT(16, Done) AT(17, Busy) AT(18, Error) AT(19, ErrorLatch)
}

namespace MC_SetOverride_layout {
using Block = MC_SetOverride_typ;
    SIZE(40)
    AT(0, Axis) AT(4, VelFactor) AT(8, AccFactor) AT(12, ErrorID) AT(16, AxisLatch) AT(20, AppliedVelFactor)
    AT(24, AppliedAccFactor) AT(32, ErrorNumber) AT(34, State) AT(35, Enable) AT(36, Enabled) AT(37, Busy)
    AT(38, Error) AT(39, ErrorLatch)
}

namespace MC_ReadStatus_layout {
using Block = MC_ReadStatus_typ;
    // The eight states take the bytes 19 to 26 in another order than `show_state` sets them, which
    // does no harm as it goes by name.
    SIZE(28)
    AT(0, Axis) AT(4, ErrorID) AT(8, AxisLatch) AT(12, ErrorNumber) AT(14, State) AT(15, Enable)
    AT(16, Valid) AT(17, Busy) AT(18, Error) AT(19, ErrorStop) AT(20, Disabled) AT(21, Stopping)
    AT(22, StandStill) AT(23, DiscreteMotion) AT(24, ContinuousMotion) AT(25, SynchronizedMotion)
    AT(26, Homing) AT(27, ErrorLatch)
}

namespace MC_ReadActualPosition_layout {
using Block = MC_ReadActualPosition_typ;
    SIZE(24)
    AT(0, Axis) AT(4, ErrorID) AT(8, Position) AT(12, AxisLatch) AT(16, ErrorNumber) AT(18, State)
    AT(19, Enable) AT(20, Valid) AT(21, Busy) AT(22, Error) AT(23, ErrorLatch)
}

namespace MC_ReadActualVelocity_layout {
using Block = MC_ReadActualVelocity_typ;
    // The offsets are those of `MC_ReadActualPosition`, with `Velocity` in the place of
    // `Position`.
    SIZE(24)
    AT(0, Axis) AT(4, ErrorID) AT(8, Velocity) AT(12, AxisLatch) AT(16, ErrorNumber) AT(18, State)
    AT(19, Enable) AT(20, Valid) AT(21, Busy) AT(22, Error) AT(23, ErrorLatch)
}

namespace MC_ReadActualTorque_layout {
using Block = MC_ReadActualTorque_typ;
    // `ErrorLatch` ends at 29, so three bytes of padding follow.
    SIZE(32)
    AT(0, Axis) AT(4, ErrorID) AT(8, Torque) AT(12, AxisLatch) AT(16, ValueOffset)
    AT(19, CyclicLockKey) AT(20, ErrorNumber) AT(22, State) AT(23, ListLockKey) AT(24, Enable) AT(25, Valid)
    AT(26, Busy) AT(27, Error) AT(28, ErrorLatch)
}
