// Proves the layout of the record.

#include "power_meter.h"

#include "frame/record_layout.h"

// clang-format off

namespace MC_KQ_PowerMeter_layout {
using Block = MC_KQ_PowerMeter_typ;
    // The bytes between AxisLatch and Enable are not pinned one by one. A change of their total
    // still shows, since Enable must stay at 280 and the whole at 288.
    SIZE(288)
    AT(0, Axis) AT(4, Mode) AT(6, IntervalTime) AT(8, TriggerParID) AT(10, TriggerEdge) AT(12, ErrorID)
    AT(16, CycleCounter) AT(20, CycleTime) AT(24, MeanActivePower) AT(28, MeanReactivePower)
    AT(32, MaxActivePower) AT(36, MinActivePower) AT(40, ConsumedEnergy) AT(44, ProducedEnergy) AT(48, NetEnergy)
    AT(72, LostIntervals) AT(76, AxisLatch) AT(280, Enable) AT(281, Trigger) AT(282, Valid) AT(283, Busy)
    AT(284, Error)
}
