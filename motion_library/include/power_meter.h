/// The electrical power of a drive, which the drive itself measures over observation periods.
#pragma once

#include "motion_block.h"
#include "moves.h"

/// `Mode` of `MC_KQ_PowerMeter`: one of the first two, and either or both of the others added.
namespace power_meter_mode
{
inline constexpr uint8_t drive_mode_1 = 1;
inline constexpr uint8_t drive_mode_2 = 2;
/// The drive measures, but the block reads nothing and is never `Valid`.
inline constexpr uint8_t drive_only = 3;
inline constexpr uint8_t without_interval = 8; ///< a period lasts until the trigger, ten minutes at most
} // namespace power_meter_mode

/// Shows the figures of the last observation period, all of the same period. It needs a drive of type 5, 6, 8 or 9, and only
/// one meter works on a drive channel at a time (29302). The figures take three records of the cyclic data until the drive
/// restarts; `IntervalTime` must be longer than one pass over all records (29303). The inputs but `Trigger` are taken when
/// `Enable` rises. The drive's meter is switched off when `Enable` falls, and before an error shows. If the drive has gone on
/// counting, the first figures after `Enable` show all earlier periods as `LostIntervals`.
struct MC_KQ_PowerMeter_typ
{
    static constexpr auto exported_name = "MC_KQ_PowerMeter";

    DRX40AXIS_typ* Axis;   ///< in
    uint8_t Mode;          ///< in, `power_meter_mode`
    uint16_t IntervalTime; ///< in: ms, 20 to 60000
    uint16_t TriggerParID; ///< in: value of the drive that triggers the meter, 0 = the input `Trigger`
    uint8_t TriggerEdge;   ///< in, `trigger_edge`: when that value rises above 0, or when it becomes 0
    uint8_t reserved_11;
    uint16_t ErrorID;          ///< out
    uint32_t CycleCounter;     ///< out: number of the period, as the drive counts them in 16 bits
    uint32_t CycleTime;        ///< out: length of the period in ms
    int32_t MeanActivePower;   ///< out
    int32_t MeanReactivePower; ///< out
    int32_t MaxActivePower;    ///< out
    int32_t MinActivePower;    ///< out
    float ConsumedEnergy;      ///< out
    float ProducedEnergy;      ///< out
    float NetEnergy;           ///< out: consumed minus produced
    uint8_t reserved_52[20];
    uint16_t LostIntervals; ///< out: periods that have ended without being read
    DRX40AXIS_typ* AxisLatch;
    uint16_t IntervalTimeLatch;
    uint16_t TriggerParIDLatch;
    uint16_t ErrorNumber;
    uint16_t DeferredError;
    uint16_t LastCounter;
    uint16_t ValueOffset[7];    ///< places of the figures in the cyclic values
    uint16_t CounterOffset[16]; ///< places of the counter, which stands in every record with a figure
    uint8_t Counters;
    uint8_t ModeLatch;
    uint8_t TriggerEdgeLatch;
    uint8_t TriggerSent;
    bool SlotsPlaced; ///< the slots are placed, and not confirmed yet
    bool Measuring;   ///< the drive's meter is on
    uint8_t CyclicMark;
    uint8_t ListLockKey;
    uint8_t PowerMeterLockKey;
    uint8_t CyclicLockKey;
    uint8_t State;
    uint8_t TriggerLatch;
    bool EnableFell;
    uint8_t reserved_149[131];
    bool Enable;  ///< in
    bool Trigger; ///< in: goes to the drive, unless there is a `TriggerParID`; may be a pulse
    bool Valid;   ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
};
MOTION_BLOCK(MC_KQ_PowerMeter);
