/// A cam that repeats in a fixed interval of the master, with a lead-in, a lead-out, and transitions that fill each interval
/// up when the cam is stretched. Master values are in the master's units, with a `MasterParID` in drive units.
#pragma once

#include "automat_values.h"
#include "motion_block.h"

/// Bits of `CouplingOptions`.
namespace coupling_option
{
/// Between two passes the slave covers what the cam leaves of `MasterInterval` and `SlaveInterval`. Without this, pass
/// follows pass.
inline constexpr uint16_t transitions = 1;
inline constexpr uint16_t lead_in = 2;
inline constexpr uint16_t lead_out = 4;
inline constexpr uint16_t all = 7;
} // namespace coupling_option

/// `AutoFactorMode`: whether the block chooses the master factor itself.
namespace auto_factor_mode
{
inline constexpr uint16_t off = 0;
/// The master factor is chosen so that a pass lasts `AutoFactorTime`; behind a change of the master's speed it may last longer.
/// When the master gets faster, though, the pass that has begun, or whose transition has, takes less time: the slave needs room
/// for that. So does the next one, unless the master is an axis that is told to run at a speed. For a master that stands
/// `MaxMasterSpeed` counts, so it has to be given.
inline constexpr uint16_t by_speed = 1;
} // namespace auto_factor_mode

/// Repeats a cam in each interval of the master. It needs a slave that is switched on, homed and in StandStill. While
/// `Enable` is set, the slave waits for `EnterCam` and then for the start position, which comes again in every interval. A
/// periodic master that has passed that position first comes to it in its next period: on a web with a long period, give
/// one ahead of the master. After the lead-out the slave waits for the next request. When `Enable` falls, and before an
/// error shows, the slave is halted at its limit of deceleration.
///
/// An update counts from the next pass when it comes in the cam, and from the next but one when it comes in the transition
/// in front of that. It does not move the start positions for which a slave waits: for another `MasterStartPosition`,
/// `LeadInMasterDistance` or `MasterInterval` of those, enable the block anew. With transitions every pass begins in its
/// interval as before; the stretched cam has to stay shorter than the interval then, also with the automatic factor. A master
/// that runs back takes the slave no further than to the start of its pass.
///
/// The periods of the cam are read at `Enable` and at an update. So bring a cam with other periods under another index, and
/// give an update with that `CamTableID`. Downloaded over the running cam, it moves all later passes out of their intervals.
///
/// On its first use for a slave the block takes four of the eight event writers of that drive channel for good, as each of
/// the dwell couplings does. A third such use ends with error 29233, and beside `MC_KQ_CamIn` the second.
struct MC_KQ_CamTransition_typ
{
    static constexpr auto exported_name = "MC_KQ_CamTransition";

