/// Writes the cam automat of a slave's drive state by state, for couplings that none of the ready-made blocks gives. The axis
/// need not be switched on. The values that the inputs take stand in `automat_values.h`; the blocks of `automat_control.h` start
/// the automat.
///
/// Master values are in the master's units; with a `MasterParID` they are drive units. A value that the drive refuses gives 29217,
/// and a slave that a gear or a cam block couples gives 29255. While the automat runs, what may not change then is left out:
/// start mode, the states' masters and compensation modes, and the types and attributes of the events.
///
/// A gear or a cam block leaves its own program in the automat. The blocks for single parts replace no more of it than they write,
/// and a start runs the rest: so write all parts again, or begin with `MC_KQ_ResetAutPar`.
#pragma once

#include "automat_values.h"
#include "motion_block.h"

/// With this added to `CamAutCommon_typ::StartMode`, `StartPositionDrive` stands in for `StartPosition`. Behind a master with a
/// period, a value from 0 up to that is a place in it, and any other one a position as the master's drive counts it. If that lies
/// more than a turn ahead, each turn that the master makes before the start delays it by one.
inline constexpr uint8_t start_position_in_drive_units = 0x80;

/// What all states of an automat have in common: the master, the start, and the parameters that the automat reads.
struct CamAutCommon_typ
{
    DRX40AXIS_typ* Master; ///< may be 0 with a `MasterParID`, which is then one of the slave's drive
    /// Where the master starts the automat. If it has a period, this is a place in it, and each start waits until the master is there.
    float StartPosition;
    int32_t StartPositionDrive; ///< see `start_position_in_drive_units`
    float StartInterval; ///< from there on the start position comes again after this; below 1 it counts as 1
    /// The places within the interval for the events `relative_start_1` to `4`; [0] is 0. They must not fall from [1]
    /// to [4]: repeat the last one that is in use.
    float RelStartPosition[5];
    uint8_t StartState;
    float StartDistance; ///< into the start state's cam; -1 drive unit takes the slave over at its speed
    uint8_t StartMode;   ///< one of `automat_start_mode`
    float MaxMasterSpeed;
    uint16_t MasterParID;      ///< 0 = the master's set position
    uint16_t AddMasterParID;   ///< 0 = none, or the phase shift that is there
    uint16_t AddSlaveParID;    ///< 0 = none, or the offset that is there
    uint16_t SlaveFactorParID; ///< its value multiplies all slave factors; 0 = none
    uint16_t EventParID[4];
    uint16_t SlaveLatchParID;
};

/// One way out of a state: what has to occur, when it takes effect, and where it leads.
struct CamAutEvent_typ
{
    uint8_t Type;      ///< one of `automat_event`
    uint8_t Attribute; ///< one of `event_attribute`
    uint32_t Action;   ///< one of `event_action`
    uint8_t NextState; ///< 0 to 14, or `automat_state::end`
};

/// One state of an automat: its cam, the compensation that leads into it, and its events. State 0 has only events. Any
/// other state without a cam is not used.
struct CamAutState_typ
{
    uint8_t Skip;          ///< 1 leaves the state as the drive has it
    uint16_t CamDataIndex; ///< 1 to 14, or one of `cam_index`
    int32_t MasterFactor;
    int32_t SlaveFactor;
    uint8_t CompMode; ///< one of `compensation_mode`
    float CompMasterDistance;
    float CompSlaveDistance;
    /// How often the state runs, each time that it is entered, until `automat_event::repetitions_done`; 0 leaves that as it is.
    uint16_t InitialRepetitions;
    /// For a state that runs: how often it still does, the present pass included. With 0 it counts anew behind that pass, also
    /// when only a factor is to change. `MC_KQ_InitAutData` sends it only when it differs from the last one. A start forgets it.
    uint16_t Repetitions;
    float MasterEntryDistance; ///< into the cam; `MC_KQ_InitAutData` takes it only with a compensation
    uint16_t CompLimits; ///< not 0: the following eight limit the compensation, in place of the axis's limits
    float CompMinMasterDistance;
    float CompMinSlaveDistance;
    float CompMaxSlaveDistance;
    float CompMinSlaveVelocity;
    float CompMaxSlaveVelocity;
    float CompMaxAccel1;
    float CompMaxAccel2;
    float CompJoltTime;   ///< s
    uint16_t MasterParID; ///< 0 = the automat's master
    CamAutEvent_typ Event[5];
};

