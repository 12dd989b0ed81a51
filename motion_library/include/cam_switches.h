/// Cam switches: a drive switches a signal on and off at positions of a master, in its own cycle. The master may be an axis
/// of another drive. Neither axis need be switched on. Positions count in the master's user units from the start of its
/// period, also after a homing of the master while the switch is on. When the master gets another period or unit, the switch
/// begins anew, with its output FALSE meanwhile. Slots and output numbers are those of `digital_io.h`.
///
/// A window runs from its `FirstOnPosition` up to its `LastOnPosition`; windows stand in ascending order, and the first one
/// whose `LastOnPosition` is 0 ends them. One across the end of a period of 360 runs from 350 to 370: with one up to 360 and
/// another from 0, the output is FALSE for a moment between them. A track without a window can't be used (29217).
///
/// When `Enable` falls, and before an error shows, the switch is stopped and its outputs are set to FALSE. Only a drive
/// that is lost can't be told so: unless it restarts, it goes on switching until the block is enabled again.
///
/// To change an output over from one switch to another, disable the first and enable the second in the same cycle: the end
/// of a switch leaves its output FALSE, also while another one shows `InOperation` for it.
///
/// A request input may be a pulse of one call; its answer shows for at least one call, and
/// then as long as the input. One that is already set when `Enable` rises counts as a request.
#pragma once

#include "kept_period.h"
#include "motion_block.h"

/// What both cam switches keep between their calls.
struct CamSwitchState_typ
{
    PeriodMark MasterMark;     ///< of the master, when the drive was told where its period starts
    DRX40AXIS_typ* SlaveLatch; ///< the axis whose drive switches
    DRX40AXIS_typ* MasterLatch;
    uint16_t MasterParIDLatch;
    uint16_t ErrorNumber;
    uint16_t DeferredError;
    uint16_t TrackOffset; ///< place of the track in use, in the cyclic values
    uint8_t ListLockKey;
    uint8_t CyclicLockKey;
    uint8_t MasterListLockKey;
    uint8_t MasterSendLockKey;
    uint8_t ReceiveLockKey;
    uint8_t SendChannel;
    uint8_t ReceiveChannel;
    uint8_t CyclicMark;
    bool Switching;       ///< the drive has been sent the set-up, and no stop since
    uint8_t TrackCommand; ///< when the drive changes to another track
    uint8_t SlotLatch;
    uint8_t NumberLatch;
    bool EnableFell;
    uint8_t reserved_33;
    uint8_t State;
    uint8_t OwnerId;
};

/// The windows of `MC_DigitalCamSwitch`.
struct CamSwitches_typ
{
    uint8_t reserved_0[4];
    float FirstOnPosition[16];
    float LastOnPosition[16];
    float Period; ///< 0 = the master's own
};

/// The digital output that `MC_DigitalCamSwitch` switches.
struct CamSwitchOutput_typ
{
    DRX40AXIS_typ* Axis; ///< the axis whose drive has the output
    uint8_t Slot;
    uint8_t OutputNumber;
    uint8_t reserved_6[2];
};

/// How `MC_DigitalCamSwitch` makes up for the delays of what it switches, and for a master that trembles.
struct CamTrackOptions_typ
{
    int32_t OnCompensation;  ///< ms by which the output is switched on early
    int32_t OffCompensation; ///< ms by which it is switched off early
    float Hysteresis;
};

/// Switches one digital output by up to 16 windows. New windows take effect with the next period, or at once when there is
/// no period; the period itself stays as it was when `Enable` rose. Each instance takes one of the eight cam switches of
/// the output's drive channel, and keeps it until the drive restarts.
struct MC_DigitalCamSwitch_typ
{
    static constexpr auto exported_name = "MC_DigitalCamSwitch";

    DRX40AXIS_typ* Axis;              ///< in: the master
    CamSwitches_typ Switches;         ///< in
    CamSwitchOutput_typ Outputs;      ///< in
    CamTrackOptions_typ TrackOptions; ///< in
    uint32_t EnableMask;              ///< in: 0 keeps the output FALSE; may change at any time
    uint16_t ErrorID;                 ///< out
    CamSwitches_typ SwitchesLatch;
    CamTrackOptions_typ TrackOptionsLatch;
    uint32_t EnableMaskLatch;
    uint8_t Track;     ///< the track of the drive that was written last
    bool SelectionOff; ///< a list has told the drive to keep its track, and has not been done to its end
    uint8_t reserved_322[2];
    CamSwitchState_typ Internal;
    uint8_t reserved_360;
    bool Enable;              ///< in
    bool UpdateSwitches;      ///< in: a rising edge takes `Switches` over
    bool UpdateTrackOptions;  ///< in: a rising edge takes `TrackOptions` over
    bool InOperation;         ///< out
    bool Busy;                ///< out
    bool SwitchesUpdated;     ///< out: the drive uses the new windows
    bool TrackOptionsUpdated; ///< out
    bool Error;               ///< out
    uint8_t SwitchesRequest;
    uint8_t OptionsRequest;
    bool SwitchesSent; ///< the windows are sent, and not in use yet
    bool OptionsSent;
    uint8_t reserved_373;
};
MOTION_BLOCK(MC_DigitalCamSwitch);

