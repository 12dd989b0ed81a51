/// Reading the hardware information of all drives once more, for the network trace only.
#pragma once

#include "core/state/manager_records.h"

namespace nc_manager
{

void rzt_read_drive_hw_info_all_ncmod(global_block& manager);

} // namespace nc_manager
