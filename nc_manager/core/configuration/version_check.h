/// Modules, drives and the manager work together when their versions differ in the lowest four bits at most.
#pragma once

#include <cstdint>

namespace nc_manager
{

constexpr bool versions_fit(uint16_t one, uint16_t other) { return ((one ^ other) & 0xFFF0) == 0; }

} // namespace nc_manager
