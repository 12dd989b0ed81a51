/// The way from a module to the communication service, behind which everything else is found.
#pragma once

#include "registry.h"

namespace vorta
{

/// Looks the service up; returns NULL when it is not there. It outlives the modules that use it, so nobody keeps a
/// reference on it.
IComService* getComService();

/// Three ways of looking it up, which differ in what they remember.
class vortaCom
{
public:
    /// Looks once: a failure stays for the life of the module.
    static IComService* get();
    /// Looks until the service is found, then remembers it.
    static IComService* tryGet();
    /// Looks every time: for the exit, when the service may be gone.
    static IComService* tryGetSafe();
};

} // namespace vorta
