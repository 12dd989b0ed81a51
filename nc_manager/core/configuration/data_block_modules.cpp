/*
 * Sends start-up data blocks held in data modules to a drive through its acyclic channel.
 * transfer_dbl_mod_dat searches the modules and hands each non-empty block for this node to
 * send_block, which announces the length and then writes the block in frame-sized segments. All
 * writes go through the node's one request buffer, and true means failure at every level, so the
 * first error ends the transfer.
 */
#include "core/configuration/data_block_modules.h"

#include "core/channels/acyclic_parameter_channel.h"
#include "core/startup/platform_modules.h"
#include "data_module.h"
#include "parameter_ids.h"

#include <algorithm>
#include <cstring>

namespace nc_manager
{
namespace
{

constexpr uint8_t block_section = 2;
constexpr uint32_t info_offset = 28;
constexpr uint8_t retries = 3;

/// Every segment fills the frame; behind the block's end it is zero.
bool write(drive_node& node, nc_err_rec& error, uint16_t par_id, const void* data, uint32_t length,
           uint16_t frame_length)
{
    uint8_t* const frame = node.acyclic.request.data;
    std::memset(frame, 0, frame_length);
    // Callers must keep length within frame_length.
    std::memcpy(frame, data, length);
    return acyc_requ_wait_resp(node, error, par_id, write_request, frame_length, 0, 0, 0, retries);
}

bool send_block(drive_node& node, nc_err_rec& error, uint16_t par_id, const uint8_t* data, uint32_t length)
{
    // The block's own parameter id receives the length, the segment ids receive the data.
    if (write(node, error, par_id, &length, sizeof length, sizeof length))
        return true;
    while (length != 0) {
        const uint32_t segment = std::min<uint32_t>(length, acyclic_data_size);
        // A block of exactly acyclic_data_size bytes goes out as one last segment, because only a
        // longer remainder uses the ordinary id.
        const uint16_t segment_id =
            length > acyclic_data_size ? parid::write_block_segment : parid::write_last_block_segment;
        if (write(node, error, segment_id, data, segment, acyclic_data_size))
            return true;
        data += segment;
        length -= segment;
    }
    return false;
}

} // namespace

bool transfer_dbl_mod_dat(global_block& manager, drive_node& node, nc_err_rec& error)
{
    if (!manager.download.pass)
        return false;
    module_position position;
    nc_mod_props module;
    while (!search_next_nc_mod(manager.functions, data_module_type::startup_data_block, software_id::nc,
                               position, module)) {
        void* address = nullptr;
        const uint8_t* data = nullptr;
        uint32_t length = 0;
        // A module without readable info or section is skipped, not treated as an error.
        if (MO_read(module.address, 0, info_offset, &address) != 0 ||
            !read_section(module.address, block_section, data, length))
            continue;
        const auto& info = *static_cast<const nc_module_info*>(address);
        if (info.node == node.node && length != 0 && send_block(node, error, info.par_id, data, length))
            return true;
    }
    return false;
}

} // namespace nc_manager
