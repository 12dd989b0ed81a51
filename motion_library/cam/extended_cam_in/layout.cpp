// Proves that the record of MC_KQ_CamIn has the layout that user programs are compiled with.

#include "extended_cam_in.h"

#include "frame/record_layout.h"

// clang-format off
namespace MC_KQ_CamIn_layout {
using Block = MC_KQ_CamIn_typ;
    // The four-byte parameters fill offsets 0 to 87, Internal reaches from 88 up to 260, and the
    // sixteen flags from Enable to EndOfProfile take one byte each. The last one sits at 275, so
    // the record ends at 276 without padding. A member added, widened or moved inside Internal
    // shifts GridStart or the flags, and this list has to agree with it.
    SIZE(276) AT(0, Master) AT(4, Slave) AT(8, CamTableID) AT(12, MasterStartPosition) AT(16, MasterFactor)
    AT(20, SlaveFactor) AT(24, CouplingMode) AT(28, LeadInEntryDistance) AT(32, LeadOutMasterPosition)
    AT(36, LeadInMasterDistance) AT(40, LeadInSlaveDistance) AT(44, LeadOutMasterDistance) AT(48, LeadOutSlaveDistance)
    AT(52, LeadInCamTableID) AT(56, LeadInMasterFactor) AT(60, LeadInSlaveFactor) AT(64, LeadOutCamTableID)
    AT(68, LeadOutMasterFactor) AT(72, LeadOutSlaveFactor) AT(76, MasterParID) AT(80, MaxMasterSpeed) AT(84, ErrorID)
    AT(88, Internal) AT(100, Internal.ErrorNumber) AT(198, Internal.State) AT(199, Internal.Token)
    AT(224, Internal.GridStart) AT(260, Enable)
    AT(261, UpdateParameters) AT(262, StartCoupling) AT(263, EndCoupling) AT(264, RestartCoupling) AT(265, Active)
    AT(266, Busy) AT(267, CommandAborted) AT(268, Error) AT(269, ParametersUpdated) AT(270, InSync) AT(271, Standby)
    AT(272, InLeadIn) AT(273, InCam) AT(274, InLeadOut) AT(275, EndOfProfile)
}
