/// Where the memory of a component module comes from: small blocks from the controller's heap, large ones straight from
/// its kernel; whoever gets none finds an entry in the system's log. In a module `malloc`, `new` and their kin are these
/// functions.
#pragma once

#include <cstddef>

namespace vorta::memory
{

inline constexpr size_t largest_heap_block = 99'999;

void* allocate(size_t size);
void* allocateCleared(size_t count, size_t size);
void* reallocate(void* block, size_t size);
void release(void* block);

} // namespace vorta::memory
