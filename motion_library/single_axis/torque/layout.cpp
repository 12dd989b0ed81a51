// Proves the layout of the records.

#include "torque_control.h"

#include "frame/record_layout.h"

// clang-format off

namespace MC_TorqueControl_layout {
using Block = MC_TorqueControl_typ;
    // LimitActive ends at byte 83, and one byte of padding brings the size to 84. Members that are
    // not listed, such as those between ExecuteLatch and ErrorNumber, are held only by the offsets
    // around them.
    SIZE(84)
    AT(0, Axis) AT(4, Torque) AT(8, TorqueRamp) AT(12, Velocity) AT(16, Acceleration) AT(20, ErrorID)
    AT(24, AxisLatch) AT(28, ExecuteLatch) AT(54, ErrorNumber) AT(57, State) AT(64, Token)
    AT(65, CyclicLockKey) AT(66, ListLockKey) AT(68, ValueOffset) AT(76, Execute) AT(77, InTorque)
    AT(78, Busy) AT(79, Active) AT(80, CommandAborted) AT(81, Error) AT(82, LimitActive)
}

namespace MC_KQ_TorqueControl_layout {
using Block = MC_KQ_TorqueControl_typ;
    // The members that both blocks share lie elsewhere here, InTorque at 123 instead of 77, so
    // common code must reach them by name and not by offset.
    SIZE(132)
    AT(0, Axis) AT(4, Torque) AT(8, TorqueRamp) AT(12, PosVelocityLimit) AT(16, NegVelocityLimit)
    AT(20, Acceleration) AT(24, Mode) AT(28, TimeLimit) AT(32, EventParID) AT(34, TorqueParID)
    AT(36, ErrorID) AT(40, AxisLatch) AT(86, ErrorNumber) AT(88, DeferredError) AT(94, State) AT(100, Token)
    AT(101, CyclicLockKey) AT(102, ListLockKey) AT(104, ValueOffset) AT(120, Enable) AT(121, Update)
    AT(122, Start) AT(123, InTorque) AT(124, Busy) AT(125, Active) AT(126, CommandAborted) AT(127, Error)
    AT(128, UpdateDone) AT(129, ReadyToStart) AT(130, LimitActive)
}
