/// Runs the cam automat that `automat_data.h` describes. To be started, the slave is switched on and homed; it then is in
/// SynchronizedMotion, also after the automat has ended by itself. Once a gear or a cam block has used the automat, its data have
/// to be written again (29272).
///
/// Both blocks with `Enable` halt an automat that runs, whoever has started it, when `Enable` falls and before they show an
/// error. Commands are rising edges and are served in turn; those that contradict each other give 29256.
///
/// A restart goes on from where the slave stands. What it has lost since the halt, it lacks from then on. To have it in its cam
/// again, let the master stand, move the slave to the position of `MC_KQ_ReadAutPosition`, and then restart. If one of them has
/// been homed since, only a new start helps.
#pragma once

#include "automat_data.h"

/// Writes, starts and halts the automat, all in one. `InitAutData` sends every value, but no events while the automat
/// runs. Unless the slave is coupled, `Enable` resets the signals and the lock. An input that is set when `Enable`
/// rises counts as an edge, so clear `Start` before enabling the block again. While `LockMode` is set no new factors take effect,
/// also when `DataInitialized` shows and at a start.
struct MC_KQ_AutControl_typ
{
    static constexpr auto exported_name = "MC_KQ_AutControl";

    DRX40AXIS_typ* Slave;          ///< in
    uint8_t LockMode;              ///< in, one of `automat_lock`; sent when it changes
    float Deceleration;            ///< in, used for every halt; 0 = the slave's limit
    const CamAutData_typ* AutData; ///< in, copied at the edge of `InitAutData`
    uint16_t ErrorID;              ///< out
    uint8_t ActualStateIndex;      ///< out
    uint8_t ActualCamType;         ///< out, not 0 during a compensation
    DRX40AXIS_typ* SlaveLatch;
    DRX40AXIS_typ* MasterLatch;
    uint16_t ErrorNumber;
    uint16_t DeferredError;
    CamAutData_typ Data;
    uint16_t ValueOffset[3]; ///< places of status, state and cam type in the cyclic values
    uint8_t Status;
    uint8_t LockLatch;
    uint8_t Signals; ///< the four inputs, as bits of `automat_signal`
    uint8_t SignalsToSet;
    uint8_t SignalsToReset;
    uint8_t StartLatch;
    uint8_t StopLatch;
    uint8_t RestartLatch;
    uint8_t InitLatch;
    uint8_t NextState; ///< the state of the automat that is written next
    uint8_t State;
    uint8_t StartToken;
    uint8_t CyclicMark;
    uint8_t SendChannel;
    uint8_t ReceiveChannel;
    uint8_t ListLockKey;
    uint8_t CyclicLockKey;
    uint8_t MasterListLockKey;
    uint8_t MasterSendLockKey;
    uint8_t ReceiveLockKey;
    bool EnableFell;
    uint8_t reserved_2111[5];
    bool Enable;          ///< in
    bool Signal1;         ///< in; the automat's signal is set when this rises, and reset when it falls
    bool Signal2;         ///< in
    bool Signal3;         ///< in
    bool Signal4;         ///< in
    bool Start;           ///< in
    bool Stop;            ///< in, halts the slave; the automat can be restarted
    bool Restart;         ///< in, lets a halted automat go on; only with a real slave
    bool InitAutData;     ///< in
    bool Valid;           ///< out
    bool Busy;            ///< out
    bool Error;           ///< out
    bool DataInitialized; ///< out
    uint8_t AbortLatch;
    uint8_t reserved_2130[16];
};
MOTION_BLOCK(MC_KQ_AutControl);

/// Commands an automat whose data the other blocks have written. It shows `CommandAborted` when another block takes the slave that it
/// has started. A command that has stayed set since the last `Enable` is not given again.
struct MC_KQ_AutCommand_typ
{
    static constexpr auto exported_name = "MC_KQ_AutCommand";

    DRX40AXIS_typ* Slave;        ///< in
    float Deceleration;          ///< in, used for every halt, taken at `Enable`; 0 = the slave's limit
    uint8_t LockMode;            ///< in, one of `automat_lock`
    uint16_t ErrorID;            ///< out
    uint8_t ActualStateIndex;    ///< out
    uint16_t ActualCamDataIndex; ///< out
    DRX40AXIS_typ* SlaveLatch;
    float DriveDeceleration;
    uint16_t ErrorNumber;
    uint16_t DeferredError;
    uint16_t StatusParID;
    uint16_t StatusOffset;
    uint16_t CamIndexOffset;
    uint8_t StartLatch;
    uint8_t HaltLatch;
    uint8_t RestartLatch;
    uint8_t StopLatch;
    uint8_t LockLatch;
    uint8_t SetLatch[4];
    uint8_t ResetLatch[4];
    bool LockSent;
    uint8_t State;
    uint8_t StartToken;
    uint8_t CyclicMark;
    uint8_t ListLockKey;
    uint8_t CyclicLockKey;
    uint8_t AbortLatch;
    bool EnableFell;
    uint8_t reserved_55[37];
    bool Enable;         ///< in
    bool Start;          ///< in
    bool Halt;           ///< in, halts the slave; the automat can be restarted
    bool Restart;        ///< in, lets a halted automat go on; the slave is in StandStill
    bool Stop;           ///< in, halts the slave and ends the automat
    bool SetSignal1;     ///< in
    bool SetSignal2;     ///< in
    bool SetSignal3;     ///< in
    bool SetSignal4;     ///< in
    bool ResetSignal1;   ///< in
    bool ResetSignal2;   ///< in
    bool ResetSignal3;   ///< in
    bool ResetSignal4;   ///< in
    bool SetLock;        ///< in, sends `LockMode`; like the signals, not into a gear or cam coupling
    bool Valid;          ///< out
    bool Busy;           ///< out
    bool CommandAborted; ///< out
    bool Error;          ///< out
    bool AutStatus3;     ///< out: the automat runs
    bool AutStatus1;     ///< out: the automat has been halted
    bool LockDone;       ///< out: the drive has `LockMode`; shown while `SetLock` is set, one call at least
    bool InCam;          ///< out
    bool InCompensation; ///< out
};
MOTION_BLOCK(MC_KQ_AutCommand);

/// Reads where the automat wants a real slave to be, also while it is halted.
struct MC_KQ_ReadAutPosition_typ
{
    static constexpr auto exported_name = "MC_KQ_ReadAutPosition";

    DRX40AXIS_typ* Axis; ///< in
    uint16_t ErrorID;    ///< out
    float Position;      ///< out, with `Done`; within the period if the axis has one
    DRX40AXIS_typ* AxisLatch;
    uint16_t ErrorNumber;
    uint8_t ListLockKey;
    int32_t DrivePosition;
    uint8_t reserved_24[4];
    uint8_t State;
    bool Execute; ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
    uint8_t ExecuteLatch;
};
MOTION_BLOCK(MC_KQ_ReadAutPosition);
