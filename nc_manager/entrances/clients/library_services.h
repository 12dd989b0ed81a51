/// Services of the manager for the motion library and other clients that need no NC object.
#pragma once

#include "core/state/manager_records.h"

#include <cstdint>

namespace nc_manager
{

/// The values of mc_install_function_req.status.
namespace library_function_status
{
inline constexpr uint16_t installed = 0;
inline constexpr uint16_t failed = 1;
inline constexpr uint16_t pending = 0xFFFF;
} // namespace library_function_status

/// Copies what the drive has told about itself into an 8-byte record.
uint16_t DraxisHwInfoVersionIndependent(DRX40AXIS_typ* axis, void* record, uint32_t size, uint16_t version);

/// Carries out an action that needs no object. The meaning of `request` and `value` depends on subject and action.
/// Calls of function blocks show in the network trace.
uint16_t McNcaction_pParStruct(MC_NC_LIST* manager, void* request, void* value, uint16_t subject,
                               uint16_t action, uint16_t block);
uint16_t McNcaction_pParStruct_execute(global_block& manager, void* request, void* value, uint16_t subject,
                                       uint16_t action);

} // namespace nc_manager
