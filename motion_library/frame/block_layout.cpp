// Proves that the records of the function blocks have the layout that user programs are compiled with.

#include "motion_blocks.h"

#include <cstddef>

// clang-format off
#define AT(offset, member) static_assert(offsetof(Block, member) == (offset));

namespace MC_Power_layout {
using Block = MC_Power_typ;
    AT(0, Axis) AT(4, ErrorID) AT(6, State) AT(8, ErrorNumber) AT(12, AxisLatch) AT(16, TimeStamp)
    AT(20, TargetState) AT(22, Enable) AT(23, Status) AT(24, Busy) AT(25, Error) AT(26, ErrorLatch)
}

namespace MC_Stop_layout {
using Block = MC_Stop_typ;
    AT(0, Axis) AT(4, Deceleration) AT(8, ErrorID) AT(12, AxisLatch) AT(16, ErrorNumber) AT(24, State)
    AT(25, Token) AT(26, Execute) AT(27, Done) AT(28, Busy) AT(29, CommandAborted) AT(30, Error)
    AT(31, ExecuteLatch) AT(32, ErrorLatch) AT(33, AbortLatch)
}

namespace MC_Reset_layout {
using Block = MC_Reset_typ;
    AT(0, Axis) AT(4, ErrorID) AT(8, AxisLatch) AT(12, ErrorNumber) AT(14, State) AT(15, Execute)
    AT(16, Done) AT(17, Busy) AT(18, Error) AT(19, ErrorLatch)
}

namespace MC_SetOverride_layout {
using Block = MC_SetOverride_typ;
    AT(0, Axis) AT(4, VelFactor) AT(8, AccFactor) AT(12, ErrorID) AT(16, AxisLatch) AT(20, AppliedVelFactor)
    AT(24, AppliedAccFactor) AT(32, ErrorNumber) AT(34, State) AT(35, Enable) AT(36, Enabled) AT(37, Busy)
    AT(38, Error) AT(39, ErrorLatch)
}

namespace MC_ReadStatus_layout {
using Block = MC_ReadStatus_typ;
    AT(0, Axis) AT(4, ErrorID) AT(8, AxisLatch) AT(12, ErrorNumber) AT(14, State) AT(15, Enable)
    AT(16, Valid) AT(17, Busy) AT(18, Error) AT(19, ErrorStop) AT(20, Disabled) AT(21, Stopping)
    AT(22, StandStill) AT(23, DiscreteMotion) AT(24, ContinuousMotion) AT(25, SynchronizedMotion)
    AT(26, Homing) AT(27, ErrorLatch)
}

namespace MC_ReadActualPosition_layout {
using Block = MC_ReadActualPosition_typ;
    AT(0, Axis) AT(4, ErrorID) AT(8, Position) AT(12, AxisLatch) AT(16, ErrorNumber) AT(18, State)
    AT(19, Enable) AT(20, Valid) AT(21, Busy) AT(22, Error) AT(23, ErrorLatch)
}

namespace MC_ReadActualVelocity_layout {
using Block = MC_ReadActualVelocity_typ;
    AT(0, Axis) AT(4, ErrorID) AT(8, Velocity) AT(12, AxisLatch) AT(16, ErrorNumber) AT(18, State)
    AT(19, Enable) AT(20, Valid) AT(21, Busy) AT(22, Error) AT(23, ErrorLatch)
}

namespace MC_ReadActualTorque_layout {
using Block = MC_ReadActualTorque_typ;
    AT(0, Axis) AT(4, ErrorID) AT(8, Torque) AT(12, AxisLatch) AT(16, ValueOffset) AT(18, RecordIndex)
    AT(19, CyclicLockKey) AT(20, ErrorNumber) AT(22, State) AT(23, ListLockKey) AT(24, Enable) AT(25, Valid)
    AT(26, Busy) AT(27, Error) AT(28, ErrorLatch)
}

namespace MC_MoveAbsolute_layout {
using Block = MC_MoveAbsolute_typ;
    AT(0, Axis) AT(4, Position) AT(8, Velocity) AT(12, Acceleration) AT(16, Deceleration) AT(20, Direction)
    AT(22, ErrorID) AT(24, AxisLatch) AT(29, ListLockKey) AT(48, State) AT(56, ErrorNumber) AT(58, Token)
    AT(60, Execute) AT(61, Done) AT(62, Busy) AT(63, CommandAborted) AT(64, Error) AT(65, ExecuteLatch)
    AT(66, RestartRequest) AT(67, DoneLatch) AT(68, AbortLatch) AT(69, ErrorLatch)
}

