/// The manager's heartbeat, once in every cycle of the NC task class: it moves the start-up on, works for every drive node
/// and then calls those who share the cycle: the motion library and the drive emulation. Nothing in it waits.
#pragma once

namespace nc_manager
{

void nc_appl_task_TK_begin_funct(void* manager);
void nc_appl_task_TK_begin(void* manager);

} // namespace nc_manager
