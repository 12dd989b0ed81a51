/// The states `channel_setup` of a block with a master, in which it brings the master's value onto its own drive.
#pragma once

#include "frame/block_frame.h"
#include "frame/network_channels/master_send.h"

namespace motion_library
{

/// Does the next step of the transfer. Once the value arrives, it returns the step that `linked` returns. A block with
/// a token goes on only while its claim holds.
template <class Block, class Linked>
Step transfer_master(BlockCall<Block>& call, uint16_t master_par_id, Linked linked)
{
    auto& kept = call.kept;
    MasterSendRequest request = {.master = &call.master(),
                                 .slave = &call.axis(),
                                 .parId = master_par_id,
                                 .state = kept.State,
                                 .masterListKey = kept.MasterListLockKey,
                                 .slaveListKey = kept.ListLockKey,
                                 .sendKey = kept.MasterSendLockKey,
                                 .receiveKey = kept.ReceiveLockKey,
                                 .sendChannel = kept.SendChannel,
                                 .receiveChannel = kept.ReceiveChannel,
                                 .line = call.line};
    if constexpr (HasToken<Block>)
        request.token = kept.Token;
    switch (MasterSendInit(request, call.fb_id())) {
    case TransferResult::done:
    case TransferResult::same_drive: return linked();
    case TransferResult::aborted: return call.aborted();
    case TransferResult::error: return call.fail(request.errorId);
    default: return Step::wait;
    }
}

} // namespace motion_library
