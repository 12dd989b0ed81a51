/// Jobs of the idle task that move data: urgent commands of the modules, init-parameter modules, set-up tables and data
/// modules of the user.
#pragma once

#include "core/state/manager_records.h"
#include "core/state/parameter_list.h"
#include "module_object.h"
#include "requests.h"

namespace nc_manager
{

/// Serves the queue of urgent module commands until it is empty. Whoever is about to use the acyclic channel of a node
/// names it: cam transfers on it are waited for.
void rzt_hprio_command_execute(global_block& manager, drive_node* node);

/// Uploads a data block; the error stays in the urgent part of the module object.
void rzt_cmd_dat_block_upload(global_block& manager, drive_node& node, nc_module_object& structure);

/// Loads and saves the module that the service part of the axis structure names; an error stays in the `job_error` of the
/// object's channel.
void rzt_cmd_load_init_par(global_block& manager, drive_node& node, nc_object& object);
void rzt_cmd_save_whole_init_par(global_block& manager, drive_node& node, nc_object& object);

/// Fills the list with the parameters of the axis's set-up table; errors as above.
void rzt_cmd_setup_ini_apt_par(global_block& manager, nc_object& object, DRX40AXIS_typ& structure,
                               parameter_list& list);

/// Creates a data module of the user; an error stays in `error`.
void rzt_cmd_create_datmo(global_block& manager, nc_err_rec& error, nc_data_module_req& request);

} // namespace nc_manager
