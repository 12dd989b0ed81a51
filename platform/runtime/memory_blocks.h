/// The blocks that modules hold, for tests: which live, and how much memory there is.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace platform
{

struct MemoryBlock
{
    const void* address;
    uint32_t size;
    std::string task; ///< that asked for it
};

/// In the order of allocation. Blocks outlive the modules and the controller that they were made for.
std::vector<MemoryBlock> live_memory_blocks();

/// From now on allocations fail that would make the live blocks larger than `bytes` together.
void limit_memory(uint64_t bytes);

/// Complains about each block behind which somebody has written.
void check_memory_blocks();

} // namespace platform
