/// Working off the parameter lists of user programs and of the motion library.
#pragma once

#include "core/commands/command_step.h"

struct McObjParArray;

namespace nc_manager
{

/// Returns false when the list cannot be used, with the reason in `error`.
bool par_list_input_ok(const McObjParArray* header, uint8_t& entry_size, nc_err_rec& error);

/// One call writes or reads at most one entry of the list in the channel record.
progress par_list_init_execute(drive_node& node, nc_object& object);
progress par_list_read_execute(drive_node& node, nc_object& object);

} // namespace nc_manager
