/// The controller's user log, for measuring who needs how much of a cycle. Without the log nothing happens.
#pragma once

#include "core/state/manager_records.h"

#include <cstdint>

namespace nc_manager
{

inline void log_user_event(const global_block& manager, uint32_t event)
{
    if (manager.functions.UserLogEvent)
        manager.functions.UserLogEvent(1, event, 0, 0);
}

} // namespace nc_manager
