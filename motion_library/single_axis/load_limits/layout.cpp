// Proves the layout of the records.

#include "load_limits.h"

#include "frame/record_layout.h"

// clang-format off

namespace MC_LimitLoad_layout {
using Block = MC_LimitLoad_typ;
    // The two lock keys are bytes of their own, at 24 and 25. `Error` at 40 is the last field, and
    // the alignment of 4 rounds the end from 41 up to 44.
    SIZE(44)
    AT(0, Axis) AT(4, Load) AT(8, Direction) AT(10, ErrorID) AT(12, AxisLatch) AT(20, ErrorNumber)
    AT(23, State) AT(24, ListLockKey) AT(25, CyclicLockKey) AT(28, ValueOffset) AT(32, DeferredError)
    AT(36, Enable) AT(37, Busy) AT(38, Active) AT(39, Limiting) AT(40, Error)
}

namespace MC_KQ_LimitLoad_layout {
using Block = MC_KQ_LimitLoad_typ;
    // No field between `DeferredError` at 56 and `Enable` at 84 is named, but one that grows past
    // its room there moves `Enable` and shows up.
    SIZE(92)
    AT(0, Axis) AT(4, PosAccelTorque) AT(8, PosDecelTorque) AT(12, NegAccelTorque) AT(16, NegDecelTorque)
    AT(20, Mode) AT(22, PosAccelTorqueParID) AT(24, PosDecelTorqueParID) AT(26, NegAccelTorqueParID)
    AT(28, NegDecelTorqueParID) AT(30, ErrorID) AT(32, AxisLatch) AT(42, ErrorNumber) AT(45, State)
    AT(47, ListLockKey) AT(48, CyclicLockKey) AT(52, ValueOffset) AT(56, DeferredError) AT(84, Enable)
    AT(85, Update) AT(86, Busy) AT(87, Active) AT(88, Limiting) AT(89, Error) AT(90, UpdateDone)
}

namespace MC_KQ_LimitLoadCam_layout {
using Block = MC_KQ_LimitLoadCam_typ;
    // `State` at 39 lies ahead of `ErrorNumber` at 64, while in the two records above it follows.
    SIZE(88)
    AT(0, Axis) AT(4, PosCamIndex) AT(8, PosValueA) AT(12, PosValueB) AT(16, NegCamIndex) AT(20, NegValueA)
    AT(24, NegValueB) AT(28, Mode) AT(30, ErrorID) AT(32, AxisLatch) AT(39, State) AT(64, ErrorNumber)
    AT(67, ListLockKey) AT(68, CyclicLockKey) AT(72, ValueOffset) AT(76, DeferredError) AT(80, Enable)
    AT(81, Update) AT(82, Busy) AT(83, Active) AT(84, Limiting) AT(85, Error) AT(86, UpdateDone)
}
