#include "tasks/exceptions.h"

#include <cstdarg>
#include <cstdio>

namespace KQ
{
namespace
{

template <class Exception>
[[noreturn]] void throwWith(long code, const char* format, va_list arguments)
{
    char text[200];
    std::vsnprintf(text, sizeof text, format, arguments);
    Exception::Throw(code, text);
}

} // namespace

void ThrowArgumentException(long code, const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    throwWith<ArgumentException>(code, format, arguments);
}

void ThrowRuntimeException(long code, const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    throwWith<RuntimeException>(code, format, arguments);
}

} // namespace KQ
