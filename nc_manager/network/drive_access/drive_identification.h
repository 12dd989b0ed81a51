/// What a drive says about itself: its type, from which the number of its channels follows, and the versions of its boot
/// loader and operating system. New drives tell all in one block, older ones are asked module by module.
#pragma once

#include "core/state/manager_records.h"
#include "failed.h"

#include <cstdint>

namespace nc_manager
{

/// What an identification is read for.
enum class identification_purpose : uint16_t
{
    startup = 0,
    boot_loader_check = 1001, ///< only compares a boot loader that was downloaded
    system_check = 1002       ///< only compares an operating system that was downloaded
};

/// Where a module in the drive says for which hardware it is.
inline constexpr uint32_t hardware_section = 0;
inline constexpr uint32_t hardware_offset = 29;

/// Length, version and date of a module in the identification block.
struct identification_part
{
    uint32_t length; ///< 0 = not present
    uint16_t version;
    uint8_t date[6];
};
static_assert(sizeof(identification_part) == 12);

/// Until a drive is identified it may have all channels, also when the one before it had fewer.
void expect_all_channels(drive_node& node);

/// Reads the identification block. Returns true when that fails, with the reason in the node's init record.
Failed read_draxis_ident_data(drive_node& node, identification_purpose purpose);

/// Asks for one module: parameter 1001 or 1002. A drive without that module is no error. Returns true when it fails.
Failed read_drv_sysmod_dat(drive_node& node, uint16_t par_id, system_module_data& data, nc_err_rec& error);
Failed read_drv_sysmod_dat_bsl_nc_hw_ver(drive_node& node, uint16_t version, nc_err_rec& error);
Failed read_drv_sysmod_dat_sys_nc_hw_ver(drive_node& node, uint16_t version, nc_err_rec& error);

/// Asks for both modules, and takes the type and the channels of the drive from them. Returns true when it fails.
Failed read_module_by_module(drive_node& node, nc_err_rec& error);

void init_draxis_ident_data_drv_sys(system_module_data& data, const identification_part& part);

/// Sets the number of channels by the type of the drive; objects on other channels are switched off and say so.
void init_ncmod_max_channel(drive_node& node);

/// Drives with three channels need mapped frames. Returns false when they have none.
bool plk_PDO_Mapping_defined_ok(const drive_node& node, nc_err_rec& error);

/// Ends block accesses that an earlier start has left open. Returns true when it fails.
Failed abort_drv_block_access(drive_node& node, nc_err_rec& error);

/// Enters the error if somebody uses the object.
void write_err_rec_if_nc_object_in_QD_Project(drive_node& node, nc_object& object, const nc_err_rec& error);

/// Returns an object's hardware information. It stands behind the head in the structures of all objects of a node.
inline nc_hw_info& hardware_of(nc_object& object)
{
    return *reinterpret_cast<nc_hw_info*>(object.user_structure + 1);
}

/// Shows type, revision and product data of the drive in all objects of the node.
void init_drx_hw_inf_nc_mod(drive_node& node);

} // namespace nc_manager