/// A whole automat, as `MC_KQ_InitAutData` and `MC_KQ_AutControl` take it.
struct CamAutData_typ
{
    CamAutCommon_typ Common;
    CamAutState_typ State[15];
};

/// Which parts of the automat a block writes or resets, beside the number of one state or one event.
namespace automat_select
{
inline constexpr uint8_t common_part = 0;
inline constexpr uint8_t none = 253;
inline constexpr uint8_t events_only = 254; ///< `EventSelect`: the events of one state, without the state
inline constexpr uint8_t all = 255;
} // namespace automat_select

/// Writes the whole automat or a part of it, and of that only what the drive does not have yet. After any writer but itself and
/// `MC_KQ_AutControl` it resets the automat first.
struct MC_KQ_InitAutData_typ
{
    static constexpr auto exported_name = "MC_KQ_InitAutData";

    DRX40AXIS_typ* Slave;          ///< in
    uint8_t CommonSelect;          ///< in, `automat_select::common_part` or `none`
    uint8_t StateSelect;           ///< in, 0 to 14 or `automat_select::all`
    uint8_t EventSelect;           ///< in, `all`, `none` or `events_only`; 0 to 4 = only that event
    uint8_t StateCount;            ///< in, with all states: at most so many; 0 = no limit
    uint8_t LockMode;              ///< in, one of `automat_lock`
    uint8_t Force;                 ///< in, not 0 = also sends what the drive has already
    const CamAutData_typ* AutData; ///< in, copied at the edge
    uint16_t ErrorID;              ///< out
    DRX40AXIS_typ* MasterLatch;
    DRX40AXIS_typ* SlaveLatch;
    uint16_t ErrorNumber;
    uint16_t DeferredError;
    uint8_t Selected[6]; ///< the six inputs, as they were at the edge
    uint8_t ExecuteLatch;
    bool DriveLocked; ///< the drive holds changes back
    CamAutData_typ Data;
    uint8_t Progress[4];
    uint8_t State;
    uint8_t SendChannel;
    uint8_t ReceiveChannel;
    uint8_t ListLockKey;
    uint8_t MasterListLockKey;
    uint8_t MasterSendLockKey;
    uint8_t ReceiveLockKey;
    bool HasReset; ///< the automat is empty but for what this block has written since
    uint8_t reserved_2104[12];
    bool Execute; ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
};
MOTION_BLOCK(MC_KQ_InitAutData);

/// Writes what all states have in common. The other three event parameters and the relative start positions become 0.
struct MC_KQ_InitAutPar_typ
{
    static constexpr auto exported_name = "MC_KQ_InitAutPar";

