/*
 * Keeps named logs of event records and offers them through C-style calls that work with handles.
 * A writer gets a handle by name or number; `eventLogWrite` then decodes the attached data, builds
 * the event's text and lets the log stamp id and time. Readers walk from record to record by id,
 * ask for a record's fields and size, and then fetch its text. All calls share the logs in
 * `stores()`. Ids within a log only rise, and a handle keeps its meaning even after its log was
 * removed.
 */
#include "event_log.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "runtime/clock.h"
#include "runtime/event_records.h"
#include "runtime/platform_call.h"
#include "runtime/stores.h"

namespace platform
{
namespace
{

constexpr const char* system_log_name = "$hxlogsys";
constexpr const char* connection_log_name = "$hxlogconn";
constexpr const char* safety_log_name = "$safety";

// The top two bits of an event id are its severity: 0x40900407 gives 1, 0x80900415 gives 2,
// 0xC09003E9 gives 3.
int32_t severity_of(uint32_t event_id) { return static_cast<int32_t>(event_id >> 30); }

// The pointer leads into the log's vector, so it is good only until the next record is entered or
// the log is cleared.
const EventRecord* record_of(uint32_t log, int32_t id)
{
    EventLog* found = stores().event_logs.find(log);
    if (found == nullptr)
        return nullptr;
    const auto& records = found->records();
    const auto record =
        std::find_if(records.begin(), records.end(), [&](const EventRecord& r) { return r.id == id; });
    return record != records.end() ? &*record : nullptr;
}

} // namespace

std::string EventRecord::line() const
{
    char id_text[16];
    std::snprintf(id_text, sizeof id_text, "%08X", static_cast<unsigned>(event_id));
    std::string text = id_text + (" by " + entered_by) + ":";
    for (const std::string& value : values)
        text += (&value == &values.front() ? " " : ", ") + value;
    return text;
}

bool EventLog::has(uint32_t event_id) const
{
    return std::any_of(records_.begin(), records_.end(),
                       [&](const EventRecord& r) { return r.event_id == event_id; });
}

std::string EventLog::text() const
{
    std::string all;
    for (const EventRecord& record : records_)
        all += record.line() + '\n';
    return all;
}

int32_t EventLog::enter(EventRecord record)
{
    const CalendarTime now = calendar_now();
    // Neither `clear` nor the loss of old records resets the counter, so an id is not given twice
    // and the records stay sorted by id.
    record.id = ++last_id_;
    record.seconds = DTStructure_TO_DT(&now);
    // The part below a second, which `seconds` lacks: 234 ms and 567 µs give 234,567,000 ns.
    record.nanoseconds = now.millisecond * 1'000'000u + now.microsecond * 1'000u;
    // Room is made before the new record goes in: the 1001st pushes out the one with id 1, and the
    // ids of the others do not change.
    if (records_.size() == capacity)
        records_.erase(records_.begin());
    records_.push_back(std::move(record));
    return last_id_;
}

EventLogs::EventLogs()
{
    // Made in this order, these three get the handles 1, 2 and 3.
    for (const char* name : {system_log_name, connection_log_name, safety_log_name})
        log(name);
}

EventLog& EventLogs::log(const std::string& name)
{
    const auto found = std::find_if(logs_.begin(), logs_.end(),
                                    [&](const Place& place) { return place.log.name() == name; });
    // A deque that grows at its end leaves its elements where they are, so references to logs
    // handed out earlier stay good.
    if (found == logs_.end())
        return logs_.emplace_back(Place{EventLog(name)}).log;
    // A removed log comes back under its old handle, with its old records and its id counter
    // running on.
    found->present = true;
    return found->log;
}

void EventLogs::remove(const std::string& name)
{
    // The place is only marked. Erasing it would shift the logs behind it and so change their
    // handles.
    for (Place& place : logs_)
        if (place.log.name() == name)
            place.present = false;
}

uint32_t EventLogs::handle(const std::string& name) const
{
    for (size_t index = 0; index < logs_.size(); ++index)
        if (logs_[index].present && logs_[index].log.name() == name)
            return index + 1;
    return 0;
}

EventLog* EventLogs::find(uint32_t handle)
{
    // Handle 0 means "no log" and must be ruled out before 1 is subtracted for the index.
    return handle != 0 && handle <= logs_.size() && logs_[handle - 1].present ? &logs_[handle - 1].log
                                                                              : nullptr;
}

} // namespace platform

