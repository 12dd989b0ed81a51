/// What the answer of a channel set-up means for the blocks with which a user program asks for one.
#pragma once

#include "frame/block_frame.h"
#include "frame/network_channels/master_send.h"

namespace motion_library
{

/// `when_done` returns the step that follows a set-up that has ended well.
template <class Block, class WhenDone>
Step after_transfer(BlockCall<Block>& call, TransferResult result, uint16_t error, WhenDone when_done)
{
    switch (result) {
    case TransferResult::done: return when_done();
    case TransferResult::error: return call.fail(error);
    case TransferResult::same_drive: return call.fail(error::input_parameter_invalid);
    default: return Step::wait;
    }
}

/// Lets the drive of a block's own axis send `ParIDLatch`. `channel` is 1 to 3, or 0 for any.
template <class Block, class WhenDone>
Step set_up_sender(BlockCall<Block>& call, Block& block, uint8_t channel, WhenDone when_done)
{
    if (!call.ready(check::initialised))
        return Step::wait;
    uint8_t no_receiver = 0;
    MasterSendRequest request = {.master = block.AxisLatch,
                                 .slave = nullptr,
                                 .parId = block.ParIDLatch,
                                 .state = block.State,
                                 .masterListKey = block.ListLockKey,
                                 .slaveListKey = no_receiver,
                                 .sendKey = block.SendLockKey,
                                 .receiveKey = no_receiver,
                                 .sendChannel = block.SendIndex,
                                 .receiveChannel = no_receiver,
                                 .requestedSendChannel = channel};
    const TransferResult result = MasterSendInit(request, call.fb_id());
    return after_transfer(call, result, request.errorId, when_done);
}

/// Does one call of a block whose `result` names a channel. It is 0 from a new start until `Done`, and stays when `Execute`
/// falls, as the channel does.
template <class Block, class Result, class StepFunction>
void run_set_up_block(Block& block, Result& result, uint16_t fb_id, StepFunction step)
{
    run_block(block, {.fb_id = fb_id}, step);
    if (block.Busy || block.Error)
        result = 0;
}

} // namespace motion_library
