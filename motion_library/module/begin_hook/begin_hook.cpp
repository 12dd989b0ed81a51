/*
 * Each cycle serves every axis first and then the drive channels, whose cursors stay in the list
 * and its nodes so that a round cut short by `end_of_call` goes on in the next cycle.
 */
#include "module/begin_hook/begin_hook.h"

#include "frame/axis_rest.h"
#include "state/library_records.h"
#include "state/library_state.h"

namespace motion_library
{

namespace
{

/// From the channel where the last cycle stopped to the last one.
void process_channels(McList& list)
{
    for (; list.nodeCursor < list.nodeCount; ++list.nodeCursor) {
        McNode& node = list.nodes[list.nodeCursor];
        const uint16_t channels = node.ncModule->channel_count;
        while (node.channelCursor < channels) {
            // Moved on before the work, so the next cycle begins with the following channel and
            // doesn't repeat this one.
            const uint16_t channel = node.channelCursor++;
            const ChannelWork result = process_channel(node.firstMod[channel], channel);
            if (result == ChannelWork::end_of_call)
                return;
            if (result == ChannelWork::next_node)
                break;
        }
        node.channelCursor = 0;
    }
    list.nodeCursor = 0;
}

} // namespace

void cyclicBeginFunction(void* argument)
{
    if (initError != 0)
        return;
    McList& list = *static_cast<McList*>(argument);
    for (McObj& object : all_objects(list))
        process_axis(object);
    process_channels(list);
}

} // namespace motion_library
