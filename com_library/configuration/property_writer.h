/// The types of properties, and the way from a property's text in a file into the store.
#pragma once

#include "configuration.h"

#include <optional>
#include <string_view>

namespace vorta::ConfigManager
{

/// The types of properties, with the numbers that the store has for them.
enum class ConfigDataTypesEnum : unsigned long
{
    BOOL = 1,
    SINT,
    INT,
    DINT,
    USINT,
    UINT,
    UDINT,
    REAL,
    LREAL,
    STRING,
    WSTRING,
};

/// Returns the type that a file calls by this name; case counts.
std::optional<ConfigDataTypesEnum> dataTypeNamed(std::string_view name);

namespace ConfigWriteHelper
{

bool getBoolValue(const char* text);
long getIntValue(const char* text);
unsigned long getUIntValue(const char* text);

/// Writes a property from its text. Whether a number fits its type is for the store to decide.
void writeProperty(IConfigAccessor& accessor, const char* name, ConfigDataTypesEnum type, const char* text);

} // namespace ConfigWriteHelper
} // namespace vorta::ConfigManager
