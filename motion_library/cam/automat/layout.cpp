// Proves the layout that user programs are compiled with.

#include "automat_control.h"

#include "frame/record_layout.h"

// clang-format off
namespace CamAutCommon_layout {
using Block = CamAutCommon_typ;
    // The checks apply to the alias `Block`, so each record gets a namespace of its own in which
    // that alias can be declared anew. Offsets count in bytes from the start of the record: a
    // member inserted or widened in front of a listed one shifts it, and programs compiled with
    // the old layout would then read other bytes.
    SIZE(72) AT(8, StartPositionDrive) AT(16, RelStartPosition) AT(36, StartState) AT(44, StartMode)
    AT(52, MasterParID) AT(68, SlaveLatchParID)
}
namespace CamAutState_layout {
using Block = CamAutState_typ;
    SIZE(132) AT(2, CamDataIndex) AT(12, CompMode) AT(24, InitialRepetitions) AT(32, CompLimits)
    AT(64, CompJoltTime) AT(68, MasterParID) AT(72, Event)
}
namespace CamAutData_layout {
using Block = CamAutData_typ;
    // The states begin at 72, and 2052 - 72 = 1980 bytes remain, which is exactly fifteen records
    // of the 132 bytes proved for `CamAutState_typ`. A change to the size of a state therefore has
    // to show up here too.
    SIZE(2052) AT(72, State)
}
namespace MC_KQ_InitAutData_layout {
using Block = MC_KQ_InitAutData_typ;
    SIZE(2120) AT(4, CommonSelect) AT(9, Force) AT(12, AutData) AT(16, ErrorID) AT(40, Data)
    AT(2116, Execute)
}
namespace MC_KQ_InitAutPar_layout {
using Block = MC_KQ_InitAutPar_typ;
    SIZE(100) AT(16, StartState) AT(28, MasterParID) AT(38, SlaveLatchParID) AT(40, ErrorID) AT(92, State)
    AT(93, Execute)
}
namespace MC_KQ_InitAutState_layout {
using Block = MC_KQ_InitAutState_typ;
    SIZE(164) AT(8, StateIndex) AT(24, CompMode) AT(36, CompLimits) AT(72, MasterParID) AT(74, ErrorID)
    AT(156, State) AT(157, Execute)
}
namespace MC_KQ_InitAutEvent_layout {
using Block = MC_KQ_InitAutEvent_typ;
    SIZE(44) AT(4, StateIndex) AT(8, Action) AT(14, ErrorID) AT(36, State) AT(37, Execute)
}
namespace MC_KQ_ResetAutPar_layout {
using Block = MC_KQ_ResetAutPar_typ;
    SIZE(28) AT(4, ResetSelect) AT(6, ErrorID) AT(22, Execute)
}
namespace MC_KQ_CheckAutCompensation_layout {
using Block = MC_KQ_CheckAutCompensation_typ;
    SIZE(136) AT(8, Mode) AT(24, MasterFactor) AT(48, ErrorID) AT(52, Distance) AT(132, Execute)
}
namespace MC_KQ_AutControl_layout {
using Block = MC_KQ_AutControl_typ;
    // `Data` at 32 and `Enable` at 2116 enclose a long stretch, so growth of anything between them
    // is noticed at `Enable`.
    SIZE(2148) AT(4, LockMode) AT(12, AutData) AT(16, ErrorID) AT(19, ActualCamType) AT(32, Data)
    AT(2116, Enable) AT(2124, InitAutData) AT(2128, DataInitialized)
}
namespace MC_KQ_AutCommand_layout {
using Block = MC_KQ_AutCommand_typ;
    SIZE(116) AT(8, LockMode) AT(10, ErrorID) AT(14, ActualCamDataIndex) AT(92, Enable) AT(97, SetSignal1)
    AT(105, SetLock) AT(114, InCompensation)
}
namespace MC_KQ_ReadAutPosition_layout {
using Block = MC_KQ_ReadAutPosition_typ;
    SIZE(36) AT(4, ErrorID) AT(8, Position) AT(29, Execute)
}
// clang-format on
