/// Seconds and nanoseconds since 1970 from the controller's calendar clock.
#pragma once

#include "runtime/runtime_queries.h"

namespace vorta
{

/// Days of a common year before each month.
inline constexpr unsigned long DAYS_BEFORE_MONTH[12] = {0,   31,  59,  90,  120, 151,
                                                        181, 212, 243, 273, 304, 334};

class SysTime
{
public:
    static unsigned long msCount();
    static void realToSysTime(const KQ::Core::CRealtime& time, unsigned long& seconds, long& nanoseconds);
    /// Gives the time of the moment when `msCount` was `msStamp`; `time` is what the clock shows now.
    static void realToCorrectedSysTime(const KQ::Core::CRealtime& time, long msStamp, unsigned long& seconds,
                                       long& nanoseconds);
};

} // namespace vorta
