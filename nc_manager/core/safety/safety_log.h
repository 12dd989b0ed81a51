/// Messages of the safety controller stand in a log of their own; those that concern an axis become errors of that axis.
#pragma once

#include "core/state/manager_records.h"

namespace nc_manager
{

/// Binds the controller's log, once in the start.
void init_Custos_LogErr_To_AxStruct(global_block& manager);

/// Reads what is new in the log; idle task.
void read_safety_logger(global_block& manager);

} // namespace nc_manager
