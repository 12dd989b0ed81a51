#pragma once

// Errors of the motion side as every list, structure and request keeps them.

#include <cstdint>

/// One error of a drive, of the manager or of a function block, as every error list keeps it.
struct nc_err_rec
{
    uint16_t par_id; ///< parameter concerned, 0 = none
    uint16_t number; ///< error number, 0 = empty record; 29200 to 29699 function block, >= 32768 warning
    uint32_t info; ///< its meaning depends on the number; id of the function block for function-block errors
};
static_assert(sizeof(nc_err_rec) == 8);

/// One entry of an object's error list.
struct nc_err_entry
{
    nc_err_rec rec;       ///< the error itself
    uint32_t seconds;     ///< time stamp, s; 0 without a platform clock
    uint32_t nanoseconds; ///< time stamp, ns within the second
};
static_assert(sizeof(nc_err_entry) == 16);

/// Head of a ring buffer; the entries follow it directly.
struct nc_fifo
{
    uint16_t flags;        ///< bit 0 full, bit 1 overflow
    uint16_t write_offset; ///< next entry to write, in bytes from the start of this head; the first is 12
    uint16_t read_offset;  ///< next entry to read, in bytes from the start of this head
    uint16_t end_offset;   ///< end of the ring: 12 + record size * number of entries
    uint16_t record_size;  ///< bytes of one entry
    uint16_t reserved_10;
};
static_assert(sizeof(nc_fifo) == 12);

/// The error list of an object.
struct nc_error_fifo
{
    nc_fifo ring;
    nc_err_entry entry[20];
};
static_assert(sizeof(nc_error_fifo) == 332);

/// The values of nc_err_summary.status: how the request for a text has ended.
namespace text_status
{
inline constexpr uint16_t done = 0;
inline constexpr uint16_t no_buffer = 1;
inline constexpr uint16_t buffer_too_short = 2; ///< below 40 bytes
inline constexpr uint16_t reason_in_buffer = 3; ///< no text; the buffer says why
} // namespace text_status

/// The bits of nc_err_summary.format: how a text is broken into lines.
namespace text_format
{
inline constexpr uint16_t terminated_lines = 0x1;
inline constexpr uint16_t wrap_at_blanks = 0x2;
} // namespace text_format

/// What an object shows of its errors, and the request for the text of one of them.
struct nc_err_summary
{
    uint8_t errors;    ///< unacknowledged drive and manager errors (numbers < 32768, no FB errors)
    uint8_t warnings;  ///< numbers >= 32768
    uint8_t fb_errors; ///< 29200 to 29699
    uint8_t reserved_3;
    nc_err_rec shown; ///< oldest unacknowledged record, or empty
    /// The number of lines that a text request has written; 0 while it is served. It starts as 1, or every request
    /// would return busy.
    uint16_t lines;
    uint16_t status;        ///< text request: see text_status
    uint16_t format;        ///< see text_format
    uint16_t columns;       ///< line width, >= 4
    char text_module[12];   ///< error-text module, at most 11 characters; empty = English
    uint16_t buffer_length; ///< bytes of the text buffer, >= 40
    uint16_t reserved_34;
    char* buffer;             ///< text buffer of the caller
    const nc_err_rec* record; ///< error to describe; 0 = the one shown
};
static_assert(sizeof(nc_err_summary) == 44);

/// The request for a message text is the summary itself.
using nc_msg_text_req = nc_err_summary;
