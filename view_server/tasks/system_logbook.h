/// Entries in the controller's logbook, for what the module's own log can't tell.
#pragma once

#include <cstdarg>

namespace KQ::Core
{

/// A kernel error as a status word; 0 stays 0.
constexpr long kernelStatus(unsigned error)
{
    return error ? static_cast<long>(0xD0000000 | (error & 0xFFFF)) : 0;
}

long ReportSysEvent(unsigned severity, unsigned code, const char* text, long argument);

class SysLogbook
{
public:
    enum class Type : unsigned
    {
        error = 1,
        warning = 2,
    };

    // With a text of at most 199 characters.
    static long logmsgf(Type type, unsigned short code, const char* format, ...)
        __attribute__((format(printf, 3, 4)));
    static long vlogmsgf(Type type, unsigned short code, const char* format, va_list arguments);
};

} // namespace KQ::Core
