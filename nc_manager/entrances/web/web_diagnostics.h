/// Web diagnostics: the controller's web pages ask for objects, errors and traces, and get XML. The platform has one entry
/// for all requests; they are served one after the other by a task of their own.
#pragma once

#include "core/state/manager_records.h"
#include "web_request.h"

#include <cstdint>

namespace nc_manager
{

/// Prepares the entry, which installs its task when it is first called.
void HvcMotionInit(global_block& manager);

/// The entry for the platform. It returns 0 when the record gets an answer, now or later.
uint32_t HvcMotionAction_Frame(uint32_t object, uint32_t action, web_request* request);

} // namespace nc_manager
