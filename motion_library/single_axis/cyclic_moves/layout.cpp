// Proves the layout of the records.

#include "cyclic_moves.h"

#include "frame/record_layout.h"

// clang-format off

namespace MC_KQ_MoveCyclicPosition_layout {
using Block = MC_KQ_MoveCyclicPosition_typ;
    // Each row pairs a byte offset with a member, so a member that is added, resized or moved
    // shifts the rows after it. `Axis` at 0 and `CyclicPosition` at 4 leave four bytes for the
    // axis pointer: the figures hold for a target with 32-bit pointers. Not every byte has a row;
    // `AxisLatch` ends at 36, yet `DrivePosition` begins at 40.
    SIZE(88)
    AT(0, Axis) AT(4, CyclicPosition) AT(12, Velocity) AT(16, Acceleration) AT(20, Deceleration)
    AT(24, SetValueParID) AT(26, ErrorID) AT(28, ParIDInUse) AT(32, AxisLatch) AT(40, DrivePosition)
    AT(44, DriveFraction) AT(48, DriveVelocity) AT(52, DriveAcceleration) AT(56, DriveDeceleration)
    AT(60, SetValueParIDLatch) AT(62, DeferredError) AT(64, cyclicAbsolute) AT(66, ErrorNumber)
    AT(70, ReceiveIndex) AT(72, StatusReads) AT(75, ReceiveLockKey) AT(76, ListLockKey) AT(77, Token)
    AT(78, State) AT(80, Enable) AT(81, Active) AT(82, Busy) AT(83, CommandAborted) AT(84, Error)
}

namespace MC_KQ_MoveCyclicVelocity_layout {
using Block = MC_KQ_MoveCyclicVelocity_typ;
    // The same names stand elsewhere than in the position record: `State` is at 72 here and at 78
    // there. The shared templates therefore have to reach members by name and never by offset.
    SIZE(84)
    AT(0, Axis) AT(4, Velocity) AT(8, Direction) AT(12, Acceleration) AT(16, Deceleration)
    AT(20, SetValueParID) AT(22, ErrorID) AT(24, ParIDInUse) AT(28, AxisLatch) AT(32, DriveVelocity)
    AT(36, DirectionLatch) AT(40, DriveAcceleration) AT(44, DriveDeceleration) AT(48, SetValueParIDLatch)
    AT(50, DeferredError) AT(54, ErrorNumber) AT(58, ListLockKey) AT(59, Token) AT(64, ReceiveIndex)
    AT(66, StatusReads) AT(69, ReceiveLockKey) AT(72, State) AT(76, Enable) AT(77, Active) AT(78, Busy)
    AT(79, CommandAborted) AT(80, Error)
}

namespace MC_KQ_MoveCyclicPositionExt_layout {
using Block = MC_KQ_MoveCyclicPositionExt_typ;
    // `Error` is the single byte at 96, and the size of 100 rounds the record up to a multiple of
    // four, as the alignment of its pointers asks. Three bytes at the end thus belong to no
    // member.
    SIZE(100)
    AT(0, Axis) AT(4, CyclicPosition) AT(12, InterpolationMode) AT(16, Velocity) AT(20, Acceleration)
    AT(24, Deceleration) AT(28, SetValueParID) AT(30, AdditiveParID) AT(32, StartVariant)
    AT(33, DisableOverride) AT(34, UseStopCommand) AT(36, ErrorID) AT(38, ParIDInUse) AT(40, AxisLatch)
    AT(44, DrivePosition) AT(48, DriveFraction) AT(52, DriveVelocity) AT(56, DriveAcceleration)
    AT(60, DriveDeceleration) AT(64, SetValueParIDLatch) AT(66, AdditiveParIDLatch)
    AT(68, StartVariantLatch) AT(69, DisableOverrideLatch) AT(70, UseStopCommandLatch)
    AT(72, InterpolationModeLatch) AT(73, cyclicAbsolute) AT(74, DeferredError) AT(76, OverridesSuspended)
    AT(77, Token) AT(78, ErrorNumber) AT(82, ReceiveIndex) AT(85, ReceiveLockKey) AT(88, ListLockKey)
    AT(89, State) AT(90, StatusReads) AT(92, Enable) AT(93, Active) AT(94, Busy) AT(95, CommandAborted)
    AT(96, Error)
}

namespace MC_KQ_MoveCyclicVelocityExt_layout {
using Block = MC_KQ_MoveCyclicVelocityExt_typ;
    // `InterpolationMode` at 9 follows `Direction` at 8 directly, so the direction takes one byte.
    // `Acceleration` comes at 16 and not at 12 as in `MC_KQ_MoveCyclicVelocity`, hence the two
    // velocity records can't be cast into each other.
    SIZE(92)
    AT(0, Axis) AT(4, Velocity) AT(8, Direction) AT(9, InterpolationMode) AT(16, Acceleration)
    AT(20, Deceleration) AT(24, SetValueParID) AT(26, AdditiveParID) AT(28, StartVariant)
    AT(30, UseStopCommand) AT(32, ErrorID) AT(34, ParIDInUse) AT(36, AxisLatch) AT(40, DriveVelocity)
    AT(48, DriveAcceleration) AT(52, DriveDeceleration) AT(56, SetValueParIDLatch)
    AT(58, AdditiveParIDLatch) AT(60, StartVariantLatch) AT(62, UseStopCommandLatch) AT(64, DirectionLatch)
    AT(65, InterpolationModeLatch) AT(66, DeferredError) AT(70, ErrorNumber) AT(74, ListLockKey)
    AT(75, Token) AT(76, ReceiveIndex) AT(79, ReceiveLockKey) AT(82, State) AT(83, StatusReads)
    AT(84, Enable) AT(85, Active) AT(86, Busy) AT(87, CommandAborted) AT(88, Error)
}
