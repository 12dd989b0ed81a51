/// Every error can be told in words: the text of its number, its parameter and its additional information.
#pragma once

#include "core/state/manager_records.h"

#include <cstdint>

namespace nc_manager
{

/// Composes the lines of a request.
void message_text(global_block& manager, nc_msg_text_req& request);

/// Service for clients: `mode` 0 composes at once, 1 in the idle task.
void message_text_export(MC_NC_LIST* manager, nc_msg_text_req* request, uint16_t mode);

} // namespace nc_manager
