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

/// The values of `node_reinit::step`.
namespace reinit_step
{
inline constexpr uint16_t begin = 0;
inline constexpr uint16_t look_for_drive = 100;
inline constexpr uint16_t read_boot_state = 110;
inline constexpr uint16_t choose_start = 200;
inline constexpr uint16_t post_start = 300;
inline constexpr uint16_t start_runs = 310;
inline constexpr uint16_t wait_for_request = 400;
inline constexpr uint16_t end_commands = 1000; ///< before the common start-up
inline constexpr uint16_t commands_ending = 1100;
inline constexpr uint16_t at_rest = 1200;
} // namespace reinit_step

/// The values of `node_reinit::idle_request`.
namespace idle_request
{
inline constexpr uint8_t posted = 1;
inline constexpr uint8_t answered = 2;
} // namespace idle_request

/// The values of `node_reinit::request`.
namespace reinit_request
{
inline constexpr uint8_t none = 0;
inline constexpr uint8_t made = 1;
inline constexpr uint8_t running = 2;
} // namespace reinit_request

} // namespace nc_manager
