/// Web diagnostics: the controller's web pages ask for objects, errors and traces, and get XML.
#pragma once

#include "core/state/manager_records.h"

#include <cstdint>

namespace nc_manager
{

/// Prepares the entry, which installs its task when it is first called.
void HvcMotionInit(global_block& manager);

/// Entry for the platform.
uint32_t HvcMotionAction_Frame(uint32_t object, uint32_t action, void* record);

} // namespace nc_manager
