// Proves the layout of the records.

#include "jog.h"

#include "frame/record_layout.h"

// clang-format off

namespace MC_KQ_JogVelocity_layout {
using Block = MC_KQ_JogVelocity_typ;
    // Offsets are in bytes and hold where a pointer takes 4 of them: `Axis` at 0 puts `Velocity`
    // at 4. `Jogging` fills byte 75, so the record ends at 76 without padding.
    SIZE(76)
    AT(0, Axis) AT(4, Velocity) AT(8, Acceleration) AT(12, Deceleration) AT(16, ErrorID) AT(20, AxisLatch)
    AT(24, DriveVelocity) AT(36, PositiveLatch) AT(41, AbortLatch) AT(42, ErrorLatch) AT(44, ErrorNumber)
    AT(47, State) AT(48, Halting) AT(49, Active) AT(50, Token) AT(51, ListLockKey) AT(52, DeferredError)
    AT(56, VelocityLatch) AT(68, Enable) AT(69, JogPositive) AT(70, JogNegative) AT(71, Ready) AT(72, Busy)
    AT(73, CommandAborted) AT(74, Error) AT(75, Jogging)
}

namespace MC_KQ_JogLimitPosition_layout {
using Block = MC_KQ_JogLimitPosition_typ;
    // `LimitReached` takes byte 104, and the alignment of 4 rounds the end from 105 up to 108.
    // Unnamed fields are covered through their neighbours: if `StartPeriod` at 84 outgrew its 8
    // bytes, `DeferredError` would leave 92.
    SIZE(108)
    AT(0, Axis) AT(4, Velocity) AT(8, Acceleration) AT(12, Deceleration) AT(16, FirstPosition)
    AT(20, LastPosition) AT(24, ErrorID) AT(28, AxisLatch) AT(44, FirstLimit) AT(48, LastLimit)
    AT(52, PositiveLatch) AT(57, AbortLatch) AT(58, ErrorLatch) AT(60, ErrorNumber) AT(64, State)
    AT(65, Halting) AT(66, Token) AT(67, ListLockKey) AT(68, VelocityLatch) AT(80, TargetSent)
    AT(84, StartPeriod) AT(92, DeferredError) AT(94, Active) AT(96, Enable) AT(97, JogPositive)
    AT(98, JogNegative) AT(99, Ready) AT(100, Busy) AT(101, CommandAborted) AT(102, Error) AT(103, Jogging)
    AT(104, LimitReached)
}

namespace MC_KQ_JogTargetPosition_layout {
using Block = MC_KQ_JogTargetPosition_typ;
    // The three records don't share their offsets: `State` is at 47, 64 and 57. One can't be read
    // through the type of another. Here `GoToTargetLatch` also lies between the two direction
    // latches, so the fields can't be copied as one run.
    SIZE(104)
    AT(0, Axis) AT(4, Velocity) AT(8, Acceleration) AT(12, Deceleration) AT(16, TargetPosition)
    AT(20, ErrorID) AT(24, AxisLatch) AT(40, DriveTarget) AT(44, PositiveLatch) AT(45, GoToTargetLatch)
    AT(46, NegativeLatch) AT(50, AbortLatch) AT(51, ErrorLatch) AT(52, ErrorNumber) AT(57, State)
    AT(58, Halting) AT(59, Direction) AT(60, Token) AT(61, ListLockKey) AT(62, Active) AT(64, VelocityLatch)
    AT(88, DeferredError) AT(92, Enable) AT(93, GoToTarget) AT(94, JogPositive) AT(95, JogNegative)
    AT(96, Ready) AT(97, Busy) AT(98, CommandAborted) AT(99, Error) AT(100, Jogging) AT(101, MovingToTarget)
    AT(102, TargetReached)
}
