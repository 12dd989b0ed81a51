// What the C library calls in a component module when it ends and when an assertion fails.

#include "life_cycle/exit_handlers.h"
#include "logging/assertions.h"

extern "C" {

int atexit(void (*handler)(void)) { return vorta_atexit(handler); }

void __assert(const char* file, int line, const char* expression)
{
    vorta::Assert::fail(expression, file, line);
}

void __assert_func(const char* file, int line, const char*, const char* expression)
{
    vorta::Assert::fail(expression, file, line);
}

/// The name that the C library of development machines calls.
[[noreturn]] void __assert_fail(const char* expression, const char* file, unsigned line, const char*)
{
    vorta::Assert::fail(expression, file, line);
    __builtin_trap();
}

} // extern "C"
