// Proves that the records of these blocks have the layout that user programs are compiled with.

#include "axis_errors.h"
#include "traces.h"

#include "frame/record_layout.h"

// clang-format off

namespace ErrorTextConfig_layout {
using Block = ErrorTextConfig;
    // DataAddress has four bytes, 8 to 12, so this layout holds for 32-bit addresses. With 8-byte
    // pointers DataObjectName would move to 16.
    AT(0, Format) AT(2, Columns) AT(4, DataLength) AT(8, DataAddress) AT(12, DataObjectName) SIZE(28)
}

namespace MC_ReadAxisError_layout {
using Block = MC_ReadAxisError_typ;
    // The last listed flag is at 59 but the record has 64 bytes. The total counts too, because
    // user programs reserve the whole record.
    AT(0, Axis) AT(4, DataAddress) AT(8, DataLength) AT(10, DataObjectName) AT(24, ErrorID) AT(26, AxisErrorID)
    AT(28, AxisErrorCount) AT(32, AxisLatch) AT(36, NameLatch) AT(52, ErrorNumber) AT(54, State) AT(55, Enable)
    AT(56, Acknowledge) AT(57, Valid) AT(58, Busy) AT(59, Error) SIZE(64)
}

namespace MC_KQ_ReadAxisError_layout {
using Block = MC_KQ_ReadAxisError_typ;
    // Configuration fills 8 to 36, the 28 bytes of ErrorTextConfig. If that record grows, every
    // later field here moves.
    AT(0, Axis) AT(4, Mode) AT(8, Configuration) AT(36, ErrorID) AT(40, ErrorRecord) AT(52, FunctionErrorCount)
    AT(54, AxisErrorCount) AT(56, AxisWarningCount) AT(60, AxisLatch) AT(68, ErrorNumber) AT(70, State)
    AT(76, ModeLatch) AT(78, AcknowledgeUsed) AT(80, AcknowledgesAll) AT(84, ConfigurationLatch) AT(124, Enable)
    AT(125, Acknowledge) AT(126, Busy) AT(127, Valid) AT(128, Error) AT(129, ErrorRecordValid) SIZE(132)
}

namespace MC_KQ_AxisErrorCollector_layout {
using Block = MC_KQ_AxisErrorCollector_typ;
    // ErrorStop takes the last byte, 27, so one more flag behind it would raise the size to 32.
    AT(0, Axis) AT(4, ErrorID) AT(8, AxisLatch) AT(16, ErrorNumber) AT(18, State) AT(20, Enable) AT(21, Valid)
    AT(22, Busy) AT(23, Error) AT(24, FunctionError) AT(25, AxisError) AT(26, AxisWarning) AT(27, ErrorStop)
    SIZE(28)
}

namespace MC_KQ_GetErrorText_layout {
using Block = MC_KQ_GetErrorText_typ;
    // ErrorRecord and RecordLatch have 12 bytes each, 28 to 40 and 48 to 60.
    AT(0, Configuration) AT(28, ErrorRecord) AT(40, ErrorID) AT(44, ExecuteLatch) AT(45, MessageLockKey)
    AT(48, RecordLatch) AT(60, ConfigurationLatch) AT(92, ErrorNumber) AT(94, State) AT(96, Execute)
    AT(97, Done) AT(98, Busy) AT(99, Error) SIZE(100)
}

namespace MC_KQ_CommandError_layout {
using Block = MC_KQ_CommandError_typ;
    // The flags end at 26, and the size is rounded up to 28, a multiple of four.
    AT(0, Axis) AT(4, Command) AT(6, ErrorID) AT(8, AxisLatch) AT(12, ExecuteLatch) AT(16, ErrorNumber)
    AT(18, CommandLatch) AT(20, State) AT(22, Execute) AT(23, Done) AT(24, Busy) AT(25, Error) SIZE(28)
}

