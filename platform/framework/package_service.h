/// "vorta.TechnologyPackage": which packages and libraries have announced themselves, for tests to read.
#pragma once

#include "framework/framework_service.h"
#include "framework/framework_status.h"
#include "registry.h"
#include "small_services.h"

#include <vector>

namespace platform
{

// Records announcements in the order they arrive, in public lists that a test can compare with
// what it expects. Nothing is checked for duplicates: a package announced twice appears twice.
// clear() also takes back the refusal, so the next controller starts without it.
class PackageService final : public FrameworkService<vorta::ITechnologyPackageService>
{
public:
    struct Package
    {
        std::string name;
        std::string version;
        unsigned long event_id;
        std::string origin;
        bool operator==(const Package&) const = default;
    };
    struct Library
    {
        std::string package;
        std::string name;
        std::string version;
        bool operator==(const Library&) const = default;
    };

    PackageService() : FrameworkService(vorta::instance_name::packages) {}

    std::vector<Package> packages;
    std::vector<Library> libraries;
    // Set by a test to see how a module copes: registerLibrary then answers name_taken and records
    // nothing. Packages are still accepted.
    bool refuses_libraries = false;

    void clear()
    {
        packages.clear();
        libraries.clear();
        refuses_libraries = false;
    }

    long registerPackage(const char* package, const char* version, long event_id, const char* origin) override
    {
        packages.push_back({package, version, static_cast<unsigned long>(event_id), origin});
        return 0;
    }
    long registerLibrary(const char* package, const char* library, const char* version) override
    {
        if (refuses_libraries)
            return framework_status::name_taken;
        libraries.push_back({package, library, version});
        return 0;
    }
    long unregisterLibrary(const char* library) override
    {
        // Compares the library name alone, so libraries of that name go from all packages. An
        // unknown name also returns 0.
        std::erase_if(libraries, [library](const Library& known) { return known.name == library; });
        return 0;
    }
};

} // namespace platform
