/// Hardware information in the network trace.
#pragma once

#include <cstdint>

namespace nc_manager::hardware_trace
{

inline constexpr uint16_t order_text = 65406;
inline constexpr uint16_t revision = 65457;
inline constexpr uint16_t serial_head = 65458; ///< product code, as the serial text begins
inline constexpr uint16_t slot = 65460;        ///< of the plug-in card that follows, from 1
inline constexpr uint16_t product_type = 65464;

} // namespace nc_manager::hardware_trace
