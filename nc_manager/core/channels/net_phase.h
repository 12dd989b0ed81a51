/// The phase of a node's start-up, which its objects show and which releases them for commands; and the state of its
/// POWERLINK station.
#pragma once

#include "core/state/manager_records.h"

#include <cstdint>

namespace nc_manager
{

/// Phases of a node's start-up (`drive_node::net_phase`).
namespace net_phase
{
inline constexpr uint8_t off = 0; ///< no commands
inline constexpr uint8_t requested = 1;
inline constexpr uint8_t start = 9;
inline constexpr uint8_t boot_state_read = 10;
inline constexpr uint8_t boot_loader_requested = 20;
inline constexpr uint8_t boot_loader_download = 30; ///< + 1: another drive gets one
inline constexpr uint8_t system_download = 40;      ///< + 1: another drive gets one
inline constexpr uint8_t system_requested = 50;
inline constexpr uint8_t cyclic_operation = 60;
inline constexpr uint8_t parameters = 70;
inline constexpr uint8_t hardware_information = 80;
inline constexpr uint8_t ready = 90;
} // namespace net_phase

void set_net_phase(drive_node& node, uint8_t phase);

/// Shows the version of the drive's operating system in all objects of the node.
void enter_ncsys_version_into_ncobj(drive_node& node);

/// In place of the last state seen: whatever comes next is new, and an entry in the network trace.
inline constexpr uint16_t none_seen = 0xFFFF;

/// States of a POWERLINK station or interface.
namespace plk_state
{
inline constexpr uint32_t missing = 0;
inline constexpr uint32_t starting = 2;
inline constexpr uint32_t starting_late = 3;
inline constexpr uint32_t cyclic = 5;
inline constexpr uint32_t fatal_error = 15;
inline constexpr uint32_t wrong_ident = 0xFFFF;

/// A station or interface that starts moves the limit of whoever waits for it; one that starts again and again must not do
/// that for ever.
inline constexpr uint32_t longest_start_us = 120000000;

constexpr bool is_starting(uint32_t state) { return state == starting || state == starting_late; }
constexpr bool allows_acyclic(uint32_t state) { return state == 4 || state == 5 || state == 7 || state == 8; }
} // namespace plk_state

/// Returns the state of the node's station, see `plk_state`; emulated drives are always in cyclic operation.
uint32_t get_plState_and_write_change_into_net_trace(drive_node& node);

void nc_sleep_seconds(uint32_t seconds);
void nc_sleep_milliseconds(uint32_t milliseconds);

/// The pause between two looks for an answer.
void nc_sleep_minimim_time();

} // namespace nc_manager
