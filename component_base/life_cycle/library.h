/// The life of a component module between the loader's calls. The module's entries hand over to `VtLibrary`:
///
///     extern "C" int32_t lib_init(int32_t phase) { VtLibrary::init(phase, "VtServer", initialize); return 0; }
///     extern "C" int32_t libraryExit(int32_t phase) { VtLibrary::exit(phase, exit); return 0; }
#pragma once

#include "life_cycle/library_info.h"
#include "registry.h"

namespace vorta
{

/// What the loader asks for with each call.
namespace loader_phase
{
inline constexpr long prepare = 0;
inline constexpr long start = 1;
inline constexpr long none = 2;            ///< at exit: nothing happens
inline constexpr long everything = 0x8000; ///< both at once
} // namespace loader_phase

class VtLibrary
{
public:
    /// Runs at the end of the start. `com` is NULL when the communication service is not there.
    using InitCallback = void (*)(IComService* com, IService* libraryService);
    /// Is called at the exit until it returns true, for five seconds at most.
    using ExitCallback = bool (*)(IComService* com);

    /// The name is not copied: it must live as long as the module.
    static long init(long phase, const char* libraryName);
    static long init(long phase, const char* libraryName, InitCallback initialize);
    static long init(long phase, const char* libraryName, InitCallback initialize, bool (*unused)());
    static long exit(long phase);
    static long exit(long phase, ExitCallback exit);
    static long initFaceplate(long phase, const char* name, const char* text);

    static ILibraryService* getHandle(); ///< NULL before the start
    static VtLibraryInfo* getInfo();     ///< NULL = the module has no tables
    static const char* getName();
    static long incrementReferenceCount(); ///< -1 before the start
    static long decrementReferenceCount(); ///< -1 before the start
};

} // namespace vorta
