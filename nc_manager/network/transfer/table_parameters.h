/// The parameters that a drive takes from a parameter table: one after the other, without those for newer software, and
/// with their values in the drive's form. The caller keeps the reader, so that a table can be read over many cycles.
#pragma once

#include "core/channels/parameter_types.h"
#include "core/state/manager_records.h"
#include "core/xml/parameter_table_reader.h"
#include "failed.h"

#include <cstdint>

namespace nc_manager
{

struct table_value
{
    uint8_t data[8];
    uint16_t length; ///< more than a request takes: the value goes as text, in segments

    bool fits_into_request() const { return length <= request_data_size; }
};

/// Returns a reader at the start of a table.
inline drive_parameter_reader reader_of(const void* text, uint32_t length)
{
    drive_parameter_reader reader{};
    reader.text = static_cast<const char*>(text);
    reader.length = length;
    return reader;
}

class TableParameters
{
public:
    /// Only library callers may use the parameters of function blocks.
    TableParameters(const global_block& manager, const drive_node& node, drive_parameter_reader& reader,
                    bool library_caller)
        : manager_(manager), node_(node), reader_(reader), library_caller_(library_caller)
    {}

    table_reading next(nc_err_rec& error);
    /// Converts the current parameter's value for the drive. Returns true when that is impossible.
    Failed convert(table_value& value, nc_err_rec& error) const;

    uint16_t par_id() const { return reader_.par_id; }
    const char* value() const { return reader_.value; }
    /// Returns the value as it stands in the table.
    const char* value_start() const;
    const char* value_end() const { return reader_.value_end; }
    /// Returns all parameters of the table so far.
    uint32_t count() const { return reader_.count; }

private:
    const global_block& manager_;
    const drive_node& node_;
    drive_parameter_reader& reader_;
    const bool library_caller_;
};

} // namespace nc_manager
