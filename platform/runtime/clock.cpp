// Clocks and calendar. The calendar is proleptic and knows neither time zones nor leap seconds.

#include "clock.h"

#include "platform_call.h"
#include "scheduler.h"

using namespace platform;

namespace
{

// A controller may have been on for months: every clock wraps in the first seconds of a run, each at another moment.
constexpr uint32_t counter_start = 0u - 1'000'000u;
// In milliseconds, unlike the start above: `clock_ms` reaches 0 when the run time is 2,000,000 µs,
// one second after `RtkReadUsecCounter` has done so.
constexpr uint32_t clock_ms_start = 0u - 2'000u;
constexpr uint32_t seconds_a_day = 86'400;
constexpr uint64_t second = 1'000'000; ///< µs

uint64_t calendar_start = 0; ///< µs since 1970 at run time 0
int16_t time_offset = 0;     ///< minutes

/// Days from 1970-01-01 to a date. Years begin in March here, so that the leap day is the last of its year.
int64_t days_of(int64_t year, int64_t month, int64_t day)
{
    // January and February belong to the year before: 2024-02-29 is counted in year 2023.
    year -= month <= 2;
    // Division truncates towards zero, so negative years are shifted first to round down: year -1
    // gives era -1 and year 399 of it.
    const int64_t era = (year >= 0 ? year : year - 399) / 400;
    const int64_t year_of_era = year - era * 400;
    // With March as month 0, (153 * m + 2) / 5 is the number of days before month m: 0, 31, 61, 92
    // and so on.
    const int64_t day_of_year = (153 * (month + (month > 2 ? -3 : 9)) + 2) / 5 + day - 1;
    const int64_t day_of_era = year_of_era * 365 + year_of_era / 4 - year_of_era / 100 + day_of_year;
    // An era of 400 years has 146,097 days. 1970-01-01 is day 135,080 of era 4, and 4 * 146,097 +
    // 135,080 - 719,468 = 0.
    return era * 146'097 + day_of_era - 719'468;
}

// Undoes `days_of` with the same March years, then splits up the time of day. Weekday 0 is Sunday.
CalendarTime calendar_of(uint64_t usec)
{
    const uint64_t seconds = usec / second;
    const uint32_t days = uint32_t(seconds / seconds_a_day);
    const uint32_t of_day = uint32_t(seconds % seconds_a_day);

    const uint32_t shifted = days + 719'468; // since 0000-03-01
    const uint32_t era = shifted / 146'097;
    const uint32_t day_of_era = shifted % 146'097;
    // Leap days are taken out before dividing, else the last day of a leap year would fall into
    // the next: day 1460 gives 1459 / 365 = year 3, and its day 365 is February 29.
    const uint32_t year_of_era =
        (day_of_era - day_of_era / 1460 + day_of_era / 36'524 - day_of_era / 146'096) / 365;
    const uint32_t day_of_year = day_of_era - (365 * year_of_era + year_of_era / 4 - year_of_era / 100);
    // Inverse of the month formula in `days_of`: day 31 gives 157 / 153 = 1, which is April.
    const uint32_t shifted_month = (5 * day_of_year + 2) / 153;
    const uint32_t month = shifted_month < 10 ? shifted_month + 3 : shifted_month - 9;

    CalendarTime time{};
    time.year = uint16_t(era * 400 + year_of_era + (month <= 2));
    time.month = uint8_t(month);
    time.day = uint8_t(day_of_year - (153 * shifted_month + 2) / 5 + 1);
    time.weekday = uint8_t((days + 4) % 7); // 1970 began on a Thursday
    time.hour = uint8_t(of_day / 3600);
    time.minute = uint8_t(of_day / 60 % 60);
    time.second = uint8_t(of_day % 60);
    time.millisecond = uint16_t(usec % second / 1000);
    // Counts within the millisecond, not the second: 1,234,567 µs are 1 s, 234 ms and 567 µs.
    time.microsecond = uint16_t(usec % 1000);
    return time;
}

// Drops the fraction of a second. The sum is formed in 64 bits and then cut to 32, so it holds
// dates up to early 2106.
uint32_t seconds_of(const CalendarTime& time)
{
    return uint32_t(days_of(time.year, time.month, time.day) * seconds_a_day + time.hour * 3600 +
                    time.minute * 60 + time.second);
}

uint64_t io_clock() { return io_time_base + kernel.read_clock(); }

} // namespace

namespace platform
{

void set_calendar_start(const CalendarTime& start)
{
    calendar_start = seconds_of(start) * second + start.millisecond * 1000u + start.microsecond;
}

void set_time_offset(int16_t minutes) { time_offset = minutes; }

// Takes `now()` where the other clock functions take `read_clock()`, because this look must not
// move the clock.
CalendarTime calendar_now() { return calendar_of(calendar_start + kernel.now()); }

} // namespace platform

uint32_t RtkReadUsecCounter()
{
    PLATFORM_CALL(RtkReadUsecCounter);
    return uint32_t(counter_start + kernel.read_clock());
}

Status RtkGetRealTimeClock(CalendarTime* now)
{
    PLATFORM_CALL(RtkGetRealTimeClock);
    if (!now)
        return status::wrong_argument;
    *now = calendar_of(calendar_start + kernel.read_clock());
    // Sunday is 7 for callers of this function, while `calendar_now` and `DT_TO_DTStructure` leave
    // it at 0.
    if (now->weekday == 0)
        now->weekday = 7;
    return status::done;
}

uint32_t clock_ms()
{
    PLATFORM_CALL(clock_ms);
    // The 64-bit time is divided before it is cut to 32 bits, so the result runs through all
    // 32-bit values before it wraps.
    return uint32_t(clock_ms_start + kernel.read_clock() / 1000);
}

int16_t GetTimeOffset()
{
    PLATFORM_CALL(GetTimeOffset);
    return time_offset;
}

uint32_t siosGetTimeStamp()
{
    PLATFORM_CALL(siosGetTimeStamp);
    return uint32_t(io_clock());
}

uint32_t siosGetTimeUsec()
{
    PLATFORM_CALL(siosGetTimeUsec);
    return uint32_t(io_clock());
}

uint32_t siosGetTickUsec()
{
    PLATFORM_CALL(siosGetTickUsec);
    return system_tick;
}

Status siosClockGetTime(uint32_t secondsAndNanoseconds[2])
{
    PLATFORM_CALL(siosClockGetTime);
    const uint64_t usec = calendar_start + kernel.read_clock();
    secondsAndNanoseconds[0] = uint32_t(usec / second);
    // The remainder is below 1,000,000, so the nanoseconds stay below 1,000,000,000 and fit.
    secondsAndNanoseconds[1] = uint32_t(usec % second * 1000);
    return status::done;
}

Status DT_TO_DTStructure(uint32_t seconds, CalendarTime* time)
{
    PLATFORM_CALL(DT_TO_DTStructure);
    if (!time)
        return status::wrong_argument;
    *time = calendar_of(seconds * second);
    return status::done;
}

uint32_t DTStructure_TO_DT(const CalendarTime* time)
{
    PLATFORM_CALL(DTStructure_TO_DT);
    // Null gives 0, the same as 1970-01-01 00:00:00.
    return time ? seconds_of(*time) : 0;
}
