#include "configuration/property_writer.h"

#include <cstdlib>
#include <utility>

namespace vorta::ConfigManager
{
namespace
{

using enum ConfigDataTypesEnum;

constexpr std::pair<std::string_view, ConfigDataTypesEnum> type_names[] = {
    {"BOOL", BOOL},   {"SINT", SINT},     {"INT", INT},         {"DINT", DINT},
    {"USINT", USINT}, {"UINT", UINT},     {"UDINT", UDINT},     {"REAL", REAL},
    {"LREAL", LREAL}, {"STRING", STRING}, {"WSTRING", WSTRING},
};

constexpr unsigned long plain_text = 0; ///< the store's type for a text that is to stay one

} // namespace

std::optional<ConfigDataTypesEnum> dataTypeNamed(std::string_view name)
{
    for (const auto& [known, type] : type_names)
        if (known == name)
            return type;
    return std::nullopt;
}

namespace ConfigWriteHelper
{

bool getBoolValue(const char* text)
{
    return std::string_view("1tTyY").find(*text) != std::string_view::npos;
}
long getIntValue(const char* text) { return std::strtol(text, nullptr, 10); }
unsigned long getUIntValue(const char* text) { return std::strtoul(text, nullptr, 10); }

void writeProperty(IConfigAccessor& accessor, const char* name, ConfigDataTypesEnum type, const char* text)
{
    const auto number = static_cast<unsigned long>(type);
    switch (type) {
    case BOOL: accessor.setBool(name, number, getBoolValue(text)); break;
    case SINT:
    case INT:
    case DINT: accessor.setInt(name, number, getIntValue(text)); break;
    case USINT:
    case UINT:
    case UDINT: accessor.setUInt(name, number, getUIntValue(text)); break;
    case REAL:
    case LREAL:
    case WSTRING: accessor.setString(name, number, text); break;
    case STRING: accessor.setString(name, plain_text, text); break;
    }
}

} // namespace ConfigWriteHelper
} // namespace vorta::ConfigManager
