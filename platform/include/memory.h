/// Memory of the controller for the modules: kernel memory, the temporary pool and the heap behind `malloc`.
/// Blocks belong to the controller, not to the module that asked for them: they outlive it.
#pragma once

#include "status_numbers.h"

#include <cstdint>

namespace platform
{
inline constexpr uint32_t memory_zeroed =
    0x8000; ///< flag of RtkAllocateMemory: the block is filled with zeros
}

extern "C" {

/// Returns 0 or 7005. Flags other than `platform::memory_zeroed` are ignored.
Status RtkAllocateMemory(uint32_t size, uint32_t flags, void** out);
/// `size` 0 = the caller doesn't know it any more, no comparison.
Status RtkFreeMemory(void* address, uint32_t size);

Status TMP_alloc(uint32_t size, void** out);
Status TMP_free(uint32_t size, void* address);

/// The word before a block is its size, rounded up to 4. Size 0 gives a block too.
void* tlsf_malloc(uint32_t size);
void* tlsf_calloc(uint32_t count, uint32_t size);
void* tlsf_realloc(void* address, uint32_t size);
void tlsf_free(void* address);

} // extern "C"
