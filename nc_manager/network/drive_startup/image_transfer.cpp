/*
 * Sends the image of a system module to the selected drives and then has them burn it.
 * transfer_ncsysmod_drx announces the length, send_image cuts the image into segments, and each
 * segment goes either to drive after drive with an answer awaited or as a broadcast to whole
 * interfaces. A drive that fails at any point is deselected with its reason and the others go on;
 * once none is left, sending stops. Boot state, announcement, segments and burn command must
 * follow in this order.
 */
#include "core/channels/acyclic_parameter_channel.h"
#include "core/state/locks.h"
#include "core/state/logbook_entries.h"
#include "core/state/network_trace.h"
#include "core/state/startup_steps.h"
#include "error_numbers.h"
#include "manager_object.h"
#include "network/drive_access/parameter_access.h"
#include "network/drive_startup/broadcast_download.h"
#include "network/drive_startup/download_pass.h"

#include <algorithm>
#include <cstring>

namespace nc_manager
{
namespace
{

// One frame's worth of the image; par_id tells the drive whether more segments follow.
struct segment
{
    uint8_t data[acyclic_data_size];
    uint16_t par_id;
};

/// The frame always carries 252 bytes, whatever the last segment needs. Returns true when it has failed.
Failed send_segment(drive_node& node, nc_err_rec& error, const segment& part, uint32_t handle)
{
    // The request buffer belongs to whoever holds the lock, so it is filled only after the lock
    // has been obtained. There is no time limit on this wait.
    while (!sem_alloc(node.acyclic.lock, manager_of(node).command_locks))
        nc_sleep_minimim_time();
    std::memcpy(node.acyclic.request.data, part.data, sizeof part.data);
    const Failed failed = acyc_requ(node, error, part.par_id, write_request, sizeof part.data, handle, 0, 0);
    // After success on the node's own channel the lock stays held, since acyc_wait_resp still has
    // to fetch the answer. A broadcast has no answer to wait for, so its lock is released at once,
    // as after a failure.
    if (failed || handle != node.node_channel)
        node.acyclic.lock = 0;
    return failed;
}

void send_to_each(download_pass& pass, const ncsysmod_drx_desc& image, const segment& part)
{
    // All requests go out before the first answer is awaited, so the drives work on the segment at
    // the same time. A drive whose request failed is deselected and not waited for.
    for_selected(pass, &image, [&](drive_node& node) {
        nc_err_rec error{};
        if (send_segment(node, error, part, node.node_channel))
            deselect(node, error::download_segment_failed, 0, error);
    });
    for_selected(pass, &image, [&](drive_node& node) {
        nc_err_rec error{};
        if (acyc_wait_resp(node, error, part.par_id, write_request, 0, 0, usual_retries))
            deselect(node, error::download_segment_refused, 0, error);
    });
}

// A broadcast that fails costs every selected drive on the interface its download, because each
// would lack that segment.
void drop_interface(download_pass& pass, const nc_plk_if_info& interface, const nc_err_rec& error)
{
    for_selected(pass, nullptr, [&](drive_node& node) {
        if (node.interface == &interface)
            deselect(node, error::download_segment_failed, 0, error);
    });
}

/// The segments of a broadcast have a count of their own, in place of the node's.
Failed broadcast_segment(drive_node& node, nc_err_rec& error, const segment& part, uint8_t number)
{
    const uint8_t own_sequence = node.acyclic.sequence;
    node.acyclic.sequence = number;
    const Failed failed = send_segment(node, error, part, node.broadcast_channel);
    // Restored after a failure too, or the node's next ordinary request would carry a number from
    // the broadcast count.
    node.acyclic.sequence = own_sequence;
    return failed;
}

template <typename Work>
void for_each_broadcast(global_block& manager, Work work)
{
    for (uint8_t i = 0; i < manager.interfaces.powerlink_count; ++i) {
        nc_plk_if_info& interface = manager.network_coupling.interfaces[i];
        if (interface.broadcast_download)
            work(interface);
    }
}

/// Interfaces on which the network doesn't serve the channel drop out, and with them all drives that would miss a segment.
void drop_silent_interfaces(const download_pass& pass, const ncsysmod_drx_desc& image, const segment& part)
{
    for_selected(pass, &image, [&](drive_node& node) {
        const nc_plk_if_info& interface = *node.interface;
        // The reported timeout is that of the first node, because the interface's broadcasts are
        // sent through it.
        if (!interface.broadcast_download)
            deselect(node, error::download_segment_failed, 0,
                     {part.par_id, error::acyclic_write_timeout, interface.first_node->acyclic_timeout_us});
    });
}

void send_to_all(download_pass& pass, const ncsysmod_drx_desc& image, const segment& part, uint8_t number)
{
    global_block& manager = pass.manager;
    // Waiting comes first: drives whose interface has lost its flag by then are taken out before
    // the segment they would miss is sent.
    ncsys_dl_broadcast_wait_next_requ_ok_AllPlkIf(manager);
    drop_silent_interfaces(pass, image, part);
    for_each_broadcast(manager, [&](nc_plk_if_info& interface) {
        nc_err_rec error{};
        if (broadcast_segment(*interface.first_node, error, part, number)) {
            interface.broadcast_download = 0;
            drop_interface(pass, interface, error);
        }
        start_pacing(manager, interface);
    });
}

void trace_broadcast(const drive_node& node, trace_scope scope, bool possible)
{
    write_info_net_trace_pardat1B(node, scope, 0, 0, trace_info::broadcast_download, possible);
}

bool all_take_broadcasts(download_pass& pass, const ncsysmod_drx_desc& image)
{
    // The loop doesn't stop at the first drive that can't take broadcasts, so that the trace shows
    // the answer of each. Interfaces may be flagged even if the result is false; the flags then go
    // unused.
    bool all = true;
    for_selected(pass, &image, [&](drive_node& node) {
        const bool possible = ncsys_dl_broadcast_ok(node);
        trace_broadcast(node, trace_scope::node, possible);
        all &= possible;
        if (possible)
            node.interface->broadcast_download = 1;
    });
    return all;
}

/// Only the operating system, which is large, and only when every drive understands it.
bool choose_broadcast(download_pass& pass, const ncsysmod_drx_desc& image)
{
    global_block& manager = pass.manager;
    if (!pass.for_system() || pass.target || !manager.configured.broadcast_download)
        return false;
    // Flags left from an earlier download would otherwise bring in interfaces without a selected
    // drive.
    for (uint8_t i = 0; i < manager.interfaces.powerlink_count; ++i)
        manager.network_coupling.interfaces[i].broadcast_download = 0;
    bool possible = all_take_broadcasts(pass, image);
    trace_broadcast(*manager.global_node, trace_scope::global, possible);
    // Pacing needs the microsecond clock. Without it the choice is withdrawn and traced again, so
    // the last global entry is the one that holds.
    if (possible && !manager.functions.siosGetTimeUsec) {
        log_warning("siosGetTimeUsec() not available: NCSYS_DL_BROADCAST=0");
        possible = false;
        trace_broadcast(*manager.global_node, trace_scope::global, possible);
    }
    // Gives the wait before the first segment a start time to count from.
    if (possible)
        for_each_broadcast(manager, [&](nc_plk_if_info& interface) { start_pacing(manager, interface); });
    return possible;
}

void send_image(download_pass& pass, const ncsysmod_drx_desc& image)
{
    const bool broadcast = choose_broadcast(pass, image);
    // Counts broadcasts only and wraps from 255 to 0.
    uint8_t number = 0;
    for (uint32_t sent = 0; sent < image.length && image.selected_nodes != 0;) {
        const uint32_t remaining = image.length - sent;
        const uint32_t count = std::min<uint32_t>(remaining, acyclic_data_size);
        // A remainder of exactly one full segment is already the last one. With 252 bytes per
        // segment, 600 bytes go out as 252, 252 and 96, and 504 bytes as 252 and 252. The zeroed
        // buffer fills up a short last segment.
        segment part{.data = {},
                     .par_id = remaining > acyclic_data_size ? parid::write_block_segment
                                                             : parid::write_last_block_segment};
        // A short read counts as a failure too. It concerns the module, so all drives still
        // selected drop out.
        if (ncMoRead(pass.manager, pass.module, part.data, image.offset + sent, count) !=
            static_cast<int32_t>(count)) {
            const uint16_t unreadable =
                pass.for_system() ? error::system_module_unreadable : error::bsloader_module_unreadable;
            pass.module.error = {0, unreadable, 0};
            for_selected(pass, &image, [&](drive_node& node) { deselect(node, unreadable); });
            return;
        }
        // The last segment is sent to each drive singly even in a broadcast download, so each has
        // to answer before it is told to burn.
        if (broadcast && part.par_id == parid::write_block_segment)
            send_to_all(pass, image, part, number++);
        else
            send_to_each(pass, image, part);
        sent += count;
    }
}

} // namespace

void transfer_ncsysmod_drx(download_pass& pass, ncsysmod_drx_desc& image)
{
    for_selected(pass, &image, [&](drive_node& node) {
        nc_err_rec error{};
        if (node.boot_state != boot_state::boot_loader)
            deselect(node, error::download_boot_state_wrong, node.boot_state);
        else if (write_parameter(node, error, image.announce_par_id, &image.length, sizeof image.length))
            deselect(node, error::download_init_failed, 0, error);
    });
    if (image.selected_nodes == 0)
        return;
    // The start of a single drive leaves the network-wide progress alone.
    if (!pass.target)
        pass.manager.net_global->startup_progress = pass.phase();
    send_image(pass, image);
    for_selected(pass, &image, [&](drive_node& node) {
        nc_err_rec error{};
        // Cleared whether or not the burn command succeeds. Only drives that have received the
        // whole image are still selected here.
        node.download_pending = 0;
        if (write_command(node, error, parid::system_module_burn))
            deselect(node, error::burn_command_failed, 0, error);
    });
}

} // namespace nc_manager
