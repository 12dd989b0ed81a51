/// The controller's event logs: records with an event id, a parent and attached values ("blob") or a text.
/// The severity stands in bits 31 and 30 of the event id. Writing is allowed in every context.
#pragma once

#include "status_numbers.h"

#include <cstdint>

namespace platform
{
inline constexpr uint32_t system_event_log = 0; ///< ids for eventLogIdToHandle
inline constexpr uint32_t safety_event_log = 3;
} // namespace platform

/// What is attached to a record.
namespace platform::event_data
{
inline constexpr uint32_t none = 0;
inline constexpr uint32_t text = 1;
inline constexpr uint32_t blob = 2;
} // namespace platform::event_data

/// The head of a record, as `eventLogRead` gives it.
struct EventLogRecord
{
    int32_t id;
    int32_t severity; ///< 3 = error
    int32_t eventId;
    uint32_t errorNumber;
    uint32_t binaryLength;
    uint32_t seconds;
    uint32_t nanoseconds;
};
static_assert(sizeof(EventLogRecord) == 28);

extern "C" {

uint32_t eventLogIdToHandle(uint32_t id);     ///< 0 = no such log
uint32_t eventLogHandleGet(const char* name); ///< 0 = no such log
int32_t eventLogWrite(uint32_t log, int32_t eventId, uint32_t parentRecord, uint32_t zero, uint32_t kind,
                      uint32_t size, const void* data, const char* enteredBy, uint32_t* record);

/// A blob is built in place in the caller's buffer; a value that doesn't fit whole is refused with -1.
uint32_t evblobCreateToBuffer(void* buffer, uint32_t size, uint32_t two);
int32_t evblobAddInt32(uint32_t blob, int32_t value);
int32_t evblobAddUint32(uint32_t blob, uint32_t value);
int32_t evblobAddDouble(uint32_t blob, double value);
int32_t evblobAddString(uint32_t blob, const char* value);
int32_t evblobAddQuantity(uint32_t blob, double value, int32_t unit, const char* text);
uint32_t evblobGetSize(uint32_t blob);

void* evdescInitializeProvider(uint32_t zero);
void evdescDeInitializeProvider(void* provider);
/// Writes the text of an event with its attached values. Returns its length without the NUL; negative = no room.
int32_t evdescGetFromEventId(void* provider, char* buffer, uint32_t size, int32_t id, const char* language,
                             const void* data, uint32_t length, uint32_t two);

/// These read a log. The first record of a log has the id 1; -1 = the log is empty.
Status eventLogCurrentRecordIdGet(uint32_t log, int32_t* id);
Status eventLogNextRecordIdGet(uint32_t log, int32_t id, int32_t* next);
Status eventLogRead(uint32_t log, int32_t id, EventLogRecord* record);
/// Reads the entry's text with its NUL, and behind it the attached data.
Status eventLogBinaryDataRead(uint32_t log, int32_t id, void* buffer, uint32_t size);

} // extern "C"
