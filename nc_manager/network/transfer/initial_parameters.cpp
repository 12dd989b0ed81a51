#include "network/transfer/initial_parameters.h"

namespace nc_manager
{

void DrxParInit_transfer_par_AllNcMod(global_block& manager)
{
    for (drive_node& node : nodes(manager))
        DrxParInit_transfer_par_NcMod(manager, node);
}

void DrxParInit_transfer_par_NcMod(global_block&, drive_node&) {}

} // namespace nc_manager
