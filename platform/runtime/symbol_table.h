/// What the symbol look-ups find, and the operating system's shared record, as a test sets them.
#pragma once

#include "system_globals.h"

#include <string>

namespace platform
{

/// Names are those of the look-ups: kernel functions with an underscore in front.
void hide_symbol(const std::string& name);
/// Also adds a name that is not offered.
void replace_symbol(const std::string& name, void* function);
/// Back to what the controller offers.
void restore_symbols();

SystemGlobals& system_globals();
/// A new record: version ("A460"), kind of target, service mode; an empty NC list.
void renew_system_globals(const std::string& version, uint16_t target_kind, bool service_mode);
/// Whether the anchor word leads to the record.
void offer_system_globals(bool offered);

} // namespace platform
