// Proves that the records of these blocks have the layout that user programs are compiled with.

#include "parameter_lists.h"

#include "frame/record_layout.h"

// clang-format off

namespace ParList_layout {
using Block = ParList;
    // Offsets are in bytes. Places without a name here, such as those before 12 and from 20 to 32,
    // still count, as the fields behind them are pinned.
    AT(12, length) AT(16, entries) AT(32, tailCount) AT(34, flagWord) AT(36, mode) SIZE(40)
}

namespace ParSequ_layout {
using Block = ParSequ;
    // The length and entries lie where ParList has them and the size is the same, but from 32 on
    // the two records differ, so one can't stand in for the other.
    AT(12, length) AT(16, entries) AT(32, index) AT(36, format) SIZE(40)
}

namespace MC_KQ_InitParList_layout {
using Block = MC_KQ_InitParList_typ;
    AT(0, Axis) AT(4, ParList) AT(8, ErrorID) AT(10, ListLockKey) AT(12, ErrorNumber) AT(16, AxisLatch)
    AT(20, ParListLatch) AT(24, State) AT(25, Execute) AT(26, Done) AT(27, Busy) AT(28, Error) SIZE(32)
}

namespace MC_KQ_ReadParList_layout {
using Block = MC_KQ_ReadParList_typ;
    AT(0, Axis) AT(4, ParList) AT(8, ErrorID) AT(10, ListLockKey) AT(12, ErrorNumber) AT(16, AxisLatch)
    AT(20, ParListLatch) AT(24, State) AT(25, Execute) AT(26, Done) AT(27, Busy) AT(28, Error) SIZE(32)
}

namespace MC_KQ_InitParTabObj_layout {
using Block = MC_KQ_InitParTabObj_typ;
    // The name and its latch each have room for 14 bytes, from 4 to 18 and from 24 to 38. Error
    // ends at 46, and the four-byte alignment of the pointers rounds the size up to 48.
    AT(0, Axis) AT(4, DataObjectName) AT(18, ErrorID) AT(20, AxisLatch) AT(24, NameLatch) AT(38, ErrorNumber)
    AT(40, DataObjectLockKey) AT(41, State) AT(42, Execute) AT(43, Done) AT(44, Busy) AT(45, Error) SIZE(48)
}

namespace MC_KQ_DownloadParSequ_layout {
using Block = MC_KQ_DownloadParSequ_typ;
    AT(0, Axis) AT(4, ParSequ) AT(8, ErrorID) AT(12, AxisLatch) AT(16, ParSequLatch) AT(20, ErrorNumber)
    AT(22, DataObjectLockKey) AT(32, SequencePlace) AT(33, State) AT(34, Execute) AT(35, Done) AT(36, Busy)
    AT(37, Error) SIZE(40)
}

namespace MC_KQ_InitParSequ_layout {
using Block = MC_KQ_InitParSequ_typ;
    // The inputs lie as in MC_KQ_DownloadParSequ, but ErrorNumber is at 28 instead of 20 and the
    // state bytes follow later. Shared templates must therefore reach the fields by name.
    AT(0, Axis) AT(4, ParSequ) AT(8, ErrorID) AT(12, AxisLatch) AT(16, ParSequLatch) AT(28, ErrorNumber)
    AT(36, SequencePlace) AT(40, State) AT(41, DataObjectLockKey) AT(42, Execute) AT(43, Done) AT(44, Busy)
    AT(45, Error) SIZE(48)
}

namespace MC_KQ_InitModPos_layout {
using Block = MC_KQ_InitModPos_typ;
    // ExecuteLatch is at 37, not right behind Error at 35; the byte between them has to stay.
    AT(0, Axis) AT(4, Period) AT(8, Factor) AT(12, ErrorID) AT(16, AxisLatch) AT(20, PeriodLatch)
    AT(24, FactorLatch) AT(28, ErrorNumber) AT(30, State) AT(31, ListLockKey) AT(32, Execute) AT(33, Done)
    AT(34, Busy) AT(35, Error) AT(37, ExecuteLatch) SIZE(40)
}
// clang-format on
