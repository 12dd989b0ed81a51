/// The one call through which clients command an NC object: subject and action say what to do. Each kind of client has an
/// entry of its own.
#pragma once

#include "core/state/manager_records.h"

#include <cstdint>

namespace nc_manager
{

/// User programs.
uint16_t ncaction_hw(nc_object* object, uint16_t subject, uint16_t action);

/// The motion library; `block` is the function block that calls.
uint16_t MC_ncaction_hw(nc_object* object, uint16_t subject, uint16_t action, uint16_t block);

/// The CNC software.
uint16_t CNC_ncaction_hw(DRX40AXIS_typ* axis, uint16_t subject, uint16_t action, uint16_t flags);

/// Status data of the safety controller for an axis.
uint16_t ktf_action_hw(DRX40AXIS_typ* axis, uint16_t request_type, void* buffer, uint16_t size);

} // namespace nc_manager
