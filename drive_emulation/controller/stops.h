#pragma once
// Stops bring an axis to standstill on one of two ways: a deceleration profile of its set position, or the
// ramp of the output stage when position control is no longer possible.

#include <cstdint>
#include <span>

#include "parameters/parameter_table.h"
#include "state/controller.h"

namespace drive_emulation
{

/// Stops on the profile; afterwards the controller stays on or goes off.
void init_emergency_stop(pxc_axis& axis, uint32_t ramp, bool off_afterwards,
                         stop_cause cause = stop_cause::drive_event);
/// Stops on the output stage's ramp, or switches off at once.
void init_emergency_ramp(pxc_axis& axis, uint32_t ramp, stop_cause cause = stop_cause::drive_event);
/// Stops and switches off.
void init_emergency_reaction(pxc_axis& axis, uint32_t ramp);

/// Stops the axis with an error when a limit switch closes in the direction of movement. Returns whether it has.
bool cyclic_check_limit_switch(pxc_axis& axis);
/// Ends every movement of the set-value generator at once, and with it a homing.
void stop_sgen_movement(pxc_axis& axis);

/// Runs one cycle of a stop on the profile.
void emergency_stop(pxc_axis& axis);
void EmergencyRampSimulate(pxc_axis& axis);

std::span<const parameter_binding> stop_parameters();

} // namespace drive_emulation
