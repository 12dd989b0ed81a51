/// A cam coupling that is loaded once and then started and ended by commands, with a lead-in and a lead-out that are
/// computed by the drive or are cams of their own. Master values are in the master's units, with a `MasterParID` in drive
/// units.
#pragma once

#include "automat_values.h"
#include "kept_period.h"
#include "motion_block.h"

/// `CouplingMode` of `MC_KQ_CamIn`. Without a lead-in or a lead-out, the slave's speed jumps to what the cam demands.
namespace cam_coupling_mode
{
// The cam begins at `MasterStartPosition` or a whole number of its periods later.
inline constexpr uint16_t plain = 0; ///< it is left at its end
inline constexpr uint16_t lead_in = 2;
inline constexpr uint16_t lead_out = 4;
inline constexpr uint16_t lead_in_and_out = 6;
// The slave is coupled at once, at the place of the cam where the master is. Meant for a master that stands.
inline constexpr uint16_t direct = 7; ///< the cam is left at once, too
inline constexpr uint16_t direct_with_lead_out = 11;
} // namespace cam_coupling_mode

/// A cam as the automat knows it.
struct StretchedCam
{
    uint16_t Index; ///< `cam_index::none` = there is no such cam
    int32_t MasterFactor;
    int32_t SlaveFactor;
};

/// Couples a slave by a cam on command. `Enable` loads the coupling into the drive of a slave that is switched on,
/// homed and not coupled. The slave stays free for other blocks until `StartCoupling`, which needs it in StandStill,
/// and is in StandStill again when the coupling has ended. Once another block has used the slave's automat, commands
/// and updates end with error 29272. When `Enable` falls, and before an error shows, a coupled slave is halted at its
/// limit of deceleration. Several instances may be enabled for one slave; the first that starts aborts the others.
///
/// A start during the lead-out also waits for the next period of the cam. In the first period behind a lead-in, a master that
/// runs back takes the slave no further than to the start of the cam; in a lead-out, no further than to where that began. The
/// coupling ends when the master has come forwards again.
///
/// `RestartCoupling` goes on from where the slave stands. What it has lost since the halt, it lacks from then on. To have it in
/// its cam again, let the master stand, move the slave to the position of `MC_KQ_ReadAutPosition`, and then restart. If one of
/// them has been homed since, only a new start helps.
///
/// The period of the cam is read at `Enable` and at an update: give one after the download of a cam with another master period.
/// Later starts else lie where periods of the old cam would begin.
///
/// Commands count from `Active` on; one that is set before counts as an edge then. A command that does not fit the slave's
/// state is an error (29238), as is `EndCoupling` for a slave that is not coupled.
struct MC_KQ_CamIn_typ
{
    static constexpr auto exported_name = "MC_KQ_CamIn";

    DRX40AXIS_typ* Master;     ///< in; may be 0 with a `MasterParID`, which is then one of the slave's drive
    DRX40AXIS_typ* Slave;      ///< in
    uint8_t CamTableID;        ///< in, 1 to 14 or `cam_table_id::line`
    float MasterStartPosition; ///< in, where a period of the cam begins; the lead-in lies before it
    int32_t MasterFactor;      ///< in, at least 1
    int32_t SlaveFactor;       ///< in
    uint16_t CouplingMode;     ///< in, one of `cam_coupling_mode`
    float LeadInEntryDistance; ///< in, master distance into the cam at which a computed lead-in ends
    /// in, place in the cam from which a computed lead-out may begin; 0 = only at the end of the cam
    float LeadOutMasterPosition;
    float LeadInMasterDistance;  ///< in, up to the start of the cam
    float LeadInSlaveDistance;   ///< in
    float LeadOutMasterDistance; ///< in, from the end of the cam
    float LeadOutSlaveDistance;  ///< in
    uint8_t LeadInCamTableID;    ///< in, like `CamTableID`; 0 = the drive computes the lead-in
    int32_t LeadInMasterFactor;  ///< in, at least 1
    int32_t LeadInSlaveFactor;   ///< in
    uint8_t LeadOutCamTableID;   ///< in, like `LeadInCamTableID`
    int32_t LeadOutMasterFactor; ///< in, at least 1
    int32_t LeadOutSlaveFactor;  ///< in
    uint16_t MasterParID;        ///< in, parameter of the master's drive to follow; 0 = its set position
    float MaxMasterSpeed;        ///< in; 0 = the speed that the master has at `Enable` or at an update
    uint16_t ErrorID;            ///< out

