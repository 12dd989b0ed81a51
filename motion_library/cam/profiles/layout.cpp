// Proves that the records of the cam-profile blocks have the layout that user programs are compiled with.

#include "frame/record_layout.h"

#include "cam_calculation.h"
#include "cam_download.h"

// clang-format off
namespace CamSectionPoint_layout {
using Block = CamSectionPoint;
    // The four numbers fill bytes 0 to 15; mode and law then share one word, which puts lambda at
    // 20.
    AT(0, master) AT(4, slave) AT(8, firstDerivative) AT(12, secondDerivative) AT(16, mode) AT(18, law) AT(20, lambda)
}

namespace CamPointsOptions_layout {
using Block = CamPointsOptions;
    // The two single bytes at 2 and 3 complete the first word, so masterPeriod follows at 4
    // without padding.
    AT(0, mode) AT(2, cyclic) AT(3, numberOfPolynomials) AT(4, masterPeriod) AT(8, leftFirstDerivative)
    AT(12, leftSecondDerivative) AT(16, rightFirstDerivative) AT(20, rightSecondDerivative)
}

namespace MC_KQ_GetCamSlavePosition_layout {
using Block = MC_KQ_GetCamSlavePosition_typ;
    // Nothing between SlavePosition and State is listed by name, but a change of size in there
    // would move State away from 88 and be noticed.
    AT(0, Master) AT(4, Slave) AT(8, DataObjectName) AT(24, DataAddress) AT(28, MasterPosition) AT(32, MasterFactor)
    AT(36, SlaveFactor) AT(40, ErrorID) AT(44, SlavePosition) AT(88, State) AT(92, Execute) AT(93, Done) AT(94, Busy)
    AT(95, Error) SIZE(96)
}

namespace MC_KQ_GetCamMasterPosition_layout {
using Block = MC_KQ_GetCamMasterPosition_typ;
    // One input more than in the block for the slave position shifts everything from SlavePosition
    // on, so the two records are not interchangeable.
    AT(0, Master) AT(4, Slave) AT(8, DataObjectName) AT(24, DataAddress) AT(28, StartMasterPosition)
    AT(32, SlavePosition) AT(36, MasterFactor) AT(40, SlaveFactor) AT(44, ErrorID) AT(48, MasterPosition) AT(96, State)
    AT(100, Execute) AT(101, Done) AT(102, Busy) AT(103, Error) SIZE(104)
}

namespace MC_KQ_CalcCamFromSections_layout {
using Block = MC_KQ_CalcCamFromSections_typ;
    // Error takes byte 20, and padding to a multiple of four gives 24.
    AT(0, SectionsAddress) AT(4, DataAddress) AT(8, ErrorID) AT(10, SectionIndex) AT(12, ErrorNumber) AT(16, State)
    AT(17, Execute) AT(18, Done) AT(19, Busy) AT(20, Error) SIZE(24)
}

namespace MC_KQ_CalcCamFromPoints_layout {
using Block = MC_KQ_CalcCamFromPoints_typ;
    // Options has the 24 bytes from 16 to 39, and OptionsLatch the same number from 44 to 67. A
    // longer options record would move State and all that follows.
    AT(0, MasterPointsAddress) AT(4, SlavePointsAddress) AT(8, NumberOfPoints) AT(12, DataAddress) AT(16, Options)
    AT(40, ErrorID) AT(44, OptionsLatch) AT(68, State) AT(74, ErrorNumber) AT(76, Execute) AT(77, Done) AT(78, Busy)
    AT(79, Error) SIZE(80)
}

namespace MC_KQ_CalcSectionsFromCam_layout {
using Block = MC_KQ_CalcSectionsFromCam_typ;
    // State stands at an odd offset, so it must remain a single byte or a type without alignment.
    AT(0, DataObjectName) AT(16, SectionsAddress) AT(20, ErrorID) AT(28, ErrorNumber) AT(53, State) AT(56, Execute)
    AT(57, Done) AT(58, Busy) AT(59, Error) SIZE(60)
}

namespace MC_KQ_CalcPointsFromCam_layout {
using Block = MC_KQ_CalcPointsFromCam_typ;
    AT(0, DataObjectName) AT(16, MasterPointsAddress) AT(20, SlavePointsAddress) AT(24, NumberOfPoints) AT(26, ErrorID)
    AT(28, Options) AT(105, State) AT(112, Execute) AT(113, Done) AT(114, Busy) AT(115, Error) SIZE(116)
}

namespace MC_KQ_DownloadCamProfileData_layout {
using Block = MC_KQ_DownloadCamProfileData_typ;
    // Error ends at 31, which padding to four would round up to 32 only; the size of 36 therefore
    // includes room behind it.
    AT(0, Axis) AT(4, DataAddress) AT(8, Index) AT(10, ErrorID) AT(12, AxisLatch) AT(16, DataLatch) AT(20, IndexLatch)
    AT(22, ErrorNumber) AT(24, State) AT(25, DataObjectLockKey) AT(26, Execute) AT(27, Periodic) AT(28, Done)
    AT(29, Busy) AT(30, Error) SIZE(36)
}

namespace MC_KQ_DownloadCamProfileObj_layout {
using Block = MC_KQ_DownloadCamProfileObj_typ;
    // The lock key follows NameLatch at 41, which leaves exactly 13 bytes for the latched name.
    AT(0, Axis) AT(4, DataObjectName) AT(18, Index) AT(20, ErrorID) AT(24, AxisLatch) AT(28, NameLatch)
    AT(41, DataObjectLockKey) AT(42, IndexLatch) AT(44, ErrorNumber) AT(46, State) AT(47, Execute) AT(48, Periodic)
    AT(49, Done) AT(50, Busy) AT(51, Error) AT(53, PeriodicLatch) SIZE(56)
}

namespace MC_CamTableSelect_layout {
using Block = MC_CamTableSelect_typ;
    // CamTable and NameLatch have 14 bytes up to the next member. The lock key is at 53 here, so
    // code that handles several blocks must take it by member and not by offset.
    AT(0, Master) AT(4, Slave) AT(8, CamTable) AT(22, ErrorID) AT(24, CamTableID) AT(32, SlaveLatch) AT(36, NameLatch)
    AT(50, ErrorNumber) AT(52, State) AT(53, DataObjectLockKey) AT(54, Execute) AT(55, Periodic) AT(56, Done)
    AT(57, Busy) AT(58, Error) AT(59, PeriodicLatch) SIZE(64)
}

namespace MC_KQ_SaveCamProfileObj_layout {
using Block = MC_KQ_SaveCamProfileObj_typ;
    // Ident at 36 leaves 12 bytes for ErrorRecord, so a longer error record would shift the
    // outputs.
    AT(0, DataObjectName) AT(16, DataAddress) AT(20, Version) AT(22, ErrorID) AT(24, ErrorRecord) AT(36, Ident)
    AT(92, Execute) AT(93, Done) AT(94, Busy) AT(95, Error) SIZE(96)
}
// clang-format on
