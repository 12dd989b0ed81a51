/// Process variables of the user program, found by name.
#pragma once

#include "status_numbers.h"

#include <cstdint>

extern "C" {

/// Gives the address, the length in bytes and the number of array elements (1 = no array) of a variable, e.g. "gAxis1"
/// or "Task:Viewer". The address is valid for the whole run. Returns `no_such_variable` when there is none.
Status PVx_access(uint32_t zero, const char* name, uint32_t zero2, void** address, uint32_t* length,
                  uint32_t* dimension);

} // extern "C"
