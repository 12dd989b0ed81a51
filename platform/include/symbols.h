/// Look-up of the controller's functions at run time. Library functions are found under their own name, kernel
/// functions under their name with an underscore in front.
#pragma once

#include "status_numbers.h"

extern "C" {

/// Finds a library function. When it is missing, `slot` keeps what it holds; `info` may be NULL.
Status SystemGotSearch(const char* name, void** slot, uint32_t* info);
/// Finds a kernel function ("_moFindByName"); NULL = missing.
void* sysSymFindByName(const char* name);

/// Returns true on a controller that only simulates its hardware.
bool targetIsHxSim(void);

} // extern "C"
