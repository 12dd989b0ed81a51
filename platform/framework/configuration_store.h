/// "vorta.Com.Config": the configuration of all components, as a tree of components, sections, groups and typed
/// properties. It lives in memory. Tests fill and read it directly:
///
///     store.components["Axis1"].groups["Limits"].properties["Speed"] = {"LREAL", "12.5"};
#pragma once

#include "configuration.h"
#include "framework/framework_service.h"
#include "registry.h"

#include <list>
#include <map>
#include <vector>

namespace platform
{

struct ConfigProperty
{
    std::string type; ///< "BOOL", "LREAL", ...
    std::string text;
    bool operator==(const ConfigProperty&) const = default;
};

/// A component, one of its sections or a group in a section.
struct ConfigGroup
{
    std::map<std::string, ConfigProperty> properties;
    std::map<std::string, ConfigGroup> groups;
    bool operator==(const ConfigGroup&) const = default;
};

using Configuration = std::map<std::string, ConfigGroup>; ///< by component

/// Holds the addresses of the groups that it has opened, so nobody else may erase those meanwhile. Imports don't meet:
/// there is one worker.
class ConfigAccessor final : public vorta::IConfigAccessor
{
public:
    explicit ConfigAccessor(ConfigGroup& component) : path_{&component} {}

    long beginGroup(const char* name) override;
    long endGroup() override;
    long eraseGroup(const char* name) override;
    long setBool(const char* name, unsigned long type, bool value) override;
    long setInt(const char* name, unsigned long type, long value) override;
    long setUInt(const char* name, unsigned long type, unsigned long value) override;
    /// Type 0 means STRING.
    long setString(const char* name, unsigned long type, const char* text) override;

private:
    bool in_section() const { return path_.size() > 1; }

    std::vector<ConfigGroup*> path_; ///< the component, then the open section and groups
};

class ConfigurationStore final : public FrameworkService<vorta::IConfigService>
{
public:
    struct Pattern
    {
        std::string pattern;
        std::string name;
        bool operator==(const Pattern&) const = default;
    };

    ConfigurationStore() : FrameworkService(vorta::instance_name::configuration) {}

    Configuration components;
    std::vector<Pattern> patterns; ///< each once, in the order of their registration

    vorta::IConfigAccessor* openAccessor(const char* component, unsigned long, unsigned long) override;
    long closeAccessor(vorta::IConfigAccessor* accessor) override;
    long registerPattern(const char* pattern, const char*, const char*, const char* name) override;
    long exportConfig(const char* component, vorta::IDataWriter& writer) override;

    size_t open_accessors() const { return accessors_.size(); }
    void clear();

private:
    std::list<ConfigAccessor> accessors_;
};

} // namespace platform
