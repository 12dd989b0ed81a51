/// One pass of a download: one system module, the nodes that it concerns, and those that still are to get an image of it.
#pragma once

#include "core/channels/net_phase.h"
#include "core/state/participation.h"
#include "network/drive_startup/system_module_image.h"
#include "parameter_ids.h"

#include <cstdint>

namespace nc_manager
{

/// One pass: one module, for all nodes or for one.
struct download_pass
{
    global_block& manager;
    system_module& module;
    drive_node* target; ///< 0 = all nodes

    bool for_system() const { return module.kind == system_module_kind::operating_system; }
    uint16_t module_par_id() const
    {
        return for_system() ? parid::system_module_operating_system : parid::system_module_boot_loader;
    }
    uint8_t phase() const
    {
        return for_system() ? net_phase::system_download : net_phase::boot_loader_download;
    }
    bool concerns(const drive_node& node) const
    {
        if (is_virtual(node))
            return false;
        return target ? target == &node : takes_part(node) && node.net_phase != net_phase::off;
    }
};

inline ncsysmod_drx_desc* image_of(const drive_node& node)
{
    return static_cast<ncsysmod_drx_desc*>(node.download_image);
}

inline system_module_data& drive_data(const download_pass& pass, drive_node& node)
{
    return pass.for_system() ? node.operating_system : node.boot_loader;
}

template <typename Work>
void for_concerned(const download_pass& pass, Work work)
{
    for (drive_node& node : nodes(pass.manager))
        if (pass.concerns(node))
            work(node);
}

/// `work` may deselect the node.
template <typename Work>
void for_selected(const download_pass& pass, const ncsysmod_drx_desc* image, Work work)
{
    for (drive_node& node : nodes(pass.manager))
        if (node.download_image && (!image || node.download_image == image))
            work(node);
}

/// Takes the node out of this pass, with an error.
inline void deselect(drive_node& node, uint16_t number, uint32_t info = 0,
                     const nc_err_rec& request_error = {})
{
    node.download_error = {0, number, info};
    node.download_request_error = request_error;
    --image_of(node)->selected_nodes;
    node.download_image = nullptr;
}

/// Sends an image to the nodes that are selected for it and lets them burn it.
void transfer_ncsysmod_drx(download_pass& pass, ncsysmod_drx_desc& image);

} // namespace nc_manager
