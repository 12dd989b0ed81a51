// Where LLVM's containers get their memory when they grow. When there is none, the library's own code would end the
// controller: no exception can leave it. This throws, as the containers of the C++ library do.

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <llvm/ADT/SmallVector.h>
#include <new>

namespace
{

/// With the content of the old block, which may be NULL.
void* resized(void* block, size_t elements, size_t element_size)
{
    size_t size = 0;
    if (!__builtin_mul_overflow(elements, element_size, &size))
        if (void* memory = std::realloc(block, size))
            return memory;
    throw std::bad_alloc();
}

size_t grown(size_t capacity, size_t needed) { return std::max(needed, 2 * capacity + 1); }

} // namespace

template <>
void* llvm::SmallVectorBase<uint32_t>::mallocForGrow(size_t needed, size_t element_size, size_t& new_capacity)
{
    new_capacity = grown(capacity(), needed);
    return resized(nullptr, new_capacity, element_size);
}

template <>
void llvm::SmallVectorBase<uint32_t>::grow_pod(void* room_inside, size_t needed, size_t element_size)
{
    const size_t new_capacity = grown(capacity(), needed);
    const bool is_inside = BeginX == room_inside;
    void* const elements = resized(is_inside ? nullptr : BeginX, new_capacity, element_size);
    if (is_inside)
        std::memcpy(elements, BeginX, size() * element_size);
    BeginX = elements;
    Capacity = new_capacity;
}
