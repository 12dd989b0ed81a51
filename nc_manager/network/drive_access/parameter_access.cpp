/*
 * Wraps the acyclic channel into blocking calls for single parameters and whole blocks. Single
 * requests clear the error record first, so an old error cannot pass for a new one.
 */
#include "network/drive_access/parameter_access.h"

#include "core/channels/acyclic_parameter_channel.h"
#include "network/drive_access/data_blocks.h"

#include <algorithm>
#include <cstring>

namespace nc_manager
{

Failed write_parameter(drive_node& node, nc_err_rec& error, uint16_t par_id, const void* value,
                       uint16_t length, uint8_t retries, uint8_t channel)
{
    error = {};
    return acyc_write_data(node, error, par_id, value, length, length, 0, channel, retries);
}

Failed read_parameter(drive_node& node, nc_err_rec& error, uint16_t par_id, void* value, uint16_t length,
                      uint8_t retries, uint8_t channel)
{
    error = {};
    return acyc_read_data(node, error, par_id, value, length, 0, channel, retries);
}

Failed read_data_block(drive_node& node, nc_err_rec& error, uint16_t par_id, void* buffer, uint32_t size,
                       uint32_t& length)
{
    drive_requests requests(node, error);
    if (requests.open_read(par_id, length))
        return true;
    for (BlockReader block(requests, length); !block.ended();) {
        // Taken before the read, so it is the place where this segment starts.
        const uint32_t offset = block.position();
        if (block.read_segment())
            return true;
        // Segments beyond the buffer are still fetched, so the block is read to its end, but not
        // stored. With size 28, a segment of 8 bytes at offset 24 gives 4.
        if (offset < size)
            std::memcpy(static_cast<uint8_t*>(buffer) + offset, block.segment(),
                        std::min<uint32_t>(block.segment_length(), size - offset));
    }
    return false;
}

} // namespace nc_manager
