/// A plug-in writes the content of one section of a file into the store, and may change names and structure on the way.
#pragma once

#include "configuration/property_writer.h"

namespace vorta::ConfigManager
{

class IConfigImportPlugin
{
public:
    virtual ~IConfigImportPlugin() = default;
    /// Returns true, and the section's name in the store, when the plug-in takes this section of the file.
    virtual bool applyToSection(const char* section, const char** newSection) = 0;
    /// Begins a section; the accessor stands in it.
    virtual void onSectionStart(IConfigAccessor& accessor) = 0;
    virtual void onSectionEnd() = 0;
    /// `level` is the number of groups that are open afterwards, in this call and in the next.
    virtual void onGroupStart(const char* name, unsigned level) = 0;
    virtual void onGroupEnd(unsigned level) = 0;
    virtual void onProperty(const char* name, ConfigDataTypesEnum type, const char* value) = 0;
};

/// Takes every section and writes it as it is. Other plug-ins override what they change.
class ConfigDefaultPlugin : public IConfigImportPlugin
{
public:
    bool applyToSection(const char* section, const char** newSection) override
    {
        *newSection = section;
        return true;
    }
    void onSectionStart(IConfigAccessor& accessor) override { accessor_ = &accessor; }
    void onSectionEnd() override {}
    void onGroupStart(const char* name, unsigned) override { accessor_->beginGroup(name); }
    void onGroupEnd(unsigned) override { accessor_->endGroup(); }
    void onProperty(const char* name, ConfigDataTypesEnum type, const char* value) override
    {
        ConfigWriteHelper::writeProperty(*accessor_, name, type, value);
    }

protected:
    IConfigAccessor& accessor() const { return *accessor_; }

private:
    IConfigAccessor* accessor_ = nullptr;
};

} // namespace vorta::ConfigManager