    DRX40AXIS_typ* Master;     ///< in; may be 0 with a `MasterParID`
    DRX40AXIS_typ* Slave;      ///< in
    float StartPosition;       ///< in; this and the following inputs are as in `CamAutCommon_typ`
    float StartInterval;       ///< in, at least one drive unit is taken
    uint8_t StartState;        ///< in
    float StartDistance;       ///< in
    float MaxMasterSpeed;      ///< in, at least one drive unit a second is taken
    uint16_t MasterParID;      ///< in
    uint16_t AddMasterParID;   ///< in
    uint16_t AddSlaveParID;    ///< in
    uint16_t SlaveFactorParID; ///< in
    uint16_t EventParID;       ///< in
    uint16_t SlaveLatchParID;  ///< in
    uint16_t ErrorID;          ///< out
    uint16_t ErrorNumber;
    DRX40AXIS_typ* MasterLatch;
    DRX40AXIS_typ* SlaveLatch;
    int32_t DriveStartPosition;
    int32_t DriveStartInterval;
    int32_t DriveStartDistance;
    float DriveMasterSpeed;
    uint16_t MasterParIDLatch;
    uint16_t AddMasterLatch;
    uint16_t AddSlaveLatch;
    uint16_t SlaveFactorLatch;
    uint16_t EventLatch;
    uint16_t SlaveLatchParIDLatch;
    uint8_t StartStateLatch;
    uint8_t SendChannel;
    uint8_t ReceiveChannel;
    uint8_t ListLockKey;
    uint8_t MasterListLockKey;
    uint8_t MasterSendLockKey;
    uint8_t ReceiveLockKey;
    uint8_t reserved_87[5];
    uint8_t State;
    bool Execute; ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
    uint8_t ExecuteLatch;
};
MOTION_BLOCK(MC_KQ_InitAutPar);

/// Writes one state without its events. Its entry distance becomes 0. The limits of its compensation stay as they are unless
/// `CompLimits` is 1. While the automat runs, factors and distances take effect together at the next change of state.
struct MC_KQ_InitAutState_typ
{
    static constexpr auto exported_name = "MC_KQ_InitAutState";

    DRX40AXIS_typ* Master;       ///< in; may be 0 with a `MasterParID`
    DRX40AXIS_typ* Slave;        ///< in
    uint8_t StateIndex;          ///< in, 0 to 14
    uint16_t CamDataIndex;       ///< in; this and the following inputs are as in `CamAutState_typ`
    int32_t MasterFactor;        ///< in
    int32_t SlaveFactor;         ///< in
    uint16_t InitialRepetitions; ///< in
    uint16_t Repetitions;        ///< in
    uint8_t CompMode;            ///< in, one of `compensation_mode`
    float CompMasterDistance;    ///< in
    float CompSlaveDistance;     ///< in
    uint8_t CompLimits;          ///< in, 0 or 1
    float CompMinMasterDistance; ///< in
    float CompMinSlaveDistance;  ///< in
    float CompMaxSlaveDistance;  ///< in
    float CompMinSlaveVelocity;  ///< in
    float CompMaxSlaveVelocity;  ///< in
    float CompMaxAccel1;         ///< in
    float CompMaxAccel2;         ///< in
    float CompJoltTime;          ///< in
    uint16_t MasterParID;        ///< in
    uint16_t ErrorID;            ///< out
    DRX40AXIS_typ* MasterLatch;
    DRX40AXIS_typ* SlaveLatch;
    uint8_t StateLatch[68]; ///< the front of a `CamAutState_typ`, as the inputs were at the edge
    uint16_t MasterParIDLatch;
    uint16_t ErrorNumber;
    uint8_t State;
    bool Execute; ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
    uint8_t ExecuteLatch;
    uint8_t ListLockKey;
    uint8_t StateIndexLatch;
};
MOTION_BLOCK(MC_KQ_InitAutState);

/// Writes one event of one state. The automat must not run.
struct MC_KQ_InitAutEvent_typ
{
    static constexpr auto exported_name = "MC_KQ_InitAutEvent";

    DRX40AXIS_typ* Slave; ///< in
    uint8_t StateIndex;   ///< in, 0 to 14
    uint8_t EventIndex;   ///< in, 0 to 4
    uint8_t Type;         ///< in, one of `automat_event`
    uint8_t Attribute;    ///< in, one of `event_attribute`
    uint32_t Action;      ///< in, one of `event_action`
    uint8_t NextState;    ///< in, 0 to 14 or `automat_state::end`
    uint16_t ErrorID;     ///< out
    DRX40AXIS_typ* SlaveLatch;
    CamAutEvent_typ EventLatch;
    uint8_t StateIndexLatch;
    uint8_t EventIndexLatch;
    uint16_t ErrorNumber;
    uint8_t State;
    bool Execute; ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
    uint8_t ExecuteLatch;
    uint8_t ListLockKey;
};
MOTION_BLOCK(MC_KQ_InitAutEvent);

