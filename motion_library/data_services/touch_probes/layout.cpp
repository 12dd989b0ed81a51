// Proves the layout of the records.

#include "touch_probes.h"

#include "frame/record_layout.h"

// clang-format off

namespace MC_TouchProbe_layout {
using Block = MC_TouchProbe_typ;
    // The pointers take 4 bytes, as Axis at 0 and TriggerInput at 4 show, so these numbers hold
    // for a 32-bit target only. The bytes 44 to 47 have no entry, and the total size guards them.
    SIZE(84)
    AT(0, Axis) AT(4, TriggerInput) AT(8, FirstPosition) AT(12, LastPosition) AT(16, ErrorID)
    AT(20, RecordedPosition) AT(24, AxisLatch) AT(28, TriggerInputLatch) AT(32, WindowStart)
    AT(36, WindowEnd) AT(40, ErrorNumber) AT(48, CyclicMark) AT(50, State) AT(51, CyclicLockKey)
    AT(52, ListLockKey) AT(56, LastResult) AT(60, ConfiguredAxis) AT(64, ValueOffset) AT(66, HoldsSlot)
    AT(67, OwnerId) AT(68, Execute) AT(69, WindowOnly) AT(70, Done) AT(71, Busy) AT(72, CommandAborted)
    AT(73, Error) AT(76, ExecuteLatch) AT(77, WindowOnlyLatch) AT(80, SourceChanged) AT(81, EdgeChanged)
    AT(82, PositionSourceChanged)
}

namespace MC_AbortTrigger_layout {
using Block = MC_AbortTrigger_typ;
    // TriggerInput fills 4 bytes here as in MC_TouchProbe, so a change of that record moves the
    // fields of both blocks.
    SIZE(28)
    AT(0, Axis) AT(4, TriggerInput) AT(8, ErrorID) AT(12, AxisLatch) AT(16, State) AT(18, ErrorNumber)
    AT(20, Execute) AT(21, Done) AT(22, Busy) AT(23, Error) AT(24, ExecuteLatch)
}

namespace MC_KQ_TouchProbe_layout {
using Block = MC_KQ_TouchProbe_typ;
    // ExpectedPeriod has no entry, and nothing is listed from 132 to 155 or from 180 to the end. A
    // change there shows only when it moves a listed field or the total size.
    SIZE(188)
    AT(0, Axis) AT(4, TriggerParID) AT(6, PositionParID) AT(8, Mode) AT(12, WindowStart) AT(16, WindowEnd)
    AT(20, Setting) AT(24, Option) AT(28, Period) AT(32, Offset) AT(36, ReferencePosition) AT(40, Limit1)
    AT(44, Limit2) AT(48, Flags) AT(50, ErrorID) AT(52, RecordedPosition) AT(56, RecordedValue)
    AT(60, SecondValue) AT(64, RecordedCount) AT(68, TriggerCount) AT(72, AxisLatch)
    AT(76, TriggerParIDLatch) AT(78, PositionParIDLatch) AT(80, EventType) AT(84, LeastWidth)
    AT(88, GreatestWidth) AT(92, Delay) AT(96, PeriodLatch) AT(100, OffsetLatch) AT(104, ReferenceLatch)
    AT(108, Limit1Latch) AT(112, Limit2Latch) AT(120, Result) AT(124, Difference)
    AT(128, FlagsLatch) AT(130, ErrorNumber) AT(156, State) AT(160, ListLockKey) AT(161, CyclicLockKey)
    AT(172, ValueOffset) AT(174, CyclicMark) AT(175, OwnerId) AT(176, Enable) AT(177, Valid) AT(178, Busy)
    AT(179, Error)
}
