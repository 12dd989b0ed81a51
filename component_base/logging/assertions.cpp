/*
 * Turns a broken assumption into a text of the form file:line:expression and writes it to the
 * system event log. The `fail` functions then raise a fatal error and abort, while the `log`
 * functions return to the caller. The context checks only choose the text and hand over to `fail`
 * or `log`.
 */
#include "logging/assertions.h"

#include "event_log.h"
#include "logbook.h"
#include "task_classes.h"
#include "text/text_functions.h"

#include <cstdlib>

namespace vorta
{
namespace
{

constexpr int32_t assertion_event = static_cast<int32_t>(0x80900415);
constexpr uint32_t assertion_failed = 9130;

constexpr char not_idle[] = "Expected call from idle context but was from cyclic context";
constexpr char not_cyclic[] = "Expected call from cyclic context but was from idle context";

using Report = llvm::SmallString<256>;

/// Returns false when there is nothing to report.
bool writeReport(const char* what, const char* file, unsigned long line, Report& report)
{
    if (!what || !file)
        return false;
    report += file;
    report += ":";
    appendNumber(report, static_cast<int>(line), 10);
    report += ":";
    report += what;
    // The size counts the NUL as well, which `c_str()` puts behind the text.
    eventLogWrite(eventLogIdToHandle(platform::system_event_log), assertion_event, 0, 0,
                  platform::event_data::text, report.size() + 1, report.c_str(), "VtBase", nullptr);
    return true;
}

} // namespace

void Assert::fail(const char* expression, const char* file, unsigned long line)
{
    Report report;
    // The event is written first, because nothing can be written after the abort. Without an
    // expression or a file there is no report, and the call returns.
    if (writeReport(expression, file, line, report)) {
        ERRxfatal(assertion_failed, 0, report.c_str());
        std::abort();
    }
}

void Assert::log(const char* expression, const char* file, unsigned long line)
{
    Report report;
    writeReport(expression, file, line, report);
}

void Assert::failIfNotIdleContext(const char* file, unsigned long line)
{
    if (TcIsCyclicContext(0))
        fail(not_idle, file, line);
}

void Assert::logIfNotIdleContext(const char* file, unsigned long line)
{
    if (TcIsCyclicContext(0))
        log(not_idle, file, line);
}

void Assert::failIfNotCyclicContext(const char* file, unsigned long line)
{
    if (!TcIsCyclicContext(0))
        fail(not_cyclic, file, line);
}

} // namespace vorta
