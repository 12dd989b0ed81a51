/// Cycles of the network, of task classes and of the I/O system work together when one is a multiple of the other.
#pragma once

#include <algorithm>
#include <cstdint>

namespace nc_manager
{

constexpr bool has_integral_ratio(uint32_t a, uint32_t b)
{
    const auto [smaller, larger] = std::minmax(a, b);
    return smaller != 0 && larger % smaller == 0;
}

} // namespace nc_manager
