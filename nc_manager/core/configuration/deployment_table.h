/// Reads the deployment tables: XML modules with one element for each NC object, its access name, its drive and its
/// options.
#pragma once

#include "core/state/configuration_records.h"
#include "core/xml/xml_scanner.h"
#include "failed.h"

#include <cstdint>

namespace nc_manager
{

/// Returns the number of objects in all tables, or -1 after an entry in the logbook.
int32_t count_nc_obj_depl(const nc_cfg_info& summary);

/// Fills `summary.deployment`, which has room for the objects counted. Returns true after an error, with entries in the
/// logbook.
Failed read_nc_depl(nc_cfg_info& summary);

/// Reads the attributes of one element. An element that is to be ignored leaves a record without a name. Returns true
/// after an error.
Failed read_nc_depl_rec(nc_xml_scan& scan, nc_cfg_info& summary, nc_depl_rec& record, uint32_t kept,
                        uint8_t owner);

/// Binds an axis to the structure of that name in the user program, if there is one.
void get_nc_depl_rec_PV(nc_cfg_info& summary, nc_depl_rec& record);

/// Opens the table of a module. Returns true after an error.
Failed init_xml_nc_obj_depl(nc_xml_scan& scan, const void* module);

} // namespace nc_manager
