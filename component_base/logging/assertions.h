/// Reports broken assumptions straight into the controller's log, past the module's own logging, which may be what is
/// broken. The `fail` functions then stop the module for good.
#pragma once

namespace vorta
{

class Assert
{
public:
    static void fail(const char* expression, const char* file, unsigned long line);
    static void log(const char* expression, const char* file, unsigned long line);

    // Idle is what doesn't run in a cyclic task.
    static void failIfNotIdleContext(const char* file, unsigned long line);
    static void logIfNotIdleContext(const char* file, unsigned long line);
    static void failIfNotCyclicContext(const char* file, unsigned long line);
};

} // namespace vorta
