/// The state behind `VtLibrary`: one for each module.
#pragma once

#include "life_cycle/library.h"
#include "life_cycle/library_service.h"

#include <optional>

namespace vorta::Internal
{

// Keeps what the module's entries share across the loader's calls: its name, its tables, its
// service and whether the faceplate is done. `setInfo` has to come before `init`, since the
// service takes the pointer to the tables when it is built. `service` and `info` give NULL for
// what isn't there yet.
class VtLibraryImpl
{
public:
    constexpr VtLibraryImpl() = default;

    void setInfo(VtLibraryInfo* info) { info_ = info; }

    long init(long phase, const char* libraryName, VtLibrary::InitCallback initialize);
    long exit(long phase, VtLibrary::ExitCallback exit);
    long faceplateInit(long phase, const char* name, const char* text);

    ILibraryService* service() { return service_ ? &*service_ : nullptr; }
    VtLibraryInfo* info() const { return info_; }
    const char* libraryName_() const;

private:
    void initialize_(const char* libraryName, VtLibrary::InitCallback initialize);
    void writeVersionToLog_() const;
    void writeLibraryDetails_() const;

    std::optional<LibraryServiceImpl> service_; ///< from the start until the module is unloaded
    // Stays false while the faceplate service can't be reached, so that a later phase tries again.
    bool faceplateDone_ = false;
    VtLibraryInfo* info_ = nullptr;
    const char* name_ = nullptr;
};

VtLibraryImpl& librarySingleton();

} // namespace vorta::Internal
