/// Lays texts out in the buffer of a text request: a row of lines of equal width, of which the last may be shorter. Lines
/// are padded with blanks or, if the request asks for it, terminated.
#pragma once

#include "error_records.h"
#include "failed.h"

#include <cstdint>

namespace nc_manager
{

struct text_lines
{
    char* next;     ///< where the next text goes
    char* start;    ///< start of the current line
    char* line_end; ///< end of the current line
    char* end;      ///< end of the buffer
    uint16_t count; ///< lines begun
    bool full;      ///< a text has found no room
};

/// Returns the first line of the request's buffer.
text_lines begin_msg_lines(const nc_msg_text_req& request);

/// Both return true when no line is left.
Failed next_msg_line(const nc_msg_text_req& request, text_lines& lines);
/// Appends a text to the current line and goes on in the next ones where it doesn't fit.
Failed copy_msg_text(const nc_msg_text_req& request, const char* text, text_lines& lines);

} // namespace nc_manager
