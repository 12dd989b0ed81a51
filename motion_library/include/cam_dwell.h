/// Couplings in which the slave moves, rests while the master travels a distance, and moves again. The slave's drive runs
/// them by itself. Master values are in the master's units, with a `MasterParID` in drive units.
///
/// Both blocks need a slave that is switched on, homed and in StandStill. While `Enable` is set, the slave waits for a start
/// request and then for the start position, which comes again in every period of a periodic master; any other master starts
/// it at once when it is beyond that position. After the lead-out it waits for the next request. When `Enable` falls, and
/// before an error shows, the slave is halted at its limit of deceleration.
/// The distances of the lead-out count from the end of the pass or section that it leaves.
///
/// The last request counts. A start that follows an end waits until the slave has led out, unless an end takes it back before
/// that; where the end had not begun, the slave just goes on. An end that follows a start while the slave waits for its start
/// position leaves a single pass.
///
/// An update counts from the next pass on, together with the dwell behind that. It does not move the start of the lead-in: for
/// another `MasterStartPosition` or `LeadInMasterDistance`, enable the block anew.
///
/// On its first use for a slave each block takes four of the eight event writers of that drive channel for good, as does
/// `MC_KQ_CamTransition`. A third such use ends with error 29233, and beside `MC_KQ_CamIn` the second.
#pragma once

#include "automat_values.h"
#include "motion_block.h"

/// Runs a cam that is in the slave's drive, with a dwell after each pass. An end request leaves the cam once the master is
/// at `LeadOutMasterPosition` of a pass, or at the end of a pass that does not reach it.
struct MC_KQ_CamDwell_typ
{
    static constexpr auto exported_name = "MC_KQ_CamDwell";

    DRX40AXIS_typ* Master;      ///< in; may be 0 with a `MasterParID`, which is then one of the slave's drive
    DRX40AXIS_typ* Slave;       ///< in
    float LeadInMasterDistance; ///< in
    float LeadInSlaveDistance;  ///< in
    float LeadInEntryDistance;  ///< in, master distance into the cam at which the lead-in ends
    float LeadOutMasterDistance; ///< in
    float LeadOutSlaveDistance;  ///< in
    float LeadOutMasterPosition; ///< in, within the cam
    float MasterStartPosition;   ///< in, where the lead-in has ended
    float DwellMasterDistance;   ///< in, 0 = cam follows cam
    float MasterFactor;          ///< in, stretches the cam; rounded to a whole number
    float SlaveFactor;           ///< in, stretches the cam along the slave; rounded to a whole number
    uint8_t CamTableID;          ///< in, 1 to 14 or `cam_table_id::line`
    uint16_t MasterParID;        ///< in, parameter of the master's drive to follow; 0 = its set position
    float MaxMasterSpeed;        ///< in; 0 = the speed that the master has at `Enable`
    /// in, parameter of the slave's drive that acts like `StartCoupling`, but only when it changes from 0 while the slave
    /// waits. Behind an end that came while the slave waited it makes a single pass. 0 = none.
    uint16_t StartCouplingParID;
    uint16_t EndCouplingParID; ///< in, parameter that acts like `EndCoupling` when it rises above 0
    uint16_t ErrorID;          ///< out
    DRX40AXIS_typ* MasterLatch;
    DRX40AXIS_typ* SlaveLatch;
    int32_t DriveLeadInMaster;
    int32_t DriveLeadInSlave;
    int32_t DriveLeadInEntry;
    int32_t DriveLeadOutMaster;
    int32_t DriveLeadOutSlave;
    int32_t DriveLeadOutPosition;
    int32_t DriveStartPosition;
    int32_t DriveDwell;
    int32_t DriveMasterFactor;
    int32_t DriveSlaveFactor;
    uint16_t CamIndex;
    uint16_t MasterParIDLatch;
    float DriveMasterSpeed;
    uint16_t StartParIDLatch;
    uint16_t EndParIDLatch;
    uint16_t ErrorNumber;
    uint16_t DeferredError;
    int32_t ConfirmedDwell; ///< the dwell that the drive has
    uint16_t reserved_132[6];
    uint16_t StateOffset; ///< place of the automat's state in the cyclic values
    uint8_t CyclicMark;
    uint8_t MasterListLockKey;
    uint16_t CamTypeOffset;
    uint8_t ListId;
    uint8_t MasterSendLockKey;
    uint8_t SendChannel;
    uint8_t ReceiveChannel;
    uint8_t State;
    uint8_t CyclicLockKey;
    uint8_t ListLockKey;
    uint8_t ReceiveLockKey;
    uint8_t Token;
    bool Enable; ///< in
    /// in: a rising edge takes the distances and the speed over while the slave is coupled.
    bool UpdateParameters;
    bool StartCoupling;  ///< in: after a rising edge the lead-in begins at the next start position
    bool EndCoupling;    ///< in: a rising edge asks for the lead-out
    bool Active;         ///< out: the automat runs, if only to wait for a start
    bool Busy;           ///< out
    bool CommandAborted; ///< out
    bool Error;          ///< out
    /// out: the drive has the update; shown while `UpdateParameters` is set, one call at least.
    bool ParametersUpdated;
    bool InSync;  ///< out: `InCam` or `InDwell`
    bool InCam;   ///< out, not in the lead-in or the lead-out
    bool InDwell; ///< out
    uint8_t UpdateLatch;
    uint8_t StartLatch;
    uint8_t EndLatch;
    uint8_t AbortLatch;
    bool EnableFell;
    uint8_t reserved_176[8];
};
MOTION_BLOCK(MC_KQ_CamDwell);

