/// Tells whether the module that has handed something to the framework is still loaded. The address of its code is
/// noted at the hand-over, because the object can't be asked once the module has gone.
#pragma once

#include <dlfcn.h>

namespace platform
{

/// Returns the table of virtual functions, which lies in the module that has made the object.
inline const void* code_of(const void* object) { return *static_cast<const void* const*>(object); }

inline bool is_loaded(const void* code)
{
    Dl_info info;
    return dladdr(code, &info) != 0;
}

} // namespace platform
