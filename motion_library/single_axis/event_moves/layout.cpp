// Proves the layout of the records.

#include "event_moves.h"

#include "frame/record_layout.h"

// clang-format off

namespace MC_KQ_EventMoveAbsolute_layout {
using Block = MC_KQ_EventMoveAbsolute_typ;
    // Direction and Mode share four bytes, as do PositionParID and ErrorID, which brings AxisLatch
    // to 32 without a gap. No member is listed between DirectionLatch at 62 and StatusOffset at
    // 72, so a change there shows only in the offsets behind it or in the size.
    SIZE(96)
    AT(0, Axis) AT(4, EventInput) AT(8, Position) AT(12, Velocity) AT(16, Acceleration) AT(20, Deceleration)
    AT(24, Direction) AT(26, Mode) AT(28, PositionParID) AT(30, ErrorID) AT(32, AxisLatch)
    AT(36, EventInputLatch) AT(40, DriveTarget) AT(44, DriveVelocity) AT(48, DriveAcceleration)
    AT(52, DriveDeceleration) AT(56, ModeLatch) AT(58, TargetParIDLatch) AT(60, ErrorNumber)
    AT(62, DirectionLatch) AT(72, StatusOffset) AT(75, CyclicMark) AT(76, State) AT(77, CyclicLockKey)
    AT(78, ListLockKey) AT(79, Token) AT(81, Execute) AT(82, Done) AT(83, Busy) AT(84, CommandAborted)
    AT(85, Error) AT(86, Active) AT(87, ExecuteLatch) AT(88, DeferredError) AT(90, StatusIsNew)
    AT(91, MovementSeen)
}

namespace MC_KQ_EventMoveAdditive_layout {
using Block = MC_KQ_EventMoveAdditive_typ;
    // There is no Direction, but AxisLatch still starts at 32, so the latches up to ErrorNumber
    // lie as in the absolute move. PeriodBase and TargetInside then push StatusOffset and all
    // listed behind it back by four bytes, and the size from 96 to 100.
    SIZE(100)
    AT(0, Axis) AT(4, EventInput) AT(8, Distance) AT(12, Velocity) AT(16, Acceleration) AT(20, Deceleration)
    AT(24, Mode) AT(26, DistanceParID) AT(28, ErrorID) AT(32, AxisLatch) AT(36, EventInputLatch)
    AT(40, DriveDistance) AT(44, DriveVelocity) AT(48, DriveAcceleration) AT(52, DriveDeceleration)
    AT(56, ModeLatch) AT(58, TargetParIDLatch) AT(60, ErrorNumber) AT(64, PeriodBase) AT(68, TargetInside)
    AT(76, StatusOffset) AT(79, CyclicMark) AT(80, State) AT(81, CyclicLockKey) AT(82, ListLockKey)
    AT(83, Token) AT(85, Execute) AT(86, Done) AT(87, Busy) AT(88, CommandAborted) AT(89, Error)
    AT(90, Active) AT(91, ExecuteLatch) AT(92, DeferredError) AT(94, StatusIsNew) AT(95, MovementSeen)
}

namespace MC_KQ_EventMoveVelocity_layout {
using Block = MC_KQ_EventMoveVelocity_typ;
    // Without a position, the members from Velocity to EventInputLatch lie four bytes earlier than
    // in the absolute move. The lock keys follow DirectionLatch here instead of State, so the rest
    // can't be derived from the other records by one fixed shift.
    SIZE(88)
    AT(0, Axis) AT(4, EventInput) AT(8, Velocity) AT(12, Acceleration) AT(16, Deceleration)
    AT(20, Direction) AT(22, Mode) AT(24, VelocityParID) AT(26, ErrorID) AT(28, AxisLatch)
    AT(32, EventInputLatch) AT(36, DriveVelocity) AT(40, DriveAcceleration) AT(44, DriveDeceleration)
    AT(48, DirectionLatch) AT(49, CyclicLockKey) AT(50, ListLockKey) AT(52, ModeLatch)
    AT(54, TargetParIDLatch) AT(56, ErrorNumber) AT(62, StatusOffset) AT(66, SpeedOffset) AT(69, CyclicMark)
    AT(70, State) AT(71, Token) AT(72, Execute) AT(73, InVelocity) AT(74, Busy) AT(75, CommandAborted)
    AT(76, Error) AT(77, Active) AT(78, ExecuteLatch) AT(80, DeferredError) AT(82, StatusIsNew)
    AT(83, MovementSeen)
}
