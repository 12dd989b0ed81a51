/// The urgent commands of a module object that the idle task serves. Each returns true when it has failed; the error is then
/// in the record that it was given.
#pragma once

#include "core/state/manager_records.h"
#include "failed.h"
#include "nc_object.h"

namespace nc_manager
{

/// Who has asked for the command, on which drive, and where its error goes.
struct module_request
{
    global_block& manager;
    drive_node& node;
    nc_object& requester;
    nc_err_rec& error;

    Failed refuse(uint16_t number, uint32_t info = 0, uint16_t par_id = 0) const
    {
        error = {.par_id = par_id, .number = number, .info = info};
        return true;
    }
};

/// These transfer a block of a drive from or to a data module, a file or memory.
Failed rzt_cmd_dat_block_download(const module_request& request, nc_transfer& transfer);
Failed upload_data_block(const module_request& request, nc_transfer& transfer);

/// These send a parameter table to the drive, and read it back with the drive's values.
Failed rzt_cmd_xml_drx_par_download(const module_request& request, nc_transfer& transfer);
Failed rzt_cmd_xml_drx_par_upload(const module_request& request, nc_transfer& transfer);

/// Saves the results of a set-up function into a parameter table or an init-parameter module.
Failed rzt_save_setup_parameters(const module_request& request);

} // namespace nc_manager
