/// What the logbook says when the POWERLINK driver is too old for a question.
#pragma once

#include "core/state/logbook_entries.h"

namespace nc_manager
{

inline void log_old_driver(const char* missing, const char* subject, uint32_t info)
{
    log_information("Upgrade library if required");
    log_information(missing);
    log_information(subject, info);
}

} // namespace nc_manager
