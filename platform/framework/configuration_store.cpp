#include "framework/configuration_store.h"

#include "framework/framework_status.h"

#include <algorithm>

namespace platform
{
namespace
{

/// By the number of the type.
constexpr const char* type_names[] = {"STRING", "BOOL",  "SINT", "INT",   "DINT",   "USINT",
                                      "UINT",   "UDINT", "REAL", "LREAL", "STRING", "WSTRING"};

void write_group(vorta::IDataWriter& writer, const char* node, const std::string& id,
                 const ConfigGroup& group)
{
    writer.beginNode(node);
    writer.attribute("ID", id.c_str());
    for (const auto& [name, property] : group.properties) {
        writer.beginNode("Property");
        writer.attribute("ID", name.c_str());
        writer.attribute("DataType", property.type.c_str());
        writer.attribute("Value", property.text.c_str());
        writer.endNode();
    }
    for (const auto& [name, inner] : group.groups)
        write_group(writer, "Group", name, inner);
    writer.endNode();
}

void write_component(vorta::IDataWriter& writer, const Configuration::value_type& component)
{
    if (!component.second.groups.empty())
        write_group(writer, "Element", component.first, component.second);
}

} // namespace

long ConfigAccessor::beginGroup(const char* name)
{
    path_.push_back(&path_.back()->groups[name]);
    return 0;
}

long ConfigAccessor::endGroup()
{
    if (!in_section())
        return framework_status::not_served;
    path_.pop_back();
    return 0;
}

long ConfigAccessor::eraseGroup(const char* name)
{
    return path_.back()->groups.erase(name) ? 0 : framework_status::not_found;
}

long ConfigAccessor::setBool(const char* name, unsigned long type, bool value)
{
    return setString(name, type, value ? "TRUE" : "FALSE");
}

long ConfigAccessor::setInt(const char* name, unsigned long type, long value)
{
    return setString(name, type, std::to_string(value).c_str());
}

long ConfigAccessor::setUInt(const char* name, unsigned long type, unsigned long value)
{
    return setString(name, type, std::to_string(value).c_str());
}

long ConfigAccessor::setString(const char* name, unsigned long type, const char* text)
{
    if (!in_section() || type >= std::size(type_names))
        return framework_status::not_served;
    path_.back()->properties[name] = {type_names[type], text};
    return 0;
}

vorta::IConfigAccessor* ConfigurationStore::openAccessor(const char* component, unsigned long, unsigned long)
{
    return component ? &accessors_.emplace_back(components[component]) : nullptr;
}

long ConfigurationStore::closeAccessor(vorta::IConfigAccessor* accessor)
{
    return accessors_.remove_if([&](const ConfigAccessor& open) { return &open == accessor; })
               ? 0
               : framework_status::not_found;
}

long ConfigurationStore::registerPattern(const char* pattern, const char*, const char*, const char* name)
{
    if (const Pattern added{pattern, name}; std::ranges::find(patterns, added) == patterns.end())
        patterns.push_back(added);
    return 0;
}

long ConfigurationStore::exportConfig(const char* component, vorta::IDataWriter& writer)
{
    if (!component) {
        for (const auto& each : components)
            write_component(writer, each);
    } else if (const auto found = components.find(component); found != components.end()) {
        write_component(writer, *found);
    }
    return 0;
}

void ConfigurationStore::clear()
{
    accessors_.clear();
    components.clear();
    patterns.clear();
}

} // namespace platform
