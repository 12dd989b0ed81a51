/// A drive is either in its boot loader or runs its operating system. These functions read and change that state; they wait
/// for the drive and for its station.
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

/// Which nodes a change concerns.
struct boot_state_change
{
    uint16_t wanted;
    bool selected_only;   ///< nodes that get a download
    bool skip_if_already; ///< in the wanted state
};

/// Answer to `parid::system_module_burn_status`: a module was burnt, and there was no reset since.
inline constexpr uint8_t module_burnt = 16;

inline constexpr uint32_t boot_state_limit_us = 45000000;

/// Does one step of reading a node's boot state. Returns true when it has finished; `error` says whether it failed.
bool ReadBootStateNcMod(drive_node& node, nc_err_rec& error, uint32_t limit_us, boot_state_read mode);
void ReadBootStateAllNcMod(global_block& manager, uint32_t limit_us, boot_state_read mode);

/// Reads a node's boot state, and waits for it. Returns true when it fails.
Failed ReadBootState_WithLoop(drive_node& node, nc_err_rec& error, uint32_t limit_us);
Failed ReadBootStateStepFunction(drive_node& node, nc_err_rec& error);

/// Changes a node's boot state. Returns true when it fails.
Failed ChangeBootState(drive_node& node, nc_err_rec& error, boot_state_change change);
/// Changes the boot state of all nodes. The result shows in their boot states, see `TestBootStateAllNcMod`.
void ChangeBootStateAllNcMod(global_block& manager, boot_state_change change);

/// Does the same, and the boot states are read again if there was anything to change.
void change_and_read_boot_states(global_block& manager, boot_state_change change);

/// A drive that is in its boot loader already gets a reset all the same, if the manager is configured so.
void force_reset_if_configured(drive_node& node);

/// Nodes in another state than the wanted one get the error.
void TestBootStateAllNcMod(global_block& manager, uint16_t wanted);

/// After a download some drives wait in their boot loader until they are switched off. Returns true when this one does,
/// or cannot be asked.
bool TestDraxisResetAfterNcSysDL_NcMod(drive_node& node, nc_err_rec& error);
void TestDraxisResetAfterNcSysDL_AllNcMod(global_block& manager);

/// Sets the cycle-time mode that the interface configures. Returns false when the drive refuses it.
bool drive_cycle_time_mode_ok(drive_node& node, nc_err_rec& error);

} // namespace nc_manager
