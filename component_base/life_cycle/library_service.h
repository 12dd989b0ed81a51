/// The service that stands for this module in the framework.
#pragma once

#include "life_cycle/library_info.h"
#include "services/service_object.h"

namespace vorta::Internal
{

/// Belongs to the module's life cycle: `remove` never deletes it.
class LibraryServiceImpl final : public ServiceBase<ILibraryService>
{
public:
    LibraryServiceImpl(const char* libraryName, const VtLibraryInfo* info)
        : ServiceBase(libraryName), info_(info)
    {}

    long remove() override { return referenceCount(); }
    void gcovFlush() override {}
    bool reinitialize() override { return true; }
    long dumpInfo(IDataWriter& writer) override;

private:
    const VtLibraryInfo* info_;
};

} // namespace vorta::Internal
