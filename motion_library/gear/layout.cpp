// Proves that the records of the gears have the layout that user programs are compiled with.

#include "gears.h"

#include "frame/record_layout.h"

// clang-format off
namespace MC_GearIn_layout {
using Block = MC_GearIn_typ;
    SIZE(88) AT(0, Master) AT(4, Slave) AT(8, RatioNumerator) AT(10, RatioDenominator) AT(12, Acceleration)
    AT(16, Deceleration) AT(20, MasterParID) AT(24, MasterMaxVelocity) AT(28, ErrorID) AT(32, MasterLatch)
    AT(36, SlaveLatch) AT(64, ErrorNumber) AT(72, State) AT(78, Execute) AT(79, InGear) AT(80, Busy)
    AT(81, CommandAborted) AT(82, Error)
}

namespace MC_GearOut_layout {
using Block = MC_GearOut_typ;
    SIZE(24) AT(0, Slave) AT(4, ErrorID) AT(8, SlaveLatch) AT(12, ErrorNumber) AT(14, State) AT(17, Execute)
    AT(18, Done) AT(19, Busy) AT(20, Error)
}
