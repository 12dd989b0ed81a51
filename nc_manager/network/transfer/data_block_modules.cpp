#include "network/transfer/data_block_modules.h"

#include "core/runtime/platform_modules.h"
#include "data_module.h"
#include "network/drive_access/data_blocks.h"

namespace nc_manager
{
namespace
{

constexpr uint8_t block_section = 2;

bool send_block(drive_node& node, nc_err_rec& error, uint16_t par_id, const uint8_t* data, uint32_t length)
{
    drive_requests requests(node, error);
    return requests.write(par_id, &length, sizeof length) ||
           BlockWriter(requests, length).append(data, length);
}

} // namespace

Failed transfer_dbl_mod_dat(global_block& manager, drive_node& node, nc_err_rec& error)
{
    if (!manager.download.pass)
        return false;
    module_position position;
    nc_mod_props module;
    while (!search_next_nc_mod(manager.functions, data_module_type::startup_data_block, software_id::nc,
                               position, module)) {
        const nc_module_info* const info = read_module_info(module.address);
        const uint8_t* data = nullptr;
        uint32_t length = 0;
        if (info == nullptr || !read_section(module.address, block_section, data, length))
            continue;
        if (info->node == node.node && length != 0 && send_block(node, error, info->par_id, data, length))
            return true;
    }
    return false;
}

} // namespace nc_manager
