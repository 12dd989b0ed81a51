/// Interfaces of emulated and simulated drives. The manager describes them in a `PXC_NcCfg` with the memory that stands in
/// for the network frames, and starts the module that runs the drives.
#pragma once

#include "core/state/manager_records.h"
#include "failed.h"

#include <cstdint>

namespace nc_manager
{

/// Set up one interface; errors stay in the objects and in the broadcast record.
void PXC_IF_Init(global_block& manager, uint8_t interface_index, PXC_NcCfg& emulation,
                 PXC_NcCfg_If& interface);
void SIM_IF_Init(global_block& manager, uint8_t interface_index, PXC_NcCfg& simulation,
                 PXC_NcCfg_If& interface);

/// Sets up the broadcast record of a virtual interface. Returns 0 or the error number.
uint16_t nc_virt_if_init_MN_PRes(const PXC_NcCfg& configuration, const PXC_NcCfg_If& interface,
                                 nc_bcast_if& channel);

/// Tells the axis where it finds the library's cyclic data: in the images, or in a larger buffer when the library
/// handles them.
void init_PXC_Node_CycUsDrv(PXC_NcCfg_Axis& axis, drive_node& node, uint8_t channel);

/// Shows configured time-outs in the logbook.
void PXC_NcCfg_SpecialPar_Info(const global_block& manager);

/// Returns true when the module has no start function or it failed; the manager's init record says so.
Failed PXC_CallStartFunction(global_block& manager, PXC_NcCfg& configuration, const char* module_name);

/// A virtual drive runs the software of its module: version and date of that module are those of the drive.
void PXC_Node_InitNcSysModDat(drive_node& node, uint16_t version, uint8_t drive_type, void* module);

} // namespace nc_manager
