#include "network/transfer/module_transfers.h"

#include "core/channels/net_phase.h"
#include "core/commands/module_commands.h"
#include "core/state/idle_task.h"
#include "core/state/locks.h"
#include "core/state/participation.h"
#include "core/state/record_ring.h"
#include "module_object.h"
#include "network/transfer/transfer_jobs.h"
#include "publish.h"

namespace nc_manager
{
namespace
{

/// Cam profiles use the acyclic channel from the NC cycle: other blocks wait until it is free.
void wait_for_cam_transfers(const global_block& manager, const drive_node& node)
{
    const volatile uint16_t& running =
        node.virtual_kind == virtual_drive::emulated ? node.cam.running : manager.cam.running;
    while (running != 0)
        nc_sleep_milliseconds(1);
}

/// Returns false when the queue is empty.
bool take_next_command(const global_block& manager, nc_idle_msg& message)
{
    const CriticalSectionGuard guard(manager.global_data);
    nc_fifo& queue = *manager.hprio_commands;
    void* record = nullptr;
    uint16_t next = 0;
    if (nc_fifo_get_p_rd_data(queue, record, next))
        return false;
    message = *static_cast<const nc_idle_msg*>(record);
    queue.read_offset = next;
    queue.flags = 0;
    return true;
}

void execute(const module_request& request, uint16_t state, nc_transfer* transfer)
{
    if (state == module_state::save_setup) {
        rzt_save_setup_parameters(request);
        return;
    }
    if (state != module_state::transfer_block || transfer == nullptr)
        return;
    switch (transfer->kind) {
    case transfer_kind::block_download: rzt_cmd_dat_block_download(request, *transfer); break;
    case transfer_kind::table_download: rzt_cmd_xml_drx_par_download(request, *transfer); break;
    case transfer_kind::table_upload: rzt_cmd_xml_drx_par_upload(request, *transfer); break;
    }
}

} // namespace

void rzt_hprio_command_execute(global_block& manager, drive_node* node)
{
    for (;;) {
        if (node != nullptr)
            wait_for_cam_transfers(manager, *node);
        nc_idle_msg message;
        if (!take_next_command(manager, message))
            return;
        auto& object = *message.b.as<nc_object>();
        module_command& command = message.c.as<nc_module_object>()->command;
        execute({manager, *message.a.as<drive_node>(), *command.hprio_requester, command.hprio_error},
                object.hprio_state, command.transfer);
        publish(object.hprio_step, idle_step::done);
    }
}

void rzt_cmd_dat_block_upload(global_block& manager, drive_node& node, nc_module_object& structure)
{
    module_command& command = structure.command;
    upload_data_block({manager, node, *command.hprio_requester, command.hprio_error}, *command.transfer);
}

} // namespace nc_manager
