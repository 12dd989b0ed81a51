#include "network/hardware/hardware_request.h"

namespace nc_manager
{

void rzt_read_drive_hw_info_all_ncmod(global_block&) {}

} // namespace nc_manager
