// Proves the layout of the records.

#include "cyclic_data.h"

#include "frame/record_layout.h"

// clang-format off

namespace MC_KQ_InitCyclicRead_layout {
using Block = MC_KQ_InitCyclicRead_typ;
    // Offsets are in bytes. `DataAddress` has the four bytes from 8 to 11, so this holds only with
    // 32-bit pointers. `Error` at 52 is followed by three bytes of padding up to 56.
    SIZE(56)
    AT(0, Axis) AT(4, ParID) AT(8, DataAddress) AT(12, DataType) AT(14, Mode) AT(16, ErrorID) AT(48, State)
    AT(49, Execute) AT(50, Done) AT(51, Busy) AT(52, Error)
}

namespace MC_KQ_InitCyclicWrite_layout {
using Block = MC_KQ_InitCyclicWrite_typ;
    SIZE(52)
    AT(0, Axis) AT(4, ParID) AT(8, DataAddress) AT(12, DataType) AT(14, Mode) AT(16, ErrorID) AT(44, State)
    AT(45, Execute) AT(46, Done) AT(47, Busy) AT(48, Error)
}

namespace MC_KQ_CyclicRead_layout {
using Block = MC_KQ_CyclicRead_typ;
    // The four flags fill 48 to 51, so this record ends without padding.
    SIZE(52)
    AT(0, Axis) AT(4, ParID) AT(8, DataAddress) AT(12, DataType) AT(14, Mode) AT(16, ErrorID) AT(44, State)
    AT(48, Enable) AT(49, Valid) AT(50, Busy) AT(51, Error)
}

namespace MC_KQ_CyclicWrite_layout {
using Block = MC_KQ_CyclicWrite_typ;
    // `State` lies at an odd offset, which only a type of one byte allows without packing.
    SIZE(52)
    AT(0, Axis) AT(4, ParID) AT(8, DataAddress) AT(12, DataType) AT(14, Mode) AT(16, ErrorID) AT(41, State)
    AT(48, Enable) AT(49, Valid) AT(50, Busy) AT(51, Error)
}

namespace MC_KQ_CyclicReadDataInfo_layout {
using Block = MC_KQ_CyclicReadDataInfo_typ;
    // `RecordInfo` takes the 662 bytes from 22 to 683, so a change to its element or length moves
    // all four flags.
    SIZE(688)
    AT(0, Axis) AT(4, ErrorID) AT(6, RecordsInUse) AT(8, ReadEntries) AT(12, CycleTime)
    AT(16, RecordUpdateTime) AT(20, ActualRecord) AT(22, RecordInfo) AT(684, Enable) AT(685, Valid)
    AT(686, Busy) AT(687, Error)
}
