// Proves the layout of the records.

#include "position_records.h"

#include "frame/record_layout.h"

// clang-format off

namespace MC_KQ_InitEndlessPosition_layout {
using Block = MC_KQ_InitEndlessPosition_typ;
    // Consecutive pointers four bytes apart hold only on a target with 32-bit pointers. The last
    // byte ends at 24, so there is no padding at the end.
    SIZE(24)
    AT(0, Axis) AT(4, DataAddress) AT(8, ErrorID) AT(12, AxisLatch) AT(16, ErrorNumber) AT(18, State)
    AT(19, Execute) AT(20, Done) AT(21, Busy) AT(22, Error) AT(23, ErrorLatch)
}

namespace MC_KQ_InitEndlessPosDrxEnc_layout {
using Block = MC_KQ_InitEndlessPosDrxEnc_typ;
    // `DataValid` at 32 is followed by three bytes of padding. A new flag there would keep the
    // size, but needs its own offset here.
    SIZE(36)
    AT(0, Axis) AT(4, Encoder) AT(8, DataAddress) AT(12, ErrorID) AT(16, AxisLatch) AT(20, ErrorNumber)
    AT(22, ErrorLatch) AT(23, EncoderIndex) AT(24, State) AT(25, DataValidLatch) AT(26, BusyLatch)
    AT(27, DoneLatch) AT(28, Execute) AT(29, Done) AT(30, Busy) AT(31, Error) AT(32, DataValid)
}

namespace MC_KQ_CheckEndlessPosition_layout {
using Block = MC_KQ_CheckEndlessPosition_typ;
    // Two bytes of padding follow `DataValid`.
    SIZE(32)
    AT(0, Axis) AT(4, DataAddress) AT(8, ErrorID) AT(12, AxisLatch) AT(16, DoneLatch) AT(17, BusyLatch)
    AT(18, ErrorLatch) AT(19, RegisteredLatch) AT(20, ErrorNumber) AT(22, DataValidLatch) AT(23, State)
    AT(24, Execute) AT(25, Done) AT(26, Busy) AT(27, Error) AT(28, Registered) AT(29, DataValid)
}
