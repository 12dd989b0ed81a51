// Proves that the record of MC_KQ_CamTransition has the layout that user programs are compiled with.

#include "cam_transition.h"

#include "frame/record_layout.h"

// clang-format off
namespace MC_KQ_CamTransition_layout {
using Block = MC_KQ_CamTransition_typ;
    // Offsets and size are in bytes. A listed field may neither move nor change places with
    // another, so an addition has to fit into the unlisted stretches, such as the one between
    // SlaveLatch at 84 and ErrorNumber at 156, with the size still 256. The flags from Enable at
    // 223 to InLeadOut at 237 follow each other byte by byte.
    SIZE(256) AT(0, Master) AT(4, Slave) AT(8, LeadInMasterDistance) AT(12, LeadInSlaveDistance)
    AT(16, LeadInEntryDistance) AT(20, LeadOutMasterDistance) AT(24, LeadOutSlaveDistance)
    AT(28, LeadOutMasterPosition) AT(32, State7Selector) AT(36, MasterInterval) AT(40, SlaveInterval)
    AT(44, MasterStartPosition) AT(48, MasterFactor) AT(52, SlaveFactor) AT(56, CamTableID) AT(58, MasterParID)
    AT(60, MaxMasterSpeed) AT(64, EnterCamParID) AT(66, LeaveCamParID) AT(68, CouplingOptions) AT(70, AutoFactorMode)
    AT(72, AutoFactorTime) AT(76, ErrorID) AT(80, MasterLatch) AT(84, SlaveLatch) AT(156, ErrorNumber) AT(211, State)
    AT(214, Token) AT(223, Enable) AT(224, UpdateParameters) AT(225, EnterCam) AT(226, LeaveCam) AT(227, Active)
    AT(228, Busy) AT(229, CommandAborted) AT(230, Error) AT(231, ParametersUpdated) AT(232, InSync) AT(233, InLeadIn)
    AT(234, InCam) AT(235, InTransition) AT(236, SpareStatus) AT(237, InLeadOut)
}
