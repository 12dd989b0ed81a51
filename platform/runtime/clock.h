/// The calendar of the virtual clock, and the time bases that the clock functions show.
#pragma once

#include "clock_and_text.h"

#include <cstdint>

namespace platform
{

/// µs that the I/O system's clocks, the data points and the network times are ahead of the run time. As 32-bit numbers they
/// wrap three seconds into every run.
inline constexpr uint64_t io_time_base = 4'292'000'000;

/// Cycle of the I/O system, µs.
inline constexpr uint32_t system_tick = 400;

/// Sets what the calendar shows at run time 0.
void set_calendar_start(const CalendarTime& start);

/// Sets what `GetTimeOffset` returns; the calendar itself does not change.
void set_time_offset(int16_t minutes);

/// Returns what it shows now. Looking does not move the clock.
CalendarTime calendar_now();

} // namespace platform
