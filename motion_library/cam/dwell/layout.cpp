// Proves that the records of the dwell couplings have the layout that user programs are compiled with.

#include "cam_dwell.h"

#include "frame/record_layout.h"

// clang-format off
namespace MC_KQ_CamDwell_layout {
using Block = MC_KQ_CamDwell_typ;
    // Between SlaveLatch at 68 and ErrorNumber at 124 stand fields that no AT names. If their
    // length changes by more than padding absorbs, the offsets behind them no longer match, so a
    // new field there has to make up for its size.
    SIZE(184) AT(0, Master) AT(4, Slave) AT(8, LeadInMasterDistance) AT(12, LeadInSlaveDistance)
    AT(16, LeadInEntryDistance) AT(20, LeadOutMasterDistance) AT(24, LeadOutSlaveDistance)
    AT(28, LeadOutMasterPosition) AT(32, MasterStartPosition) AT(36, DwellMasterDistance) AT(40, MasterFactor)
    AT(44, SlaveFactor) AT(48, CamTableID) AT(50, MasterParID) AT(52, MaxMasterSpeed) AT(56, StartCouplingParID)
    AT(58, EndCouplingParID) AT(60, ErrorID) AT(64, MasterLatch) AT(68, SlaveLatch) AT(124, ErrorNumber)
    AT(154, State) AT(158, Token) AT(159, Enable) AT(160, UpdateParameters) AT(161, StartCoupling)
    AT(162, EndCoupling) AT(163, Active) AT(164, Busy) AT(165, CommandAborted) AT(166, Error)
    AT(167, ParametersUpdated) AT(168, InSync) AT(169, InCam) AT(170, InDwell)
}

namespace MC_KQ_AutoCamDwell_layout {
using Block = MC_KQ_AutoCamDwell_typ;
    // The inputs differ from those of MC_KQ_CamDwell, so shared fields have other offsets: State
    // 134 against 154, Enable 140 against 159. Code for both has to reach them by name through the
    // record type, as the Hooks template does.
    SIZE(168) AT(0, Master) AT(4, Slave) AT(8, LeadInMasterDistance) AT(12, LeadInSlaveDistance)
    AT(16, LeadOutMasterDistance) AT(20, LeadOutSlaveDistance) AT(24, MasterStartPosition)
    AT(28, DwellMasterDistance) AT(32, CamMasterDistance) AT(36, CamSlaveDistance) AT(40, MasterParID)
    AT(44, MaxMasterSpeed) AT(48, StartCouplingParID) AT(50, EndCouplingParID) AT(52, ErrorID) AT(56, MasterLatch)
    AT(60, SlaveLatch) AT(108, ErrorNumber) AT(134, State) AT(138, Token) AT(140, Enable) AT(141, UpdateParameters)
    AT(142, StartCoupling) AT(143, EndCoupling) AT(144, Active) AT(145, Busy) AT(146, CommandAborted) AT(147, Error)
    AT(148, ParametersUpdated) AT(149, InSync) AT(150, InCam) AT(151, InDwell)
}
