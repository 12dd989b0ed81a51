/// The jog blocks differ in where the axis goes. They copy their records into a `JogBlock`, call the engine, and copy
/// back.
#pragma once

#include "jog.h"

#include <cstdint>

namespace motion_library
{

struct JogBlock
{
    // Inputs
    DRX40AXIS_typ* Axis;
    float Velocity;
    float Acceleration;
    float Deceleration;
    float FirstPosition;
    float LastPosition;
    float TargetPosition;
    bool Enable;
    bool JogPositive;
    bool JogNegative;
    bool GoToTarget;

    // Outputs
    uint16_t ErrorID;
    bool Ready;
    bool Busy;
    bool CommandAborted;
    bool Error;
    bool Jogging;
    bool LimitReached;
    bool MovingToTarget;
    bool TargetReached;

    // Kept between the calls. "Drive" = drive units.
    uint8_t State;
    uint16_t ErrorNumber;
    uint16_t DeferredError; ///< the axis is halted first
    DRX40AXIS_typ* AxisLatch;
    uint8_t Token;
    uint8_t AbortLatch;
    uint8_t& ListLockKey; ///< that of the block's record: its address tells the block's place in line
    bool EnableFell;
    bool Active;     ///< the axis carries out a command of the block
    uint8_t Halting; ///< the list on its way is a halt

    // As the running command has them: another value makes a new command.
    bool PositiveLatch;
    bool NegativeLatch;
    bool GoToTargetLatch;
    float VelocityLatch;
    float AccelerationLatch;
    float DecelerationLatch;

    float DriveVelocity;
    float DriveAcceleration;
    float DriveDeceleration;
    int32_t FirstLimit; ///< drive units, from `StartPeriod` on
    int32_t LastLimit;
    int32_t DriveTarget;
    uint8_t Direction;      ///< `move_direction`
    KeptPeriod StartPeriod; ///< in which the axis was when its positions were taken
    int32_t TargetSent;     ///< the limit on the way
};

/// Does one call of a jog block, given by its id.
void JogMove(JogBlock&, uint16_t fb_id);

} // namespace motion_library
