/// Exceptions with the status word of what went wrong.
#pragma once

#include <stdexcept>

namespace KQ
{

class Exception : public std::runtime_error
{
public:
    Exception(long code, const char* text) : std::runtime_error(text), code_(code) {}
    long code() const { return code_; }

private:
    long code_;
};

class ArgumentException final : public Exception
{
public:
    ArgumentException(long code, const char* text)
        : Exception(code, text && *text ? text : "<KQ::ArgumentError>")
    {}
    [[noreturn]] static void Throw(long code, const char* text) { throw ArgumentException(code, text); }
};

class RuntimeException final : public Exception
{
public:
    RuntimeException(long code, const char* text)
        : Exception(code, text && *text ? text : "<KQ::RuntimeError>")
    {}
    [[noreturn]] static void Throw(long code, const char* text) { throw RuntimeException(code, text); }
};

// These throw with a text of at most 199 characters.
[[noreturn]] void ThrowArgumentException(long code, const char* format, ...)
    __attribute__((format(printf, 2, 3)));
[[noreturn]] void ThrowRuntimeException(long code, const char* format, ...)
    __attribute__((format(printf, 2, 3)));

} // namespace KQ
