/*
 * Turns a point in time into text by walking a format with % directives and writing into the
 * caller's buffer until that is full. print and printWildcards share one path: print_ sets up the
 * output, printFormat_ splits the format and calls itself for composed directives, and printField_
 * writes a single field. Calendar fields come from getDT_, which converts the seconds when first
 * needed and keeps the result until showUtc_ is called.
 */
#include "json/time_printer.h"

#include <cstdlib>
#include <cstring>

namespace vorta
{
namespace
{

/// Directives that stand for others.
const char* composition(char directive)
{
    switch (directive) {
    case 'D': return "%m/%d/%y";
    case 'F': return "%Y-%m-%d";
    case 'R': return "%H:%M";
    case 'T': return "%H:%M:%S";
    case 'c': return "%Y-%m-%d %H:%M:%S.%L";
    default: return nullptr;
    }
}

} // namespace

TimePrinter::TimePrinter(unsigned long seconds, short milliseconds, short offsetMinutes)
    : seconds_(seconds), offset_(offsetMinutes)
{
    // A negative part borrows a second: -200 ms becomes 800 ms of the second before.
    int rest = milliseconds % 1000;
    if (rest < 0) {
        rest += 1000;
        --seconds_;
    }
    milliseconds_ = static_cast<unsigned short>(rest);
}

TimePrinter::TimePrinter(const DTStructure& time)
    : seconds_(DTStructure_TO_DT(&time)), milliseconds_(time.millisecond), timeValid_(true), time_(time)
{}

const DTStructure& TimePrinter::getDT_()
{
    if (!timeValid_)
        DT_TO_DTStructure(shownSeconds_(), &time_);
    timeValid_ = true;
    return time_;
}

void TimePrinter::showUtc_(bool utc)
{
    utc_ = utc;
    timeValid_ = false;
}

int TimePrinter::print(const char* format, char* out, unsigned size)
{
    return print_(format, out, size, false);
}

int TimePrinter::printWildcards(const char* format, char* out, unsigned size)
{
    return print_(format, out, size, true);
}

int TimePrinter::print_(const char* format, char* out, unsigned size, bool masked)
{
    // A %u in the previous call may have left UTC on, and each call starts in local time again.
    // Testing first keeps a valid time_.
    if (utc_)
        showUtc_(false);
    // One character is held back for the NUL, so size must be at least 1.
    Output output{out, out + size - 1};
    printFormat_(format, output, masked);
    *output.position = '\0';
    return static_cast<int>(output.position - out);
}

void TimePrinter::printFormat_(const char* format, Output& out, bool masked)
{
    for (; *format; ++format) {
        if (*format != '%') {
            out.put(*format);
            continue;
        }
        if (!*++format)
            return;
        // Masking starts here once the field is written. A character that is no directive moves
        // the start behind itself, so %% stays a %.
        char* field = out.position;
        if (const char* parts = composition(*format))
            printFormat_(parts, out, false);
        else if (!printField_(*format, out))
            field = out.position;
        for (; masked && field != out.position; ++field)
            if (!std::strchr("-:/. ", *field))
                *field = '?';
    }
}

/// Returns false when that is no directive; it is printed as it is.
bool TimePrinter::printField_(char directive, Output& out)
{
    const auto digits = [&out](unsigned value, unsigned highest) {
        for (; highest; highest /= 10)
            out.put(static_cast<char>('0' + value / highest % 10));
    };
    const auto shortNumber = [&](unsigned long value) {
        // The test divides, so highest never grows beyond value and can't overflow. For 0 it stays
        // 1, which prints one digit.
        unsigned long highest = 1;
        while (value / highest >= 10)
            highest *= 10;
        digits(value, highest);
    };
    const auto twoDigits = [&](unsigned value) { digits(value, 10); };

    switch (directive) {
    case 'C': twoDigits(getDT_().year / 100); break;
    case 'H': twoDigits(getDT_().hour); break;
    // Hour 0 gives 12, and hour 13 gives (13 + 11) % 12 + 1 = 1.
    case 'I': twoDigits((getDT_().hour + 11) % 12 + 1); break;
    case 'L': digits(milliseconds_, 100); break;
    case 'M': twoDigits(getDT_().minute); break;
    case 'S': twoDigits(getDT_().second); break;
    case 'Y': digits(getDT_().year, 1000); break;
    case 'd': twoDigits(getDT_().day); break;
    case 'e': shortNumber(getDT_().day); break;
    case 'k': shortNumber(getDT_().hour); break;
    case 'm': twoDigits(getDT_().month); break;
    case 's': shortNumber(shownSeconds_()); break;
    case 'u': showUtc_(true); break;
    case 'y': twoDigits(getDT_().year % 100); break;
    case 'z': {
        // The sign is printed apart: -90 becomes 90 and prints as -01:30.
        const unsigned minutes = static_cast<unsigned>(std::abs(offset_));
        out.put(offset_ < 0 ? '-' : '+');
        twoDigits(minutes / 60);
        out.put(':');
        twoDigits(minutes % 60);
        break;
    }
    default: out.put(directive); return false;
    }
    return true;
}

} // namespace vorta
