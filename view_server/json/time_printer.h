/// Prints a date and time as a format says, in the manner of strftime. No memory is allocated.
#pragma once

#include "clock_and_text.h"

namespace vorta
{

/// Directives:
///   %Y %y %C     year with four digits, its last two, its first two
///   %m %d %e     month, day, day without a leading zero
///   %H %k %I     hour, without a leading zero, of 12
///   %M %S %L     minute, second, millisecond
///   %F %D %R %T  YYYY-MM-DD, MM/DD/YY, HH:MM, HH:MM:SS
///   %c           %F %T.%L
///   %s           seconds since 1970
///   %z           offset to UTC: +01:00
///   %u           prints nothing; what follows is UTC
class TimePrinter
{
public:
    explicit TimePrinter(unsigned long seconds) : seconds_(seconds) {}
    /// Seconds since 1970 in UTC. The time that is printed is so many minutes ahead.
    TimePrinter(unsigned long seconds, short milliseconds, short offsetMinutes);
    explicit TimePrinter(const DTStructure& time);

    /// At most `size` - 1 characters, then a NUL. Returns the number of characters.
    int print(const char* format, char* out, unsigned size);
    /// With '?' for each character of a field that is no separator.
    int printWildcards(const char* format, char* out, unsigned size);

    const DTStructure& getDT_();

private:
    /// Where the next character goes, and where there is room for the NUL only.
    struct Output
    {
        char* position;
        char* const end;
        void put(char character)
        {
            if (position != end)
                *position++ = character;
        }
    };
    int print_(const char* format, char* out, unsigned size, bool masked);
    void printFormat_(const char* format, Output& out, bool masked);
    bool printField_(char directive, Output& out);
    unsigned long shownSeconds_() const { return utc_ ? seconds_ : seconds_ + 60ul * offset_; }
    void showUtc_(bool utc);

    unsigned long seconds_;
    unsigned short milliseconds_ = 0;
    short offset_ = 0;
    bool utc_ = false;
    bool timeValid_ = false;
    DTStructure time_ = {};
};

} // namespace vorta
