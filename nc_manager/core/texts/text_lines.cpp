#include "core/texts/text_lines.h"

#include <algorithm>
#include <cstddef>
#include <cstring>

namespace nc_manager
{
namespace
{

bool is_terminated(const nc_msg_text_req& request) { return request.format & text_format::terminated_lines; }

void begin_line(const nc_msg_text_req& request, text_lines& lines)
{
    lines.start = lines.next;
    lines.line_end = lines.start + std::min<std::ptrdiff_t>(request.columns, lines.end - lines.start);
    ++lines.count;
}

/// Part of a text that goes into the current line, and where the text continues.
struct line_part
{
    size_t length;
    size_t continues_at;
};

/// For a text that is longer than the room in the line.
line_part part_for_line(const nc_msg_text_req& request, const char* text, const text_lines& lines)
{
    const size_t room = lines.line_end - lines.next;
    const size_t usable = is_terminated(request) ? room - 1 : room;
    if (!(request.format & text_format::wrap_at_blanks))
        return {usable, usable};
    for (size_t blank = room; blank-- > 0;) {
        if (text[blank] == ' ')
            return {blank, blank + 1};
    }
    if (lines.next == lines.start)
        return {usable, usable};
    return {0, 0}; // a word that is too long here may fit into a line of its own
}

void place(const nc_msg_text_req& request, const char* text, size_t length, text_lines& lines)
{
    std::memcpy(lines.next, text, length);
    lines.next += length;
    if (is_terminated(request))
        *lines.next = '\0'; // a text that follows on the same line overwrites it
}

} // namespace

text_lines begin_msg_lines(const nc_msg_text_req& request)
{
    text_lines lines{.next = request.buffer, .end = request.buffer + request.buffer_length};
    begin_line(request, lines);
    return lines;
}

Failed next_msg_line(const nc_msg_text_req& request, text_lines& lines)
{
    if (lines.full || lines.line_end == lines.end) {
        lines.full = true;
        return true;
    }
    if (!is_terminated(request))
        std::memset(lines.next, ' ', lines.line_end - lines.next);
    lines.next = lines.line_end;
    begin_line(request, lines);
    return false;
}

Failed copy_msg_text(const nc_msg_text_req& request, const char* text, text_lines& lines)
{
    const size_t terminator = is_terminated(request) ? 1 : 0;
    while (!lines.full) {
        const size_t length = std::strlen(text);
        if (length + terminator <= static_cast<size_t>(lines.line_end - lines.next)) {
            place(request, text, length, lines);
            return false;
        }
        const line_part part = part_for_line(request, text, lines);
        place(request, text, part.length, lines);
        text += part.continues_at;
        next_msg_line(request, lines);
    }
    return true;
}

} // namespace nc_manager
