// Proves that the records of the standard cam coupling have the layout that user programs are compiled with.

#include "cam_in_out.h"

#include "frame/record_layout.h"

// clang-format off
namespace MC_CamIn_layout {
using Block = MC_CamIn_typ;
    SIZE(112) AT(0, Master) AT(4, Slave) AT(8, MasterOffset) AT(12, SlaveOffset) AT(16, MasterScaling)
    AT(20, SlaveScaling) AT(24, StartMode) AT(25, CamTableID) AT(26, MasterParID) AT(28, ErrorID) AT(32, Place)
    AT(36, MasterLatch) AT(40, SlaveLatch) AT(66, ErrorNumber) AT(94, State) AT(99, Execute) AT(100, InSync)
    AT(101, Busy) AT(102, CommandAborted) AT(103, Error) AT(104, EndOfProfile)
}

namespace MC_CamOut_layout {
using Block = MC_CamOut_typ;
    SIZE(24) AT(0, Slave) AT(4, ErrorID) AT(8, SlaveLatch) AT(12, ErrorNumber) AT(14, State) AT(17, Execute)
    AT(18, Done) AT(19, Busy) AT(20, Error)
}
