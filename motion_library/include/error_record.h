/// An error of a drive, of the manager or of a function block, as blocks show it to a user program.
#pragma once

#include "error_records.h"

#include <cstdint>

/// `ErrorRecord_typ::Type`: which kind of error a record holds.
namespace error_type
{
inline constexpr uint8_t axis_error = 0;
inline constexpr uint8_t warning = 1;
inline constexpr uint8_t function_block = 2;
} // namespace error_type

/// One error, with the type that follows from its number.
struct ErrorRecord_typ
{
    uint16_t ParID; ///< parameter that the error concerns, 0 = none
    uint16_t Number;
    uint32_t Info; ///< its meaning depends on the number
    uint8_t Type;  ///< one of `error_type`
    uint8_t reserved[3];
};
static_assert(sizeof(ErrorRecord_typ) == 12);

/// Sets the type of a record from its number.
constexpr void GetErrorType(ErrorRecord_typ& record)
{
    constexpr uint16_t first_block_error = 29200;
    constexpr uint16_t last_block_error = 29699;
    constexpr uint16_t first_warning = 32768;
    if (record.Number >= first_block_error && record.Number <= last_block_error)
        record.Type = error_type::function_block;
    else
        record.Type = record.Number >= first_warning ? error_type::warning : error_type::axis_error;
}

/// Returns a record of the manager with its type.
constexpr ErrorRecord_typ error_record_of(const nc_err_rec& entered)
{
    ErrorRecord_typ record = {.ParID = entered.par_id, .Number = entered.number, .Info = entered.info};
    GetErrorType(record);
    return record;
}
