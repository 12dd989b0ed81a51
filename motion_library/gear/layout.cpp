// Proves that the records of the gears have the layout that user programs are compiled with.

#include "gears.h"

#include "frame/record_layout.h"

// clang-format off
namespace MC_GearIn_layout {
using Block = MC_GearIn_typ;
    // The bytes from 40 to 63 hold members that are not listed; ErrorNumber at 64 still notices
    // when their total size changes. The two ratio inputs take two bytes each.
    SIZE(88) AT(0, Master) AT(4, Slave) AT(8, RatioNumerator) AT(10, RatioDenominator) AT(12, Acceleration)
    AT(16, Deceleration) AT(20, MasterParID) AT(24, MasterMaxVelocity) AT(28, ErrorID) AT(32, MasterLatch)
    AT(36, SlaveLatch) AT(64, ErrorNumber) AT(72, State) AT(78, Execute) AT(79, InGear) AT(80, Busy)
    AT(81, CommandAborted) AT(82, Error)
}

namespace MC_GearOut_layout {
using Block = MC_GearOut_typ;
    // SIZE also covers what lies behind Error at 20, where a new member would not move any of the
    // listed offsets.
    SIZE(24) AT(0, Slave) AT(4, ErrorID) AT(8, SlaveLatch) AT(12, ErrorNumber) AT(14, State) AT(17, Execute)
    AT(18, Done) AT(19, Busy) AT(20, Error)
}

namespace MC_GearInPos_layout {
using Block = MC_GearInPos_typ;
    // MasterLatch and SlaveLatch are pointers and lie four bytes apart, so these numbers hold only
    // for a target with 32-bit addresses.
    SIZE(152) AT(0, Master) AT(4, Slave) AT(8, RatioNumerator) AT(10, RatioDenominator) AT(12, MasterSyncPosition)
    AT(16, SlaveSyncPosition) AT(20, SyncMode) AT(24, MasterStartDistance) AT(28, Velocity) AT(32, Acceleration)
    AT(36, MasterParID) AT(40, MasterMaxVelocity) AT(44, ErrorID) AT(48, MasterLatch) AT(52, SlaveLatch)
    AT(104, ErrorNumber) AT(133, State) AT(138, Execute) AT(139, StartSync) AT(140, InSync) AT(141, Busy)
    AT(142, CommandAborted) AT(143, Error)
}

namespace MC_KQ_GearIn_layout {
using Block = MC_KQ_GearIn_typ;
    // Unlike in MC_GearIn, the ratio inputs are four bytes apart here, which moves all inputs
    // behind them.
    SIZE(120) AT(0, Master) AT(4, Slave) AT(8, RatioNumerator) AT(12, RatioDenominator) AT(16, Acceleration)
    AT(20, Deceleration) AT(24, JoltTime) AT(28, Options) AT(30, MasterParID) AT(32, MasterMaxVelocity) AT(36, ErrorID)
    AT(40, MasterLatch) AT(44, SlaveLatch) AT(77, State) AT(84, ErrorNumber) AT(110, Enable) AT(111, Update)
    AT(112, Active) AT(113, Busy) AT(114, CommandAborted) AT(115, Error) AT(116, UpdateDone) AT(117, InGear)
}
