/// Parameter lists can stream to a drive at the rate of the network instead of one entry in each NC cycle: several requests are
/// on their way then, and the answers are matched by their sequence numbers. A task class runs it, or a task of its own that
/// the I/O system wakes. Controllers whose I/O system doesn't offer this run all lists over the cyclic slots.
#pragma once

#include "core/state/manager_records.h"
#include "failed.h"

#include <cstdint>

namespace nc_manager
{

/// Lets the list that stands in the channel's `user_list` stream, except for its last `trailing` entries. Returns false
/// when it has to go the usual way.
bool begin_stream(global_block& manager, drive_node& node, nc_object& object, uint16_t trailing);

/// These serve, once in each network cycle, the nodes that this task class serves (0 = the task on the I/O system), one
/// of them, one of its channels.
void NcNetCyc_Global_Funct(global_block& manager, uint8_t task_class);
void NcNetCyc_NcMod_Funct(drive_node& node);
void NcNetCyc_NcChannel_Funct(drive_node& node, uint8_t channel);

/// Looks for the functions of the I/O system. Returns true when it is not available.
Failed NcNetCyc_SIOS_GetHxFunct(global_block& manager);

/// Installs the task on the I/O system. Returns true when it fails, with an entry in the logbook.
Failed NcNetCyc_SIOS_TaskInstall(global_block& manager);

/// Installs the task that sends cam data beside everything else. Returns true when it fails, with an entry in the logbook.
Failed CamTransfer_TaskInstall(global_block& manager);

} // namespace nc_manager
