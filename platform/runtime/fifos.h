/// A FIFO as the kernel keeps it: a ring of bytes.
#pragma once

#include "scheduler.h"

namespace platform
{

struct Fifo final : KernelObject
{
    static constexpr ObjectKind own_kind = ObjectKind::fifo;
    Fifo() : KernelObject(own_kind) {}

    void put(const uint8_t* from, uint32_t size);
    void take(uint8_t* to, uint32_t size);

    std::vector<uint8_t> bytes;
    uint32_t first = 0;
    uint32_t filling = 0;
};

} // namespace platform
