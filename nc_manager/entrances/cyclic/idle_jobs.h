/// The idle task takes the messages that `postIdleMessage` has queued and runs their jobs one after the other.
#pragma once

namespace nc_manager
{

/// Body of the idle task.
void nc_man(void* manager);

} // namespace nc_manager
