/// The attributes of an object in a deployment table: which there are, for which objects each is allowed, and what it
/// changes in the object's record or in the configuration.
#pragma once

#include "core/state/configuration_records.h"
#include "core/xml/xml_scanner.h"
#include "data_module.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <string_view>

namespace nc_manager::deployment
{

/// Text of an attribute, with a terminated copy for the logbook.
struct attribute
{
    char name[80];
    char value[80];
    nc_xml_txt text;
};

enum class outcome
{
    go_on,
    ignore_object,
    error
};

/// Everything that the attributes of one element may look at or change.
struct object_reader
{
    nc_cfg_info& summary;
    nc_depl_rec& record;
    uint8_t owner;
    attribute current;

    bool own_table() const { return owner == software_id::nc; }
};

/// Takes `reader.current` into the record.
outcome read_attribute(object_reader& reader);

/// Errors go into the logbook, if need be with what they are about before them.
outcome refuse(const char* text, uint32_t info = 0);
outcome refuse(const char* subject, const char* text);
outcome interface_not_found(std::string_view name, uint16_t type);

template <typename Interface>
Interface* find_interface(Interface* interfaces, unsigned count, std::string_view name)
{
    Interface* const end = interfaces + count;
    Interface* const found = std::find_if(interfaces, end, [&](const Interface& interface) {
        return std::string_view(interface.name, strnlen(interface.name, sizeof interface.name)) == name;
    });
    return found == end ? nullptr : found;
}

} // namespace nc_manager::deployment
