/// Ends the process when a task runs for long without a call of the platform, and names the task: so a loop that never
/// waits shows as a message instead of a hang. Only processor time counts, so neither a busy host nor a debugger that has
/// stopped the program looks like one.
#pragma once

#include <chrono>

namespace platform
{

void start_watchdog(std::chrono::milliseconds longest_run = std::chrono::seconds(20));
void stop_watchdog();
/// Called whenever virtual time moves on. It keeps the watchdog's signal away from a controller that works: under the x86
/// emulator a signal can destroy the float that a function is just returning.
void postpone_watchdog();

} // namespace platform
