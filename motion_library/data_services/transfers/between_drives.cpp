// The blocks that set up a send channel, a receive channel or both.

#include "parid_transfer.h"

#include "data_services/transfers/transfer_result.h"
#include "frame/network_channels/receive_channels.h"

#include "function_block_ids.h"

namespace motion_library
{

namespace
{

// The build stops if either pair of counts differs, so a limit checked under one name also holds
// under the other.
static_assert(drive_send_channels == send_channels && drive_receive_channels == receive_channels);

// Shares `State` with the channel_setup values that receive_step also uses, so it must differ from
// each of them and from idle_state.
constexpr uint8_t finding_sender = 7;

// Common ending of the three steps that yield a receive channel. The lambda captures by reference
// and looks `ReceiveIndex` up in the table only when it is called, so it uses the index as the
// transfer left it.
template <class Block>
Step show_receiver(BlockCall<Block>& call, Block& block, TransferResult result, uint16_t error)
{
    return after_transfer(call, result, error, [&] {
        block.ReceiveParID = receive_parameters[block.ReceiveIndex].value;
        return call.done();
    });
}

// The first call in idle_state latches the inputs and picks the next state. Later calls work from
// the latches, so changing `ParID` or `Channel` during the set-up has no effect on it.
Step send_step(BlockCall<MC_KQ_InitSendParID_typ>& call, MC_KQ_InitSendParID_typ& block)
{
    if (block.State == idle_state) {
        block.ParIDLatch = block.ParID;
        block.ChannelLatch = block.Channel;
        return block.ParIDLatch != 0 ? call.go(channel_setup::sender)
                                     : call.fail(error::input_parameter_invalid);
    }
    return set_up_sender(call, block, block.ChannelLatch, [&] {
        // `SendIndex` counts from 0 but the output counts from 1: index 0 is shown as channel 1.
        block.SendChannel = block.SendIndex + 1;
        return call.done();
    });
}

// ---- MC_KQ_InitReceiveParID. Its master is not latched by the frame: it may be one that the library does not serve.

using ReceiveCall = BlockCall<MC_KQ_InitReceiveParID_typ>;

// Latches all inputs before checking them, so the values that were checked are the ones used in
// later calls.
Step take_receiver_inputs(ReceiveCall& call, MC_KQ_InitReceiveParID_typ& block)
{
    block.SenderLatch = block.Master;
    block.ParIDLatch = block.ParID;
    block.OptionLatch = block.Option;
    block.SendChannelLatch = block.SendChannel;
    block.ReceiveChannelLatch = block.ReceiveChannel;
    // The sender's value can be named by its ParID or by its channel. ParID 0 with channel 2 is
    // accepted, while ParID 0 with `any_channel` names nothing and fails.
    const bool named = block.ParIDLatch != 0 || block.SendChannelLatch != any_channel;
    if (!named || block.OptionLatch > receive_interpolation::highest)
        return call.fail(error::input_parameter_invalid);
    return call.go(finding_sender);
}

// A null axis or one without an nc_object counts as not disabled. In find_sender it therefore goes
// on to axisValid, which supplies the error code.
bool is_disabled(const DRX40AXIS_typ* axis)
{
    const nc_object* object = axis != nullptr ? axis->head.nc_object : nullptr;
    return object != nullptr && object->plcopen_disabled != 0;
}

// Settles the send channel before the receiver is set up. `SendChannelLatch` serves as input and
// result: if it is still `any_channel` at the end, no sender was found.
Step find_sender(ReceiveCall& call, MC_KQ_InitReceiveParID_typ& block)
{
    // A disabled master skips both the axis check and the channel search, so it can be used only
    // if the user gave the send channel explicitly.
    if (!is_disabled(block.SenderLatch)) {
        uint16_t error = 0;
        if (!axisValid(block.SenderLatch, nullptr, error))
            return call.fail(error);
        if (block.SendChannelLatch == any_channel)
            block.SendChannelLatch = FindMasterSendChannel(block.SenderLatch, block.ParIDLatch);
    }
    return block.SendChannelLatch != any_channel ? call.go(channel_setup::receiver)
                                                 : call.fail(error::input_parameter_invalid);
}

// The order of the checks matters: inputs are latched first, then the axis must be ready and the
// master unchanged, and only then does the search or the transfer go on.
Step receive_step(ReceiveCall& call, MC_KQ_InitReceiveParID_typ& block)
{
    if (block.State == idle_state)
        return take_receiver_inputs(call, block);
    if (!call.ready(check::initialised))
        return Step::wait;
    // The frame does not watch `Master`, so a change is caught here. In the receiver_answer state
    // a change is tolerated, and the request still uses `SenderLatch`.
    if (block.State != channel_setup::receiver_answer && block.Master != block.SenderLatch)
        return call.fail(error::axis_changed);
    if (block.State == finding_sender)
        return find_sender(call, block);

    // Stands in for both keys of the master. A receiver-only request keeps no lock on the sender
    // from call to call, so a local is enough, whereas the receiver's keys live in the block.
    uint8_t no_sender = 0;
    MasterSendRequest request = {.master = block.SenderLatch,
                                 .slave = block.AxisLatch,
                                 .parId = block.ParIDLatch,
                                 .state = block.State,
                                 .masterListKey = no_sender,
                                 .slaveListKey = block.ListLockKey,
                                 .sendKey = no_sender,
                                 .receiveKey = block.ReceiveLockKey,
                                 .sendChannel = block.SendIndex,
                                 .receiveChannel = block.ReceiveIndex,
                                 .requestedSendChannel = block.SendChannelLatch,
                                 .requestedReceiveChannel = block.ReceiveChannelLatch,
                                 .option = block.OptionLatch,
                                 .receiverOnly = true};
    const TransferResult result = MasterSendInit(request, call.fb_id());
    return show_receiver(call, block, result, request.errorId);
}

// ---- MC_KQ_InitMasterParIDTransfer

Step transfer_step(BlockCall<MC_KQ_InitMasterParIDTransfer_typ>& call,
                   MC_KQ_InitMasterParIDTransfer_typ& block)
{
    // Only the ParID and the receive channel are latched here. `MasterLatch` and `SlaveLatch` are
    // already read in this first call, so they must be filled before the step runs.
    if (block.State == idle_state) {
        block.ParIDLatch = block.ParID;
        block.ReceiveChannelLatch = block.ReceiveChannel;
        return axesLinkable(block.MasterLatch, block.SlaveLatch) ? call.go(channel_setup::sender)
                                                                 : call.fail(error::axis_invalid);
    }
    if (!call.ready(check::initialised))
        return Step::wait;
    // Unlike the receive block, this one passes keys for both axes from its own record, because
    // the set-up of sender and receiver spans several calls. No send channel is requested, so that
    // member keeps its default.
    MasterSendRequest request = {.master = block.MasterLatch,
                                 .slave = block.SlaveLatch,
                                 .parId = block.ParIDLatch,
                                 .state = block.State,
                                 .masterListKey = block.MasterListLockKey,
                                 .slaveListKey = block.ListLockKey,
                                 .sendKey = block.MasterSendLockKey,
                                 .receiveKey = block.ReceiveLockKey,
                                 .sendChannel = block.SendIndex,
                                 .receiveChannel = block.ReceiveIndex,
                                 .requestedReceiveChannel = block.ReceiveChannelLatch};
    const TransferResult result = MasterSendInit(request, call.fb_id());
    return show_receiver(call, block, result, request.errorId);
}

// ---- MC_KQ_InitReceiveNetworkData

Step network_data_step(BlockCall<MC_KQ_InitReceiveNetworkData_typ>& call,
                       MC_KQ_InitReceiveNetworkData_typ& block)
{
    // The whole data point is latched as one record, so later calls cannot mix old and new inputs.
    // The sequence starts at the receiver state, since this block sets up no sending drive.
    if (block.State == idle_state) {
        block.PointLatch = {.station = block.StationNumber,
                            .interpolationMode = block.InterpolationMode,
                            .bitOffset = block.BitOffset,
                            .dataType = block.DataType};
        block.ChannelLatch = block.Channel;
        return call.go(channel_setup::receiver);
    }
    if (!call.ready(check::initialised))
        return Step::wait;
    ReceiveNetworkDataRequest request = {.axis = block.AxisLatch,
                                         .point = block.PointLatch,
                                         .requestedChannel = block.ChannelLatch,
                                         .state = block.State,
                                         .listKey = block.ListLockKey,
                                         .receiveKey = block.ReceiveLockKey,
                                         .receiveChannel = block.ReceiveIndex};
    // The error code is read from the request after the call, so the request must outlive it.
    const TransferResult result = ReceiveNetworkDataInit(request, call.fb_id());
    return show_receiver(call, block, result, request.errorId);
}

} // namespace
} // namespace motion_library

using namespace motion_library;

void MC_KQ_InitSendParID(MC_KQ_InitSendParID_typ* block)
{
    // The result here is a channel number. The three receiving blocks below hand over
    // `ReceiveParID` instead.
    run_set_up_block(*block, block->SendChannel, fb_id::MC_KQ_InitSendParID, send_step);
}

void MC_KQ_InitReceiveParID(MC_KQ_InitReceiveParID_typ* block)
{
    run_set_up_block(*block, block->ReceiveParID, fb_id::MC_KQ_InitReceiveParID, receive_step);
}

void MC_KQ_InitMasterParIDTransfer(MC_KQ_InitMasterParIDTransfer_typ* block)
{
    run_set_up_block(*block, block->ReceiveParID, fb_id::MC_KQ_InitMasterParIDTransfer, transfer_step);
}

void MC_KQ_InitReceiveNetworkData(MC_KQ_InitReceiveNetworkData_typ* block)
{
    run_set_up_block(*block, block->ReceiveParID, fb_id::MC_KQ_InitReceiveNetworkData, network_data_step);
}
