// Proves the layout of the records.

#include "moves.h"

#include "frame/record_layout.h"

// clang-format off

namespace MC_MoveAbsolute_layout {
using Block = MC_MoveAbsolute_typ;
    // The last entry sits at 69 and the size is 72, so the end is rounded up to a multiple of
    // four. No entry covers the bytes between ListLockKey at 29 and State at 48, so a member moved
    // only within that stretch does not show here.
    SIZE(72)
    AT(0, Axis) AT(4, Position) AT(8, Velocity) AT(12, Acceleration) AT(16, Deceleration) AT(20, Direction)
    AT(22, ErrorID) AT(24, AxisLatch) AT(29, ListLockKey) AT(48, State) AT(56, ErrorNumber) AT(58, Token)
    AT(60, Execute) AT(61, Done) AT(62, Busy) AT(63, CommandAborted) AT(64, Error) AT(65, ExecuteLatch)
    AT(66, RestartRequest) AT(67, DoneLatch) AT(68, AbortLatch) AT(69, ErrorLatch)
}

namespace MC_MoveAdditive_layout {
using Block = MC_MoveAdditive_typ;
    // Without a direction ErrorID moves up to 20, and ListLockKey comes after State here, not
    // before it as in the absolute move. Shared names therefore have their own offsets in each
    // record, and one record cannot be read through the type of another.
    SIZE(72)
    AT(0, Axis) AT(4, Distance) AT(8, Velocity) AT(12, Acceleration) AT(16, Deceleration) AT(20, ErrorID)
    AT(24, AxisLatch) AT(52, ErrorNumber) AT(54, State) AT(55, ListLockKey) AT(56, Token) AT(59, Execute)
    AT(60, Done) AT(61, Busy) AT(62, CommandAborted) AT(63, Error) AT(64, ExecuteLatch)
    AT(65, RestartRequest) AT(66, DoneLatch) AT(67, AbortLatch) AT(68, ErrorLatch)
}

namespace MC_MoveVelocity_layout {
using Block = MC_MoveVelocity_typ;
    // InVelocity and InVelocityLatch stand where the positioning blocks have Done and DoneLatch.
    // ErrorLatch at 51 fills the record to its last byte, so anything appended makes it larger.
    SIZE(52)
    AT(0, Axis) AT(4, Velocity) AT(8, Acceleration) AT(12, Deceleration) AT(16, Direction) AT(18, ErrorID)
    AT(20, AxisLatch) AT(37, ListLockKey) AT(38, ErrorNumber) AT(40, State) AT(41, Token) AT(42, Execute)
    AT(43, InVelocity) AT(44, Busy) AT(45, CommandAborted) AT(46, Error) AT(47, ExecuteLatch)
    AT(48, RestartRequest) AT(49, InVelocityLatch) AT(50, AbortLatch) AT(51, ErrorLatch)
}

namespace MC_Halt_layout {
using Block = MC_Halt_typ;
    // Deceleration is the one movement value, which brings ErrorID forward to 8.
    SIZE(40)
    AT(0, Axis) AT(4, Deceleration) AT(8, ErrorID) AT(12, AxisLatch) AT(20, ErrorNumber) AT(22, State)
    AT(23, Token) AT(24, ListLockKey) AT(28, Execute) AT(29, Done) AT(30, Busy) AT(31, CommandAborted)
    AT(32, Error) AT(33, ExecuteLatch) AT(34, RestartRequest) AT(35, DoneLatch) AT(36, AbortLatch)
    AT(37, ErrorLatch)
}

namespace MC_KQ_MoveAbsoluteTriggStop_layout {
using Block = MC_KQ_MoveAbsoluteTriggStop_typ;
    // TriggerMode lies between Execute and Done and pushes the outputs back by one byte: Done is
    // at 78, two after Execute.
    SIZE(88)
    AT(0, Axis) AT(4, TriggerInput) AT(8, Position) AT(12, Velocity) AT(16, Acceleration)
    AT(20, Deceleration) AT(24, Direction) AT(28, TriggerDistance) AT(32, ErrorID) AT(36, AxisLatch)
    AT(60, TriggerInputLatch) AT(66, ErrorNumber) AT(72, State) AT(73, ListLockKey) AT(74, Token)
    AT(76, Execute) AT(77, TriggerMode) AT(78, Done) AT(79, Busy) AT(80, CommandAborted) AT(81, Error)
    AT(82, TriggerModeLatch) AT(83, ExecuteLatch) AT(84, RestartRequest) AT(85, DoneLatch)
    AT(86, AbortLatch) AT(87, ErrorLatch)
}

namespace MC_KQ_MoveAdditiveTriggStop_layout {
using Block = MC_KQ_MoveAdditiveTriggStop_typ;
    // TriggerInputLatch at 56 and ErrorNumber at 60 leave four bytes for the latched trigger, as
    // many as TriggerInput has between 4 and 8.
    SIZE(88)
    AT(0, Axis) AT(4, TriggerInput) AT(8, Distance) AT(12, Velocity) AT(16, Acceleration)
    AT(20, Deceleration) AT(24, TriggerDistance) AT(28, ErrorID) AT(32, AxisLatch) AT(56, TriggerInputLatch)
    AT(60, ErrorNumber) AT(62, State) AT(72, ListLockKey) AT(73, Token) AT(76, Execute) AT(77, TriggerMode)
    AT(78, Done) AT(79, Busy) AT(80, CommandAborted) AT(81, Error) AT(82, TriggerModeLatch)
    AT(83, ExecuteLatch) AT(84, RestartRequest) AT(85, DoneLatch) AT(86, AbortLatch) AT(87, ErrorLatch)
}

namespace MC_KQ_MoveVelocityTriggStop_layout {
using Block = MC_KQ_MoveVelocityTriggStop_typ;
    // There is no entry for a trigger mode, so Done follows Execute directly. This velocity move
    // has Done instead of InVelocity because it ends at a target after the trigger.
    SIZE(80)
    AT(0, Axis) AT(4, TriggerInput) AT(8, Velocity) AT(12, Acceleration) AT(16, Deceleration)
    AT(20, Direction) AT(24, TriggerDistance) AT(28, ErrorID) AT(32, AxisLatch) AT(50, ErrorNumber)
    AT(52, TriggerInputLatch) AT(56, State) AT(64, ListLockKey) AT(65, Token) AT(68, Execute) AT(69, Done)
    AT(70, Busy) AT(71, CommandAborted) AT(72, Error) AT(73, ExecuteLatch) AT(74, RestartRequest)
    AT(75, DoneLatch) AT(76, AbortLatch) AT(77, ErrorLatch)
}
