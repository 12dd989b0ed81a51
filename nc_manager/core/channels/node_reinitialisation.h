/// Starts a node again that has dropped out of the network and returned, or that an NC action asks for, while all others
/// go on. The NC task moves on by one step a cycle; what has to wait is done by the idle task.
#pragma once

#include "core/state/manager_records.h"

#include <cstdint>

namespace nc_manager
{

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

/// Runs one cycle; nothing while the node's trace-suppress counter is set.
void TK_begin_net_init(global_block& manager, drive_node& node);
void TcNetInitFunction(global_block& manager, drive_node& node);

} // namespace nc_manager
