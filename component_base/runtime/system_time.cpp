#include "runtime/system_time.h"

namespace vorta
{
namespace
{

constexpr unsigned long first_year = 1970;
constexpr long nanoseconds_per_second = 1'000'000'000;

/// Right for all years that the controller will see (1901 to 2099).
constexpr bool isLeapYear(unsigned long year) { return year % 4 == 0; }

} // namespace

unsigned long SysTime::msCount() { return clock_ms(); }

void SysTime::realToSysTime(const KQ::Core::CRealtime& time, unsigned long& seconds, long& nanoseconds)
{
    unsigned long days = DAYS_BEFORE_MONTH[time.month - 1] + time.day - 1;
    if (time.month > 2 && isLeapYear(time.year))
        ++days;
    for (unsigned long year = first_year; year < time.year; ++year)
        days += isLeapYear(year) ? 366 : 365;
    seconds = days * 86400 + time.hour * 3600 + time.minute * 60 + time.second;
    nanoseconds = time.millisecond * 1'000'000 + time.microsecond * 1'000;
}

void SysTime::realToCorrectedSysTime(const KQ::Core::CRealtime& time, long msStamp, unsigned long& seconds,
                                     long& nanoseconds)
{
    realToSysTime(time, seconds, nanoseconds);
    const long elapsed = static_cast<long>(msCount()) - msStamp;
    seconds -= elapsed / 1000;
    nanoseconds -= elapsed % 1000 * 1'000'000;
    if (nanoseconds < 0) {
        nanoseconds += nanoseconds_per_second;
        --seconds;
    }
}

} // namespace vorta
