#include "network/drive_startup/broadcast_download.h"

#include "core/channels/net_phase.h"
#include "network/drive_access/drive_families.h"

#include <algorithm>

namespace nc_manager
{
namespace
{

constexpr uint16_t last_version_without_broadcast = 0x230F;

/// Such a network is slow enough for every drive.
constexpr uint32_t slow_cycle_us = 800;
constexpr uint32_t shortest_period_us = 400;

/// `nc_plk_if_info::broadcast_pacing`
constexpr uint8_t request_is_past = 1;
constexpr uint8_t answer_seen = 2;
constexpr uint8_t answer_is_past = 4;
constexpr uint8_t ready = request_is_past | answer_seen | answer_is_past;

/// State of the broadcast channel.
constexpr uint32_t request_mask = 0xF00;
constexpr uint32_t request_outstanding = 0x200;

} // namespace

bool ncsys_dl_broadcast_ok(const drive_node& node)
{
    return node.broadcast_channel != 0 && node.drive_type != oldest_drive_type &&
           std::max(node.operating_system.version, node.boot_loader.version) > last_version_without_broadcast;
}

void start_pacing(global_block& manager, nc_plk_if_info& interface)
{
    interface.broadcast_request_time = manager.functions.siosGetTimeUsec();
    interface.broadcast_pacing = 0;
}

bool ncsys_dl_broadcast_next_requ_ok_PlkIf(global_block& manager, nc_plk_if_info& interface)
{
    uint8_t& pacing = interface.broadcast_pacing;
    const uint32_t now = manager.functions.siosGetTimeUsec();
    if (!(pacing & answer_seen)) {
        const uint32_t state = manager.powerlink.plState(interface.first_node->broadcast_channel);
        if ((state & request_mask) != request_outstanding) {
            pacing |= answer_seen;
            interface.broadcast_answer_time = now;
        }
    }
    if (interface.cycle_us >= slow_cycle_us) {
        pacing |= request_is_past | answer_is_past;
    } else {
        const uint32_t period = std::max(shortest_period_us, interface.cycle_us);
        if (now - interface.broadcast_request_time >= 2 * period)
            pacing |= request_is_past;
        if ((pacing & answer_seen) && now - interface.broadcast_answer_time >= period)
            pacing |= answer_is_past;
    }
    return pacing == ready;
}

void ncsys_dl_broadcast_wait_next_requ_ok_AllPlkIf(global_block& manager)
{
    for (uint8_t i = 0; i < manager.interfaces.powerlink_count; ++i) {
        nc_plk_if_info& interface = manager.network_coupling.interfaces[i];
        while (interface.broadcast_download && !ncsys_dl_broadcast_next_requ_ok_PlkIf(manager, interface)) {
            if (manager.functions.siosGetTimeUsec() - interface.broadcast_request_time >
                interface.first_node->acyclic_timeout_us)
                interface.broadcast_download = 0;
            nc_sleep_minimim_time();
        }
    }
}

} // namespace nc_manager
