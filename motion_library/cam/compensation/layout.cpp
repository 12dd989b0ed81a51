// Proves that the records of the position compensation have the layout that user programs are compiled with.

#include "frame/record_layout.h"

#include "position_compensation.h"

// clang-format off
namespace MechPosDevCompPar_layout {
using Block = MechPosDevCompPar;
    AT(0, Mode) AT(2, PositionSource) AT(4, Positions) AT(8, Deviations) AT(12, NumberOfPoints) AT(16, Time)
    AT(20, PositivePositions) AT(24, PositiveDeviations) AT(28, PositiveNumberOfPoints) AT(32, NegativePositions)
    AT(36, NegativeDeviations) AT(40, NegativeNumberOfPoints) AT(44, ModeOffset) AT(48, MaxFlangeChangeSpeed)
    AT(52, CompensationTime) AT(56, NoiseLimit) AT(60, BacklashInertia) AT(64, Backlash) AT(68, Cyclic) SIZE(72)
}

namespace MC_KQ_MechPosDeviationComp_layout {
using Block = MC_KQ_MechPosDeviationComp_typ;
    AT(0, Axis) AT(4, Parameters) AT(76, DataObjectName) AT(89, NegativeDataObjectName) AT(104, StartPosition)
    AT(108, NegativeStartPosition) AT(112, CalculateOnly) AT(116, ErrorID) AT(120, Info) AT(144, Internal)
    AT(12980, Enable) AT(12981, Active) AT(12982, Busy) AT(12983, Error) SIZE(12984)
}
// clang-format on