/// Returns `ResetSelect` for a state (0 to 14, `automat_select::all` or `none`) and the common part (`common_part` or `none`).
constexpr uint16_t reset_select(uint8_t states, uint8_t common)
{
    return static_cast<uint16_t>(states << 8 | common);
}

/// Gives parts of the automat the values that they have after the start of the drive. The axis must not be coupled.
struct MC_KQ_ResetAutPar_typ
{
    static constexpr auto exported_name = "MC_KQ_ResetAutPar";

    DRX40AXIS_typ* Axis;  ///< in
    uint16_t ResetSelect; ///< in, see `reset_select`
    uint16_t ErrorID;     ///< out
    DRX40AXIS_typ* AxisLatch;
    uint8_t ExecuteLatch;
    uint8_t reserved_13[3];
    uint16_t ErrorNumber;
    uint8_t StatesLatch;
    uint8_t CommonLatch;
    uint8_t State;
    uint8_t ListLockKey;
    bool Execute; ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
};
MOTION_BLOCK(MC_KQ_ResetAutPar);

/// `Mode` of `MC_KQ_CheckAutCompensation`.
namespace compensation_check
{
inline constexpr int16_t both_distances = 1;        ///< only tells whether the two are possible
inline constexpr int16_t least_master_distance = 2; ///< for `CompSlaveDistance`
inline constexpr int16_t most_slave_distance = 3;   ///< for `CompMasterDistance`
inline constexpr int16_t least_slave_distance = 4;  ///< for `CompMasterDistance`
} // namespace compensation_check

/// Has the slave's drive plan a compensation without running it. One that exceeds the limits gives 29310.
///
/// The drive takes the four bytes of `MasterFactor` and `SlaveFactor` as REALs: the slopes at the begin and at the end. So a small
/// whole number means rest, and a negative one is no number and gives 29310. Pass other slopes with `std::bit_cast`.
struct MC_KQ_CheckAutCompensation_typ
{
    static constexpr auto exported_name = "MC_KQ_CheckAutCompensation";

    DRX40AXIS_typ* Master;      ///< in, only for its units; 0 = master values are in drive units
    DRX40AXIS_typ* Slave;       ///< in
    int16_t Mode;               ///< in, one of `compensation_check`
    float MaxMasterSpeed;       ///< in
    float CompMasterDistance;   ///< in
    float CompSlaveDistance;    ///< in
    int32_t MasterFactor;       ///< in
    int32_t SlaveFactor;        ///< in
    float CompMaxSlaveVelocity; ///< in, 0 = the slave's limit
    float CompMinSlaveVelocity; ///< in
    float CompMaxAccel1;        ///< in, 0 = the slave's limit
    float CompMaxAccel2;        ///< in, 0 = the slave's limit
    uint16_t ErrorID;           ///< out
    float Distance;             ///< out, with `Done`: the distance that `Mode` asks for
    DRX40AXIS_typ* MasterLatch;
    DRX40AXIS_typ* SlaveLatch;
    float DriveMasterSpeed;
    int32_t DriveMasterDistance;
    int32_t DriveSlaveDistance;
    float EntranceSlope;
    float ExitSlope;
    float DriveMaxSpeed;
    float DriveMinSpeed;
    float DriveAcceleration1;
    float DriveAcceleration2;
    float ResultUnits; ///< user units for each drive unit
    float Result;
    int16_t ModeLatch;
    uint16_t ErrorNumber;
    uint8_t DriveStatus;
    uint8_t State;
    uint8_t ExecuteLatch;
    uint8_t ListLockKey;
    uint8_t DataObjectLockKey;
    uint8_t reserved_117[15];
    bool Execute; ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
};
MOTION_BLOCK(MC_KQ_CheckAutCompensation);
