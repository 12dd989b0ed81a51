#pragma once

#include "failed.h"
// Memory that the emulation takes while it runs: filter buffers, data blocks, function blocks. The kernel's
// memory must not be asked in a cycle, so the first segment is sized and taken at the start.

#include <cstdint>

namespace drive_emulation
{

/// Takes the first segment, of `size` bytes. Returns true when that has failed.
Failed init_drx_malloc(uint32_t size);
/// Returns a block of `size` bytes, or null when there is no memory or the block is larger than a segment.
void* drx_malloc(uint32_t size);
/// Gives a block back; null is allowed.
void drx_free(void* block);
/// Returns a zeroed block for `count` elements of `size` bytes, or null.
void* safe_calloc(uint32_t count, uint32_t size);

} // namespace drive_emulation
