/*
 * Formats a message, puts the current task's name in front and appends it to one list shared by
 * the whole process.
 */
#include "complaints.h"

#include "scheduler.h"

#include <cstdarg>
#include <cstdio>

namespace platform
{

std::vector<std::string>& complaints()
{
    static std::vector<std::string> list;
    return list;
}

void complain(const char* format, ...)
{
    char text[512];
    va_list arguments;
    va_start(arguments, format);
    // Longer messages are cut to 511 characters.
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    complaints().push_back(std::string(current_task_name()) + ": " + text);
}

} // namespace platform
