#include "function_blocks/eprom.h"

#include "function_blocks/block_type.h"

namespace drive_emulation
{

namespace
{

struct identification
{
    uint32_t product_code;
    uint32_t serial_number;
    uint32_t product_type;
    uint32_t hardware_revision;
    uint32_t hardware_variant;
    uint32_t mission_end_date;
};

constexpr uint32_t emulated_product_type = 128;
constexpr uint32_t last_data_block = 1;

/// The only entry, which has the id 0.
identification eprom_file;

struct eprom_block
{
    uint32_t id;
    uint32_t data_block_index;
    uint32_t data_block;
    uint32_t product_code;
    uint32_t serial_number;
    uint32_t product_type;
    uint32_t hardware_revision;
    uint32_t hardware_variant;
    uint32_t status;
    uint32_t mission_end_date;

    bool has_memory; ///< other instances accept every write and do nothing
};
BLOCK_PARAMETER_AT(eprom_block, mission_end_date, eprom::end_date_mission_time);
using eprom_write = block_write<eprom_block>;

void eprom_id(const eprom_write& write)
{
    if (!write.accept_u4(0, 0))
        return;
    eprom_block& block = write.block;
    block.product_code = eprom_file.product_code;
    block.serial_number = eprom_file.serial_number;
    block.product_type = eprom_file.product_type;
    block.hardware_revision = eprom_file.hardware_revision;
    block.hardware_variant = eprom_file.hardware_variant;
    block.mission_end_date = eprom_file.mission_end_date;
}

void eprom_block_index(const eprom_write& write) { write.accept_u4(0, last_data_block); }

void eprom_wr_id(eprom_write write)
{
    if (write.block.has_memory)
        eprom_id(write);
}

void eprom_wr_block_index(eprom_write write)
{
    if (write.block.has_memory)
        eprom_block_index(write);
}

/// The memory has no data blocks: a download is accepted and dropped, and an upload, for which this is called
/// without a frame, has the length 0.
void eprom_wr_block_fb(pxc_axis&, const parid_frame*) {}

constexpr auto eprom_parinfo = parinfo(
    drive_block::Type::eprom, {writer<eprom_wr_id>, writer<eprom_wr_block_index>, eprom_wr_block_fb,
                               read_only, read_only, read_only, read_only, read_only, read_only, read_only});

} // namespace

constinit const fctblk_info eprom_type = block_type<eprom_block, nullptr, nullptr>(eprom_parinfo);

void eprom_file_read() { eprom_file = {.product_type = emulated_product_type}; }

void init_eprom_fub(pxc_axis& axis)
{
    if (void* instance =
            fctblk_create(axis, block_parameter(drive_block::Type::eprom, drive_block::eprom::id, 0)))
        static_cast<eprom_block*>(instance)->has_memory = true;
}

} // namespace drive_emulation
