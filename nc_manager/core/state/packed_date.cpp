/*
 * Reads the controller's clock and turns a time into five packed bytes, a text for file names or a
 * default module name. The functions that take no time argument fetch the present one through
 * nc_get_date_time. The trace function enters the packed date first and then keeps the trace time
 * that goes with it.
 */
#include "core/state/packed_date.h"

#include "core/state/clocks.h"
#include "core/state/network_trace.h"

#include <cstdio>
#include <iterator>

namespace nc_manager
{

nc_date_time nc_get_date_time()
{
    CalendarTime now{};
    RtkGetRealTimeClock(&now);
    return {.year = now.year,
            .month = now.month,
            .day = now.day,
            .hour = now.hour,
            .minute = now.minute,
            .second = now.second,
            .hundredths = static_cast<uint8_t>(now.millisecond / 10)};
}

void nc_pack_date_time_t5(const nc_date_time& time, uint8_t (&packed)[5])
{
    constexpr unsigned last_code = 127;
    const unsigned since_1900 = time.year - 1900u;
    // 2026 gives 126. 2028 gives 128, which seven bits cannot hold, so it is stored as 28, like
    // 1928.
    const unsigned year = since_1900 <= last_code ? since_1900 : since_1900 - 100;
    // The year and month fields reach beyond bit 31, so they must be widened to 64 bits before the
    // shift.
    const uint64_t bits = static_cast<uint64_t>(year & last_code) << 33 |
                          static_cast<uint64_t>(time.month & 15) << 29 |
                          static_cast<uint64_t>(time.day & 31) << 24 | (time.hour & 31u) << 19 |
                          (time.minute & 63u) << 13 | (time.second & 63u) << 7 | (time.hundredths & 127u);
    // The highest byte comes first: 2026-03-01 14:25:30.07 becomes FC 61 73 2F 07.
    for (unsigned i = 0; i < std::size(packed); ++i)
        packed[i] = static_cast<uint8_t>(bits >> 8 * (std::size(packed) - 1 - i));
}

void nc_get_date_time_t5(uint8_t (&packed)[5]) { nc_pack_date_time_t5(nc_get_date_time(), packed); }

void nc_file_date_time_string(char* text, size_t size, const nc_date_time& time)
{
    std::snprintf(text, size, "_%u%02u%02u_%02u%02u%02u%02u", time.year, time.month, time.day, time.hour,
                  time.minute, time.second, time.hundredths);
}

void nc_KqModDefaultNameDateTimeKey(char* name, size_t size, const char* suffix)
{
    const nc_date_time now = nc_get_date_time();
    std::snprintf(name, size, "%02u%02u%02u%02u%s", now.day, now.hour, now.minute, now.second, suffix);
}

void write_target_date_time_into_net_trace(global_block& manager)
{
    uint8_t packed[5];
    nc_get_date_time_t5(packed);
    write_date_net_trace(*manager.global_node, trace_scope::global, trace_info::date_time, packed);
    manager.trace.date_time = traceTime(manager.functions);
}

} // namespace nc_manager
