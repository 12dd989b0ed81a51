#include "state/module_heap.h"

#include <algorithm>
#include <cstring>

#include "memory.h"
#include "state/emulation.h"

namespace drive_emulation
{

namespace
{

// A segment is a chain of blocks, each behind a header word, closed by a terminal header (size 0, used) and the
// pointer to the next segment. Segments are never given back.
constexpr uint32_t largest_segment = 0x100000;
constexpr uint32_t used = 1;
constexpr uint32_t size_shift = 11; // a block's size in the header's upper bits

struct segment_end
{
    uint32_t terminal;
    uint32_t* next;
};

uint32_t segment_size;
uint32_t* heap;

uint32_t size_of(uint32_t header) { return header >> size_shift; }

uint32_t free_block(uint32_t size) { return size << size_shift; }

uint32_t* behind(uint32_t* header) { return header + 1 + size_of(*header) / 4; }

uint32_t* init_segment()
{
    void* memory = nullptr;
    if (RtkAllocateMemory(segment_size + 4 + sizeof(segment_end), 3, &memory) & 0xFFFF)
        return nullptr;
    auto* first = static_cast<uint32_t*>(memory);
    *first = free_block(segment_size);
    const segment_end end{used, nullptr};
    std::memcpy(behind(first), &end, sizeof(end));
    return first;
}

/// Returns the block behind a terminal header: the first one of the next segment, which is made when there is none.
uint32_t* next_segment(uint32_t* terminal)
{
    uint32_t*& next = reinterpret_cast<segment_end*>(terminal)->next;
    if (next == nullptr)
        next = init_segment();
    return next;
}

void* take(uint32_t* header, uint32_t size)
{
    constexpr uint32_t smallest_rest = 8; // a header and one word
    const uint32_t rest = size_of(*header) - size;
    if (rest >= smallest_rest) {
        *header = free_block(size);
        *behind(header) = free_block(rest - 4);
    }
    *header |= used;
    return header + 1;
}

} // namespace

Failed init_drx_malloc(uint32_t size)
{
    segment_size = std::min(size, largest_segment) & ~3U;
    heap = init_segment();
    return heap == nullptr;
}

void* drx_malloc(uint32_t size)
{
    if (size == 0 || size > segment_size || heap == nullptr)
        return nullptr;
    size = (size + 3) & ~3U;
    for (uint32_t* block = heap; block != nullptr;) {
        if (size_of(*block) == 0 && (*block & used)) {
            block = next_segment(block);
        } else if (*block & used) {
            block = behind(block);
        } else if (size_of(*block) >= size) {
            return take(block, size);
        } else if (uint32_t* next = behind(block); !(*next & used)) {
            *block = free_block(size_of(*block) + size_of(*next) + 4);
        } else {
            block = next;
        }
    }
    return nullptr;
}

void drx_free(void* block)
{
    if (block != nullptr && reinterpret_cast<uintptr_t>(block) % 4 == 0)
        static_cast<uint32_t*>(block)[-1] &= ~used;
}

void* safe_calloc(uint32_t count, uint32_t size)
{
    if (size != 0 && count > largest_segment / size)
        return nullptr;
    void* block = drx_malloc(count * size);
    if (block != nullptr)
        std::memset(block, 0, count * size);
    return block;
}

} // namespace drive_emulation
