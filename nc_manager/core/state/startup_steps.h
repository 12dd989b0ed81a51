/// How far the start of a drive has come, and which of its programs runs.
#pragma once

#include <cstdint>

namespace nc_manager
{

/// Steps of a node's start (`drive_node::net_init_step`): the last one that it has reached, shown in its axis structures.
namespace startup_step
{
inline constexpr int16_t boot_state = 0;
inline constexpr int16_t boot_loader = 100;
inline constexpr int16_t identification = 200;
inline constexpr int16_t downloads = 300;
inline constexpr int16_t operating_system = 400;
inline constexpr int16_t cyclic_operation = 500;
inline constexpr int16_t defaults = 600;
inline constexpr int16_t parameters = 700;
inline constexpr int16_t hardware_information = 750;
inline constexpr int16_t ready = 800;
inline constexpr int16_t parameters_only = 900; ///< the drive has kept running
} // namespace startup_step

/// The values of `drive_node::boot_state`.
namespace boot_state
{
inline constexpr uint16_t unread = 0;
inline constexpr uint16_t boot_loader = 16;
inline constexpr uint16_t boot_loader_again = 17; ///< forces another reset into the boot loader
inline constexpr uint16_t operating_system = 32;
} // namespace boot_state

} // namespace nc_manager
