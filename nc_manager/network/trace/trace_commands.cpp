/*
 * Ends the jobs of recorders and multi-axis traces by setting the object's step to finished_step,
 * and hands an urgent upload to rzt_cmd_dat_block_upload.
 */
#include "network/trace/trace_commands.h"

#include "network/transfer/transfer_jobs.h"

namespace nc_manager
{
namespace
{

constexpr uint8_t finished_step = 2;

}

void rzt_command_execute(global_block&, drive_node&, nc_object& object, nc_module_object&)
{
    object.command_step = finished_step;
}

void rzt_hprio_command_not_in_fifo_execute(global_block& manager, drive_node& node, nc_object& object,
                                           nc_module_object& structure)
{
    rzt_cmd_dat_block_upload(manager, node, structure);
    // Set after the upload has returned, so the step doesn't show the end too early.
    object.hprio_step = finished_step;
}

void rzt_mutrc_command_execute(global_block&, nc_object& object, MultiAxTrace&)
{
    object.command_step = finished_step;
}

void rzt_cmd_reset_network_trace(global_block&, ncNET_GLOBAL& global) { global.trace_reset_pending = 0; }

void rzt_cmd_save_network_trace(global_block&, nc_err_rec&, TraceSaveRecord&) {}

} // namespace nc_manager
