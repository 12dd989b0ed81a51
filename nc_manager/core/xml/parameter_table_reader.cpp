/*
 * Walks through a drive-parameter table and delivers one enabled parameter per call. The first
 * call opens the text and checks its root; each call then goes down into groups and out of them
 * again until a Parameter element is found, whose attributes are put into the reader. Position,
 * depth and count are kept there between calls, so the caller passes the same reader until it gets
 * the end or an error. Slips that could make parameters vanish end the reading with an error.
 */
#include "core/xml/parameter_table_reader.h"

#include "core/xml/counted_text.h"
#include "error_numbers.h"

#include <cstdlib>
#include <cstring>
#include <string_view>

namespace nc_manager
{
namespace
{

// The root doesn't count: ten groups inside each other are read, the eleventh is refused.
constexpr uint16_t deepest_group = 10;

/// Attributes of one element; a value that doesn't fit into the reader counts as missing.
struct parameter_attributes
{
    bool id = false;
    bool value = false;
    bool disabled = false;
};

parameter_attributes read_attributes(drive_parameter_reader& reader)
{
    parameter_attributes found;
    char name[80];
    char value[sizeof reader.value];
    int length = 0;
    const char* address = nullptr;
    // The reader still holds the previous parameter's version, and this element may have no
    // VersionFrom.
    reader.version_from = 0;
    // Works on a copy of the scan, so the loop below still begins at the first attribute. A fault
    // in the ID is told as a missing ID, one in another attribute as a missing value.
    if (const std::string_view faulty = faulty_attribute(reader.scan); !faulty.empty())
        return {.id = faulty != "ID"};
    while (nc_xmlAttrNext_GetData(reader.scan, name, sizeof name, value, sizeof value, &length, &address) ==
           0) {
        const std::string_view attribute = name;
        // The length is that of the value in the text, before cutting: 79 characters fit, 80
        // don't. A negative length turns into a huge size_t and fails too.
        const bool whole = static_cast<size_t>(length) < sizeof value;
        if (attribute == "ID") {
            found.id = whole && nc_text_is_UINT(value, reader.par_id);
        } else if (attribute == "Value" && whole) {
            std::memcpy(reader.value, value, sizeof value);
            reader.value_end = address + length;
            found.value = true;
        } else if (attribute == "VersionFrom") {
            uint16_t version = 0;
            if (*value != 0 && !nc_text_is_UINT(value, version))
                return {.id = true}; // half of it would let the value go to drives that it is not for
            reader.version_from = version;
        } else if (attribute == "Disabled") {
            // Changes the local copy, so "true" and "True" count as well while the table stays as
            // it is.
            nc_strupr(value);
            found.disabled = std::strcmp(value, "TRUE") == 0;
        }
    }
    return found;
}

} // namespace

Failed init_xml_drx_par(const char* text, uint32_t length, nc_err_rec& error, nc_xml_scan& scan)
{
    const auto refuse = [&](uint16_t number) {
        error = {.number = number};
        return true;
    };
    if (text == nullptr || nc_xmlMemOpen(text, length, &scan, sizeof scan) == nullptr)
        return refuse(error::xml_init_failed);
    char root[80];
    if (nc_xmlElOpenNext_GetName(scan, root, sizeof root) != 0)
        return refuse(error::table_without_xml);
    if (std::strcmp(root, "DraxisParameters") != 0 && std::strcmp(root, "DraxisParameterTable") != 0)
        return refuse(error::table_first_element_invalid);
    return false;
}

table_reading rd_next_xml_drx_par(drive_parameter_reader& reader, nc_err_rec& error)
{
    const auto refuse = [&](uint16_t number, uint32_t info) {
        error = {.number = number, .info = info};
        return table_reading::error;
    };

    const auto not_whole = [&] { return refuse(error::table_first_element_invalid, 0); };

    if (!reader.open) {
        if (init_xml_drx_par(reader.text, reader.length, error, reader.scan))
            return table_reading::error;
        reader.open = 1;
    }
    for (;;) {
        char element[80];
        if (nc_xmlElOpenNext_GetName(reader.scan, element, sizeof element) != 0) {
            // No further element at this level: at depth 0 the root must end here, otherwise the
            // current group is closed and the search goes on behind it.
            if (reader.depth == 0)
                return is_whole(reader.scan) ? table_reading::end : not_whole();
            if (nc_xmlElClose(reader.scan) != 0)
                return not_whole();
            --reader.depth;
            continue;
        }
        if (std::strcmp(element, "Parameter") != 0) {
            // A blank or a quote is missing: parameters would be lost.
            if (std::strpbrk(element, "='\"") || !faulty_attribute(reader.scan).empty())
                return refuse(error::table_id_attribute_missing, reader.count + 1);
            if (++reader.depth > deepest_group)
                return refuse(error::table_nested_too_deep, deepest_group);
            continue;
        }
        const parameter_attributes found = read_attributes(reader);
        // Counted from 1 without the disabled parameters: after two delivered ones, an error names
        // number 3.
        const uint32_t number = reader.count + 1;
        if (!found.id)
            return refuse(error::table_id_attribute_missing, number);
        if (!found.value)
            return refuse(error::table_value_attribute_missing, number);
        // Comes before the check for disabled, so that in both cases the next search begins behind
        // this element.
        if (nc_xmlElClose(reader.scan) != 0)
            return not_whole();
        if (found.disabled)
            continue;
        ++reader.count;
        return table_reading::parameter;
    }
}

} // namespace nc_manager