namespace TraceStorage_layout {
using Block = TraceStorage;
    // Each name has room for 34 bytes, 0 to 34 and 38 to 72.
    AT(0, DataObjectName) AT(34, StorageKind) AT(36, Reserved) AT(38, DeviceName) SIZE(72)
}

namespace TraceSaveConfig_layout {
using Block = TraceSaveConfig;
    // The first four offsets must equal those of TraceStorage, and Address must start at 72, its
    // size: storage_of copies these 72 bytes in one piece.
    AT(0, DataObjectName) AT(34, StorageKind) AT(36, Reserved) AT(38, DeviceName) AT(72, Address) SIZE(80)
}

namespace ParTraceSetup_layout {
using Block = ParTraceSetup;
    // Trace has 832 bytes, 912 less 80. ParTraceConfigData leaves it the same room, 840 less 8,
    // since both are copied to the same configuration of the manager.
    AT(0, Save) AT(80, Trace) SIZE(912)
}

namespace ParTraceConfigData_layout {
using Block = ParTraceConfigData;
    AT(0, Status) AT(8, Trace) SIZE(840)
}

namespace MC_KQ_NetTrace_layout {
using Block = MC_KQ_NetTrace_typ;
    // Configuration fills 4 to 84, the 80 bytes of TraceSaveConfig.
    AT(0, Command) AT(4, Configuration) AT(84, ErrorID) AT(88, ErrorRecord) AT(100, ExecuteLatch)
    AT(102, CommandLatch) AT(104, ConfigurationLatch) AT(188, ErrorNumber) AT(204, State) AT(208, Execute)
    AT(209, Done) AT(210, Busy) AT(211, Error) SIZE(212)
}

namespace MC_KQ_ParTrace_layout {
using Block = MC_KQ_ParTrace_typ;
    // Configuration fills 4 to 916, the 912 bytes of ParTraceSetup, so a change there also moves
    // the outputs of this block.
    AT(0, Command) AT(4, Configuration) AT(916, ErrorID) AT(920, ErrorRecord) AT(932, ExecuteLatch)
    AT(934, CommandLatch) AT(936, ConfigurationLatch) AT(1852, ErrorNumber) AT(1868, HasRecorded)
    AT(1869, State) AT(1872, Execute) AT(1873, Done) AT(1874, Busy) AT(1875, Error) SIZE(1876)
}

namespace MC_KQ_ParTraceConfig_layout {
using Block = MC_KQ_ParTraceConfig_typ;
    // Configuration has only 72 bytes, 8 to 80: it is a TraceStorage, without Address. DataLatch
    // holds a whole ParTraceConfigData, 104 to 944.
    AT(0, Command) AT(4, DataAddress) AT(8, Configuration) AT(80, ErrorID) AT(84, ErrorRecord)
    AT(96, ExecuteLatch) AT(98, CommandLatch) AT(100, DataAddressLatch) AT(104, DataLatch)
    AT(944, ConfigurationLatch) AT(1020, ErrorNumber) AT(1036, State) AT(1040, Execute) AT(1041, Done)
    AT(1042, Busy) AT(1043, Error) SIZE(1044)
}

namespace MC_KQ_ReadNetTraceStatus_layout {
using Block = MC_KQ_ReadNetTraceStatus_typ;
    AT(0, Configuration) AT(80, ErrorID) AT(82, TraceStatus) AT(84, ErrorNumber) AT(86, State) AT(87, Enable)
    AT(88, Valid) AT(89, Busy) AT(90, Error) SIZE(92)
}

namespace MC_KQ_ReadParTraceStatus_layout {
using Block = MC_KQ_ReadParTraceStatus_typ;
    // Each field behind Configuration stands 832 bytes further on than in
    // MC_KQ_ReadNetTraceStatus, which is the size of the trace part.
    AT(0, Configuration) AT(912, ErrorID) AT(914, TraceStatus) AT(916, ErrorNumber) AT(918, State)
    AT(919, Enable) AT(920, Valid) AT(921, Busy) AT(922, Error) SIZE(924)
}
// clang-format on
