#include "core/xml/xml_scanner.h"

#include "core/xml/counted_text.h"

#include <algorithm>
#include <cctype>
#include <string_view>

namespace nc_manager
{
namespace
{

void skip_blanks(nc_xml_scan& scan) { scan.pos = std::find_if_not(scan.pos, scan.end, is_blank); }

/// The `/` of "/>".
bool ends_tag(const nc_xml_scan& scan, const char* position)
{
    return *position == '/' && position + 1 < scan.end && position[1] == '>';
}

/// The `/` of "</name>" or of "/>".
bool closes_element(const nc_xml_scan& scan, const char* position)
{
    return (*position == '/' && position > scan.start && position[-1] == '<') || ends_tag(scan, position);
}

bool is_quote(char character) { return character == '"' || character == '\''; }

/// Returns the position behind the first `ending` from `from` on, or the end of the text.
const char* behind(const nc_xml_scan& scan, const char* from, std::string_view ending)
{
    const char* const found = std::search(from, scan.end, ending.begin(), ending.end());
    return found == scan.end ? found : found + ending.size();
}

constexpr std::string_view comment = "<!--", comment_end = "-->";
constexpr std::string_view plain_text = "<![CDATA[", plain_text_end = "]]>";

/// Returns whether what stands outside of tags, comments and plain text is the end of a tag that has lost its beginning, or the
/// beginning of a comment or of plain text with a slip in it: what it was to switch off would count.
bool is_left_over(std::string_view rest)
{
    return rest.starts_with("/>") || rest.starts_with("!--") || rest.starts_with("<-") ||
           rest.starts_with("<!-") || rest.starts_with("<! ") || rest.starts_with("<![");
}

/// Returns the position behind the comment, or the end of the text when it has no end before the next one begins.
const char* behind_comment(const nc_xml_scan& scan, const char* position)
{
    const char* const end = behind(scan, position + comment.size(), comment_end);
    return std::string_view(position + 1, end).find(comment) == std::string_view::npos ? end : scan.end;
}

/// Returns the position behind a character of a tag, or behind the whole value that it opens.
const char* next_in_tag(const nc_xml_scan& scan, const char* position)
{
    return is_quote(*position) ? behind(scan, position + 1, {position, 1}) : position + 1;
}

enum class mark
{
    opening, ///< the `<` of a start tag
    closing, ///< the `/` of "</name>" or of "/>"
    end_of_text
};

/// Moves on to where the next element opens or closes; what stands in comments and in values doesn't count. Every
/// function of the scanner leaves the position inside a tag.
mark find_mark(nc_xml_scan& scan)
{
    bool in_tag = scan.pos != scan.start;
    while (scan.pos < scan.end) {
        const std::string_view rest(scan.pos, scan.end);
        if (rest.starts_with(comment)) {
            scan.pos = behind_comment(scan, scan.pos);
        } else if (!in_tag && rest.starts_with(plain_text)) {
            scan.pos = behind(scan, scan.pos, plain_text_end); // whatever looks like an element in it is none
        } else if (!in_tag && is_left_over(rest)) {
            scan.pos = scan.end;
        } else if (closes_element(scan, scan.pos)) {
            return mark::closing;
        } else if (nc_xmlEleBegin(scan, scan.pos)) {
            return mark::opening;
        } else {
            in_tag = in_tag && *scan.pos != '>';
            scan.pos = in_tag ? next_in_tag(scan, scan.pos) : scan.pos + 1;
        }
    }
    return mark::end_of_text;
}

/// Returns whether the attribute is among the next ones of the start tag.
bool has_attribute(nc_xml_scan scan, std::string_view wanted)
{
    const char* name = nullptr;
    const char* value = nullptr;
    for (int length; (length = nc_xmlAttrNext(scan, name)) > 0; nc_xmlAttrText(scan, value))
        if (wanted == std::string_view(name, static_cast<size_t>(length)))
            return true;
    return false;
}

} // namespace

nc_xml_scan* nc_xmlMemOpen(const char* text, size_t length, nc_xml_scan* scan, size_t scan_size)
{
    if (scan_size < sizeof(nc_xml_scan))
        return nullptr;
    *scan = {.start = text, .pos = text, .end = text + length};
    return scan;
}

bool is_whole(nc_xml_scan scan)
{
    return scan.depth == 1 && nc_xmlElClose(scan) == 0 && find_mark(scan) == mark::end_of_text;
}

bool nc_xmlEleBegin(const nc_xml_scan& scan, const char* position)
{
    if (position + 1 >= scan.end || *position != '<')
        return false;
    const char first = position[1];
    return std::isalpha(static_cast<unsigned char>(first)) || first == ':' || first == '_' || first == '`';
}

int nc_xmlElOpenNext(nc_xml_scan& scan, const char*& name)
{
    if (find_mark(scan) != mark::opening)
        return 0; // the position stays at a closing: the next close must find it
    name = ++scan.pos;
    scan.pos = std::find_if(name, scan.end, [](char c) { return is_blank(c) || c == '>'; });
    if (scan.pos == scan.end)
        return -1;
    ++scan.depth;
    const auto length = static_cast<int>(scan.pos - name);
    if (closes_element(scan, scan.pos - 1))
        --scan.pos; // the slash of "<name/>" counts to the name, and is still to close the element
    return length;
}

int nc_xmlElOpenNext_GetName(nc_xml_scan& scan, char* name, size_t size)
{
    const char* text = nullptr;
    const int length = nc_xmlElOpenNext(scan, text);
    if (length <= 0)
        return 1;
    text_string_copy(text, static_cast<size_t>(length), name, size);
    return 0;
}

int nc_xmlAttrNext(nc_xml_scan& scan, const char*& name)
{
    name = nullptr;
    skip_blanks(scan);
    if (scan.pos == scan.end)
        return -1;
    if (*scan.pos == '>' || ends_tag(scan, scan.pos))
        return 0;
    const char* first = scan.pos;
    scan.pos = std::find_if(first, scan.end, [](char c) { return is_blank(c) || c == '='; });
    if (scan.pos == scan.end)
        return -2;
    name = first;
    return static_cast<int>(scan.pos - first);
}

int nc_xmlAttrText(nc_xml_scan& scan, const char*& value)
{
    value = nullptr;
    skip_blanks(scan);
    if (scan.pos == scan.end)
        return -1;
    if (*scan.pos != '=')
        return -2;
    ++scan.pos;
    skip_blanks(scan);
    if (scan.pos == scan.end)
        return -3;
    const char quote = *scan.pos;
    if (!is_quote(quote))
        return -4;
    const char* first = scan.pos + 1;
    const char* last = std::find(first, scan.end, quote);
    if (last == scan.end) {
        scan.pos = scan.end;
        return -5;
    }
    scan.pos = last + 1;
    value = first;
    return static_cast<int>(last - first);
}

int nc_xmlAttrNext_GetData(nc_xml_scan& scan, char* name, size_t name_size, char* value, size_t value_size,
                           int* value_length, const char** value_address)
{
    const char* name_text = nullptr;
    const int name_length = nc_xmlAttrNext(scan, name_text);
    if (name_length <= 0)
        return 1;
    text_string_copy(name_text, static_cast<size_t>(name_length), name, name_size);

    const char* value_text = nullptr;
    const int length = nc_xmlAttrText(scan, value_text);
    text_string_copy(value_text, static_cast<size_t>(std::max(length, 0)), value, value_size);
    if (value_length)
        *value_length = length;
    if (value_address)
        *value_address = value_text;
    return 0;
}

std::string_view faulty_attribute(nc_xml_scan scan)
{
    const nc_xml_scan first = scan;
    const char* name = nullptr;
    for (int length; (length = nc_xmlAttrNext(scan, name)) >= 0 && name != nullptr;) {
        const std::string_view attribute(name, static_cast<size_t>(length));
        const bool is_name = !attribute.empty() && is_blank(name[-1]) &&
                             attribute.find_first_of("\"'<>/!&,;") == attribute.npos;
        nc_xml_scan before = first;
        before.end = name;
        const char* value = nullptr;
        if (!is_name || has_attribute(before, attribute) || nc_xmlAttrText(scan, value) < 0)
            return attribute.empty() ? "=" : attribute;
    }
    return {};
}

int nc_xmlElClose(nc_xml_scan& scan)
{
    if (scan.depth == 0)
        return -1;
    scan.nest = 0;
    for (mark found; (found = find_mark(scan)) != mark::end_of_text;) {
        ++scan.pos;
        if (found == mark::opening) {
            ++scan.nest;
        } else if (scan.nest != 0) {
            --scan.nest;
        } else {
            --scan.depth;
            return 0;
        }
    }
    return -2;
}

const char* nc_xmlElAct_PtrAfterLineEnd(const nc_xml_scan& scan)
{
    if (scan.pos > scan.start && scan.pos[-1] == '>')
        return scan.pos;
    const char* line_end = scan.pos;
    while (line_end != scan.end && *line_end != '>')
        line_end = next_in_tag(scan, line_end);
    return line_end == scan.end ? nullptr : line_end + 1;
}

} // namespace nc_manager
