// Proves the layout of the records.

#include "velocity_control.h"

#include "frame/record_layout.h"

// clang-format off

namespace MC_KQ_VelocityControl_layout {
using Block = MC_KQ_VelocityControl_typ;
    // The last listed member starts at byte 138 and the record is 140 bytes long, so the size is
    // checked as well: the offsets alone would not notice a change behind that member.
    SIZE(140)
    AT(0, Axis) AT(4, Velocity) AT(8, AdditiveSpeed) AT(12, FilterCoefficient) AT(16, Mode)
    AT(20, Acceleration) AT(24, Deceleration) AT(28, ProportionalGain) AT(32, IntegralTime) AT(36, ErrorID)
    AT(40, AxisLatch) AT(90, ErrorNumber) AT(94, State) AT(103, CyclicLockKey) AT(104, ListLockKey)
    AT(105, Token) AT(128, DeferredError) AT(132, Enable) AT(133, SetGains) AT(134, Active) AT(135, Busy)
    AT(136, CommandAborted) AT(137, Error) AT(138, GainsWritten)
}
