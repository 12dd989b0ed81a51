/// One engine starts and watches all basis movements of a drive. The blocks copy their records into a `BasisMoveBlock`,
/// call the engine, and copy back; what tells them apart stands in the engine's table.
#pragma once

#include "single_axis/moves/limits.h"

#include "moves.h"

#include <cstdint>

namespace motion_library
{

struct BasisMoveBlock
{
    // Inputs
    DRX40AXIS_typ* Axis;
    float Velocity;
    float Acceleration;
    float Deceleration;
    float Position;
    float Distance;
    TriggerInput_typ TriggerInput;
    float TriggerDistance;
    uint8_t Direction;
    bool Execute;
    bool TriggerMode;

    // Outputs
    uint16_t ErrorID;
    bool Done;
    bool InVelocity;
    bool Busy;
    bool CommandAborted;
    bool Error;

    // Kept between the calls. "Drive" = drive units.
    uint8_t State;
    uint16_t ErrorNumber;
    DRX40AXIS_typ* AxisLatch;
    uint8_t EffectiveDirection; ///< as checked; of a velocity move 0 positive, 1 negative
    float DriveVelocity;
    float DriveAcceleration;
    float DriveDeceleration;
    int32_t DriveTarget;
    int32_t DriveDistance;
    int32_t DriveTriggerDistance;
    TriggerInput_typ TriggerInputLatch;
    int32_t TargetInside; ///< the target's place in the period, and its period
    int32_t PeriodBase;
    uint8_t Token;
    uint8_t PreviousToken;
    uint8_t ListLockKey;
    bool ExecuteLatch;
    bool RestartRequest; ///< a rising edge that has not been served yet
    bool TriggerModeLatch;
    bool DoneLatch;
    bool AbortLatch;
    bool ErrorLatch;
};

/// One call of a moving block, given by its id.
void BasisMove(BasisMoveBlock&, uint16_t fb_id);

} // namespace motion_library
