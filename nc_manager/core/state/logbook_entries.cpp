/*
 * Formats a printf-style text into a fixed buffer of 160 bytes; `vsnprintf` cuts longer text to
 * 159 characters and still terminates it.
 */
#include "core/state/logbook_entries.h"

#include <cstdarg>
#include <cstdio>

namespace nc_manager
{

log_text::log_text(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
}

} // namespace nc_manager
