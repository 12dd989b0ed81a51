/// The phase of a node's start-up, which its objects show and which releases them for commands; and the state of its
/// POWERLINK station.
#pragma once

#include "core/state/manager_records.h"

#include <cstdint>

namespace nc_manager
{

/// Phases of a node's start-up that other parts of the manager set or test.
namespace net_phase
{
inline constexpr uint8_t off = 0; ///< no commands
inline constexpr uint8_t requested = 1;
inline constexpr uint8_t ready = 90;
} // namespace net_phase

void set_net_phase(drive_node& node, uint8_t phase);

/// State of the node's station: 4, 5, 7 and 8 allow acyclic requests; emulated drives are always in state 5.
uint32_t get_plState_and_write_change_into_net_trace(drive_node& node);

void nc_sleep_seconds(uint32_t seconds);
void nc_sleep_milliseconds(uint32_t milliseconds);

/// The pause between two looks for an answer.
void nc_sleep_minimim_time();

} // namespace nc_manager
