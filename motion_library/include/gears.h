/// Gears: a slave axis follows a master at a fixed ratio. The coupling runs in the slave's drive, which gets the
/// master's position in every cycle, also from another drive. Speeds in units/s, accelerations in units/s².
#pragma once

#include "motion_block.h"

/// Couples a slave to a master. The slave is switched on and homed; it may be moving, and then catches up with the
/// master's speed. The coupling outlives `Execute`: the block stays Busy until `MC_GearOut`, a stop or another movement
/// aborts it.
///
/// A new edge, also of another instance with the same master, changes the ratio while the slave runs. If that edge is
/// refused, its error shows without a halt and the gear runs on at the old ratio. Every other error halts the slave first.
/// An edge is refused while the master runs backwards. With a `MasterParID`, a `MasterMaxVelocity` that is too small
/// gives factors that the master overruns: the drive then stops the slave with its error 5102.
struct MC_GearIn_typ
{
    static constexpr auto exported_name = "MC_GearIn";

    DRX40AXIS_typ* Master;     ///< in; may be 0 with a `MasterParID`, which is then one of the slave's drive
    DRX40AXIS_typ* Slave;      ///< in
    int16_t RatioNumerator;    ///< in, drive units of the slave ...
    uint16_t RatioDenominator; ///< in, ... for so many of the master; not 0
    float Acceleration;        ///< in, of the slave while it catches up; 0 = its limit
    float Deceleration;        ///< in, for leaving torque control; 0 = the slave's limit
    uint16_t MasterParID;      ///< in, parameter of the master's drive to follow; 0 = its set position
    float MasterMaxVelocity;   ///< in; with a `MasterParID` in drive units
    uint16_t ErrorID;          ///< out
    uint8_t CyclicLockKey;
    DRX40AXIS_typ* MasterLatch;
    DRX40AXIS_typ* SlaveLatch;
    int32_t SlaveFactor;
    int32_t MasterFactor;
    float DriveAcceleration;
    float DriveDeceleration;
    uint16_t MasterParIDLatch;
    uint16_t DeferredError;
    float DriveMasterSpeed;
    uint16_t ErrorNumber;
    uint16_t StateOffset; ///< of the automat's state in the cyclic values
    uint8_t Request;
    uint8_t MasterListLockKey;
    uint8_t SendChannel;
    uint8_t ReceiveChannel;
    uint8_t State;
    uint8_t ListLockKey;
    uint8_t Token;
    uint8_t MasterSendLockKey;
    uint8_t ReceiveLockKey;
    uint8_t CyclicMark;
    bool Execute; ///< in
    bool
        InGear; ///< out: the slave runs at the ratio; shown while `Execute` is set, and for one call at least
    bool Busy;  ///< out
    bool CommandAborted; ///< out
    bool Error;          ///< out
    uint8_t ExecuteLatch;
    bool InGearLatch;
    bool InGearShown;
    uint8_t reserved_86[2];
};
MOTION_BLOCK(MC_GearIn);

/// Ends a gear coupling. The slave goes on at the speed that it has, in ContinuousMotion and with no block in command:
/// it has to be halted or stopped. The block has no `CommandAborted`; being aborted is its error 29268.
struct MC_GearOut_typ
{
    static constexpr auto exported_name = "MC_GearOut";

    DRX40AXIS_typ* Slave; ///< in
    uint16_t ErrorID;     ///< out
    DRX40AXIS_typ* SlaveLatch;
    uint16_t ErrorNumber;
    uint8_t State;
    uint8_t ListLockKey;
    uint8_t Token;
    bool Execute; ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
    uint8_t ExecuteLatch;
    uint8_t reserved_22[2];
};
MOTION_BLOCK(MC_GearOut);
