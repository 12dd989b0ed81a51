/// What each loadable module shows the loader: its description and its entries. A module writes, once:
///
///     const ModuleDescription platform_module_description = {.name = "drx40man", .version = 0x52, .revision = 0x40};
///     PLATFORM_MODULE_ENTRIES(module_init, module_exit)
///
/// Entries are `int32_t entry(int32_t phase)` or take no parameter.
#pragma once

#include <cstdint>

struct ModuleSection
{
    const void* address;
    uint32_t length;
};

struct ModuleDescription
{
    const char* name;
    uint8_t version;
    uint8_t revision;
    uint8_t extraCount;
    const ModuleSection* extra; ///< sections 3, 4, ... of the module
    uint8_t objectCount;
    /// The sections 0, 1, ... of an inner object, whose address is that of this array.
    const ModuleSection* object;
    void* (*exceptionState)(void); ///< __cxa_get_globals of the module's own C++ library, or NULL
};

extern "C" __attribute__((visibility("default"))) const ModuleDescription platform_module_description;

/// Marks the entries. The cyclic marker is never called and stands on the exit entry. The entries need C linkage.
#define PLATFORM_MODULE_ENTRIES(init, exit)                                                                  \
    extern "C" __attribute__((visibility("default"), alias(#init))) decltype(init) __KQU__ENTRY_INIT__;      \
    extern "C" __attribute__((visibility("default"), alias(#exit))) decltype(exit) __KQU__ENTRY_EXIT__;      \
    extern "C" __attribute__((visibility("default"), alias(#exit))) decltype(exit) __KQU__ENTRY_CYCLIC__;
