/// Ends whatever a node's objects are doing when its drive is lost or started again. A command may just be in preparation by
/// a task that holds its lock: it is dropped as soon as it has been queued.
#pragma once

#include "core/state/manager_records.h"

namespace nc_manager
{

void ResetCommandNcMod(global_block& manager, drive_node& node);

/// Drops the node's commands, tells their owners, and sets a net phase in which its objects take no new ones.
void take_out_of_operation(global_block& manager, drive_node& node, uint8_t phase);

/// Returns true while a command is still busy.
bool TestCommandNcMod(global_block& manager, drive_node& node);

/// Once none is busy any more: empties the queues, and no axis counts as moving by a command.
void forget_commands(global_block& manager, drive_node& node);

/// These reset and test one command, with its lock, flags and step; module objects count other steps.
void ResetCommand(uint8_t lock, uint8_t& flags, uint8_t& step);
void ResetCommandModObj(uint8_t lock, uint8_t& flags);
bool TestCommand(uint8_t& flags, uint8_t& step);
bool TestCommandModObj(uint8_t& flags, uint8_t& step);

/// Notes that the parameters of the object are no longer in the drive.
void DeleteInitStatusAxObj(nc_object& object);
void NetworkInit_ResetUserStatusNcMod(drive_node& node);

/// The drive's operating system has been started: its virtual axes are no longer homed. Of the real ones the status word tells.
void note_restart(drive_node& node);

} // namespace nc_manager
