// A component module as the tests of the component base need it. It tells an observer what happens in it, and lets
// tests call what only exists inside a module: its allocation functions, its assertions, its end by an exception.

#include "library_tables.h"
#include "life_cycle/exit_handlers.h"
#include "life_cycle/library.h"
#include "logging/log.h"
#include "memory.h"
#include "module/component_module.h"
#include "text/text_functions.h"

#include <cassert>
#include <cstdlib>
#include <map>
#include <stdexcept>

#define EXPORTED extern "C" __attribute__((visibility("default")))

using namespace vorta;

namespace
{

void (*observer)(const char* event) = nullptr;
bool may_exit = true;

void tell(const char* event)
{
    if (observer)
        observer(event);
}

const LibraryTables tables("vorta", "5.24.3.10", "Sample", "5.24.3",
                           {{"Shared", "base_1"}, {"Library", "sample_2"}});
[[maybe_unused]] const VtLibraryInfo* const info =
    Internal::registerLibraryInfo(tables.strings(), tables.data());

void initialize(IComService* com, IService* service)
{
    Log::info({}, service->getInstanceName(), 0x409003E7, "started %s", com ? "with services" : "alone");
}

bool mayExit(IComService*)
{
    tell("exit asked");
    return may_exit;
}

template <char name>
void exitHandler()
{
    const char text[] = {name, '\0'};
    tell(text);
}

struct TellsItsEnd
{
    ~TellsItsEnd() { tell("static object destroyed"); }
};

} // namespace

extern "C" int32_t sample_init(int32_t phase)
{
    VtLibrary::init(phase, "Sample", initialize);
    return 0;
}

extern "C" int32_t sample_exit(int32_t phase)
{
    VtLibrary::exit(phase, mayExit);
    return 0;
}

EXPORTED void sample_observe(void (*new_observer)(const char*)) { observer = new_observer; }
EXPORTED void sample_refuse_exit() { may_exit = false; }
EXPORTED int32_t sample_call_exit(int32_t phase) { return sample_exit(phase); }

EXPORTED void sample_add_exit_handlers()
{
    for (void (*handler)() : {exitHandler<'1'>, exitHandler<'2'>, exitHandler<'3'>, exitHandler<'4'>,
                              exitHandler<'5'>, exitHandler<'6'>, exitHandler<'7'>, exitHandler<'8'>})
        vorta_atexit(handler);
}

EXPORTED void sample_make_static_object() { static TellsItsEnd object; }

/// Uses the C++ library, the text buffers and the logging.
EXPORTED void sample_work()
{
    std::map<int, std::string> texts;
    for (int i = 0; i < 100; ++i)
        stringAppendF(texts[i], "text %d", i);
    llvm::SmallString<8> all;
    for (const auto& [number, text] : texts)
        all += text;
    Log::debug("worker", "%u characters", unsigned(all.size()));
}

[[gnu::noinline]] void fail() { throw std::runtime_error("nobody catches this"); }
EXPORTED void sample_throw_out() noexcept { fail(); }
EXPORTED void sample_assert(int value) { assert(value == 5); }

EXPORTED void* sample_malloc(uint32_t size) { return std::malloc(size); }
EXPORTED void* sample_calloc(uint32_t count, uint32_t size) { return std::calloc(count, size); }
EXPORTED void* sample_realloc(void* block, uint32_t size) { return std::realloc(block, size); }
EXPORTED void sample_free(void* block) { std::free(block); }
/// Past the C library's names: the linker leads these to the same place.
EXPORTED void* sample_heap_malloc(uint32_t size) { return tlsf_malloc(size); }

/// "bad_alloc" when there is no memory for an object of that size.
EXPORTED const char* sample_new(uint32_t size)
{
    try {
        ::operator delete(::operator new(size));
        return "done";
    } catch (const std::bad_alloc&) {
        return "bad_alloc";
    }
}

const ModuleDescription platform_module_description = componentModule("Sample");
PLATFORM_MODULE_ENTRIES(sample_init, sample_exit)
