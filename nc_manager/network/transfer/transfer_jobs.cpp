#include "network/transfer/transfer_jobs.h"

namespace nc_manager
{

void rzt_hprio_command_execute(global_block&, drive_node*) {}

void rzt_cmd_load_init_par(global_block&, drive_node&, nc_object&) {}

void rzt_cmd_save_whole_init_par(global_block&, drive_node&, nc_object&) {}

void rzt_cmd_setup_ini_apt_par(global_block&, nc_object&, DRX40AXIS_typ&, parameter_list&) {}

} // namespace nc_manager
