// Proves that the records of these blocks have the layout that user programs are compiled with.

#include "parid_transfer.h"

#include "frame/record_layout.h"

// clang-format off

namespace MC_KQ_InitSendParID_layout {
using Block = MC_KQ_InitSendParID_typ;
    // Offsets are in bytes and pointers take four: `Axis` at 0 puts `ParID` at 4. The gap from
    // `SendChannel` at 10 to `Execute` at 30 leaves room for internal members, which must not push
    // the flags along.
    AT(0, Axis) AT(4, ParID) AT(6, Channel) AT(8, ErrorID) AT(10, SendChannel) AT(30, Execute) AT(31, Done)
    AT(32, Busy) AT(33, Error) SIZE(36)
}

namespace MC_KQ_InitReceiveParID_layout {
using Block = MC_KQ_InitReceiveParID_typ;
    AT(0, Master) AT(4, Axis) AT(8, ParID) AT(10, Option) AT(11, SendChannel) AT(12, ReceiveChannel)
    AT(14, ErrorID) AT(16, ReceiveParID) AT(46, Execute) AT(47, Done) AT(48, Busy) AT(49, Error) SIZE(52)
}

namespace MC_KQ_InitMasterParIDTransfer_layout {
using Block = MC_KQ_InitMasterParIDTransfer_typ;
    // `Error` at 40 ends at byte 41, and the size of 44 includes the padding to a multiple of
    // four.
    AT(0, Master) AT(4, Slave) AT(8, ParID) AT(10, SendChannel) AT(11, ReceiveChannel) AT(12, ErrorID)
    AT(14, ReceiveParID) AT(37, Execute) AT(38, Done) AT(39, Busy) AT(40, Error) SIZE(44)
}

namespace MC_KQ_InitReceiveNetworkData_layout {
using Block = MC_KQ_InitReceiveNetworkData_typ;
    AT(0, Axis) AT(4, StationNumber) AT(6, BitOffset) AT(8, DataType) AT(10, InterpolationMode)
    AT(11, Channel) AT(12, ErrorID) AT(14, ReceiveParID) AT(40, Execute) AT(41, Done) AT(42, Busy)
    AT(43, Error) SIZE(44)
}

namespace MC_KQ_InitReceiveNetworkEnc_layout {
using Block = MC_KQ_InitReceiveNetworkEnc_typ;
    // `DataPoint` spans bytes 12 to 32, which is five pointers of four bytes, one for each input
    // place. Another place would move `Parameters` and all that follows.
    AT(0, Axis) AT(4, Mode) AT(8, DeviceName) AT(12, DataPoint) AT(32, Parameters) AT(68, ErrorID)
    AT(70, PositionParID) AT(159, Option1) AT(160, Option2) AT(161, Execute) AT(162, Done) AT(163, Busy)
    AT(164, Error) SIZE(168)
}

namespace MC_KQ_ReadCyclicPosition_layout {
using Block = MC_KQ_ReadCyclicPosition_typ;
    AT(0, Axis) AT(4, ParID) AT(6, ErrorID) AT(8, Position) AT(12, PositionFraction) AT(48, Enable)
    AT(49, Valid) AT(50, Busy) AT(51, Error) SIZE(52)
}

namespace MC_KQ_ReceiveParIDOnPLC_layout {
using Block = MC_KQ_ReceiveParIDOnPLC_typ;
    AT(0, Axis) AT(4, ParID) AT(6, Channel) AT(7, Mode) AT(8, ErrorID) AT(10, Data) AT(20, Position)
    AT(24, PositionFraction) AT(47, Enable) AT(48, Valid) AT(49, Busy) AT(50, Error) SIZE(52)
}

namespace MC_KQ_GetParIDTransferInfo_layout {
using Block = MC_KQ_GetParIDTransferInfo_typ;
    // `Execute` sits at 364, behind the channel information, so a change to the size of its
    // entries would shift all four flags.
    AT(0, Axis) AT(4, ErrorID) AT(6, FreeSendChannels) AT(7, FreeReceiveChannels) AT(8, SendChannel)
    AT(26, ReceiveChannel) AT(364, Execute) AT(365, Done) AT(366, Busy) AT(367, Error) SIZE(368)
}
// clang-format on