namespace MC_MoveAdditive_layout {
using Block = MC_MoveAdditive_typ;
    AT(0, Axis) AT(4, Distance) AT(8, Velocity) AT(12, Acceleration) AT(16, Deceleration) AT(20, ErrorID)
    AT(24, AxisLatch) AT(52, ErrorNumber) AT(54, State) AT(55, ListLockKey) AT(56, Token) AT(59, Execute)
    AT(60, Done) AT(61, Busy) AT(62, CommandAborted) AT(63, Error) AT(64, ExecuteLatch)
    AT(65, RestartRequest) AT(66, DoneLatch) AT(67, AbortLatch) AT(68, ErrorLatch)
}

namespace MC_MoveVelocity_layout {
using Block = MC_MoveVelocity_typ;
    AT(0, Axis) AT(4, Velocity) AT(8, Acceleration) AT(12, Deceleration) AT(16, Direction) AT(18, ErrorID)
    AT(20, AxisLatch) AT(37, ListLockKey) AT(38, ErrorNumber) AT(40, State) AT(41, Token) AT(42, Execute)
    AT(43, InVelocity) AT(44, Busy) AT(45, CommandAborted) AT(46, Error) AT(47, ExecuteLatch)
    AT(48, RestartRequest) AT(49, InVelocityLatch) AT(50, AbortLatch) AT(51, ErrorLatch)
}

namespace MC_Halt_layout {
using Block = MC_Halt_typ;
    AT(0, Axis) AT(4, Deceleration) AT(8, ErrorID) AT(12, AxisLatch) AT(20, ErrorNumber) AT(22, State)
    AT(23, Token) AT(24, ListLockKey) AT(28, Execute) AT(29, Done) AT(30, Busy) AT(31, CommandAborted)
    AT(32, Error) AT(33, ExecuteLatch) AT(34, RestartRequest) AT(35, DoneLatch) AT(36, AbortLatch)
    AT(37, ErrorLatch)
}

namespace MC_KQ_MoveAbsoluteTriggStop_layout {
using Block = MC_KQ_MoveAbsoluteTriggStop_typ;
    AT(0, Axis) AT(4, TriggerInput) AT(8, Position) AT(12, Velocity) AT(16, Acceleration)
    AT(20, Deceleration) AT(24, Direction) AT(28, TriggerDistance) AT(32, ErrorID) AT(36, AxisLatch)
    AT(60, TriggerInputLatch) AT(66, ErrorNumber) AT(72, State) AT(73, ListLockKey) AT(74, Token)
    AT(76, Execute) AT(77, TriggerMode) AT(78, Done) AT(79, Busy) AT(80, CommandAborted) AT(81, Error)
    AT(82, TriggerModeLatch) AT(83, ExecuteLatch) AT(84, RestartRequest) AT(85, DoneLatch)
    AT(86, AbortLatch) AT(87, ErrorLatch)
}

namespace MC_KQ_MoveAdditiveTriggStop_layout {
using Block = MC_KQ_MoveAdditiveTriggStop_typ;
    AT(0, Axis) AT(4, TriggerInput) AT(8, Distance) AT(12, Velocity) AT(16, Acceleration)
    AT(20, Deceleration) AT(24, TriggerDistance) AT(28, ErrorID) AT(32, AxisLatch) AT(56, TriggerInputLatch)
    AT(60, ErrorNumber) AT(62, State) AT(72, ListLockKey) AT(73, Token) AT(76, Execute) AT(77, TriggerMode)
    AT(78, Done) AT(79, Busy) AT(80, CommandAborted) AT(81, Error) AT(82, TriggerModeLatch)
    AT(83, ExecuteLatch) AT(84, RestartRequest) AT(85, DoneLatch) AT(86, AbortLatch) AT(87, ErrorLatch)
}

