/*
 * Gives six transfer jobs bodies that do nothing: they leave their arguments untouched, and the
 * three with a result return false at once.
 */
#include "network/transfer/transfer_jobs.h"
#include "network/transfer/module_transfers.h"

namespace nc_manager
{

void rzt_cmd_load_init_par(global_block&, drive_node&, nc_object&) {}

void rzt_cmd_save_whole_init_par(global_block&, drive_node&, nc_object&) {}

void rzt_cmd_setup_ini_apt_par(global_block&, nc_object&, DRX40AXIS_typ&, parameter_list&) {}

bool rzt_cmd_xml_drx_par_download(const module_request&, nc_transfer&) { return false; }
bool rzt_cmd_xml_drx_par_upload(const module_request&, nc_transfer&) { return false; }
bool rzt_save_setup_parameters(const module_request&) { return false; }

} // namespace nc_manager
