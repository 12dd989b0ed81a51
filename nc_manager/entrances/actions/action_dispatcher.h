/// The one call through which clients command an NC object: subject and action say what to do. Each kind of client has an
/// entry of its own, which marks the call in the network trace.
#pragma once

#include "core/state/manager_records.h"

#include <cstdint>

namespace nc_manager
{

/// Where the caller of `ncaction_hw_execute` stands and what it works on.
namespace caller
{
inline constexpr uint16_t outside_nc_class = 0x1000; ///< never runs a step at once
inline constexpr uint16_t alternative_structure = 0x2000;
inline constexpr uint16_t in_nc_class = 0x4000;
/// The test tool and the library's begin hook know that they work on the tool's copy of the axis structure.
inline constexpr uint16_t knows_copy = 0x8000;
} // namespace caller

/// The entry for user programs.
uint16_t ncaction_hw(nc_object* object, uint16_t subject, uint16_t action);

/// The entry for the motion library; `block` is the function block that calls, 0 = not traced.
uint16_t MC_ncaction_hw(nc_object* object, uint16_t subject, uint16_t action, uint16_t block);

/// The entry for the CNC software. Bit 0 of `flags` keeps the call out of the trace, the others are those of `caller`.
uint16_t CNC_ncaction_hw(DRX40AXIS_typ* axis, uint16_t subject, uint16_t action, uint16_t flags);

/// The entry for the test link, whose user may hold an axis structure that has been overwritten.
uint16_t MotionComp_ncaction_hw(nc_object* object, uint16_t subject, uint16_t action);

/// The entry for the web diagnostics.
uint16_t HvcMotion_ncaction_hw(nc_object* object, uint16_t subject, uint16_t action);

/// Carries an action out and returns an `action_status`. What is accepted but not done at once runs in the NC cycle.
uint16_t ncaction_hw_execute(nc_object* object, uint16_t subject, uint16_t action, uint16_t flags);

/// Gives the status data of the safety controller for an axis.
uint16_t ktf_action_hw(DRX40AXIS_typ* axis, uint16_t request_type, void* buffer, uint16_t size);

/// Shows in the node's axes that the network start-up has begun.
void SetAxObjectUserStatus_NETPHASE_INIT_STARTED(drive_node& node);

} // namespace nc_manager
