// MC_KQ_GetParIDTransferInfo: the tables of a drive channel, copied while nobody configures one of its channels.

#include "parid_transfer.h"

#include "frame/axis_request.h"
#include "frame/block_frame.h"

#include "function_block_ids.h"

#include <algorithm>
#include <cstring>

namespace motion_library
{

namespace
{

constexpr uint8_t copying = 1;

SendChannelInfo info_of(const NetSendChannel& channel)
{
    // An inactive channel gives an empty record, so a `parId` left in the drive's table does not
    // show as if it were still sent.
    if (channel.active == 0)
        return {};
    return {.Active = true, .ParID = channel.parId, .Assigned = channel.assigned != 0};
}

ReceiveChannelInfo info_of(const NetReceiveChannel& channel, const McMod& receiver)
{
    if (channel.configured == 0)
        return {};
    ReceiveChannelInfo info = {.Configured = true,
                               .ParID = channel.parId,
                               .Reserved = channel.reserved != 0,
                               .Option = channel.option};
    // Network data name the receiving axis as their source.
    const DRX40AXIS_typ* source = channel.source;
    // The test also matches the receiver's other axis, since both have the same node and channel.
    // `NetworkData` is filled then and `Source` stays empty; below it is the other way round.
    if (source == nullptr || on_one_drive_channel(source, &axis_of(*receiver.realAxisObj))) {
        info.NetworkData = {channel.station, channel.bitOffset, channel.dataType};
        return info;
    }
    info.Source = {.Node = source->head.node, .Channel = source->head.channel, .ParID = channel.parId};
    // The assignment above has cleared `Name` and the copy spares its last byte, so the text ends
    // with a zero even when the axis name fills the field.
    std::memcpy(info.Source.Name, source->head.name, sizeof(info.Source.Name) - 1);
    return info;
}

Step info_step(BlockCall<MC_KQ_GetParIDTransferInfo_typ>& call, MC_KQ_GetParIDTransferInfo_typ& block)
{
    if (block.State == idle_state)
        return call.go(copying);
    if (!call.ready(check::initialised))
        return Step::wait;
    McMod& drive = *call.object().mcMod;
    uint8_t send_key = 0;
    uint8_t receive_key = 0;
    // The keys are locals, so the block holds nothing between calls. Both locks are needed before
    // the first channel is read, so that the two tables belong to one moment; if one is refused,
    // nothing is copied.
    const ScopedKey send_lock(drive.sendLock, send_key);
    const ScopedKey receive_lock(drive.receiveLock, receive_key);
    if (!send_lock || !receive_lock)
        return Step::wait;

    for (int i = 0; i < send_channels; ++i)
        block.SendChannel[i] = info_of(drive.sendChannel[i]);
    for (int i = 0; i < receive_channels; ++i)
        block.ReceiveChannel[i] = info_of(drive.receiveChannel[i], drive);
    // Counted in the copy, so the number fits the channels shown: of three channels with one
    // active, 2 are free.
    block.FreeSendChannels =
        static_cast<uint8_t>(std::ranges::count(block.SendChannel, false, &SendChannelInfo::Active));
    block.FreeReceiveChannels = static_cast<uint8_t>(
        std::ranges::count(block.ReceiveChannel, false, &ReceiveChannelInfo::Configured));
    return call.done();
}

} // namespace
} // namespace motion_library

using namespace motion_library;

void MC_KQ_GetParIDTransferInfo(MC_KQ_GetParIDTransferInfo_typ* block)
{
    run_block(*block, {.fb_id = fb_id::MC_KQ_GetParIDTransferInfo}, info_step);
}
