/// Cyclic data that a user program exchanges with a drive channel by itself, beside the motion library.
#pragma once

#include "core/state/manager_records.h"

#include <cstdint>

namespace nc_manager
{

bool is_cyclic_data_type(uint16_t type);

/// Creates the data of a channel, or attaches to them, and hands out their memory. `request` packs the channel, the
/// task class and the length. Returns an allocation status.
uint16_t allocate_cyclic_data(drive_node& node, uint16_t type, uint16_t request, void** out);

} // namespace nc_manager
