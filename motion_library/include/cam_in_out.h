/// The standard cam coupling: a slave axis follows a master along a cam that `MC_CamTableSelect` or a download has put into
/// the slave's drive. The coupling runs in that drive. Positions are in the units of their axis. In the cam, the speed limit of the
/// slave's axis does not hold it back: cam and scalings have to suit the fastest master.
#pragma once

#include "motion_block.h"

/// `StartMode` of `MC_CamIn`: what the two offsets count from.
namespace cam_in_start
{
inline constexpr uint8_t absolute = 0; ///< from 0; on a periodic axis from the start of its present period
inline constexpr uint8_t relative = 1; ///< from where the axes are
/// The cam starts at once, `MasterOffset` behind its beginning, and with the slave where it is.
inline constexpr uint8_t within_cam = 7;
} // namespace cam_in_start

/// `CamTableID` of `MC_CamIn`: 1 to 14 for a cam in the slave's drive, or a straight line of master and slave length 1. Choose
/// scalings so great that the master needs more than a cycle of the drive for a length, 300 and 200 in place of 3 and 2: else
/// the drive stops the slave with its error 5102.
namespace cam_in_table
{
inline constexpr uint8_t line_once = 254;
inline constexpr uint8_t line_periodic = 255;
} // namespace cam_in_table

/// Couples a slave to a master by a cam. The slave is switched on and homed. It first moves to `SlaveOffset`, with the
/// speeds and accelerations of its basis movements, and the cam begins when the master passes `MasterOffset`. A periodic
/// master is waited for; any other one that is beyond that position starts the cam at once. There is no ramp into the cam
/// or out of it.
///
/// `InSync` comes with the cam, so no output tells that the slave has got to `SlaveOffset`. Let the master stand until the
/// slave's position does, or use `within_cam`, which couples beside a master that stands. That is also for a cam that begins where
/// the master stands: a periodic master that sets off before the drive has the coupling is followed a period later.
///
/// The coupling outlives `Execute`. A periodic cam runs until `MC_CamOut`, a stop or another movement aborts the block; any
/// other one ends after one period, and the block with it.
///
/// A new edge, also of another instance with the same master, changes cam and scalings at the end of the running period;
/// it takes no offsets. If that edge is refused, its error shows without a halt and the cam runs on. Every other error
/// halts the slave first. A cam that comes too late to follow a single period gives error 29207.
struct MC_CamIn_typ
{
    static constexpr auto exported_name = "MC_CamIn";

    DRX40AXIS_typ* Master; ///< in; may be 0 with a `MasterParID`, which is then one of the slave's drive
    DRX40AXIS_typ* Slave;  ///< in
    float MasterOffset;    ///< in; with a `MasterParID` in drive units
    float SlaveOffset;     ///< in
    float MasterScaling;   ///< in, stretches the cam along the master; rounded to a whole number, at least 1
    float SlaveScaling;    ///< in, stretches the cam along the slave; rounded to a whole number
    uint8_t StartMode;     ///< in, one of `cam_in_start`
    uint8_t CamTableID;    ///< in, 1 to 14 or one of `cam_in_table`
    uint16_t MasterParID;  ///< in, parameter of the master's drive to follow; 0 = its set position
    uint16_t ErrorID;      ///< out
    uint8_t CyclicLockKey;
    uint8_t ListLockKey;
    uint8_t Place; ///< of the block's cam among those that the automat holds
    DRX40AXIS_typ* MasterLatch;
    DRX40AXIS_typ* SlaveLatch;
    int32_t DriveMasterOffset;
    int32_t DriveSlaveOffset;
    int32_t MasterFactor;
    int32_t SlaveFactor;
    uint16_t CamIndex;
    uint8_t StartModeLatch;
    uint16_t MasterParIDLatch;
    uint16_t ErrorNumber;
    uint32_t PeriodNumber;      ///< the automat's count of transitions during the period that was seen last
    int32_t MasterValue;        ///< value of `MasterParID` at the start
    uint32_t FirstPeriodNumber; ///< that count during the earliest period in which the block's cam can run
    uint16_t StateOffset;       ///< this and the other offset: places in the cyclic values
    uint8_t ListId;
    uint8_t ReceiveLockKey;
    uint16_t reserved_84;
    uint8_t CyclicMark;
    uint8_t MasterSendLockKey;
    uint16_t TransitionsOffset;
    uint8_t ProgressMark; ///< the cycle in which the slave was first seen at rest
    uint8_t MasterListLockKey;
    uint8_t SendChannel;
    uint8_t ReceiveChannel;
    uint8_t State;
    uint8_t Token;
    uint16_t DeferredError;
    uint8_t Progress;
    bool Execute; ///< in
    bool InSync;  ///< out: the slave is in the cam; shown while `Execute` is set, and for one call at least
    bool Busy;    ///< out
    bool CommandAborted; ///< out
    bool Error;          ///< out
    bool EndOfProfile;   ///< out: for one call, when the master has left a period of the cam
    uint8_t ExecuteLatch;
    bool Periodic;
    bool InSyncLatch;
    bool InSyncShown;
    uint8_t AbortLatch;
    uint8_t reserved_110[2];
};
MOTION_BLOCK(MC_CamIn);

/// Ends a cam coupling. The slave goes on at the speed that it has, in ContinuousMotion and with no block in command: it
/// has to be halted or stopped. The block has no `CommandAborted`; being aborted is its error 29268.
struct MC_CamOut_typ
{
    static constexpr auto exported_name = "MC_CamOut";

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
    uint8_t AbortLatch;
    uint8_t reserved_23;
};
MOTION_BLOCK(MC_CamOut);
