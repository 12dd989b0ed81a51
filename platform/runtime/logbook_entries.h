/// The logbook behind logbook.h, as tests and the program on the developer's screen read it.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

namespace platform
{

struct LogEntry
{
    uint64_t time; ///< µs of the run
    std::string task;
    uint32_t number;
    uint32_t info;
    uint16_t severity;
    std::string text;

    /// "10561 (1) information: DRX40MAN ..."
    std::string line() const;
};

class Logbook
{
public:
    /// The logbook is a ring: the oldest entry gives way to a new one.
    static constexpr size_t capacity = 1000;

    const std::vector<LogEntry>& entries() const { return entries_; }
    bool has(uint32_t number) const;
    bool has(uint32_t number, uint32_t info, const std::string& text) const;
    /// Returns all entries, one a line; for messages of tests.
    std::string text() const;
    void clear() { entries_.clear(); }

    /// Called with each new entry; must not call the platform.
    void watch(std::function<void(const LogEntry&)> watcher) { watcher_ = std::move(watcher); }

    void enter(uint32_t number, uint32_t info, uint16_t severity, const char* text);

private:
    std::vector<LogEntry> entries_;
    std::function<void(const LogEntry&)> watcher_;
};

} // namespace platform
