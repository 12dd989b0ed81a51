/// Memory of the controller for the modules: kernel memory, the temporary pool and the heap behind `malloc`.
/// Blocks belong to the controller, not to the module that asked for them: they outlive it.
#pragma once

#include "status_numbers.h"

#include <cstdint>

namespace platform
{
/// With this flag `RtkAllocateMemory` fills the block with zeros.
inline constexpr uint32_t memory_zeroed = 0x8000;
} // namespace platform

extern "C" {

/// Allocates kernel memory, and returns 0 or `out_of_memory`. Flags other than `platform::memory_zeroed` are ignored.
Status RtkAllocateMemory(uint32_t size, uint32_t flags, void** out);
/// Frees kernel memory. A `size` other than 0 is compared with that of the block.
Status RtkFreeMemory(void* address, uint32_t size);

Status TMP_alloc(uint32_t size, void** out);
Status TMP_free(uint32_t size, void* address);

/// These are the heap behind `malloc`. The word before a block is its size, rounded up to 4. Size 0 gives a block too.
void* tlsf_malloc(uint32_t size);
void* tlsf_calloc(uint32_t count, uint32_t size);
void* tlsf_realloc(void* address, uint32_t size);
void tlsf_free(void* address);

} // extern "C"
