/// Reads drive-parameter tables: XML with one element for each parameter, grouped at will.
#pragma once

#include "core/xml/xml_scanner.h"
#include "error_records.h"
#include "failed.h"

#include <cstdint>

namespace nc_manager
{

enum class table_reading
{
    parameter, ///< the next one stands in the reader
    end,
    error
};

/// State of a table that is being read. The caller sets text and length and leaves the rest zero.
struct drive_parameter_reader
{
    const char* text;
    uint32_t length;
    nc_xml_scan scan;
    uint8_t open;
    uint16_t depth; ///< groups around the current parameter
    uint16_t par_id;
    char value[80];
    uint32_t version_from; ///< lowest firmware version of the drive, 0 = any
    const char* value_end; ///< closing quote of the value in the text
    uint32_t count;        ///< parameters read so far
};

/// Opens the scanner and checks the root element. Returns true after an error.
Failed init_xml_drx_par(const char* text, uint32_t length, nc_err_rec& error, nc_xml_scan& scan);

table_reading rd_next_xml_drx_par(drive_parameter_reader& reader, nc_err_rec& error);

} // namespace nc_manager
