// Proves that the records of the shifts have the layout that user programs are compiled with.

#include "shifts.h"

#include "frame/record_layout.h"

// clang-format off
namespace MC_KQ_Offset_layout { // and MC_KQ_Phasing
using Block = MC_KQ_Offset_typ;
    // One template works on both blocks, so a member that is added to one of them has to be added
    // to the other at the same offset.
    SIZE(128) AT(0, Axis) AT(4, Shift) AT(8, Velocity) AT(12, Acceleration) AT(16, MasterDistance) AT(20, Mode)
    AT(22, ShiftKind) AT(24, ShiftParID) AT(28, MasterMaxVelocity) AT(32, RelativeOutput) AT(34, ErrorID)
    AT(36, ActualShift) AT(40, AxisLatch) AT(74, ErrorNumber) AT(81, State) AT(109, Enable) AT(110, StartShift)
    AT(111, VelocityShift) AT(112, Valid) AT(113, Busy) AT(114, Error) AT(115, ShiftDone) AT(116, ShiftStarted)
}

namespace MC_Phasing_layout {
using Block = MC_Phasing_typ;
    // The listed members end with Error at 59; SIZE is what notices a change in the bytes behind
    // it.
    SIZE(68) AT(0, Master) AT(4, Slave) AT(8, PhaseShift) AT(12, Velocity) AT(16, Acceleration) AT(20, ErrorID)
    AT(24, MasterLatch) AT(28, SlaveLatch) AT(44, ErrorNumber) AT(53, State) AT(55, Execute) AT(56, Done)
    AT(57, Busy) AT(58, CommandAborted) AT(59, Error)
}

namespace MC_KQ_OffsetVelocity_layout {
using Block = MC_KQ_OffsetVelocity_typ;
    // Without SIZE, this fixes the inputs and outputs up to ActualOffset at 20 and leaves the
    // members behind it free to change.
    AT(0, Axis) AT(4, Velocity) AT(8, Acceleration) AT(12, VelocityParID) AT(14, PositiveParID)
    AT(16, NegativeParID) AT(18, ErrorID) AT(20, ActualOffset)
}

namespace MC_KQ_OffsetZone_layout {
using Block = MC_KQ_OffsetZone_typ;
    // As above, only the listed members are fixed, here up to ActualShift at 44.
    AT(0, Axis) AT(4, Shift) AT(8, Velocity) AT(12, Acceleration) AT(16, ZoneStart) AT(20, ZoneEnd)
    AT(24, ShiftParID) AT(28, MasterMaxVelocity) AT(32, MasterInterval) AT(36, Mode) AT(38, ShiftKind)
    AT(40, ErrorID) AT(44, ActualShift)
}
