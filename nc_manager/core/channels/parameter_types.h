/// Every drive parameter has a type and a length, which the manager takes from two tables of its own module: one for
/// the parameters, one for the information that comes with an error. With them values are converted between the
/// user's form (binary or text) and the data that travel to the drive.
#pragma once

#include "parid_type.h"

#include <cstddef>
#include <cstdint>

namespace nc_manager
{

struct global_block;

struct par_descriptor
{
    uint16_t key; ///< parameter, or error number
    parid_type type;
    /// The length of a text or a function, or the number of a record. For an integer, 1 says that its type is only
    /// assumed.
    uint8_t detail;
};
static_assert(sizeof(par_descriptor) == 4);

struct calendar_date
{
    uint16_t year;
    uint8_t month, day, hour, minute, second, hundredths;
};

constexpr uint16_t no_descriptor = 0xFFFF;

/// A request carries at most this many bytes of a value; longer values follow in segments.
constexpr uint16_t request_data_size = 6;

/// Room for the text of any value that fits into one request.
constexpr size_t parameter_text_size = 80;

/// Returns whether the parameter belongs to the motion library's function blocks: user programs must not touch those.
constexpr bool reserved_for_library(uint16_t par_id) { return par_id >= 0x8400 && par_id <= 0xF7FF; }

/// The info of the error that refuses such a parameter tells who has asked.
namespace reserved_request
{
inline constexpr uint32_t of_service = 0;
inline constexpr uint32_t of_list = 1;
inline constexpr uint32_t of_sequence = 2;
inline constexpr uint32_t of_table = 3;
} // namespace reserved_request

/// Returns the descriptor, or none. Blocks of eight parameters share one.
const par_descriptor* ptr_par_desc(const global_block& manager, uint16_t par_id);
const par_descriptor* ptr_errinf_desc(const global_block& manager, uint16_t error_number);

/// Returns the bytes of the value on the drive; 0xFFFF without descriptor.
uint16_t len_par_dat(const global_block& manager, uint16_t par_id);

/// Gives type code and length; both 0xFFFF without descriptor, no length for unknown types.
void info_par_dat(const global_block& manager, uint16_t par_id, uint16_t type_and_length[2]);

/// Copies a binary value of at most 6 bytes in either direction. `length` becomes that of the parameter; a longer
/// value is not copied.
void copy_service_par_dat(const global_block& manager, uint16_t par_id, const void* source, void* destination,
                          uint16_t& length);

/// How a REAL becomes text. Eight digits have room everywhere, but do not always give back the same number.
enum class real_text : uint8_t
{
    eight_digits,
    exact ///< a ninth digit where it is needed
};

/// Writes one number as text. Returns false when the type is not that of a number.
bool number_to_text(parid_type type, const void* data, char* text, size_t room,
                    real_text = real_text::eight_digits);

/// Converts a value that was read into `text`, which has room for `parameter_text_size` characters. Returns 0 or the
/// error number; a value that is longer than a request gives an empty text and its length.
uint16_t convert_rd_dat_to_text(const global_block& manager, uint16_t par_id, const void* data, char* text,
                                uint16_t& length, real_text);

/// Converts a text into `data`, which has room for 8 bytes. Returns 0 or the error number; of a value that is longer
/// than a request it gives only the length.
uint16_t convert_text_to_wr_dat(const global_block& manager, uint16_t par_id, const char* text, void* data,
                                uint16_t& length);

/// Returns whether reads of this parameter may be left out of the network trace.
bool parid_ok_for_NoNetTrace(const global_block& manager, uint16_t par_id);

/// Unpacks a date, whose packed form has 7 bits year, 4 month, 5 day, 5 hour, 6 minute, 6 second, 7 hundredths.
calendar_date unpack_date_time_t5(const void* packed);

} // namespace nc_manager
