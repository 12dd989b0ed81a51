/// Reads XML in place: nothing is copied, no tree is built, no entities are decoded, comments are passed over. The
/// caller knows the structure and walks it element by element:
///
///     nc_xmlMemOpen(text, length, &scan, sizeof scan);
///     nc_xmlElOpenNext_GetName(scan, name, sizeof name);                         // the root
///     while (nc_xmlElOpenNext_GetName(scan, name, sizeof name) == 0) {           // its children
///         while (nc_xmlAttrNext_GetData(scan, name, sizeof name, value, sizeof value) == 0)
///             ...
///         nc_xmlElClose(scan);
///     }
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

namespace nc_manager
{

struct nc_xml_scan
{
    uint16_t depth; ///< elements that are open
    uint16_t nest;  ///< children that are being skipped
    const char* start;
    const char* pos;
    const char* end;
};
static_assert(sizeof(nc_xml_scan) == 16);

/// Begins to read a text. Returns 0 when the state is too small.
nc_xml_scan* nc_xmlMemOpen(const char* text, size_t length, nc_xml_scan* scan, size_t scan_size);

/// Returns true where an element starts: not at a closing tag, a comment or a declaration.
bool nc_xmlEleBegin(const nc_xml_scan& scan, const char* position);

/// Returns the length of the next element's name; 0 = the enclosing element or the text ends first, -1 = the text ends
/// in the name.
int nc_xmlElOpenNext(nc_xml_scan& scan, const char*& name);
/// Opens the next element and copies its name. Returns 0, or 1 when there is no further element.
int nc_xmlElOpenNext_GetName(nc_xml_scan& scan, char* name, size_t size);

/// Returns whether the search for a further element has come to the end of the root, and nothing follows that. The text
/// may be cut off, or a bracket too few or an end too many closes the root too early.
bool is_whole(nc_xml_scan scan);

/// Returns the length of the next attribute's name; 0 = the start tag ends, -1 and -2 = the text ends before or in the name.
int nc_xmlAttrNext(nc_xml_scan& scan, const char*& name);
/// Returns the length of the value; -1 and -3 = the text ends before `=` or the quote, -2 = no `=`, -4 = no quote, -5 =
/// not closed.
int nc_xmlAttrText(nc_xml_scan& scan, const char*& value);
/// Copies name and value of the next attribute; a value that cannot be read is empty. Returns 0, or 1 when there is no
/// further attribute.
int nc_xmlAttrNext_GetData(nc_xml_scan& scan, char* name, size_t name_size, char* value, size_t value_size,
                           int* value_length = nullptr, const char** value_address = nullptr);

/// Returns the name of the first attribute, from the next one on, that has no value in quotes, no proper name or the name of
/// one before it. Empty when there is none. After a slip of the hand the rest of the text may mean something else.
std::string_view faulty_attribute(nc_xml_scan scan);

/// Skips the rest of the current element with its children: 0, -1 = no element is open, -2 = the text ends first.
int nc_xmlElClose(nc_xml_scan& scan);

/// Returns the position behind the `>` of the current tag, or 0.
const char* nc_xmlElAct_PtrAfterLineEnd(const nc_xml_scan& scan);

} // namespace nc_manager
