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

nc_date_time nc_get_date_time();

/// Five bytes; the form can tell the years 1900 to 2089.
void nc_pack_date_time_t5(const nc_date_time& time, uint8_t (&packed)[5]);
void nc_get_date_time_t5(uint8_t (&packed)[5]);

/// "_20260301_14253007": behind the name of a file, which thus never meets an older one.
void nc_file_date_time_string(char* text, size_t size, const nc_date_time& time);

/// Day, hour, minute and second of now with the suffix behind them: the name of a data module that nobody has named.
void nc_KqModDefaultNameDateTimeKey(char* name, size_t size, const char* suffix);

/// So that the time stamps of the network trace can be related to the calendar.
void write_target_date_time_into_net_trace(global_block& manager);

} // namespace nc_manager