/// The windows of one track of `MC_KQ_DigitalCamSwitch`.
struct CamSwitchTrack_typ
{
    float FirstOnPosition[64];
    float LastOnPosition[64];
};

/// `StartOption` of `MC_KQ_DigitalCamSwitch`.
namespace cam_switch_direction
{
inline constexpr uint8_t both = 0;
inline constexpr uint8_t forwards_only = 1;
} // namespace cam_switch_direction

/// Switches by one of five tracks of up to 64 windows. The signal goes to a digital output, to a parameter of the drive that
/// takes a source, to both, or only to `OutputState`. A track that is not in use can be loaded anew; a change of track takes
/// effect with the next period, or at once when there is no period. Up to eight blocks work on a drive channel at a time;
/// one whose drive was lost counts among them until it has been enabled and disabled again, or the drive restarts.
///
/// A track that is selected but not in use yet can be loaded too; the change to it waits for the first period that begins
/// after the load. If the drive has changed to it already, or the track would be left without a window, that is error 29217.
///
/// With a compensation and an actual position as `MasterParID`, the signal trembles at slow speeds. An `AdditionalValue` of
/// 0.02 cures that.
struct MC_KQ_DigitalCamSwitch_typ
{
    static constexpr auto exported_name = "MC_KQ_DigitalCamSwitch";

    DRX40AXIS_typ* Axis;          ///< in: the master
    float Period;                 ///< in: 0 = the master's own
    float PeriodOffset;           ///< in: where the period starts
    CamSwitchTrack_typ Tracks[5]; ///< in
    uint16_t MasterParID;         ///< in: 0 = the master's set position; the units stay those of `Axis`
    DRX40AXIS_typ* OutputAxis;    ///< in: the axis whose drive switches, 0 = the master's
    uint16_t TargetParID;         ///< in: gets the signal as its source, 0 = none
    uint8_t Slot;                 ///< in: 0 = no digital output
    uint8_t OutputNumber;         ///< in: 0 = no digital output
    float OnCompensation;         ///< in: s by which the signal is switched on early
    float OffCompensation;        ///< in: s by which it is switched off early
    float AdditionalValue;        ///< in: s, filter time of the speed that the compensation uses
    float Hysteresis;             ///< in
    uint8_t StartOption;          ///< in, `cam_switch_direction`; counts when `Enable` rises
    uint8_t reserved_2601[3];
    uint8_t TrackNumber; ///< in, 0 to 4: to start with, to switch to, or to load
    uint16_t ErrorID;    ///< out
    uint8_t ActualTrack; ///< out
    uint8_t reserved_2609[7];
    float PeriodLatch;
    float PeriodOffsetLatch;
    CamSwitchTrack_typ TracksLatch[5];
    CamSwitchState_typ Internal;
    float OptionsLatch[4];   ///< the compensations, the filter time and the hysteresis
    DRX40AXIS_typ* SlotAxis; ///< the block holds `SwitchSlot` on this axis's channel, 0 = none
    uint16_t TargetParIDLatch;
    uint16_t SignalOffset; ///< place of the signals of all switches in the cyclic values
    uint8_t SwitchSlot;
    uint8_t StartOptionLatch;
    uint8_t StartTrack;
    uint8_t TrackToSwitch;
    uint8_t TrackToLoad;
    uint8_t NextTrack; ///< where the download goes on
    uint8_t NextWindow;
    uint8_t EndTrack; ///< the first one that the download leaves alone
    uint8_t SwitchRequest;
    uint8_t LoadRequest;
    uint8_t OptionsRequest;
    bool SwitchSent;
    bool LoadSent;
    bool OptionsSent;
    bool TargetEnabled; ///< as the drive has it
    bool OutputEnabled;
    bool LeftRunning; ///< the drive was lost before it could be told to stop
    uint8_t SelectedTrack;
    bool SelectionOff; ///< the drive has been told to keep its track
    uint8_t reserved_5263[37];
    bool Enable;            ///< in
    bool ReadOutputState;   ///< in
    bool EnableTargetParID; ///< in: FALSE keeps the signal from `TargetParID`
    bool EnableOutput;      ///< in: FALSE keeps the signal from the digital output
    bool SwitchTrack;       ///< in: a rising edge selects `TrackNumber`
    bool LoadTrack;         ///< in: a rising edge loads that track; not along with `SwitchTrack` (29256)
    bool UpdateOptions;     ///< in: a rising edge takes compensations, filter time and hysteresis over
    bool InOperation;       ///< out
    bool Busy;              ///< out
    bool Error;             ///< out
    bool TrackSwitched;     ///< out: the drive has the selection; see `ActualTrack`
    bool TrackLoaded;       ///< out
    bool OptionsUpdated;    ///< out
    bool OutputState;       ///< out: the signal, with `ReadOutputState`
};
MOTION_BLOCK(MC_KQ_DigitalCamSwitch);
