#pragma once
// Memory that the emulation takes while it runs: filter buffers, data blocks, function blocks. The kernel's
// memory must not be asked in a cycle, so the first segment is sized and taken at the start.

#include <cstdint>

namespace drive_emulation
{

/// Returns true when the first segment could not be allocated.
bool init_drx_malloc(uint32_t size);
void* drx_malloc(uint32_t size);
void drx_free(void* block);
/// Zeroed; size in bytes.
void* safe_calloc(uint32_t count, uint32_t size);

} // namespace drive_emulation
