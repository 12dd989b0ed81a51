/// The error list of an axis, of the network or of a trace counts its records by kind. Most blocks only ask how many
/// there are.
#pragma once

#include "error_records.h"

namespace motion_library
{

/// Returns how many records wait to be acknowledged.
inline uint16_t pending_records(const nc_err_summary& summary)
{
    return summary.errors + summary.warnings + summary.fb_errors;
}

} // namespace motion_library
