// FIFOs hold bytes, not messages: a reader waits until as many are there as it wants.

#include "fifos.h"

#include "kernel.h"
#include "platform_call.h"

#include <algorithm>

using namespace platform;

Status RtkCreateFifo(const char* name, uint32_t bytes, uint32_t, uint32_t* id)
{
    PLATFORM_CALL(RtkCreateFifo);
    // `put` and `take` divide by the capacity, so it must not be 0.
    if (bytes == 0)
        return status::wrong_argument;
    Fifo* fifo = nullptr;
    if (const Status failure = kernel.create<Fifo>(name, id, &fifo))
        return failure;
    // The vector's size is the capacity from here on; how much is in use stands in `filling`.
    fifo->bytes.resize(bytes);
    return status::done;
}

Status RtkDeleteFifo(uint32_t id)
{
    PLATFORM_CALL(RtkDeleteFifo);
    Fifo* fifo = kernel.find<Fifo>(id);
    if (!fifo)
        return status::no_such_object;
    kernel.remove(*fifo);
    kernel.give_way();
    return status::done;
}

Status RtkWriteFifo(uint32_t id, const void* message, uint32_t size, uint32_t)
{
    PLATFORM_CALL(RtkWriteFifo);
    Fifo* fifo = kernel.find<Fifo>(id);
    if (!fifo)
        return status::no_such_object;
    if (!message)
        return status::wrong_argument;
    // A message goes in whole or not at all, and the writer does not wait. With 7 of 10 bytes
    // filled, 3 more fit and 4 are refused.
    if (size > fifo->bytes.size() - fifo->filling)
        return status::fifo_full;
    fifo->put(static_cast<const uint8_t*>(message), size);
    // Readers may want different amounts, so all are woken and each checks for itself.
    kernel.wake_all(*fifo, status::done);
    kernel.give_way();
    return status::done;
}

Status RtkReadFifo(uint32_t id, void* message, uint32_t size, int32_t timeout)
{
    PLATFORM_CALL(RtkReadFifo);
    Fifo* fifo = kernel.find<Fifo>(id);
    if (!fifo)
        return status::no_such_object;
    // More than the capacity could never be there at once, so such a reader would wait in vain.
    if (!message || size > fifo->bytes.size())
        return status::wrong_argument;
    // Fixed once before the loop, so that being woken too early does not lengthen the timeout.
    const uint64_t deadline = kernel.deadline(timeout);
    // Checked again after each wait: the write may have been too small, or another reader may have
    // been faster.
    while (fifo->filling < size) {
        if (timeout == 0)
            return status::time_out;
        if (const Status failure = kernel.wait(WaitFor::fifo, fifo, deadline))
            return failure;
        // Must come before `fifo` is used again, since the pointer may no longer lead to a FIFO.
        if (kernel.find_any(id) != fifo) // deleted before this task came to run
            return status::no_such_object;
    }
    fifo->take(static_cast<uint8_t*>(message), size);
    return status::done;
}

void Fifo::put(const uint8_t* from, uint32_t size)
{
    const uint32_t capacity = uint32_t(bytes.size());
    // With capacity 8, `first` 6 and `filling` 1, writing starts at 7: of 3 bytes one goes there
    // and two go to the front.
    const uint32_t end = (first + filling) % capacity;
    const uint32_t until_wrap = std::min(size, capacity - end);
    std::copy_n(from, until_wrap, bytes.begin() + end);
    std::copy_n(from + until_wrap, size - until_wrap, bytes.begin());
    filling += size;
}

// The caller makes sure that `size` bytes are there. Taking 4 from `first` 6 of 8 copies two from
// the end and two from the front, and `first` becomes 2.
void Fifo::take(uint8_t* to, uint32_t size)
{
    const uint32_t until_wrap = std::min(size, uint32_t(bytes.size()) - first);
    std::copy_n(bytes.begin() + first, until_wrap, to);
    std::copy_n(bytes.begin(), size - until_wrap, to + until_wrap);
    first = (first + size) % uint32_t(bytes.size());
    filling -= size;
}
