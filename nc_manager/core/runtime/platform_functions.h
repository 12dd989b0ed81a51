/// Finding the controller's functions by name when the manager starts, and its memory.
#pragma once

#include "core/state/platform_functions.h"
#include "failed.h"

#include <cstdint>

namespace nc_manager
{

/// What to do when a function is missing.
enum class when_missing
{
    silent,
    log_error,
    log_warning
};

/// Both return true when the function is missing. A library function's slot then keeps what it holds, a kernel
/// function's slot is 0.
Failed get_p_global_function(const char* name, void* slot, when_missing missing);
Failed get_p_hx_function(const char* name, void* slot, when_missing missing);

/// Returns true when the controller lacks functions that the manager cannot do without.
Failed InitHxFunct(HxFunct& functions);

/// Compares versions like "A460": the digits first, then the letter.
bool HX_has_min_version(const char* version, const char* minimum);

/// Allocates zeroed memory that outlives the module. Returns the low 16 bits of the kernel's status.
uint16_t nc_mem_alloc_and_clear(uint32_t size, void** address);
uint16_t nc_mem_free(void* address);

} // namespace nc_manager
