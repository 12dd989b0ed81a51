/// Dates as data modules, traces and file names have them.
#pragma once

#include "core/state/manager_records.h"

#include <cstddef>
#include <cstdint>

namespace nc_manager
{

struct nc_date_time
{
    uint16_t year;
    uint8_t month; ///< 1 to 12
    uint8_t day;
    uint8_t hour;
    uint8_t minute;
    uint8_t second;
    uint8_t hundredths;
};

/// Returns the time of the controller's real-time clock.
nc_date_time nc_get_date_time();

/// Packs a time into five bytes. The year has seven bits: from 2028 on, a year has the code of that a century earlier.
void nc_pack_date_time_t5(const nc_date_time& time, uint8_t (&packed)[5]);
/// Packs the present time into five bytes.
void nc_get_date_time_t5(uint8_t (&packed)[5]);

/// Writes a text like "_20260301_14253007". It goes behind the name of a file, which thus never meets an older one.
void nc_file_date_time_string(char* text, size_t size, const nc_date_time& time);

/// Writes the name for a data module that nobody has named: the present day, hour, minute and second, and the suffix.
void nc_KqModDefaultNameDateTimeKey(char* name, size_t size, const char* suffix);

/// Enters the present date into the network trace, so that its time stamps can be related to the calendar.
void write_target_date_time_into_net_trace(global_block& manager);

} // namespace nc_manager
