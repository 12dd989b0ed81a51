/// What the manager writes into the controller's logbook: texts, and error numbers of the start.
#pragma once

#include "logbook.h"

#include <cstdint>

namespace nc_manager
{

/// The numbers under which the manager's entries stand in the logbook.
namespace log_number
{
inline constexpr uint16_t chain_invalid = 10501;
inline constexpr uint16_t own_module_missing = 10503;
inline constexpr uint16_t out_of_memory = 10522;
inline constexpr uint16_t start_aborted = 10530;
inline constexpr uint16_t configuration_error = 10550;
inline constexpr uint16_t configuration_info = 10551;
inline constexpr uint16_t error_text = 10560;
inline constexpr uint16_t information_text = 10561;
inline constexpr uint16_t function_missing = 10760;
} // namespace log_number

/// Additional information of entries that concern the manager as a whole.
inline constexpr uint32_t manager_info = 128;
inline constexpr const char* manager_name = "DRX40MAN";

inline void log_error(const char* text, uint32_t info = 0)
{
    ER_write_string(log_number::error_text, info, platform::severity::error, 0, text);
}

inline void log_information(const char* text, uint32_t info = 0)
{
    ER_write_string(log_number::information_text, info, platform::severity::information, 0, text);
}

inline void log_warning(const char* text, uint32_t info = 0)
{
    ER_write_string(log_number::information_text, info, platform::severity::warning, 0, text);
}

/// Text with arguments, cut to the longest line of the logbook.
struct log_text
{
    char text[160];

    __attribute__((format(printf, 2, 3))) explicit log_text(const char* format, ...);
    operator const char*() const { return text; }
};

} // namespace nc_manager
