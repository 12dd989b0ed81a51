/// Known bytes behind a piece of memory that modules write to: whoever writes behind its end changes them.
#pragma once

#include <algorithm>
#include <cstdint>

namespace platform
{

inline constexpr uint32_t guard_size = 16;
inline constexpr uint8_t guard_fill = 0xA5;

inline bool guard_is_whole(const uint8_t* guard, const uint8_t* end)
{
    return std::all_of(guard, end, [](uint8_t byte) { return byte == guard_fill; });
}

} // namespace platform
