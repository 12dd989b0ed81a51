/// Movements whose set value the user program gives in every cycle. The axis follows a few cycles behind, within `Velocity`,
/// `Acceleration` and `Deceleration`; these are taken when `Enable` rises, and 0 means the axis's limit. Only an override above
/// 1 takes a real axis beyond that.
///
/// The axis needs what a move needs (`moves.h`). The set values take one of the drive's five receive channels and one
/// place of the controller's frame, which all blocks of an axis share. They have to come from the NC task class, for an
/// emulated drive from the emulation's, and in every one of its cycles; in another class the first start ends with
/// 29226. With `SetValueParID` none of this is needed.
///
/// The axis is halted when `Enable` falls and before an error shows; the block stays `Busy` until it stands. A block that
/// takes the axis from a running one of the other kind, position or speed, halts it first.
#pragma once

#include "motion_block.h"
#include "moves.h"
#include "parid_transfer.h"

/// A position in user units, finer than a REAL can give it: the sum of both parts.
struct CyclicSetPosition_typ
{
    int32_t Integer;
    float Fraction;
};

/// `StartVariant` of the cyclic moves.
namespace cyclic_start
{
inline constexpr uint8_t filtered = 0;
inline constexpr uint8_t unfiltered = 1; ///< without the axis's jolt and vibration filters
} // namespace cyclic_start

/// Follows a position. On a periodic axis the position lies inside the period and is reached the short way round: the first one
/// from where the axis is, each further one from the one before it. So it has to change by less than half a period from call to
/// call, and the axis makes all of its turns, however late. Only those that it misses at an override of 0 are left out. After
/// one position outside the period, all further ones of this start are positions of the drive. They may wrap at 2^31.
struct MC_KQ_MoveCyclicPosition_typ
{
    static constexpr auto exported_name = "MC_KQ_MoveCyclicPosition";

    DRX40AXIS_typ* Axis;                  ///< in
    CyclicSetPosition_typ CyclicPosition; ///< in
    float Velocity;                       ///< in
    float Acceleration;                   ///< in
    float Deceleration;                   ///< in
    /// in: parameter of the drive that gives the set value instead, in drive units; 0 = none.
    uint16_t SetValueParID;
    uint16_t ErrorID;    ///< out
    uint16_t ParIDInUse; ///< out: parameter under which the drive has the set value
    DRX40AXIS_typ* AxisLatch;
    uint8_t reserved_36[4];
    int32_t DrivePosition;
    float DriveFraction;
    float DriveVelocity;
    float DriveAcceleration;
    float DriveDeceleration;
    uint16_t SetValueParIDLatch;
    uint16_t DeferredError;
    /// A position outside the period was given: all further ones of this start are absolute.
    bool cyclicAbsolute;
    bool EnableFell;
    uint16_t ErrorNumber;
    bool AdderInUse; ///< by another block, so that it is wired only with the start
    uint8_t reserved_69;
    uint16_t ReceiveIndex;
    uint8_t StatusReads;
    uint8_t reserved_73[2];
    uint8_t ReceiveLockKey;
    uint8_t ListLockKey;
    uint8_t Token;
    uint8_t State;
    uint8_t AbortLatch;
    bool Enable;         ///< in
    bool Active;         ///< out: the drive follows the set values
    bool Busy;           ///< out
    bool CommandAborted; ///< out
    bool Error;          ///< out
};
MOTION_BLOCK(MC_KQ_MoveCyclicPosition);

/// Follows a speed, up to the limits of the axis. That is halted when the block has not been called for a second, unless the drive
/// gives the speed.
struct MC_KQ_MoveCyclicVelocity_typ
{
    static constexpr auto exported_name = "MC_KQ_MoveCyclicVelocity";

    DRX40AXIS_typ* Axis; ///< in
    float Velocity;      ///< in: the set value, with a sign
    uint8_t Direction;   ///< in, `move_direction`: positive, negative or current; taken at the start
    float Acceleration;  ///< in
    float Deceleration;  ///< in
    /// in: parameter of the drive that gives the set value instead, in drive units; 0 = none.
    uint16_t SetValueParID;
    uint16_t ErrorID;    ///< out
    uint16_t ParIDInUse; ///< out: parameter under which the drive has the set value
    DRX40AXIS_typ* AxisLatch;
    float DriveVelocity;
    uint8_t DirectionLatch;
    float DriveAcceleration;
    float DriveDeceleration;
    uint16_t SetValueParIDLatch;
    uint16_t DeferredError;
    bool AdderInUse; ///< by another block, so that it is wired only with the start
    uint8_t reserved_53;
    uint16_t ErrorNumber;
    uint8_t reserved_56[2];
    uint8_t ListLockKey;
    uint8_t Token;
    uint8_t reserved_60[4];
    uint16_t ReceiveIndex;
    uint8_t StatusReads;
    uint8_t reserved_67[2];
    uint8_t ReceiveLockKey;
    uint8_t reserved_70[2];
    uint8_t State;
    uint8_t AbortLatch;
    bool EnableFell;
    uint8_t reserved_75;
    bool Enable;         ///< in
    bool Active;         ///< out: the drive follows the set values
    bool Busy;           ///< out
    bool CommandAborted; ///< out
    bool Error;          ///< out
};
MOTION_BLOCK(MC_KQ_MoveCyclicVelocity);