    struct
    {
        DRX40AXIS_typ* MasterLatch;
        DRX40AXIS_typ* SlaveLatch;
        uint8_t UpdateLatch;
        uint8_t StartLatch;
        uint8_t EndLatch;
        uint8_t RestartLatch;
        uint16_t ErrorNumber;
        uint16_t Mode;
        StretchedCam Cam;
        StretchedCam LeadInCam;
        StretchedCam LeadOutCam;
        // In drive units.
        int32_t LeadInMaster;
        int32_t LeadInSlave;
        int32_t LeadInEntry;
        int32_t LeadOutMaster;
        int32_t LeadOutSlave;
        int32_t StartPosition;
        int32_t LeadInLength; ///< way of the master, by the cam or by the distance
        int32_t Period;       ///< master length of the stretched cam
        int32_t MasterValue;  ///< at the last direct start, within the master's period
        int32_t PassStart;    ///< master position at which the present pass of the cam began
        uint16_t MasterParIDLatch;
        uint16_t StatusParID;
        float MasterSpeed;
        uint16_t DeferredError;
        uint8_t ListLockKey;
        uint8_t MasterListLockKey;
        uint8_t MasterSendLockKey;
        uint8_t ReceiveLockKey;
        uint8_t CyclicLockKey;
        uint8_t SendChannel;
        uint8_t ReceiveChannel;
        uint8_t ListId;
        uint8_t State;
        uint8_t Token;
        // Places in the cyclic values.
        uint16_t StatusOffset;
        uint16_t PassStartOffset;
        uint16_t reserved_206;
        uint8_t CyclicMark;
        bool HasMasterValue; ///< `MasterValue` has been read for the start that waits
        float ExitPosition;
        float LeadInShift;
        bool HasPassStart;
        bool WasInCam;          ///< in the last call
        bool StartWasSignal;    ///< a running automat has been asked to enter the cam again
        bool UpdateIsConverted; ///< the values above are those of an update that the drive has not got yet
        uint8_t AbortLatch;
        bool EnableFell;
        bool EndsStart;        ///< the end that waits has taken back a start that waited
        bool GridIsNew;        ///< the automat that runs does not know `GridStart`
        int32_t GridStart;     ///< a position of the master at which the coupling can begin
        int32_t LeadOutLength; ///< from the end of the cam, like `LeadInLength`
        PeriodMark GridMark;   ///< of the master, when `GridStart` was found
        uint8_t reserved_236[24];
    } Internal;

    bool Enable;           ///< in
    bool UpdateParameters; ///< in: a rising edge takes the inputs over; they count from the next pass on
    bool StartCoupling;    ///< in: a rising edge starts the coupling, or takes an end back
    bool EndCoupling;      ///< in: a rising edge ends the coupling
    /// in: a rising edge goes on where the coupling of a real slave was halted, see `Standby`
    bool RestartCoupling;
    bool Active;         ///< out: the drive has the coupling
    bool Busy;           ///< out
    bool CommandAborted; ///< out
    bool Error;          ///< out
    /// out: the drive has the update; shown while `UpdateParameters` is set, one call at least
    bool ParametersUpdated;
    bool InSync;       ///< out: `InLeadIn`, `InCam` or `InLeadOut`
    bool Standby;      ///< out: an earlier coupling was halted or aborted, and can be restarted
    bool InLeadIn;     ///< out
    bool InCam;        ///< out
    bool InLeadOut;    ///< out
    bool EndOfProfile; ///< out, for one call after each pass of the cam
};
MOTION_BLOCK(MC_KQ_CamIn);