namespace MC_KQ_MoveVelocityTriggStop_layout {
using Block = MC_KQ_MoveVelocityTriggStop_typ;
    AT(0, Axis) AT(4, TriggerInput) AT(8, Velocity) AT(12, Acceleration) AT(16, Deceleration)
    AT(20, Direction) AT(24, TriggerDistance) AT(28, ErrorID) AT(32, AxisLatch) AT(50, ErrorNumber)
    AT(52, TriggerInputLatch) AT(56, State) AT(64, ListLockKey) AT(65, Token) AT(68, Execute) AT(69, Done)
    AT(70, Busy) AT(71, CommandAborted) AT(72, Error) AT(73, ExecuteLatch) AT(74, RestartRequest)
    AT(75, DoneLatch) AT(76, AbortLatch) AT(77, ErrorLatch)
}

namespace MC_KQ_InitCyclicRead_layout {
using Block = MC_KQ_InitCyclicRead_typ;
    AT(0, Axis) AT(4, ParID) AT(8, DataAddress) AT(12, DataType) AT(14, Mode) AT(16, ErrorID) AT(48, State)
    AT(49, Execute) AT(50, Done) AT(51, Busy) AT(52, Error)
}

namespace MC_KQ_InitCyclicWrite_layout {
using Block = MC_KQ_InitCyclicWrite_typ;
    AT(0, Axis) AT(4, ParID) AT(8, DataAddress) AT(12, DataType) AT(14, Mode) AT(16, ErrorID) AT(44, State)
    AT(45, Execute) AT(46, Done) AT(47, Busy) AT(48, Error)
}

namespace MC_KQ_CyclicRead_layout {
using Block = MC_KQ_CyclicRead_typ;
    AT(0, Axis) AT(4, ParID) AT(8, DataAddress) AT(12, DataType) AT(14, Mode) AT(16, ErrorID) AT(44, State)
    AT(48, Enable) AT(49, Valid) AT(50, Busy) AT(51, Error)
}

namespace MC_KQ_CyclicWrite_layout {
using Block = MC_KQ_CyclicWrite_typ;
    AT(0, Axis) AT(4, ParID) AT(8, DataAddress) AT(12, DataType) AT(14, Mode) AT(16, ErrorID) AT(41, State)
    AT(48, Enable) AT(49, Valid) AT(50, Busy) AT(51, Error)
}

namespace MC_KQ_CyclicReadDataInfo_layout {
using Block = MC_KQ_CyclicReadDataInfo_typ;
    AT(0, Axis) AT(4, ErrorID) AT(6, RecordsInUse) AT(8, ReadEntries) AT(12, CycleTime)
    AT(16, RecordUpdateTime) AT(20, ActualRecord) AT(22, RecordInfo) AT(684, Enable) AT(685, Valid)
    AT(686, Busy) AT(687, Error)
}

namespace MC_Home_layout {
using Block = MC_Home_typ;
    AT(0, Axis) AT(4, Position) AT(8, HomingMode) AT(10, ErrorID) AT(12, AxisLatch) AT(16, DrivePosition)
    AT(20, ModeLatch) AT(21, ListLockKey) AT(22, ErrorNumber) AT(24, State) AT(25, Token)
    AT(28, PositionLatch) AT(32, StatusData) AT(36, Execute) AT(37, Done) AT(38, Busy)
    AT(39, CommandAborted) AT(40, Error) AT(41, ExecuteLatch) AT(42, DoneLatch) AT(43, AbortLatch)
    AT(44, ErrorLatch)
}

namespace MC_KQ_InitEndlessPosition_layout {
using Block = MC_KQ_InitEndlessPosition_typ;
    AT(0, Axis) AT(4, DataAddress) AT(8, ErrorID) AT(12, AxisLatch) AT(16, ErrorNumber) AT(18, State)
    AT(19, Execute) AT(20, Done) AT(21, Busy) AT(22, Error) AT(23, ErrorLatch)
}

namespace MC_KQ_InitEndlessPosDrxEnc_layout {
using Block = MC_KQ_InitEndlessPosDrxEnc_typ;
    AT(0, Axis) AT(4, Encoder) AT(8, DataAddress) AT(12, ErrorID) AT(16, AxisLatch) AT(20, ErrorNumber)
    AT(22, ErrorLatch) AT(23, EncoderIndex) AT(24, State) AT(25, DataValidLatch) AT(26, BusyLatch)
    AT(27, DoneLatch) AT(28, Execute) AT(29, Done) AT(30, Busy) AT(31, Error) AT(32, DataValid)
}

