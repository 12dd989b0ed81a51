/// The controller's logbook. Writing is allowed in every context and never changes the task; texts are copied.
#pragma once

#include "status_numbers.h"

#include <cstdint>

namespace platform::severity
{
inline constexpr uint16_t error = 1;
inline constexpr uint16_t warning = 2;
inline constexpr uint16_t information = 3;
} // namespace platform::severity

extern "C" {

Status ER_write_string(uint16_t number, uint32_t info, uint16_t severity, uint32_t zero,
                       const char* text_or_null);
/// Writes an entry with the severity of a warning.
Status ERRxwarning(uint32_t number, int32_t status, const char* text);
/// Records the entry and ends the controller's run; the calling task never goes on.
[[noreturn]] void ERRxfatal(uint32_t number, uint32_t zero, const char* text);
/// Marks a moment in the user log, which measures who needs how much of a cycle.
Status UserLogEvent(uint32_t one, uint32_t event, uint32_t zero, uint32_t zero2);

} // extern "C"
