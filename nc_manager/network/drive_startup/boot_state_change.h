/// Brings drives into their boot loader or starts their operating system, and tests whether they have got there. These
/// functions wait for the drives.
#pragma once

#include "core/state/manager_records.h"
#include "failed.h"

#include <cstdint>

namespace nc_manager
{

/// A change, and which nodes it concerns.
struct boot_state_change
{
    uint16_t wanted;
    bool selected_only = false;  ///< nodes that get a download
    bool skip_if_already = true; ///< in the wanted state
};

/// Answer to `parid::system_module_burn_status`: a module was burnt, and there was no reset since.
inline constexpr uint8_t module_burnt = 16;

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

} // namespace nc_manager
