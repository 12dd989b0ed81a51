/// What modules ask the controller about itself.
#pragma once

#include "clock_and_text.h"

namespace KQ::Core
{

using CRealtime = ::CalendarTime;

bool IsServiceMode();              ///< component modules then start nothing
bool IsHxSim();                    ///< the hardware is simulated
const char* GetHxVersionStr();     ///< "J4.93"; NULL while the controller has not published it
void GetRealtime(CRealtime& time); ///< with Sunday = 0
unsigned long GetUsecCounter();
/// Returns a function of the controller's library, or NULL when it is missing.
void* GetAddressOfSymbol(const char* name);

} // namespace KQ::Core

extern "C" {
bool IsServiceMode(void);
bool IsHxSim(void);
const char* GetHxVersionStr(void);
}
