#include "entrances/web/request_text.h"

#include "core/xml/counted_text.h"
#include "error_numbers.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

namespace nc_manager
{

Failed HvcMotionAction_InitParseXmlInput(web_call& call, nc_xml_scan& scan, const char* element)
{
    const web_request& request = call.request;
    const auto refuse = [&](uint16_t number) {
        call.refuse(number);
        return true;
    };
    if (request.text == nullptr)
        return refuse(error::web_input_missing);
    if (request.length == 0)
        return refuse(error::web_input_length_zero);
    if (nc_xmlMemOpen(request.text, request.length, &scan, sizeof scan) == nullptr)
        return refuse(error::web_xml_init_failed);
    char name[80];
    if (nc_xmlElOpenNext_GetName(scan, name, sizeof name) != 0)
        return refuse(error::web_without_xml);
    return std::strcmp(name, element) != 0 ? refuse(error::web_first_element_invalid) : false;
}

void read_attributes(nc_xml_scan& scan, const request_attribute* attributes, size_t count)
{
    char name[80];
    char value[80];
    while (nc_xmlAttrNext_GetData(scan, name, sizeof name, value, sizeof value) == 0) {
        const request_attribute* const end = attributes + count;
        const request_attribute* const wanted =
            std::find_if(attributes, end, [&](const request_attribute& attribute) {
                return !std::strcmp(attribute.name, name);
            });
        if (wanted == end)
            continue;
        if (wanted->text != nullptr)
            std::snprintf(wanted->text, wanted->size, "%s", value);
        if (wanted->number != nullptr)
            *wanted->number = nc_text_to_ulong(value);
    }
}

} // namespace nc_manager
