/// Files without a version have alarms and user groups in an older layout. These plug-ins write them in today's.
#pragma once

#include "configuration/import_plugin.h"

namespace vorta::ConfigManager
{

/// The sections "DefaultAlarm" and "UserAlarm" become groups of the section "Alarms", and a group "Alarm[3]" gets its
/// index as the property "ID".
class AlarmPlugin final : public ConfigDefaultPlugin
{
public:
    bool applyToSection(const char* section, const char** newSection) override;
    void onSectionStart(IConfigAccessor& accessor) override;
    void onSectionEnd() override;
    void onGroupStart(const char* name, unsigned level) override;

private:
    const char* oldSection_ = "";
};

/// In the section "Groups", "Group#Operators" becomes "DefGroup#Operators" and the property "right12" becomes "[11]" in
/// a group "rights". The properties "ftp" and "vortafp" are dropped.
class UserPlugin final : public ConfigDefaultPlugin
{
public:
    bool applyToSection(const char* section, const char** newSection) override;
    void onGroupStart(const char* name, unsigned level) override;
    void onProperty(const char* name, ConfigDataTypesEnum type, const char* value) override;
};

} // namespace vorta::ConfigManager
