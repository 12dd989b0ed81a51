/// Data modules with blocks that a drive needs before it works, for example tables for its own programs.
#pragma once

#include "core/state/manager_records.h"
#include "error_records.h"
#include "failed.h"

namespace nc_manager
{

/// Sends the drive its blocks, if some drive's operating system was started in this start-up. Idle task only. Returns
/// true when it fails.
Failed transfer_dbl_mod_dat(global_block& manager, drive_node& node, nc_err_rec& error);

} // namespace nc_manager
