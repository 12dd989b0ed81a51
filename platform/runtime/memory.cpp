/*
 * Hands out memory blocks that carry a header in front and guard bytes behind, so that misuse
 * shows when a block is released or checked. The platform's functions differ in placement, fill
 * and error reporting, but meet in allocate and release. These two keep a ring of live headers and
 * the sum of live bytes, which the memory limit and the list for tests rely on.
 */
#include "memory.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "runtime/complaints.h"
#include "runtime/guard_bytes.h"
#include "runtime/memory_blocks.h"
#include "runtime/platform_call.h"
#include "runtime/scheduler.h"

namespace platform
{
namespace
{

constexpr uint8_t fresh_fill = 0xCD;
constexpr uint8_t freed_fill = 0xDD;
constexpr uint32_t alignment = 16;
constexpr uint32_t largest_block = 0x40000000;

/// Stands directly before each block; its last word is the size that the heap's users read.
struct BlockHeader
{
    BlockHeader* previous;
    BlockHeader* next;
    uint32_t mark;
    uint32_t size;
    char task[12];
    uint32_t rounded_size;
};
// A block starts directly behind its header, so a header size divisible by 16 gives both the same
// remainder: 0 for heap, 8 for kernel. With pointers of 4 bytes the header takes 32 bytes. release
// relies on this too.
static_assert(sizeof(BlockHeader) % alignment == 0);

constexpr uint32_t live_mark = 0x4C495645;
constexpr uint32_t freed_mark = 0x46524545;

/// Kernel memory begins 8 above a multiple of 16: its users hand out what lies 8 behind the start, aligned to 16.
enum class Placement : uint32_t
{
    heap = 0,
    kernel = 8
};

// The end of the ring is itself a header, so linking and unlinking need no case for an empty list.
// constinit has it ready before constructors of other globals run, which may already allocate.
constinit BlockHeader list_end{&list_end, &list_end};
uint64_t live_bytes = 0;
uint64_t memory_limit = UINT64_MAX;

BlockHeader* header_of(void* block) { return static_cast<BlockHeader*>(block) - 1; }

uint8_t* start_of(BlockHeader* header) { return reinterpret_cast<uint8_t*>(header + 1); }

void* allocate(uint32_t size, Placement placement, uint8_t fill)
{
    // The cap on size keeps the 32-bit sums below from overflowing, and the 64-bit live_bytes does
    // the same for the limit. Only requested bytes count, not header, rounding or guard.
    if (size > largest_block || live_bytes + size > memory_limit)
        return nullptr;
    const uint32_t rounded = (size + 3) & ~3u;
    const auto displacement = static_cast<uint32_t>(placement);
    const uint32_t whole = displacement + sizeof(BlockHeader) + rounded + guard_size;
    // aligned_alloc wants a size that is a multiple of the alignment, hence the second rounding.
    auto* memory =
        static_cast<uint8_t*>(std::aligned_alloc(alignment, (whole + alignment - 1) & ~(alignment - 1)));
    if (memory == nullptr)
        return nullptr;
    // The new header goes in before list_end, at the tail, which keeps the list in order of
    // allocation. The empty braces zero the task name, so the 11 characters copied at most stay
    // terminated.
    auto* header =
        new (memory + displacement) BlockHeader{list_end.previous, &list_end, live_mark, size, {}, rounded};
    std::strncpy(header->task, current_task_name(), sizeof header->task - 1);
    header->previous->next = header;
    list_end.previous = header;
    live_bytes += size;
    std::memset(start_of(header), fill, size);
    // The guard begins at the first byte behind the requested size, not behind the rounded one:
    // for 13 bytes, rounded to 16, it covers 3 bytes of padding plus guard_size. An overrun by one
    // byte is thus found.
    std::memset(start_of(header) + size, guard_fill, rounded - size + guard_size);
    return start_of(header);
}

void check_guard(BlockHeader* header)
{
    const uint8_t* start = start_of(header);
    if (!guard_is_whole(start + header->size, start + header->rounded_size + guard_size))
        complain("wrote behind a block of %u bytes, made by %s", header->size, header->task);
}

Status release(void* block, uint32_t expected_size)
{
    BlockHeader* header = header_of(block);
    // The mark is tested before anything is changed: without a live mark the links cannot be
    // relied on, so the block is neither unlinked nor given back.
    if (header->mark != live_mark) {
        complain(header->mark == freed_mark ? "freed memory twice" : "freed memory that is no block");
        return status::wrong_argument;
    }
    // An expected size of 0 skips the comparison; tlsf_free and tlsf_realloc pass it because their
    // callers name no size.
    if (expected_size != 0 && expected_size != header->size)
        complain("freed a block of %u bytes as %u bytes", header->size, expected_size);
    check_guard(header);
    header->previous->next = header->next;
    header->next->previous = header->previous;
    header->mark = freed_mark;
    live_bytes -= header->size;
    std::memset(block, freed_fill, header->size);
    // aligned_alloc returned a multiple of 16, so the header's remainder is the displacement that
    // allocate added: 0 or 8. Taking it off gives the pointer that free needs.
    const auto displacement = reinterpret_cast<uintptr_t>(header) % alignment;
    std::free(reinterpret_cast<uint8_t*>(header) - displacement);
    return status::done;
}

Status answer(void* block, void** out)
{
    *out = block;
    return block != nullptr ? status::done : status::out_of_memory;
}

} // namespace

std::vector<MemoryBlock> live_memory_blocks()
{
    std::vector<MemoryBlock> blocks;
    for (BlockHeader* header = list_end.next; header != &list_end; header = header->next)
        blocks.push_back({start_of(header), header->size, header->task});
    return blocks;
}

// A limit below the present sum frees nothing; allocations fail until enough blocks have been
// released.
void limit_memory(uint64_t bytes) { memory_limit = bytes; }

void check_memory_blocks()
{
    for (BlockHeader* header = list_end.next; header != &list_end; header = header->next)
        check_guard(header);
}

} // namespace platform

