/// Ends the process when a task runs for long without a call of the platform, and names the task: so a loop that never
/// waits shows as a message instead of a hang. PLATFORM_WATCHDOG=off in the environment keeps it out of a debugger's way.
#pragma once

namespace platform
{

void start_watchdog();
void stop_watchdog();
/// Called whenever virtual time moves on. It keeps the watchdog's signal away from a controller that works: under the x86
/// emulator a signal can destroy the float that a function is just returning.
void postpone_watchdog();

} // namespace platform
