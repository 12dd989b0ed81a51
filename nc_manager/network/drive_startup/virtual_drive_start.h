/// Start of the modules that run emulated and simulated drives, once, in the first start of the controller.
#pragma once

#include "core/state/manager_records.h"

namespace nc_manager
{

/// An error of a module is handed to exactly the drives that it runs.
void start_virtual_drives(global_block& manager);

} // namespace nc_manager
