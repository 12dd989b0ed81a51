/// The time of a cycle as the POWERLINK driver knows it: a data point that the driver refreshes before each cycle.
#pragma once

#include "core/state/manager_records.h"

#include <cstdint>

namespace nc_manager
{

inline constexpr const char* system_time_name = "%ID.SYSTIME";

/// Binds the word to the time of the task class. Returns the driver's status.
Status create_system_time(const global_block& manager, uint32_t& word, uint8_t task_class);

/// Creates the data point of the NC task class, unless the controller has none.
void nwc_init_global_timing_conditions(global_block& manager);

} // namespace nc_manager