/// Follows a position as `MC_KQ_MoveCyclicPosition` does, with a choice of interpolation, filters, override and end.
struct MC_KQ_MoveCyclicPositionExt_typ
{
    static constexpr auto exported_name = "MC_KQ_MoveCyclicPositionExt";

    DRX40AXIS_typ* Axis;                  ///< in
    CyclicSetPosition_typ CyclicPosition; ///< in
    uint8_t InterpolationMode;            ///< in, `receive_interpolation`
    float Velocity;                       ///< in
    float Acceleration;                   ///< in
    float Deceleration;                   ///< in
    /// in: parameter of the drive that gives the set value instead, in drive units; 0 = none.
    uint16_t SetValueParID;
    uint16_t AdditiveParID;  ///< in: parameter of the drive that is added to the set value; 0 = none
    uint8_t StartVariant;    ///< in, `cyclic_start`
    uint8_t DisableOverride; ///< in: not 0 = the overrides are 100 % until the block ends
    uint8_t UseStopCommand;  ///< in: not 0 = the movement ends with the drive's stop instead of a halt
    uint16_t ErrorID;        ///< out
    uint16_t ParIDInUse;     ///< out: parameter under which the drive has the set value
    DRX40AXIS_typ* AxisLatch;
    int32_t DrivePosition;
    float DriveFraction;
    float DriveVelocity;
    float DriveAcceleration;
    float DriveDeceleration;
    uint16_t SetValueParIDLatch;
    uint16_t AdditiveParIDLatch;
    uint8_t StartVariantLatch;
    uint8_t DisableOverrideLatch;
    uint8_t UseStopCommandLatch;
    uint8_t reserved_71;
    uint8_t InterpolationModeLatch;
    /// A position outside the period was given: all further ones of this start are absolute.
    bool cyclicAbsolute;
    uint16_t DeferredError;
    bool OverridesSuspended;
    uint8_t Token;
    uint16_t ErrorNumber;
    uint8_t reserved_80[2];
    uint16_t ReceiveIndex;
    bool EnableFell;
    uint8_t ReceiveLockKey;
    bool AdderInUse; ///< by another block, so that it is wired only with the start
    uint8_t reserved_87;
    uint8_t ListLockKey;
    uint8_t State;
    uint8_t StatusReads;
    uint8_t AbortLatch;
    bool Enable;         ///< in
    bool Active;         ///< out: the drive follows the set values
    bool Busy;           ///< out
    bool CommandAborted; ///< out
    bool Error;          ///< out
};
MOTION_BLOCK(MC_KQ_MoveCyclicPositionExt);

/// Follows a speed as `MC_KQ_MoveCyclicVelocity` does, with a choice of interpolation, filters and end.
struct MC_KQ_MoveCyclicVelocityExt_typ
{
    static constexpr auto exported_name = "MC_KQ_MoveCyclicVelocityExt";

    DRX40AXIS_typ* Axis;       ///< in
    float Velocity;            ///< in: the set value, with a sign
    uint8_t Direction;         ///< in, `move_direction`: positive, negative or current; taken at the start
    uint8_t InterpolationMode; ///< in, `receive_interpolation`
    uint8_t reserved_10[6];
    float Acceleration; ///< in
    float Deceleration; ///< in
    /// in: parameter of the drive that gives the set value instead, in drive units; 0 = none.
    uint16_t SetValueParID;
    uint16_t AdditiveParID; ///< in: parameter of the drive that is added to the set value; 0 = none
    uint8_t StartVariant;   ///< in, `cyclic_start`
    uint8_t reserved_29;
    uint8_t UseStopCommand; ///< in: not 0 = the movement ends with the drive's stop instead of a halt
    uint16_t ErrorID;       ///< out
    uint16_t ParIDInUse;    ///< out: parameter under which the drive has the set value
    DRX40AXIS_typ* AxisLatch;
    float DriveVelocity;
    uint8_t reserved_44[4];
    float DriveAcceleration;
    float DriveDeceleration;
    uint16_t SetValueParIDLatch;
    uint16_t AdditiveParIDLatch;
    uint8_t StartVariantLatch;
    uint8_t reserved_61;
    uint8_t UseStopCommandLatch;
    uint8_t reserved_63;
    uint8_t DirectionLatch;
    uint8_t InterpolationModeLatch;
    uint16_t DeferredError;
    uint8_t reserved_68[2];
    uint16_t ErrorNumber;
    uint8_t reserved_72[2];
    uint8_t ListLockKey;
    uint8_t Token;
    uint16_t ReceiveIndex;
    bool AdderInUse; ///< by another block, so that it is wired only with the start
    uint8_t ReceiveLockKey;
    uint8_t AbortLatch;
    bool EnableFell;
    uint8_t State;
    uint8_t StatusReads;
    bool Enable;         ///< in
    bool Active;         ///< out: the drive follows the set values
    bool Busy;           ///< out
    bool CommandAborted; ///< out
    bool Error;          ///< out
};
MOTION_BLOCK(MC_KQ_MoveCyclicVelocityExt);
