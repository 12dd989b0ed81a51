/*
 * Exchanges frames with an emulated drive through a mailbox per channel: a write fills the request
 * only while `pending` is clear and then sets it, a read takes the answer only while `ready` is
 * set and then clears it.
 */
#include "core/channels/emulation_mailbox.h"
#include "publish.h"

#include <algorithm>
#include <cstring>

namespace nc_manager
{

uint32_t PXC_AcycWrite(drive_node& node, uint8_t channel, acyc_par_frame& frame, uint32_t length,
                       uint32_t& written)
{
    PXC_AcycMailbox* mailbox = node.channel_state[channel].mailbox;
    if (!mailbox || mailbox->pending)
        return mailbox_busy;
    // The caller's frame and the node's counter move on together, so a repeat of number 5 goes out
    // as 6 and the next request can continue from there.
    if (frame.sequence == mailbox->request.sequence) {
        ++frame.sequence;
        ++node.acyclic.sequence;
    }
    written = std::min<uint32_t>(length, sizeof mailbox->request);
    std::memcpy(&mailbox->request, &frame, written);
    mailbox->request_length = written;
    publish(mailbox->pending, 1);
    return 0;
}

uint32_t PXC_AcycRead(drive_node& node, uint8_t channel, void* buffer, uint32_t size, uint32_t& length)
{
    PXC_AcycMailbox* mailbox = node.channel_state[channel].mailbox;
    if (!mailbox || !mailbox->ready)
        return mailbox_empty;
    length = mailbox->response_length;
    std::memcpy(buffer, &mailbox->response, std::min<uint32_t>(size, sizeof mailbox->response));
    publish(mailbox->ready, 0);
    return 0;
}

} // namespace nc_manager
