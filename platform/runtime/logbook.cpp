/*
 * Writes log entries into the logbook held by stores() and turns them into text. ER_write_string,
 * ERRxwarning and ERRxfatal meet in Logbook::enter, which stamps each entry with run time and
 * current task, makes room when the ring is full and then tells the watcher. Readers see the
 * entries from oldest to newest.
 */
#include "logbook.h"

#include <algorithm>

#include "runtime/platform_call.h"
#include "runtime/scheduler.h"
#include "runtime/stores.h"

namespace platform
{
namespace
{

const char* severity_name(uint16_t severity)
{
    switch (severity) {
    case severity::error: return "error";
    case severity::warning: return "warning";
    case severity::information: return "information";
    default: return "unknown severity";
    }
}

} // namespace

std::string LogEntry::line() const
{
    return std::to_string(number) + " (" + std::to_string(info) + ") " + severity_name(severity) + ": " +
           text;
}

bool Logbook::has(uint32_t number) const
{
    return std::any_of(entries_.begin(), entries_.end(),
                       [&](const LogEntry& entry) { return entry.number == number; });
}

bool Logbook::has(uint32_t number, uint32_t info, const std::string& text) const
{
    return std::any_of(entries_.begin(), entries_.end(), [&](const LogEntry& entry) {
        return entry.number == number && entry.info == info && entry.text == text;
    });
}

std::string Logbook::text() const
{
    std::string all;
    for (const LogEntry& entry : entries_)
        all += entry.line() + '\n';
    return all;
}

void Logbook::enter(uint32_t number, uint32_t info, uint16_t severity, const char* text)
{
    // Erasing the front keeps the vector in order of time: with 1000 entries held, the next one
    // pushes out the first and the size stays 1000.
    if (entries_.size() == capacity)
        entries_.erase(entries_.begin());
    entries_.push_back(
        {run_time_usec(), current_task_name(), number, info, severity, text != nullptr ? text : ""});
    // The watcher gets a reference into entries_, which a later enter or clear can invalidate, so
    // it has to copy what it wants to keep.
    if (watcher_)
        watcher_(entries_.back());
}

} // namespace platform

using namespace platform;

Status ER_write_string(uint16_t number, uint32_t info, uint16_t severity, uint32_t, const char* text)
{
    PLATFORM_CALL(ER_write_string);
    stores().logbook.enter(number, info, severity, text);
    return status::done;
}

Status ERRxwarning(uint32_t number, int32_t status, const char* text)
{
    PLATFORM_CALL(ERRxwarning);
    // A negative status shows as a large number in the entry: -1 is logged as 4294967295.
    stores().logbook.enter(number, static_cast<uint32_t>(status), severity::warning, text);
    return status::done;
}

void ERRxfatal(uint32_t number, uint32_t, const char* text)
{
    PLATFORM_CALL_ELSE(ERRxfatal, end_run("steered to fail"));
    // Entered before end_run, so that the logbook and its watcher have the error when the run
    // ends.
    stores().logbook.enter(number, 0, severity::error, text);
    end_run(text != nullptr ? text : "fatal error " + std::to_string(number));
}

Status UserLogEvent(uint32_t, uint32_t, uint32_t, uint32_t)
{
    PLATFORM_CALL(UserLogEvent);
    return status::done;
}
