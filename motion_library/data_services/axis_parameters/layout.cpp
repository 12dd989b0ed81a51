// Proves that the records of these blocks have the layout that user programs are compiled with.

#include "axis_parameters.h"

#include "frame/record_layout.h"

// clang-format off

namespace MC_KQ_InitAxisPar_layout {
using Block = MC_KQ_InitAxisPar_typ;
    // Axis ends at 4 and AxisLatch at 12, so these offsets hold for pointers of 4 bytes. No entry
    // names the bytes just before Execute, but its offset of 24 fixes how many there are.
    AT(0, Axis) AT(4, ErrorID) AT(8, AxisLatch) AT(12, State) AT(13, ListLockKey) AT(14, ErrorNumber)
    AT(24, Execute) AT(25, Done) AT(26, Busy) AT(27, Error) SIZE(32)
}

namespace MC_KQ_InitAxisSubjectPar_layout {
using Block = MC_KQ_InitAxisSubjectPar_typ;
    AT(0, Axis) AT(4, Subject) AT(6, ErrorID) AT(8, AxisLatch) AT(12, SubjectLatch) AT(14, ErrorNumber)
    AT(16, State) AT(17, ListLockKey) AT(32, Execute) AT(33, Done) AT(34, Busy) AT(35, Error) SIZE(40)
}

namespace MC_KQ_SaveAxisPar_layout {
using Block = MC_KQ_SaveAxisPar_typ;
    // NameLatch runs from 28 to State at 41 and so has room for 13 bytes. DataObjectName has 14 up
    // to ErrorID, which needs an even offset.
    AT(0, Axis) AT(4, DataObjectName) AT(18, ErrorID) AT(20, DataObjectIdent) AT(24, AxisLatch)
    AT(28, NameLatch) AT(41, State) AT(42, ListLockKey) AT(44, ErrorNumber) AT(56, Execute) AT(57, Done)
    AT(58, Busy) AT(59, Error) SIZE(64)
}

namespace MC_KQ_LoadAxisPar_layout {
using Block = MC_KQ_LoadAxisPar_typ;
    // Without a DataObjectIdent, AxisLatch and the members behind it lie 4 bytes lower than in the
    // save block: NameLatch at 24 instead of 28, the size 60 instead of 64.
    AT(0, Axis) AT(4, DataObjectName) AT(18, ErrorID) AT(20, AxisLatch) AT(24, NameLatch) AT(37, State)
    AT(38, ListLockKey) AT(40, ErrorNumber) AT(52, Execute) AT(53, Done) AT(54, Busy) AT(55, Error) SIZE(60)
}

namespace MC_ReadParameter_layout {
using Block = MC_ReadParameter_typ;
    AT(0, Axis) AT(4, ParameterNumber) AT(6, ErrorID) AT(8, Value) AT(12, AxisLatch) AT(16, ErrorNumber)
    AT(18, State) AT(19, ListLockKey) AT(20, Enable) AT(21, Valid) AT(22, Busy) AT(23, Error) SIZE(28)
}

namespace MC_ReadBoolParameter_layout {
using Block = MC_ReadBoolParameter_typ;
    // Value is a single byte behind the other outputs here, not the 4 bytes at offset 8 of
    // MC_ReadParameter.
    AT(0, Axis) AT(4, ParameterNumber) AT(6, ErrorID) AT(8, AxisLatch) AT(12, ErrorNumber) AT(14, State)
    AT(15, Enable) AT(16, Valid) AT(17, Busy) AT(18, Error) AT(19, Value) SIZE(24)
}

namespace MC_WriteParameter_layout {
using Block = MC_WriteParameter_typ;
    // ExecuteLatch ends at 37; the alignment of the pointers rounds the size up to 40.
    AT(0, Axis) AT(4, ParameterNumber) AT(8, Value) AT(12, ErrorID) AT(16, AxisLatch) AT(20, NumberLatch)
    AT(24, ValueLatch) AT(28, ErrorNumber) AT(30, State) AT(31, ListLockKey) AT(32, Execute) AT(33, Done)
    AT(34, Busy) AT(35, Error) AT(36, ExecuteLatch) SIZE(40)
}

namespace MC_WriteBoolParameter_layout {
using Block = MC_WriteBoolParameter_typ;
    AT(0, Axis) AT(4, ParameterNumber) AT(6, ErrorID) AT(8, AxisLatch) AT(16, State) AT(17, Execute)
    AT(18, Value) AT(19, Done) AT(20, Busy) AT(21, Error) SIZE(24)
}
// clang-format on
