/// How a component module describes itself to the loader:
///
///     const ModuleDescription platform_module_description = vorta::componentModule("VtServer");
///     PLATFORM_MODULE_ENTRIES(lib_init, libraryExit)
#pragma once

#include "module_entry.h"

#include <cxxabi.h>

namespace vorta
{

/// Each component module carries a C++ library of its own; the controller keeps its exceptions apart for each task.
inline void* exceptionState() { return abi::__cxa_get_globals(); }

constexpr ModuleDescription componentModule(const char* name)
{
    return {.name = name, .version = 0x52, .revision = 0x43, .exceptionState = exceptionState}; // 5.24.3
}

} // namespace vorta
