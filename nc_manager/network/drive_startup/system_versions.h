/// Versions of the drives' boot loaders and operating systems during the common start, and the check whether this manager
/// can work with them.
#pragma once

#include "core/state/manager_records.h"
#include "failed.h"

#include <cstdint>

namespace nc_manager
{

/// First the acyclic channel, for all drives; then the cyclic one for those that could not be read; at last the acyclic
/// one again for those that the cyclic reading gave up.
enum class acyclic_pass : uint8_t
{
    first = 0,
    after_cyclic_reading = 1
};
void GetNcSysModDat_Acyclic_AllNcMod(global_block& manager, acyclic_pass pass);

/// Prepares the cyclic parameter channel of drives in their boot loader. Returns true when it fails.
Failed BootCycPar_GetNcSysModDat_Enable_NcMod(drive_node& node, nc_err_rec& error);
void BootCycPar_GetNcSysModDat_Enable_AllNcMod(global_block& manager);

void BootCycPar_GetNcSysModDat_NcMod_Init(drive_node& node, boot_parameter_list& list);
/// Does one step of reading. Returns true while it is to be called again.
bool BootCycPar_GetNcSysModDat_NcMod_Execute(drive_node& node, boot_parameter_list& list, nc_err_rec& error);
void BootCycPar_GetNcSysModDat_AllNcMod(global_block& manager);

/// Returns true when the drive has no operating system, or one that this manager cannot work with.
bool ncsys_error(global_block& manager, drive_node& node, nc_err_rec& error);

} // namespace nc_manager
