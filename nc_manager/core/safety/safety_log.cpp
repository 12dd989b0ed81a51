#include "core/safety/safety_log.h"

namespace nc_manager
{

void init_Custos_LogErr_To_AxStruct(global_block&) {}

void read_safety_logger(global_block&) {}

} // namespace nc_manager
