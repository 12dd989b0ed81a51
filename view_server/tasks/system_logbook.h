/// Entries in the controller's logbook, for what the module's own log can't tell.
#pragma once

#include "tasks/kernel_status.h"

#include <cstdarg>

namespace KQ::Core
{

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
