/*
 * Moves parameters between the controller and a drive through the request and response buffers of
 * `node.acyclic`; true means failure, with the reason in `error`. Larger blocks go through the
 * same single reads: `read_data_block` first asks for the length under the block's own parameter,
 * then fetches the data piece by piece under the segment parameters.
 */
#include "network/drive_startup/parameter_access.h"

#include "core/channels/acyclic_parameter_channel.h"
#include "error_numbers.h"
#include "parameter_ids.h"

#include <algorithm>
#include <cstring>

namespace nc_manager
{
namespace
{

bool read_block_length(drive_node& node, nc_err_rec& error, uint16_t par_id, uint32_t& length)
{
    length = 0;
    if (!read_parameter(node, error, par_id, &length, sizeof length))
        return false;
    if (error.number != error::upload_active)
        return true;
    // The drive still has an earlier block read open. It is aborted and the length is asked for
    // once more; a second refusal goes to the caller.
    return write_command(node, error, parid::abort_block_read) ||
           read_parameter(node, error, par_id, &length, sizeof length);
}

} // namespace

bool write_parameter(drive_node& node, nc_err_rec& error, uint16_t par_id, const void* value, uint16_t length,
                     uint8_t retries, uint8_t channel)
{
    error = {};
    if (length != 0)
        std::memcpy(node.acyclic.request.data, value, length);
    return acyc_requ_wait_resp(node, error, par_id, write_request, length, 0, 0, channel, retries);
}

bool read_parameter(drive_node& node, nc_err_rec& error, uint16_t par_id, void* value, uint16_t length,
                    uint8_t retries, uint8_t channel)
{
    error = {};
    if (acyc_requ_wait_resp(node, error, par_id, read_request, 0, length, 0, channel, retries))
        return true;
    std::memcpy(value, node.acyclic.response.data, length);
    return false;
}

bool read_data_block(drive_node& node, nc_err_rec& error, uint16_t par_id, void* buffer, uint32_t size,
                     uint32_t& length)
{
    if (read_block_length(node, error, par_id, length))
        return true;
    // The last piece has its own parameter: a block of 2 * `acyclic_data_size` + 5 bytes takes two
    // ordinary segments and a last one of 5, and a block of exactly `acyclic_data_size` takes just
    // the last one.
    for (uint32_t offset = 0; offset < length;) {
        const uint32_t remaining = length - offset;
        const uint16_t count = std::min<uint32_t>(remaining, acyclic_data_size);
        uint8_t segment[acyclic_data_size];
        const uint16_t segment_id =
            remaining > acyclic_data_size ? parid::read_block_segment : parid::read_last_block_segment;
        if (read_parameter(node, error, segment_id, segment, count))
            return true;
        // Bytes beyond `size` are fetched and dropped, so the transfer still reaches its last
        // segment, and `length` keeps the full length for the caller to compare.
        if (offset < size)
            std::memcpy(static_cast<uint8_t*>(buffer) + offset, segment,
                        std::min<uint32_t>(count, size - offset));
        offset += count;
    }
    return false;
}

} // namespace nc_manager
