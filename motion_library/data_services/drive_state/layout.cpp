// Proves the layout that user programs are compiled with.

#include "drive_state.h"

#include "frame/record_layout.h"

// clang-format off
namespace DriveStatusData_layout {
using Block = DriveStatusData;
    // Pins the size and chosen member offsets of the exchanged structures and blocks, with one
    // namespace per type in which `Block` names the type checked. Here offset 14 in a size of 15
    // makes `BrakeReleased` the last byte.
    SIZE(15) AT(2, ReferenceSwitch) AT(8, ControllerReady) AT(14, BrakeReleased)
}
namespace HardwareInfoData_layout {
using Block = HardwareInfoData;
    SIZE(404) AT(48, Card) AT(224, Motor)
}
namespace MC_KQ_ReadDriveStatus_layout {
using Block = MC_KQ_ReadDriveStatus_typ;
    // `DataAddress` has just the bytes 4 to 7, so this layout needs pointers of four bytes.
    SIZE(32) AT(4, DataAddress) AT(8, ErrorID) AT(24, Enable) AT(27, Error)
}
namespace MC_KQ_GetHardwareInfo_layout {
using Block = MC_KQ_GetHardwareInfo_typ;
    // The 404 bytes of `HardwareInfo` start at 8 and end right before `AxisLatch` at 412.
    SIZE(428) AT(4, ErrorID) AT(8, HardwareInfo) AT(412, AxisLatch) AT(424, Execute) AT(427, Error)
}
namespace MC_KQ_GetParIDInfo_layout {
using Block = MC_KQ_GetParIDInfo_typ;
    SIZE(28) AT(2, ErrorID) AT(4, DataType) AT(6, DataLength) AT(24, Execute) AT(27, Error)
}
namespace MC_KQ_NetworkInit_layout {
using Block = MC_KQ_NetworkInit_typ;
    SIZE(28) AT(4, Command) AT(6, ErrorID) AT(22, Execute) AT(25, Error)
}
namespace MC_KQ_Simulation_layout {
using Block = MC_KQ_Simulation_typ;
    SIZE(28) AT(4, Mode) AT(6, ErrorID) AT(22, Execute) AT(25, Error)
}
// clang-format on
