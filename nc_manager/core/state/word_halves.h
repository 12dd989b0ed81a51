/// Test tools read addresses and lengths of the manager as two 16-bit words, the low one first.
#pragma once

#include <cstdint>

namespace nc_manager
{

inline void store_halves(uint16_t (&halves)[2], uint32_t value)
{
    halves[0] = static_cast<uint16_t>(value);
    halves[1] = static_cast<uint16_t>(value >> 16);
}

inline void store_halves(uint16_t (&halves)[2], const void* address)
{
    store_halves(halves, static_cast<uint32_t>(reinterpret_cast<uintptr_t>(address)));
}

} // namespace nc_manager
