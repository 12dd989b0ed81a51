/// Imports configuration files, one after the other, and remembers the last failure.
#pragma once

#include "configuration.h"
#include "configuration/dir_reader.h"
#include "frame/components.h"

namespace vorta::ConfigManager
{

class FileVisitor final : public IFileVisitor
{
public:
    /// An empty registry takes the elements of all components.
    FileVisitor(XpIfl::Pointer<IConfigService> store, Component registry, const char* device, bool branch)
        : store_(std::move(store)), registry_(std::move(registry)), device_(device), branch_(branch)
    {}

    /// A file that holds nothing for the component is no failure.
    bool onFile(const char* path) override;
    long status() const { return status_; }

private:
    long loadConfig_(const char* path);

    XpIfl::Pointer<IConfigService> store_;
    Component registry_;
    const char* device_;
    bool branch_;
    long status_ = 0;
};

} // namespace vorta::ConfigManager