/// Moves the slave in sections from rest to rest, with a dwell after each. It needs no cam: the drive computes the
/// sections. The lead-in lengthens the first one. An end request leaves a section at once, and waits during a dwell. A
/// master that runs back takes the slave no further than to the start of its section.
struct MC_KQ_AutoCamDwell_typ
{
    static constexpr auto exported_name = "MC_KQ_AutoCamDwell";

    DRX40AXIS_typ* Master;      ///< in; may be 0 with a `MasterParID`, which is then one of the slave's drive
    DRX40AXIS_typ* Slave;       ///< in
    float LeadInMasterDistance; ///< in
    float LeadInSlaveDistance;  ///< in
    float LeadOutMasterDistance; ///< in
    float LeadOutSlaveDistance;  ///< in
    float MasterStartPosition;   ///< in; the first section begins `LeadInMasterDistance` before it
    float DwellMasterDistance;   ///< in, 0 = section follows section
    float CamMasterDistance;     ///< in, length of one section; two drive units at least
    float CamSlaveDistance;      ///< in
    uint16_t MasterParID;        ///< in, parameter of the master's drive to follow; 0 = its set position
    float MaxMasterSpeed;        ///< in; 0 = the speed that the master has at `Enable`
    /// in, parameter of the slave's drive that acts like `StartCoupling`, but only when it changes from 0 while the slave
    /// waits. Behind an end that came while the slave waited it makes a single pass. 0 = none.
    uint16_t StartCouplingParID;
    uint16_t EndCouplingParID; ///< in, parameter that acts like `EndCoupling` when it rises above 0
    uint16_t ErrorID;          ///< out
    DRX40AXIS_typ* MasterLatch;
    DRX40AXIS_typ* SlaveLatch;
    int32_t DriveLeadInMaster;
    int32_t DriveLeadInSlave;
    int32_t DriveLeadOutMaster;
    int32_t DriveLeadOutSlave;
    int32_t DriveStartPosition;
    int32_t DriveDwell;
    int32_t DriveCamMaster;
    int32_t DriveCamSlave;
    uint16_t MasterParIDLatch;
    float DriveMasterSpeed;
    uint16_t StartParIDLatch;
    uint16_t EndParIDLatch;
    uint16_t ErrorNumber;
    uint16_t DeferredError;
    int32_t ConfirmedDwell; ///< the dwell that the drive has
    uint8_t ListId;
    bool EnableFell;
    uint8_t reserved_118[10];
    uint16_t StateOffset; ///< place of the automat's state in the cyclic values
    uint8_t CyclicMark;
    uint8_t MasterListLockKey;
    uint8_t SendChannel;
    uint8_t ReceiveChannel;
    uint8_t State;
    uint8_t CyclicLockKey;
    uint8_t ListLockKey;
    uint8_t MasterSendLockKey;
    uint8_t Token;
    uint8_t ReceiveLockKey;
    bool Enable; ///< in
    /// in: a rising edge takes the distances and the speed over while the slave is coupled.
    bool UpdateParameters;
    bool StartCoupling;  ///< in: after a rising edge the lead-in begins at the next start position
    bool EndCoupling;    ///< in: a rising edge asks for the lead-out
    bool Active;         ///< out: the automat runs, if only to wait for a start
    bool Busy;           ///< out
    bool CommandAborted; ///< out
    bool Error;          ///< out
    /// out: the drive has the update; shown while `UpdateParameters` is set, one call at least.
    bool ParametersUpdated;
    bool InSync;  ///< out: `InCam` or `InDwell`
    bool InCam;   ///< out, in a section or the lead-out
    bool InDwell; ///< out
    uint8_t UpdateLatch;
    uint8_t StartLatch;
    uint8_t EndLatch;
    uint8_t AbortLatch;
    uint8_t reserved_156[9];
};
MOTION_BLOCK(MC_KQ_AutoCamDwell);
