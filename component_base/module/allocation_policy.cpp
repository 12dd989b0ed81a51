// Where the memory of a component module comes from: small blocks from the controller's heap, large ones straight from
// its kernel; whoever gets none finds an entry in the system's log. All names under which the C and C++ libraries, and
// the module itself, ask for memory lead here. Only modules contain this file: a program for tests keeps its own heap.

#include "event_log.h"
#include "memory.h"

#include <algorithm>
#include <cstddef>
#include <cstring>

// What the linker makes of the heap's own names in a module.
extern "C" {
void* __real_tlsf_malloc(uint32_t size);
void* __real_tlsf_calloc(uint32_t count, uint32_t size);
void* __real_tlsf_realloc(void* block, uint32_t size);
void __real_tlsf_free(void* block);
}

namespace
{

constexpr uint32_t largest_heap_block = 99'999;
constexpr uint32_t largest_kernel_block = 0x7FFFFFF0;
constexpr int32_t out_of_memory_event = static_cast<int32_t>(0xC0900414);

/// Stands before each kernel block. The word before a block of the heap is its size too, without the top bit.
struct KernelHeader
{
    static constexpr uint32_t marker = 0x564D454D;
    static constexpr uint32_t kernel_flag = 0x80000000;
    static constexpr uint32_t heap_flags = 3;

    uint32_t marked_size;
    uint32_t flagged_size;
};
static_assert(sizeof(KernelHeader) == 8);

uint32_t sizeWord(const void* block) { return static_cast<const uint32_t*>(block)[-1]; }
bool isKernelBlock(const void* block) { return sizeWord(block) & KernelHeader::kernel_flag; }
uint32_t usableSize(const void* block)
{
    return sizeWord(block) & ~(KernelHeader::kernel_flag | KernelHeader::heap_flags);
}

/// Goes straight to the controller: logging would need memory.
void* reported(void* block)
{
    if (!block)
        eventLogWrite(eventLogIdToHandle(platform::system_event_log), out_of_memory_event, 0, 0,
                      platform::event_data::none, 0, nullptr, nullptr, nullptr);
    return block;
}

void* allocateFromKernel(uint32_t size, uint32_t flags)
{
    if (size > largest_kernel_block)
        return nullptr;
    const uint32_t rounded = (size + 3) & ~3u;
    void* memory = nullptr;
    if (RtkAllocateMemory(rounded + sizeof(KernelHeader), flags, &memory) != 0)
        return nullptr;
    auto* header = static_cast<KernelHeader*>(memory);
    *header = {rounded ^ KernelHeader::marker, rounded | KernelHeader::kernel_flag};
    return header + 1;
}

void release(void* block)
{
    if (!block)
        return;
    if (isKernelBlock(block))
        RtkFreeMemory(static_cast<KernelHeader*>(block) - 1, usableSize(block) + sizeof(KernelHeader));
    else
        __real_tlsf_free(block);
}

void* allocate(uint32_t size)
{
    return reported(size <= largest_heap_block ? __real_tlsf_malloc(size) : allocateFromKernel(size, 0));
}

void* allocateCleared(uint32_t count, uint32_t size)
{
    uint32_t total = 0;
    if (__builtin_mul_overflow(count, size, &total))
        return reported(nullptr);
    return reported(total <= largest_heap_block ? __real_tlsf_calloc(count, size)
                                                : allocateFromKernel(total, platform::memory_zeroed));
}

/// The old block goes only when there is a new one.
void* reallocate(void* block, uint32_t size)
{
    if (!block)
        return allocate(size);
    const bool stays_in_heap = size <= largest_heap_block && !isKernelBlock(block);
    if (stays_in_heap)
        return reported(__real_tlsf_realloc(block, size));
    void* moved = allocate(size);
    if (moved) {
        std::memcpy(moved, block, std::min(usableSize(block), size));
        release(block);
    }
    return moved;
}

} // namespace

struct _reent; // the C library's state for a task, not needed here

extern "C" {

void* malloc(size_t size) { return allocate(size); }
void* calloc(size_t count, size_t size) { return allocateCleared(count, size); }
void* realloc(void* block, size_t size) { return reallocate(block, size); }
void free(void* block) { release(block); }

void* _malloc_r(_reent*, size_t size) { return allocate(size); }
void* _calloc_r(_reent*, size_t count, size_t size) { return allocateCleared(count, size); }
void* _realloc_r(_reent*, void* block, size_t size) { return reallocate(block, size); }
void _free_r(_reent*, void* block) { release(block); }

void* __wrap_tlsf_malloc(uint32_t size) { return allocate(size); }
void* __wrap_tlsf_calloc(uint32_t count, uint32_t size) { return allocateCleared(count, size); }
void* __wrap_tlsf_realloc(void* block, uint32_t size) { return reallocate(block, size); }
void __wrap_tlsf_free(void* block) { release(block); }

} // extern "C"
