#pragma once
// Stops bring an axis to standstill on one of two ways: a deceleration profile of its set position, or the
// ramp of the output stage when position control is no longer possible.

#include <cstdint>
#include <span>

#include "parameters/parameter_table.h"
#include "state/controller.h"

namespace drive_emulation
{

/// Which deceleration a stop takes (174, 197, 1193).
namespace stop_ramp
{
inline constexpr uint32_t given = 0;       // by the stop command itself
inline constexpr uint32_t basis = 10;      // of the basis movements, at full rate at once
inline constexpr uint32_t basis_jolt = 11; // the same with jolt time
inline constexpr uint32_t limit = 20;      // limit value, at full rate at once
inline constexpr uint32_t limit_jolt = 21;
inline constexpr uint32_t quickstop_jolt = 22;
inline constexpr uint32_t power_off = 50; // the controller goes off at once
} // namespace stop_ramp

/// Stops on the profile; afterwards the controller stays on or goes off.
void init_emergency_stop(pxc_axis& axis, uint32_t ramp, bool off_afterwards);
/// Does the same for a stop that somebody asked for, which is no drive event.
void stop_by_command(pxc_axis& axis, uint32_t ramp, bool off_afterwards);
/// Stops on the output stage's ramp, or switches off at once.
void init_emergency_ramp(pxc_axis& axis, uint32_t ramp);
/// Stops and switches off.
void init_emergency_reaction(pxc_axis& axis, uint32_t ramp);

/// Runs one cycle of a stop on the profile.
void emergency_stop(pxc_axis& axis);
void EmergencyRampSimulate(pxc_axis& axis);

std::span<const parameter_binding> stop_parameters();

} // namespace drive_emulation