using namespace platform;

Status RtkAllocateMemory(uint32_t size, uint32_t flags, void** out)
{
    PLATFORM_CALL(RtkAllocateMemory);
    return answer(allocate(size, Placement::kernel, (flags & memory_zeroed) != 0 ? 0 : fresh_fill), out);
}

Status RtkFreeMemory(void* address, uint32_t size)
{
    PLATFORM_CALL(RtkFreeMemory);
    return address != nullptr ? release(address, size) : status::wrong_argument;
}

Status TMP_alloc(uint32_t size, void** out)
{
    PLATFORM_CALL(TMP_alloc);
    return answer(allocate(size, Placement::heap, fresh_fill), out);
}

Status TMP_free(uint32_t size, void* address)
{
    PLATFORM_CALL(TMP_free);
    return address != nullptr ? release(address, size) : status::wrong_argument;
}

void* tlsf_malloc(uint32_t size)
{
    PLATFORM_CALL(tlsf_malloc);
    return allocate(size, Placement::heap, fresh_fill);
}

void* tlsf_calloc(uint32_t count, uint32_t size)
{
    PLATFORM_CALL(tlsf_calloc);
    // Multiplied in 64 bits, because 0x10000 times 0x10000 would come out as 0 in 32 bits and
    // yield a tiny block. Here it exceeds largest_block and gives NULL.
    const uint64_t whole = uint64_t{count} * size;
    return whole <= largest_block ? allocate(static_cast<uint32_t>(whole), Placement::heap, 0) : nullptr;
}

void* tlsf_realloc(void* address, uint32_t size)
{
    PLATFORM_CALL(tlsf_realloc);
    // The new block is made first, so on failure the old one stays valid and untouched. Until the
    // move is over both count towards the limit. A size of 0 still yields a block.
    void* moved = allocate(size, Placement::heap, fresh_fill);
    if (moved != nullptr && address != nullptr) {
        // Copies the smaller of both sizes: growing from 8 to 20 bytes copies 8, and the other 12
        // keep fresh_fill.
        std::memcpy(moved, address, std::min(size, header_of(address)->size));
        release(address, 0);
    }
    return moved;
}

void tlsf_free(void* address)
{
    PLATFORM_CALL_ELSE(tlsf_free, return );
    if (address != nullptr)
        release(address, 0);
}
