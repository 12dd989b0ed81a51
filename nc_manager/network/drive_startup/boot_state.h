/// A drive is either in its boot loader or runs its operating system. These functions ask it, and wait for the drive and for
/// its station.
#pragma once

#include "core/state/manager_records.h"
#include "failed.h"

#include <cstdint>

namespace nc_manager
{

/// Which nodes a common reading concerns.
enum class boot_state_read : uint8_t
{
    all = 0,
    unchanged = 1, ///< no change of their state was requested
    changed = 2
};

inline constexpr uint32_t boot_state_limit_us = 45000000;

/// Does one step of reading a node's boot state. Returns true when it has finished; `error` says whether it failed.
bool ReadBootStateNcMod(drive_node& node, nc_err_rec& error, uint32_t limit_us, boot_state_read mode);
void ReadBootStateAllNcMod(global_block& manager, uint32_t limit_us, boot_state_read mode);

/// Reads a node's boot state, and waits for it. Returns true when it fails.
Failed ReadBootState_WithLoop(drive_node& node, nc_err_rec& error, uint32_t limit_us);
Failed ReadBootStateStepFunction(drive_node& node, nc_err_rec& error);

} // namespace nc_manager