using namespace platform;

uint32_t eventLogIdToHandle(uint32_t id)
{
    PLATFORM_CALL_ELSE(eventLogIdToHandle, return 0);
    switch (id) {
    case system_event_log: return stores().event_logs.handle(system_log_name);
    case safety_event_log: return stores().event_logs.handle(safety_log_name);
    default: return 0;
    }
}

uint32_t eventLogHandleGet(const char* name)
{
    PLATFORM_CALL_ELSE(eventLogHandleGet, return 0);
    return name != nullptr ? stores().event_logs.handle(name) : 0;
}

int32_t eventLogWrite(uint32_t log, int32_t event_id, uint32_t parent, uint32_t, uint32_t kind, uint32_t size,
                      const void* data, const char* entered_by, uint32_t* record)
{
    PLATFORM_CALL(eventLogWrite);
    EventLog* found = stores().event_logs.find(log);
    if (found == nullptr)
        return status::no_such_object;
    const auto id = static_cast<uint32_t>(event_id);
    EventRecord entry{.id = 0,
                      .event_id = id,
                      .parent = parent,
                      .entered_by = entered_by != nullptr ? entered_by : "",
                      .severity = severity_of(id)};
    // The kind decides how the data is read: a blob may give several values, a text just one,
    // which ends at its NUL or at `size`. Other kinds leave the record without values.
    if (data != nullptr && kind == event_data::blob)
        entry.values = blob_values(data, size);
    else if (data != nullptr && kind == event_data::text)
        entry.values = {
            std::string(static_cast<const char*>(data), strnlen(static_cast<const char*>(data), size))};
    // Needs the values, so it comes after they are decoded. The NUL is part of the string and
    // counts in the size that `eventLogRead` reports.
    entry.binary = event_text(id, entry.values) + '\0';
    const auto new_id = static_cast<uint32_t>(found->enter(std::move(entry)));
    if (record != nullptr)
        *record = new_id;
    return status::done;
}

Status eventLogCurrentRecordIdGet(uint32_t log, int32_t* id)
{
    PLATFORM_CALL(eventLogCurrentRecordIdGet);
    EventLog* found = stores().event_logs.find(log);
    if (found == nullptr)
        return status::no_such_object;
    *id = found->records().empty() ? -1 : found->records().back().id;
    return status::done;
}

Status eventLogNextRecordIdGet(uint32_t log, int32_t id, int32_t* next)
{
    PLATFORM_CALL(eventLogNextRecordIdGet);
    EventLog* found = stores().event_logs.find(log);
    if (found == nullptr)
        return status::no_such_object;
    // The first larger id is the next one because records are sorted. The given id need not exist
    // any more: if 5 is the oldest record left, asking with 2 finds 5, and 0 always finds the
    // oldest.
    for (const EventRecord& record : found->records())
        if (record.id > id) {
            *next = record.id;
            return status::done;
        }
    return status::no_such_object;
}

Status eventLogRead(uint32_t log, int32_t id, EventLogRecord* out)
{
    PLATFORM_CALL(eventLogRead);
    const EventRecord* record = record_of(log, id);
    if (record == nullptr)
        return status::no_such_object;
    *out = {record->id,
            record->severity,
            static_cast<int32_t>(record->event_id),
            record->error_number,
            static_cast<uint32_t>(record->binary.size()),
            record->seconds,
            record->nanoseconds};
    return status::done;
}

Status eventLogBinaryDataRead(uint32_t log, int32_t id, void* buffer, uint32_t size)
{
    PLATFORM_CALL(eventLogBinaryDataRead);
    const EventRecord* record = record_of(log, id);
    if (record == nullptr)
        return status::no_such_object;
    // Copies no more than the buffer holds; the full size is known from `eventLogRead`.
    std::memcpy(buffer, record->binary.data(), std::min<size_t>(size, record->binary.size()));
    return status::done;
}
