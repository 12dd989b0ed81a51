/// Clocks, calendar conversions and packed module names. There are two time bases on purpose: the microsecond counter
/// of the kernel, which wraps, and the clocks of the I/O system, which also stamp data points and network time.
#pragma once

#include <cstddef>

#include "status_numbers.h"

/// A moment of the calendar.
struct CalendarTime
{
    uint16_t year;
    uint8_t month;   ///< 1 to 12
    uint8_t day;     ///< 1 to 31
    uint8_t weekday; ///< Sunday = 0 in conversions, 7 from the real-time clock
    uint8_t hour;
    uint8_t minute;
    uint8_t second;
    uint16_t millisecond;
    uint16_t microsecond;
};
static_assert(sizeof(CalendarTime) == 12 && offsetof(CalendarTime, millisecond) == 8);

using DTStructure = CalendarTime;
using CRealtime = CalendarTime;

extern "C" {

/// Returns a counter of microseconds. It wraps, so waits are unsigned differences.
uint32_t RtkReadUsecCounter(void);
Status RtkGetRealTimeClock(CalendarTime* now);
uint32_t clock_ms(void);
/// Returns local time minus UTC, in minutes.
int16_t GetTimeOffset(void);

// Clocks of the I/O system, found by name.
uint32_t siosGetTimeStamp(void);
uint32_t siosGetTimeUsec(void);
/// Returns the length of one system tick in microseconds, never 0.
uint32_t siosGetTickUsec(void);
/// Writes the seconds since 1970 and the nanoseconds.
Status siosClockGetTime(uint32_t secondsAndNanoseconds[2]);

/// These convert seconds since 1970 into a moment of the calendar, and back.
Status DT_TO_DTStructure(uint32_t seconds, CalendarTime* time);
uint32_t DTStructure_TO_DT(const CalendarTime* time);

/// These pack a module name of up to ten characters into eight bytes, and unpack it.
Status conv_asc2kqstr(const char* name, uint8_t packed[8]);
Status conv_kqstr2asc(const uint8_t packed[8], char name[12]);

/// Returns a value of the system configuration, or -1 for an unknown path.
long HXRegDirectGetLong(const char* path);

} // extern "C"
