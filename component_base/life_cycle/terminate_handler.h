/// The end of a module whose exception nobody has caught: the controller is told and stops.
#pragma once

namespace vorta::Internal
{

[[noreturn]] void terminateLibHandler();

} // namespace vorta::Internal
