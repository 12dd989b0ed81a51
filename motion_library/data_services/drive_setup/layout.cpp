// Proves the layout that user programs are compiled with.

#include "drive_setup.h"

#include "frame/record_layout.h"

// clang-format off
namespace SetupControllerParameters_layout {
using Block = SetupControllerParameters;
    // The numbers are bytes from the start of Block, with SIZE for the whole: SignalDuration at
    // 120 takes the last 4 of the 124. Adding, resizing or reordering members moves these offsets,
    // and user programs compiled with the old ones would then use the wrong places.
    SIZE(124) AT(72, Mode) AT(74, Option0) AT(76, MaxCurrentPercent) AT(104, Acceleration)
    AT(108, SignalType) AT(120, SignalDuration)
}
namespace MC_KQ_SetupController_layout {
using Block = MC_KQ_SetupController_typ;
    // Parameters begins at 8 and is 124 long, which puts ErrorID at 132. A larger parameter
    // structure would shift all that follows it here.
    SIZE(304) AT(4, Command) AT(8, Parameters) AT(132, ErrorID) AT(136, SetupResult)
    AT(140, DataObjectIdent) AT(296, Execute) AT(300, Error)
}
namespace SetupInductionMotorParameters_layout {
using Block = SetupInductionMotorParameters;
    // Phase stands before PolePairs here, at 100 and 101, while the synchronous motor has
    // PolePairs at 92 and Phase at 108.
    SIZE(152) AT(72, Mode) AT(76, RatedVoltage) AT(100, Phase) AT(101, PolePairs) AT(104, VoltageConstant)
    AT(148, InverterExponent)
}
namespace MC_KQ_SetupInductionMotor_layout {
using Block = MC_KQ_SetupInductionMotor_typ;
    SIZE(360) AT(4, Command) AT(8, Parameters) AT(160, ErrorID) AT(164, SetupResult)
    AT(168, DataObjectIdent) AT(352, Execute) AT(356, Error)
}
namespace SetupSynchronMotorParameters_layout {
using Block = SetupSynchronMotorParameters;
    SIZE(144) AT(72, Mode) AT(76, RatedVoltage) AT(92, PolePairs) AT(96, PeakCurrent) AT(100, PeakTorque)
    AT(108, Phase) AT(112, VoltageConstant) AT(140, InverterExponent)
}
namespace MC_KQ_SetupSynchronMotor_layout {
using Block = MC_KQ_SetupSynchronMotor_typ;
    SIZE(344) AT(4, Command) AT(8, Parameters) AT(152, ErrorID) AT(156, SetupResult)
    AT(160, DataObjectIdent) AT(336, Execute) AT(340, Error)
}
namespace SetupMotorPhasingParameters_layout {
using Block = SetupMotorPhasingParameters;
    SIZE(84) AT(72, Mode) AT(76, Current) AT(80, Time)
}
namespace MC_KQ_SetupMotorPhasing_layout {
using Block = MC_KQ_SetupMotorPhasing_typ;
    // Parameters ends at 8 + 84 = 92, as in the block for the ripple. The two phasing results
    // follow DataObjectIdent.
    SIZE(252) AT(4, Command) AT(8, Parameters) AT(92, ErrorID) AT(96, SetupResult) AT(100, DataObjectIdent)
    AT(104, PhasingResultByte) AT(108, PhasingResult) AT(244, Execute) AT(248, Error)
}
namespace SetupIsqRippleParameters_layout {
using Block = SetupIsqRippleParameters;
    SIZE(84) AT(72, Mode) AT(74, ReferenceSystem) AT(76, PositionOffset) AT(80, Speed)
}
namespace MC_KQ_SetupIsqRipple_layout {
using Block = MC_KQ_SetupIsqRipple_typ;
    SIZE(220) AT(4, Command) AT(8, Parameters) AT(92, ErrorID) AT(96, SetupResult) AT(100, DataObjectIdent)
    AT(212, Execute) AT(216, Error)
}
namespace MC_KQ_SetupFromParTabObj_layout {
using Block = MC_KQ_SetupFromParTabObj_typ;
    // This block has a bare name in place of Parameters. ErrorID at 20 leaves it at most 14 bytes
    // from offset 6.
    SIZE(80) AT(4, Command) AT(6, DataObjectName) AT(20, ErrorID) AT(24, SetupResult)
    AT(28, DataObjectIdent) AT(72, Execute) AT(76, Error)
}
namespace MC_KQ_ConfigPowerStageCheck_layout {
using Block = MC_KQ_ConfigPowerStageCheck_typ;
    SIZE(48) AT(4, CheckConfig) AT(14, ErrorID) AT(16, AxisLatch) AT(44, Execute) AT(47, Error)
}
namespace MC_KQ_SetHardwareInputs_layout {
using Block = MC_KQ_SetHardwareInputs_typ;
    // The offsets 29 to 33 leave one byte for each of the five forced inputs, and Valid follows
    // directly at 34.
    SIZE(40) AT(4, ErrorID) AT(8, AxisLatch) AT(28, Enable) AT(29, ReferenceSwitch) AT(33, Trigger2)
    AT(34, Valid) AT(37, UpdateDone)
}
// clang-format on
