/// The instance of the drive emulation that doesn't run in the NC task class. It shares the manager's function of its own
/// task class with the motion library: its time and couplings come first, the library's cyclic data next, the drives last.
#pragma once

#include "core/state/manager_records.h"

#include <cstdint>

namespace nc_manager
{

/// What `extra_PXC_task_TK_begin_funct` is to do.
inline constexpr uint8_t extra_emulation_time = 1;
inline constexpr uint8_t extra_emulation_drives = 2;

/// Prepares the task class. An error stays in the record and keeps the drives of the instance out.
void extra_PXC_task_install(global_block& manager);

void extra_PXC_task_TK_begin_funct(nc_extra_pxc_task& task, uint8_t parts);

} // namespace nc_manager