namespace MC_KQ_CheckEndlessPosition_layout {
using Block = MC_KQ_CheckEndlessPosition_typ;
    AT(0, Axis) AT(4, DataAddress) AT(8, ErrorID) AT(12, AxisLatch) AT(16, DoneLatch) AT(17, BusyLatch)
    AT(18, ErrorLatch) AT(19, RegisteredLatch) AT(20, ErrorNumber) AT(22, DataValidLatch) AT(23, State)
    AT(24, Execute) AT(25, Done) AT(26, Busy) AT(27, Error) AT(28, Registered) AT(29, DataValid)
}

namespace MC_KQ_HomeDrxEncoder_layout {
using Block = MC_KQ_HomeDrxEncoder_typ;
    AT(0, Axis) AT(4, Encoder) AT(8, HomingMode) AT(9, ReadHomingOffset) AT(12, Position)
    AT(16, ReferenceOffset) AT(20, ErrorID) AT(24, HomingOffset) AT(28, AxisLatch) AT(32, ExecuteLatch)
    AT(37, CyclicLockKey) AT(38, ErrorNumber) AT(40, HomingOffsetLatch) AT(44, ModeLatch)
    AT(47, EncoderIndex) AT(48, State) AT(49, ListLockKey) AT(50, DfxIndex) AT(52, DrivePosition)
    AT(56, OffsetLatch) AT(60, ValueOffset) AT(63, HomingNumber) AT(64, TimeStamp) AT(68, ModeCode) AT(72, Execute)
 AT(73, Done) AT(74, Busy) AT(75, CommandAborted) AT(76, Error)
}

namespace MC_KQ_JogVelocity_layout {
using Block = MC_KQ_JogVelocity_typ;
    AT(0, Axis) AT(4, Velocity) AT(8, Acceleration) AT(12, Deceleration) AT(16, ErrorID) AT(20, AxisLatch)
    AT(24, DriveVelocity) AT(36, PositiveLatch) AT(41, AbortLatch) AT(42, ErrorLatch) AT(44, ErrorNumber)
    AT(47, State) AT(48, Halting) AT(49, Active) AT(50, Token) AT(51, ListLockKey) AT(52, DeferredError)
    AT(56, VelocityLatch) AT(68, Enable) AT(69, JogPositive) AT(70, JogNegative) AT(71, Ready) AT(72, Busy)
    AT(73, CommandAborted) AT(74, Error) AT(75, Jogging)
}

namespace MC_KQ_JogLimitPosition_layout {
using Block = MC_KQ_JogLimitPosition_typ;
    AT(0, Axis) AT(4, Velocity) AT(8, Acceleration) AT(12, Deceleration) AT(16, FirstPosition)
    AT(20, LastPosition) AT(24, ErrorID) AT(28, AxisLatch) AT(44, FirstLimit) AT(48, LastLimit)
    AT(52, PositiveLatch) AT(57, AbortLatch) AT(58, ErrorLatch) AT(60, ErrorNumber) AT(64, State)
    AT(65, Halting) AT(66, Token) AT(67, ListLockKey) AT(68, VelocityLatch) AT(80, TargetSent)
    AT(84, StartBase) AT(92, DeferredError) AT(94, Active) AT(96, Enable) AT(97, JogPositive)
    AT(98, JogNegative) AT(99, Ready) AT(100, Busy) AT(101, CommandAborted) AT(102, Error) AT(103, Jogging)
    AT(104, LimitReached)
}

namespace MC_KQ_JogTargetPosition_layout {
using Block = MC_KQ_JogTargetPosition_typ;
    AT(0, Axis) AT(4, Velocity) AT(8, Acceleration) AT(12, Deceleration) AT(16, TargetPosition)
    AT(20, ErrorID) AT(24, AxisLatch) AT(40, DriveTarget) AT(44, PositiveLatch) AT(45, GoToTargetLatch)
    AT(46, NegativeLatch) AT(50, AbortLatch) AT(51, ErrorLatch) AT(52, ErrorNumber) AT(57, State)
    AT(58, Halting) AT(59, Direction) AT(60, Token) AT(61, ListLockKey) AT(62, Active) AT(64, VelocityLatch)
    AT(88, DeferredError) AT(92, Enable) AT(93, GoToTarget) AT(94, JogPositive) AT(95, JogNegative)
    AT(96, Ready) AT(97, Busy) AT(98, CommandAborted) AT(99, Error) AT(100, Jogging) AT(101, MovingToTarget)
    AT(102, TargetReached)
}
