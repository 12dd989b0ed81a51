/// The data of a request: one XML element, its values are attributes.
#pragma once

#include "core/xml/xml_scanner.h"
#include "entrances/web/web_state.h"
#include "failed.h"

#include <cstddef>

namespace nc_manager
{

/// Opens the text and checks its element. Returns true when refused, with an error in the call.
Failed HvcMotionAction_InitParseXmlInput(web_call& call, nc_xml_scan& scan, const char* element);

/// An attribute that a request may have; one that is missing leaves its value as it is.
struct request_attribute
{
    const char* name;
    char* text = nullptr; ///< takes the value as text, cut to `size`
    size_t size = 0;
    uint32_t* number = nullptr; ///< takes it as a number
};

void read_attributes(nc_xml_scan& scan, const request_attribute* attribute, size_t count);

template <size_t Count>
void read_attributes(nc_xml_scan& scan, const request_attribute (&attributes)[Count])
{
    read_attributes(scan, attributes, Count);
}

} // namespace nc_manager
