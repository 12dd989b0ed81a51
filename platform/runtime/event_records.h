/// The event logs behind event_log.h: named lists of records with their attached values.
#pragma once

#include <cstdint>
#include <deque>
#include <string>
#include <vector>

namespace platform
{

struct EventRecord
{
    int32_t id; ///< from 1 on
    uint32_t event_id;
    uint32_t parent = 0; ///< id of the record that caused this one
    std::string entered_by = {};
    std::vector<std::string> values = {}; ///< attached, as text
    uint32_t error_number = 0;
    int32_t severity = 0;    ///< 3 = error
    std::string binary = {}; ///< the entry's text with its NUL, then its data
    uint32_t seconds = 0;
    uint32_t nanoseconds = 0;

    /// "C09003E9 by VtServer: -, 200"
    std::string line() const;
};

class EventLog
{
public:
    /// A log is a ring: the oldest record gives way to a new one.
    static constexpr size_t capacity = 1000;

    explicit EventLog(std::string name) : name_(std::move(name)) {}

    const std::string& name() const { return name_; }
    const std::vector<EventRecord>& records() const { return records_; }
    bool has(uint32_t event_id) const;
    std::string text() const;
    void clear() { records_.clear(); }

    /// Gives the record its id and time. Returns the id.
    int32_t enter(EventRecord record);

private:
    std::string name_;
    std::vector<EventRecord> records_;
    int32_t last_id_ = 0;
};

/// All logs of the controller. A log's handle is its position, from 1 on.
class EventLogs
{
public:
    EventLogs();

    /// Makes the log if it doesn't exist.
    EventLog& log(const std::string& name);
    void remove(const std::string& name);
    uint32_t handle(const std::string& name) const;
    EventLog* find(uint32_t handle);

private:
    struct Place
    {
        EventLog log;
        bool present = true;
    };
    std::deque<Place> logs_;
};

/// Returns what a blob holds, as texts; numbers in decimal.
std::vector<std::string> blob_values(const void* blob, uint32_t length);

/// Returns the text of an event with its values put in; an unknown event shows its id and the values.
std::string event_text(uint32_t event_id, const std::vector<std::string>& values);

} // namespace platform
