// A module as the platform's tests need it: it counts its cycles, and two of its tasks handle exceptions at the same
// time.

#include "kernel.h"
#include "module_entry.h"
#include "task_classes.h"

#include <cstring>
#include <cxxabi.h>
#include <map>
#include <stdexcept>
#include <string>

extern "C" {
__attribute__((visibility("default"))) int sample_cycles = 0;
__attribute__((visibility("default"))) int sample_phases = 0; ///< one digit for each entry call: phase + 1
}

namespace
{

uint32_t cyclic_program = 0;

void* exception_state() { return abi::__cxa_get_globals(); }

void count_cycle(void*) { ++sample_cycles; }

} // namespace

extern "C" int32_t sample_init(int32_t phase)
{
    sample_phases = sample_phases * 10 + phase + 1;
    if (phase == 1)
        cyclic_program = cypCreateDynamicProgEx(count_cycle, nullptr, 1, 0, "sample");
    return 0;
}

extern "C" int32_t sample_exit(int32_t)
{
    cypDeleteDynamicProg(cyclic_program);
    return 0;
}

/// Enters unless somebody is inside. Between the look and the mark anybody can come in: tests find this fault.
extern "C" __attribute__((visibility("default"))) bool sample_enters(volatile uint8_t* inside)
{
    if (*inside)
        return false;
    *inside = 1;
    return true;
}

/// Throws `text`, sleeps while it handles the exception, throws it on and returns whether the same text arrived.
extern "C" __attribute__((visibility("default"))) bool sample_rethrows(const char* text)
{
    // Containers and exceptions come from the module's own C++ library.
    std::map<std::string, int> used{{text, 1}};
    try {
        try {
            throw std::runtime_error(used.begin()->first);
        } catch (...) {
            RtkSleepTaskUsec(100);
            throw;
        }
    } catch (const std::exception& caught) {
        return std::strcmp(caught.what(), text) == 0;
    }
}

const ModuleDescription platform_module_description = {
    .name = "sample", .version = 0x12, .revision = 0x34, .exceptionState = exception_state};
PLATFORM_MODULE_ENTRIES(sample_init, sample_exit)
