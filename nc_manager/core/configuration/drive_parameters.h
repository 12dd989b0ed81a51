/// Parameters for single drive channels that stand in the configuration module.
#pragma once

#include "core/state/manager_records.h"
#include "error_records.h"
#include "failed.h"

#include <cstdint>

namespace nc_manager
{

/// Remembers for each channel where its list stands. Returns true after an error, which is then the manager's init
/// error.
Failed read_p_cfg_drx_par(global_block& manager);

/// Returns whether the parameter at `entry`, with its data, lies inside the section and isn't longer than `maximum`.
bool drx_par_desc_valid(const uint8_t* entry, const uint8_t* section_end, uint16_t maximum,
                        nc_err_rec& error);

} // namespace nc_manager
