/// Parameter tables: XML documents with drive parameters, as data modules or files. Their values go to a drive, or are
/// replaced by those of the drive.
#pragma once

#include "failed.h"
#include "network/transfer/data_objects.h"
#include "network/transfer/module_transfers.h"

#include <cstdint>

namespace nc_manager
{

/// Where an uploaded table is stored.
struct table_target
{
    const char* name;
    uint8_t memory_type;          ///< of the data module
    const char* device = nullptr; ///< of the file; 0 = data module
};

struct stored_table
{
    uint32_t parameters; ///< number of them in the table
    uint32_t ident;      ///< of the data module
    void* data;          ///< likewise
};

/// Sends all parameters. Returns their number; 0 = none or an error.
uint32_t rzt_cmd_xml_drx_par_download_execute(const module_request& request, const object_data& table,
                                              bool library_caller);

/// Stores the table with the drive's values. Returns true when it fails.
Failed rzt_cmd_xml_drx_par_upload_execute(const module_request& request, const object_data& table,
                                          bool library_caller, const table_target& target,
                                          stored_table& stored);

} // namespace nc_manager
