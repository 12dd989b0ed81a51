// Proves that the records of these blocks have the layout that user programs are compiled with.

#include "parid_access.h"

#include "frame/record_layout.h"

// clang-format off

namespace MC_KQ_ReadParID_layout {
using Block = MC_KQ_ReadParID_typ;
    // ExecuteLatch ends at 42, which the alignment of the pointers rounds up to 44. The bytes from
    // 28 to 32 have no name here but belong to the layout.
    AT(0, Axis) AT(4, ParID) AT(8, DataAddress) AT(12, DataType) AT(14, ErrorID) AT(16, AxisLatch)
    AT(20, ParIDLatch) AT(22, ListLockKey) AT(24, DataAddressLatch) AT(32, DataTypeLatch) AT(34, ErrorNumber)
    AT(36, State) AT(37, Execute) AT(38, Done) AT(39, Busy) AT(40, Error) AT(41, ExecuteLatch) SIZE(44)
}

namespace MC_KQ_WriteParID_layout {
using Block = MC_KQ_WriteParID_typ;
    // The same offsets as in MC_KQ_ReadParID; a field moved in one record alone breaks that match.
    AT(0, Axis) AT(4, ParID) AT(8, DataAddress) AT(12, DataType) AT(14, ErrorID) AT(16, AxisLatch)
    AT(20, ParIDLatch) AT(22, ListLockKey) AT(24, DataAddressLatch) AT(32, DataTypeLatch) AT(34, ErrorNumber)
    AT(36, State) AT(37, Execute) AT(38, Done) AT(39, Busy) AT(40, Error) AT(41, ExecuteLatch) SIZE(44)
}

namespace MC_KQ_ReadParIDText_layout {
using Block = MC_KQ_ReadParIDText_typ;
    AT(0, Axis) AT(4, ParID) AT(6, ErrorID) AT(8, DataText) AT(44, AxisLatch) AT(48, ParIDLatch)
    AT(50, ListLockKey) AT(52, ErrorNumber) AT(54, State) AT(55, Execute) AT(56, Done) AT(57, Busy)
    AT(58, Error) AT(59, ExecuteLatch) SIZE(64)
}

namespace MC_KQ_WriteParIDText_layout {
using Block = MC_KQ_WriteParIDText_typ;
    // DataText is an input here and comes before ErrorID; in MC_KQ_ReadParIDText it is an output
    // and comes after it. From AxisLatch at 44 on, both records agree.
    AT(0, Axis) AT(4, ParID) AT(6, DataText) AT(40, ErrorID) AT(44, AxisLatch) AT(48, ParIDLatch)
    AT(50, ListLockKey) AT(52, ErrorNumber) AT(54, State) AT(55, Execute) AT(56, Done) AT(57, Busy)
    AT(58, Error) AT(59, ExecuteLatch) SIZE(64)
}
// clang-format on
