/// Blocks that move an axis with two buttons. The axis runs while one of them is held; both together count as none.
///
/// The axis needs what a move needs (`moves.h`). `Ready` tells whether its state allows a start, but not whether it is homed.
/// To jog one that is not, write `software_limit_mode::pass` to `plcopen_parameter::sw_limit_mode` until it is.
///
/// Speed and ramps may change while the axis runs. Positions are taken when `Enable` rises, and anew with the next button when
/// it has been homed or has got another period or unit. It is halted when `Enable` falls and before an error shows; after
/// `CommandAborted` the block needs a new `Enable`. A block that is no longer called can't see that the button is released: a second
/// later the axis is halted, and the next call shows `CommandAborted`.
///
/// At a software end the axis goes into ErrorStop, and the block shows 29226: it needs `MC_Reset` and a new `Enable`.
/// `MC_KQ_JogLimitPosition` stops there without an error when its positions are the ends.
#pragma once

#include "kept_period.h"
#include "motion_block.h"

/// Runs the axis at a speed, in the direction of the button that is held.
struct MC_KQ_JogVelocity_typ
{
    static constexpr auto exported_name = "MC_KQ_JogVelocity";

    DRX40AXIS_typ* Axis; ///< in
    float Velocity;      ///< in
    float Acceleration;  ///< in
    float Deceleration;  ///< in
    uint16_t ErrorID;    ///< out
    DRX40AXIS_typ* AxisLatch;
    float DriveVelocity;
    float DriveAcceleration;
    float DriveDeceleration;
    bool PositiveLatch;
    bool NegativeLatch;
    uint8_t reserved_38[3];
    uint8_t AbortLatch;
    bool ErrorLatch;
    uint8_t reserved_43;
    uint16_t ErrorNumber;
    bool EnableFell;
    uint8_t State;
    uint8_t Halting;
    bool Active;
    uint8_t Token;
    uint8_t ListLockKey;
    uint16_t DeferredError;
    float VelocityLatch;
    float AccelerationLatch;
    float DecelerationLatch;
    bool Enable;         ///< in
    bool JogPositive;    ///< in
    bool JogNegative;    ///< in
    bool Ready;          ///< out
    bool Busy;           ///< out
    bool CommandAborted; ///< out
    bool Error;          ///< out
    bool Jogging;        ///< out, from when the axis sets off until it stands
};
MOTION_BLOCK(MC_KQ_JogVelocity);

/// Runs towards one of two positions and stops there. On a periodic axis they count from the period in which they were taken.
/// A button that points away from the range of an axis outside it is an error.
struct MC_KQ_JogLimitPosition_typ
{
    static constexpr auto exported_name = "MC_KQ_JogLimitPosition";

    DRX40AXIS_typ* Axis; ///< in
    float Velocity;      ///< in
    float Acceleration;  ///< in
    float Deceleration;  ///< in
    float FirstPosition; ///< in
    float LastPosition;  ///< in
    uint16_t ErrorID;    ///< out
    DRX40AXIS_typ* AxisLatch;
    float DriveVelocity;
    float DriveAcceleration;
    float DriveDeceleration;
    int32_t FirstLimit;
    int32_t LastLimit;
    bool PositiveLatch;
    bool NegativeLatch;
    uint8_t reserved_54[3];
    uint8_t AbortLatch;
    bool ErrorLatch;
    uint8_t reserved_59;
    uint16_t ErrorNumber;
    uint8_t reserved_62[2];
    uint8_t State;
    uint8_t Halting;
    uint8_t Token;
    uint8_t ListLockKey;
    float VelocityLatch;
    float AccelerationLatch;
    float DecelerationLatch;
    int32_t TargetSent;
    KeptPeriod StartPeriod;
    uint16_t DeferredError;
    bool Active;
    bool EnableFell;
    bool Enable;         ///< in
    bool JogPositive;    ///< in
    bool JogNegative;    ///< in
    bool Ready;          ///< out
    bool Busy;           ///< out
    bool CommandAborted; ///< out
    bool Error;          ///< out
    bool Jogging;        ///< out, from when the axis sets off until it stands
    bool LimitReached;   ///< out
};
MOTION_BLOCK(MC_KQ_JogLimitPosition);

/// Runs a periodic axis in the direction of the button: at a speed, or with `GoToTarget` up to a position.
struct MC_KQ_JogTargetPosition_typ
{
    static constexpr auto exported_name = "MC_KQ_JogTargetPosition";

    DRX40AXIS_typ* Axis;  ///< in
    float Velocity;       ///< in
    float Acceleration;   ///< in
    float Deceleration;   ///< in
    float TargetPosition; ///< in, within the period
    uint16_t ErrorID;     ///< out
    DRX40AXIS_typ* AxisLatch;
    float DriveVelocity;
    float DriveAcceleration;
    float DriveDeceleration;
    int32_t DriveTarget;
    bool PositiveLatch;
    bool GoToTargetLatch;
    bool NegativeLatch;
    uint8_t reserved_47[3];
    uint8_t AbortLatch;
    bool ErrorLatch;
    uint16_t ErrorNumber;
    uint8_t reserved_54[3];
    uint8_t State;
    uint8_t Halting;
    uint8_t Direction;
    uint8_t Token;
    uint8_t ListLockKey;
    bool Active;
    bool EnableFell;
    float VelocityLatch;
    float AccelerationLatch;
    float DecelerationLatch;
    KeptPeriod StartPeriod;
    uint8_t reserved_84[4];
    uint16_t DeferredError;
    uint8_t reserved_90[2];
    bool Enable;         ///< in
    bool GoToTarget;     ///< in
    bool JogPositive;    ///< in
    bool JogNegative;    ///< in
    bool Ready;          ///< out
    bool Busy;           ///< out
    bool CommandAborted; ///< out
    bool Error;          ///< out
    bool Jogging;        ///< out, from when the axis sets off until it stands
    bool MovingToTarget; ///< out
    bool TargetReached;  ///< out
};
MOTION_BLOCK(MC_KQ_JogTargetPosition);
