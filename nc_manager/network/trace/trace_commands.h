/// Jobs of the idle task that belong to traces: the recorder of a drive channel, traces over several axes, and keeping the
/// network trace.
#pragma once

#include "core/state/manager_records.h"
#include "module_object.h"

namespace nc_manager
{

/// Carries out the command of a channel's recorder; its module object shows the end.
void rzt_command_execute(global_block& manager, drive_node& node, nc_object& object,
                         nc_module_object& structure);

/// Does the urgent upload of a data block, which doesn't wait in the queue of the modules.
void rzt_hprio_command_not_in_fifo_execute(global_block& manager, drive_node& node, nc_object& object,
                                           nc_module_object& structure);

/// Carries out the command of a trace over several axes.
void rzt_mutrc_command_execute(global_block& manager, nc_object& object, MultiAxTrace& trace);

void rzt_cmd_reset_network_trace(global_block& manager, ncNET_GLOBAL& global);

/// Saves the network trace. An error stays in `error`.
void rzt_cmd_save_network_trace(global_block& manager, nc_err_rec& error, TraceSaveRecord& save);

} // namespace nc_manager
