/// The two clocks of the manager, in microseconds. They have different bases: never compare one with the other.
#pragma once

#include "core/state/manager_records.h"

#include <cstdint>

namespace nc_manager
{

/// Returns the time for a cycle: the I/O system's µs clock, or the kernel's counter when there is none.
inline uint32_t cycleTime(const HxFunct& functions)
{
    return functions.siosGetTimeUsec ? functions.siosGetTimeUsec() : RtkReadUsecCounter();
}

/// Returns the time for an entry of the network trace: the I/O system's time stamp, or the kernel's counter.
inline uint32_t traceTime(const HxFunct& functions)
{
    return functions.siosGetTimeStamp ? functions.siosGetTimeStamp() : RtkReadUsecCounter();
}

} // namespace nc_manager
