/*
 * Three functions with empty bodies: calling them leaves the global block unchanged.
 */
#include "core/test_link/test_link.h"

namespace nc_manager
{

void nclink_init(global_block&) {}

void nclink_cmd_tst(global_block&) {}

void nclink_cmd_exe(global_block&) {}

} // namespace nc_manager
