/// A system module of the controller: the images of boot loaders or operating systems for several types of drives, one
/// behind the other, each with a description of the drives that it is for. The file comes from outside: offsets and counts
/// are checked here.
#pragma once

#include "core/runtime/platform_modules.h"
#include "core/state/manager_records.h"
#include "failed.h"
#include "network/drive_startup/system_module_download.h"

#include <cstdint>

namespace nc_manager
{

/// With this in `ncsysmod_drx_desc::drive_type`, the image names one type and no range.
inline constexpr uint8_t type_is_exact = 255;

/// One image, and how many nodes are to get it.
struct ncsysmod_drx_desc
{
    uint32_t offset; ///< of the image's block in the module
    uint32_t length; ///< of the block and its data
    uint16_t announce_par_id;
    uint16_t version;
    uint8_t date[5];
    uint8_t drive_type;  ///< as it stands in the image: a range or `type_is_exact`
    uint8_t hw_revision; ///< a range
    uint8_t exact_type;
    uint8_t min_drive_type;
    uint8_t max_drive_type;
    uint8_t min_hw_revision;
    uint8_t max_hw_revision;
    uint16_t selected_nodes;
};

/// An open system module. Give it back with `clear_ncsysmod_struct`.
struct system_module
{
    system_module_kind kind;
    nc_mod_props properties;
    bool attached;
    uint16_t version;
    uint16_t image_count;
    ncsysmod_drx_desc* images;
    nc_err_rec error; ///< why it cannot be used
};

/// Returns true when there is no such module, or it cannot be attached.
Failed open_system_module(const global_block& manager, const char* name, system_module& module);

/// Reads the descriptions of the images.
void init_ncsysmod(global_block& manager, system_module& module);

/// Returns the number of bytes read, fewer at the end of the module; -1 behind it and without a module.
int32_t ncMoRead(const global_block& manager, const system_module& module, void* buffer, uint32_t offset,
                 uint32_t length);

void clear_ncsysmod_struct(const global_block& manager, system_module& module);

/// Returns whether the image is for drives of the node's type and revision.
bool ncmod_compatibel_to_ncsysmod_drx(const drive_node& node, const ncsysmod_drx_desc& image);

} // namespace nc_manager