    DRX40AXIS_typ* Master;      ///< in; may be 0 with a `MasterParID`, which is then one of the slave's drive
    DRX40AXIS_typ* Slave;       ///< in
    float LeadInMasterDistance; ///< in, up to the start of the cam
    float LeadInSlaveDistance;  ///< in
    float LeadInEntryDistance;  ///< in, master distance into the cam at which the lead-in ends
    float LeadOutMasterDistance; ///< in, from the end of the cam
    float LeadOutSlaveDistance;  ///< in
    float LeadOutMasterPosition; ///< in, place in the cam from which the lead-out may begin
    /// in, leave it 0. Above 0, the first pass leads to state 7 of the automat, which this block does not write.
    float State7Selector;
    float MasterInterval;      ///< in, one drive unit at least
    float SlaveInterval;       ///< in
    float MasterStartPosition; ///< in, where the first pass begins
    float MasterFactor;        ///< in, stretches the cam; rounded to a whole number
    float SlaveFactor;         ///< in, stretches the cam along the slave; rounded to a whole number
    uint8_t CamTableID;        ///< in, 1 to 14 or `cam_table_id::line`
    uint16_t MasterParID;      ///< in, parameter of the master's drive to follow; 0 = its set position
    float MaxMasterSpeed;      ///< in; 0 = the speed that the master has at `Enable`
    // The next four are read at `Enable` only.
    uint16_t EnterCamParID; ///< in, for `EnterCam` what `StartCouplingParID` of `MC_KQ_CamDwell` is; 0 = none
    uint16_t LeaveCamParID; ///< in, parameter that acts like `LeaveCam` when it rises above 0
    uint16_t CouplingOptions; ///< in, bits of `coupling_option`
    uint16_t AutoFactorMode;  ///< in, one of `auto_factor_mode`
    float AutoFactorTime;     ///< in, s; five cycles of the slave's drive at least
    uint16_t ErrorID;         ///< out
    DRX40AXIS_typ* MasterLatch;
    DRX40AXIS_typ* SlaveLatch;
    int32_t DriveLeadInMaster;
    int32_t DriveLeadInSlave;
    int32_t DriveLeadInEntry;
    int32_t DriveLeadOutMaster;
    int32_t DriveLeadOutSlave;
    int32_t DriveLeadOutPosition;
    int32_t DriveState7Selector;
    int32_t DriveMasterInterval;
    int32_t DriveSlaveInterval;
    int32_t DriveStartPosition;
    int32_t DriveMasterFactor;
    int32_t DriveSlaveFactor;
    uint16_t CamIndex;
    uint16_t MasterParIDLatch;
    float DriveMasterSpeed;
    uint16_t StartParIDLatch;
    uint16_t EndParIDLatch;
    uint16_t OptionsLatch;
    uint16_t AutoFactorLatch;
    float PassTime;
    uint16_t ErrorNumber;
    uint16_t DeferredError;

    /// What a pass leaves of the intervals.
    struct Gap
    {
        int32_t Master;
        int32_t Slave;
    };
    Gap NewGap;
    int32_t MasterPeriod; ///< length of the cam without its factor
    float PassSpeed;      ///< speed of the master for which the automatic factor is made
    float SteadySpeed;    ///< the master's present and expected speed have stayed near this sum
    uint32_t SteadySince; ///< since the automat's count of transitions was this
    uint32_t reserved_184[2];
    uint16_t SpeedParID;
    // Places in the cyclic values.
    uint16_t StateOffset;
    uint16_t CamTypeOffset;
    uint16_t SpeedOffset;
    uint8_t CyclicMark;
    uint8_t ListId;
    uint16_t TransitionsOffset;
    uint8_t MasterSendLockKey;
    uint8_t MasterListLockKey;
    uint8_t ReceiveLockKey;
    uint8_t reserved_207[2];
    uint8_t SendChannel;
    uint8_t ReceiveChannel;
    uint8_t State;
    uint8_t CyclicLockKey;
    uint8_t ListLockKey;
    uint8_t Token;
    bool EnableFell;
    uint8_t reserved_216[7];
    bool Enable;           ///< in
    bool UpdateParameters; ///< in: a rising edge takes the cam, its factors and the distances over
    /// in: after a rising edge the slave enters the cam at the next start position. While the slave is in the cam, it only
    /// counts behind a `LeaveCam`.
    bool EnterCam;
    bool LeaveCam;       ///< in: a rising edge asks for the lead-out, or without one for the end of the pass
    bool Active;         ///< out: the automat runs, if only to wait
    bool Busy;           ///< out
    bool CommandAborted; ///< out
    bool Error;          ///< out
    /// out: the drive has the update; shown while `UpdateParameters` is set, one call at least
    bool ParametersUpdated;
    bool InSync;       ///< out: `InCam` or `InTransition`
    bool InLeadIn;     ///< out
    bool InCam;        ///< out
    bool InTransition; ///< out
    bool SpareStatus;  ///< out, always FALSE
    bool InLeadOut;    ///< out
    uint8_t UpdateLatch;
    uint8_t StartLatch;
    uint8_t EndLatch;
    uint8_t AbortLatch;
    uint8_t reserved_242[14];
};
MOTION_BLOCK(MC_KQ_CamTransition);
