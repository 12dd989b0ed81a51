/// Gears: a slave axis follows a master at a fixed ratio. The coupling runs in the slave's drive, which gets the
/// master's position in every cycle, also from another drive. Speeds in units/s, accelerations in units/s².
///
/// In gear, the speed limit of the slave's axis does not hold it back: the ratio has to suit the fastest master.
#pragma once

#include "motion_block.h"

/// Couples a slave to a master. The slave is switched on and homed, and may be moving: it catches up with the master's speed
/// by a ramp. A master that stands until `InGear` is followed exactly from rest; behind one that sets off before, the slave
/// is late by the way of its ramp. The coupling outlives `Execute`: the block stays Busy until `MC_GearOut`, a stop or
/// another movement aborts it.
///
/// A new edge, also of another instance with the same master, changes the ratio while the slave runs; it waits until the
/// slave is in gear at the old one. If that edge is refused, its error shows without a halt and the gear runs on at the old
/// ratio. Every other error halts the slave first. An edge is refused while the master runs backwards. If the master turns
/// round just behind the edge, the slave follows it. With a `MasterParID`, or with a virtual master that gets faster than its
/// basis movements, a `MasterMaxVelocity` that is too small gives factors that the master overruns: the drive then stops the
/// slave with its error 5102.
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
    uint16_t StateOffset; ///< place of the automat's state in the cyclic values
    uint8_t ListId;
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
    /// out: the slave runs at the ratio; shown while `Execute` is set, and for one call at least
    bool InGear;
    bool Busy;           ///< out
    bool CommandAborted; ///< out
    bool Error;          ///< out
    uint8_t ExecuteLatch;
    bool InGearLatch;
    bool InGearShown;
    uint8_t AbortLatch;
    uint8_t reserved_87;
};
MOTION_BLOCK(MC_GearIn);

/// Ends a gear coupling. The slave goes on at the speed that it has, in ContinuousMotion and with no block in command:
/// it has to be halted or stopped. One that is faster than its own limit is not let go: slow the master down after 29217. The
/// block has no `CommandAborted`; being aborted is its error 29268.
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
    uint8_t AbortLatch;
    uint8_t reserved_23;
};
MOTION_BLOCK(MC_GearOut);

/// `SyncMode` of `MC_GearInPos`: which way a periodic slave takes to its sync position.
namespace sync_mode
{
inline constexpr uint8_t shortest_way = 3;
inline constexpr uint8_t positive = 4;
inline constexpr uint8_t negative = 5;
inline constexpr uint8_t same_period = 6; ///< it does not leave the period that it stands in
} // namespace sync_mode

/// Couples a slave so that it is in gear when master and slave are at their sync positions. The slave is switched on,
/// homed and in StandStill; it starts when the master is `MasterStartDistance` before its sync position. The drive plans
/// that movement for a master at `MasterMaxVelocity`. If `Velocity` and `Acceleration` do not suffice for that, it only gives
/// its warning 37113 and exceeds them. The coupling outlives `Execute`, as that of `MC_GearIn` does.
///
/// A periodic master is waited for. Any other one that has passed its start point gives error 29247: at once from its
/// sync position on, else after the slave has been coupled and stopped again. An edge is refused while the master runs
/// backwards. A new edge of a coupled block waits for `InSync` and is then refused; like every error, that halts the slave
/// first. With a `MasterParID`, a `MasterMaxVelocity` that is too small ends in the drive's error 5102.
///
/// The parameter of a `MasterParID` is read once, before the start. It must stay before its start point until the slave is in
/// SynchronizedMotion: if it passes in between, no error shows and the slave is in gear so much later.
/// `SlaveSyncPosition` is rounded upwards when it is negative: -2.6 drive units become -2.
struct MC_GearInPos_typ
{
    static constexpr auto exported_name = "MC_GearInPos";

    DRX40AXIS_typ* Master;     ///< in; may be 0 with a `MasterParID`, which is then one of the slave's drive
    DRX40AXIS_typ* Slave;      ///< in
    int16_t RatioNumerator;    ///< in, drive units of the slave ...
    uint16_t RatioDenominator; ///< in, ... for so many of the master; not 0
    float MasterSyncPosition;  ///< in, a period at most; with a `MasterParID` in drive units
    float SlaveSyncPosition;   ///< in, a period at most
    uint8_t SyncMode;          ///< in, one of `sync_mode`; only for a periodic slave
    float MasterStartDistance; ///< in, not negative; with a `MasterParID` in drive units
    /// in, the slave's highest speed while it catches up; 0 = its limit if `plcopen_parameter::stop_config_mode` names one,
    /// else error 29217
    float Velocity;
    float Acceleration;   ///< in, of the slave while it catches up; 0 as for `Velocity`
    uint16_t MasterParID; ///< in, parameter of the master's drive to follow; 0 = its set position
    /// in, 0 = the speed that a master axis has; with a `MasterParID` in drive units
    float MasterMaxVelocity;
    uint16_t ErrorID; ///< out
    DRX40AXIS_typ* MasterLatch;
    DRX40AXIS_typ* SlaveLatch;
    int32_t SlaveFactor;
    int32_t MasterFactor;
    uint8_t CyclicMark;
    uint8_t reserved_65[7];
    uint8_t SyncModeLatch;
    uint8_t CyclicLockKey;
    uint8_t ListLockKey;
    int32_t DriveStartDistance;
    int32_t DriveMasterSync;
    int32_t DriveSlaveSync;
    float DriveVelocity;
    float DriveAcceleration;
    uint16_t MasterParIDLatch;
    float DriveMasterSpeed;
    uint16_t ErrorNumber;
    int32_t MasterValue; ///< value of `MasterParID` at the start
    uint8_t reserved_112[12];
    uint8_t ReceiveLockKey;
    uint8_t MasterSendLockKey;
    uint8_t MasterListLockKey;
    uint16_t StateOffset; ///< place of the automat's state in the cyclic values
    uint8_t ListId;
    uint8_t SendChannel;
    uint8_t ReceiveChannel;
    uint8_t State;
    uint8_t Token;
    uint16_t DeferredError;
    bool Execute;   ///< in
    bool StartSync; ///< out: the slave is catching up
    bool InSync;    ///< out: the slave is in gear; shown while `Execute` is set, and for one call at least
    bool Busy;      ///< out
    bool CommandAborted; ///< out
    bool Error;          ///< out
    uint8_t ExecuteLatch;
    bool StartSyncLatch;
    bool InSyncLatch;
    bool InSyncShown;
    uint8_t AbortLatch;
    uint8_t reserved_149[3];
};
MOTION_BLOCK(MC_GearInPos);

