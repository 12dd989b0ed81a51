/*
 * Formats messages and writes them to the controller's logbook; both variants end in
 * ReportSysEvent(), which returns the kernel's answer as a status.
 */
#include "tasks/system_logbook.h"

#include "logbook.h"

#include <cstdio>

namespace KQ::Core
{

long ReportSysEvent(unsigned severity, unsigned code, const char* text, long argument)
{
    // Only the low 16 bits of the code are passed on.
    return kernelStatus(ER_write_string(static_cast<uint16_t>(code), static_cast<uint32_t>(argument),
                                        static_cast<uint8_t>(severity), 0, text));
}

long SysLogbook::logmsgf(Type type, unsigned short code, const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    const long status = vlogmsgf(type, code, format, arguments);
    va_end(arguments);
    return status;
}

long SysLogbook::vlogmsgf(Type type, unsigned short code, const char* format, va_list arguments)
{
    // Longer texts are cut; without a format the entry is empty.
    char text[200] = "";
    if (format)
        std::vsnprintf(text, sizeof text, format, arguments);
    return ReportSysEvent(static_cast<unsigned>(type), code, text, 0);
}

} // namespace KQ::Core
