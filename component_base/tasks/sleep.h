/// Lets the other tasks run for a while. Never for a cyclic task.
#pragma once

#include "kernel.h"

namespace KQ::Core
{

inline void SleepUsecs(long microseconds) { RtkSleepTaskUsec(static_cast<uint32_t>(microseconds)); }

} // namespace KQ::Core
