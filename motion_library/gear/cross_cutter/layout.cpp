// Proves the layout that user programs are compiled with.

#include "cross_cutter.h"

#include "frame/record_layout.h"

// clang-format off
namespace MC_KQ_CrossCutterControl_layout {
using Block = MC_KQ_CrossCutterControl_typ;
    AT(0, Master) AT(4, Slave) AT(8, SyncMasterDistance) AT(20, LengthCorrection) AT(24, SyncSpeedPercent)
    AT(28, KnifeRadius) AT(32, KnifeCount) AT(34, CutMode) AT(36, CutOffset) AT(48, FirstCutDistance) AT(52, CamIndex)
    AT(54, MasterParID) AT(56, MasterMaxVelocity) AT(60, ErrorID) AT(64, CutCount) AT(68, LatchedPosition)
}
// clang-format on
