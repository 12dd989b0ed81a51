/// Modules with the error texts and parameter names of another language.
#pragma once

#include "core/state/manager_records.h"
#include "failed.h"

#include <cstdint>

namespace nc_manager
{

/// Enters every text module into the chain of text elements. A module that doesn't fit stays there with its error.
/// Returns true when it is out of memory.
Failed read_nc_etx(global_block& manager);

} // namespace nc_manager
