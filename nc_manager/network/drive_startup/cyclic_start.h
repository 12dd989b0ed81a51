/// Cyclic operation of a node: its data points and timing, and the values that every drive gets before its own parameters.
#pragma once

#include "core/state/manager_records.h"
#include "failed.h"

#include <cstdint>

namespace nc_manager
{

/// Sets up the cyclic operation of a node. Returns true when it fails.
Failed NetworkInit_InitCyclicPlkOperation(drive_node& node, nc_err_rec& error);

/// Sets the start values on the manager's side.
void NetworkInit_InitNcManDefaultValues(drive_node& node);

/// These write the default parameters of the drive over the cyclic channel: they build the list, do one step of sending it
/// (true = call again), or send all of it.
void BootCycPar_InitDraxisDefaultValues_NcMod_Init(drive_node& node, boot_parameter_list& list);
bool BootCycPar_InitDraxisDefaultValues_NcMod_Execute(drive_node& node, boot_parameter_list& list,
                                                      nc_err_rec& error);
void BootCycPar_InitDraxisDefaultValues_NcMod(drive_node& node, nc_err_rec& error);
void BootCycPar_InitDraxisDefaultValues_AllNcMod(global_block& manager);

/// Reads a parameter of each channel over the cyclic channel. Returns 0 or an error number.
uint16_t BootCycPar_ReadParTestCycComm(drive_node& node, nc_err_rec& error);

} // namespace nc_manager
