// The component library as a module: what it registers when it starts, and how it ends.

#include "configuration.h"
#include "frame/block_object.h"
#include "frame/worker_job.h"
#include "life_cycle/library.h"
#include "module/component_module.h"
#include "services/service_cast.h"
#include "tasks/sleep.h"

namespace vorta
{
namespace
{

constexpr long exit_pause = 1'000; ///< µs

/// Where the configuration holds the units in which values are shown.
constexpr struct
{
    const char* pattern;
    const char* name;
} display_unit_patterns[] = {
    {"vtcomunit/Display/Datapoints/*/DisplayUnits/*", "Local"},
    {"vtcomunit/Display/Datapoints/*/DisplayUnits/Unitgroup", "UnitGroup"},
    {"vtcomunit/Display/Units/*/DisplayUnits/*", "Local"},
    {"vtcomunit/Display/Units/*/DisplayUnits/Unitgroup", "UnitGroup"},
};

void init(IComService* com, IService*)
{
    tryTo(moduleMutex); // made now, before the tasks of several blocks ask for it at once
    if (const auto store = findService<IConfigService>(com, instance_name::configuration))
        for (const auto& [pattern, name] : display_unit_patterns)
            store->registerPattern(pattern, "*", "", name);
}

/// Returns false while the worker still has a job of this module. Blocks that are still enabled get no further call.
bool exit(IComService*)
{
    if (WorkerJob::anyOutstanding()) {
        KQ::Core::SleepUsecs(exit_pause);
        return false;
    }
    BlockObject::endAll();
    return true;
}

} // namespace
} // namespace vorta

extern "C" int32_t lib_init(int32_t phase)
{
    vorta::VtLibrary::init(phase, "VtCom", vorta::init);
    return 0;
}

extern "C" int32_t libraryExit(int32_t phase)
{
    vorta::VtLibrary::exit(phase, vorta::exit);
    return 0;
}

const ModuleDescription platform_module_description = vorta::componentModule("VtCom");
PLATFORM_MODULE_ENTRIES(lib_init, libraryExit)
