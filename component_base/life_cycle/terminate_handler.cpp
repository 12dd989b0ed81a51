/*
 * Ends the program when an exception is not caught or `std::terminate` is called: the module's
 * name and the type of the exception go to the controller before the abort.
 */
#include "life_cycle/terminate_handler.h"

#include "life_cycle/library.h"
#include "logbook.h"

#include <cstdio>
#include <cstdlib>
#include <cxxabi.h>
#include <typeinfo>

namespace vorta::Internal
{
namespace
{

constexpr uint32_t unhandled_exception = 9130;

} // namespace

void terminateLibHandler()
{
    // Without memory of its own: there may be none left.
    char text[256];
    if (const std::type_info* type = abi::__cxa_current_exception_type()) {
        // The type name stays mangled, since demangling it would allocate.
        std::snprintf(text, sizeof text, "%s: %s", VtLibrary::getName(), type->name());
    } else {
        constexpr size_t longest = 99;
        std::snprintf(text, longest + 1, "%s: Terminate called without active exception",
                      VtLibrary::getName());
    }
    ERRxfatal(unhandled_exception, 0, text);
    std::abort();
}

} // namespace vorta::Internal