/// Bits of `Options` of `MC_KQ_GearIn`.
namespace gear_option
{
inline constexpr uint8_t start_without_ramp = 0x1;  ///< the slave is in gear at once, at whatever speed
inline constexpr uint8_t update_without_ramp = 0x2; ///< and at once after an `Update`
/// At the end the automat ramps the slave down, with `JoltTime`, in place of a halt.
inline constexpr uint8_t end_by_ramp = 0x4;
inline constexpr uint8_t all = 0x7;
} // namespace gear_option

/// Keeps a slave in gear with a master while `Enable` is set. The slave is switched on, homed and not coupled; it may be
/// moving. When `Enable` falls, and before an error shows, the slave is brought to rest with `Deceleration`. All inputs
/// but the axes and `MasterParID` are taken again at an edge of `Update`.
///
/// Unless `Options` says otherwise, the slave catches up with the master's speed by a ramp, in either direction. Beside a
/// master that stands until `InGear`, it follows exactly from rest. An `Update` that changes anything has the slave catch up
/// again, unless the ratio is given by the very factors that the drive has and keeps. A `MasterMaxVelocity` that is too small
/// gives factors that the master overruns: the drive then stops the slave with its error 5102.
struct MC_KQ_GearIn_typ
{
    static constexpr auto exported_name = "MC_KQ_GearIn";

    DRX40AXIS_typ* Master;    ///< in; may be 0 with a `MasterParID`, which is then one of the slave's drive
    DRX40AXIS_typ* Slave;     ///< in
    int32_t RatioNumerator;   ///< in, drive units of the slave ...
    int32_t RatioDenominator; ///< in, ... for so many of the master; at least 1
    float Acceleration;       ///< in, of the slave while it catches up; 0 = its limit
    float Deceleration;       ///< in, of the slave at the end; 0 = its limit
    float JoltTime;           ///< in, of the automat's ramps, in s and below 10; 0 = that of the slave
    uint8_t Options;          ///< in, bits of `gear_option`
    uint16_t MasterParID;     ///< in, parameter of the master's drive to follow; 0 = its set position
    /// in, 0 = the master's limit, or the speed that it has above that; with a `MasterParID` in drive units
    float MasterMaxVelocity;
    uint16_t ErrorID; ///< out
    DRX40AXIS_typ* MasterLatch;
    DRX40AXIS_typ* SlaveLatch;
    int32_t SlaveFactor;
    int32_t MasterFactor;
    float DriveAcceleration;
    float DriveDeceleration;
    float JoltTimeUsed;
    uint8_t OptionsLatch;
    uint16_t MasterParIDLatch;
    float DriveMasterSpeed;
    uint8_t UpdateLatch;
    uint8_t State;
    bool Started; ///< the drive has taken the program
    bool InGearLatch;
    bool UpdateWaits; ///< the inputs of an update are taken, its list is not sent yet
    uint8_t reserved_81[3];
    uint16_t ErrorNumber;
    uint8_t MasterSendLockKey;
    uint8_t ReceiveLockKey;
    uint8_t SendChannel;
    uint8_t ReceiveChannel;
    uint8_t Token;
    uint8_t MasterListLockKey;
    uint8_t ListLockKey;
    uint16_t StateOffset; ///< place of the automat's state in the cyclic values
    uint8_t ListId;
    uint8_t CyclicLockKey;
    uint16_t reserved_98;
    uint16_t DeferredError;
    bool SignalWanted; ///< the waiting update has to switch the automat to its factors
    bool EnableFell;
    uint8_t reserved_104[4];
    uint8_t CyclicMark;
    uint8_t AbortLatch;
    bool Enable;         ///< in
    bool Update;         ///< in
    bool Active;         ///< out: the drive runs the gear
    bool Busy;           ///< out
    bool CommandAborted; ///< out
    bool Error;          ///< out
    /// out: the drive has the new values; shown while `Update` is set, and for one call at least
    bool UpdateDone;
    bool InGear; ///< out: the slave runs at the ratio
};
MOTION_BLOCK(MC_KQ_GearIn);
