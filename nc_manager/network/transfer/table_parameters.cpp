/*
 * Walks through the parameters of an XML table and converts their values for a drive. next() moves
 * the caller's reader on, and the other methods read what it then holds, so they belong after a
 * next() that returned `parameter`.
 */
#include "network/transfer/table_parameters.h"

#include "error_numbers.h"

#include <cstring>

namespace nc_manager
{

table_reading TableParameters::next(nc_err_rec& error)
{
    table_reading result = rd_next_xml_drx_par(reader_, error);
    while (result == table_reading::parameter && node_.operating_system.version < reader_.version_from)
        result = rd_next_xml_drx_par(reader_, error);
    // Checked after the skipping, so a reserved parameter meant for newer software raises no
    // error.
    if (result == table_reading::parameter && reserved_for_library(par_id()) && !library_caller_) {
        error = {.par_id = par_id(),
                 .number = error::parameter_reserved_for_library,
                 .info = reserved_request::of_table};
        return table_reading::error;
    }
    return result;
}

Failed TableParameters::convert(table_value& value, nc_err_rec& error) const
{
    value = {};
    if (convert_text_to_wr_dat(manager_, par_id(), reader_.value, value.data, value.length) == 0)
        return false;
    error = {.number = error::table_id_or_type_invalid, .info = par_id()};
    return true;
}

// Steps back from the value's end in the table by the length of the reader's copy.
const char* TableParameters::value_start() const { return reader_.value_end - std::strlen(reader_.value); }

} // namespace nc_manager
