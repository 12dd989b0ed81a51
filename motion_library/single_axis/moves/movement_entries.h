/// List entries that blocks outside the move engine need too when they start a movement.
#pragma once

#include "single_axis/moves/limits.h"
#include "state/library_records.h"

namespace motion_library
{

/// Returns whether a value that the drive has may be above a limit. A void shadow may stand for any value.
inline bool may_exceed(float shadow, float limit) { return !(shadow <= limit); }

/// Returns the value of a start parameter that takes a speed.
StartValue start_speed(float speed, uint8_t mode = 0);

/// Returns `move_direction::positive` or `negative` for the `Direction` of a movement at a speed. `current` asks both the last
/// speed and the actual one: an axis that has just turned round keeps its old direction.
uint8_t direction_of_speed(const DRX40AXIS_typ&, uint8_t direction);

/// Adds the speeds of a movement to a target; 0 for a direction that the axis must not take.
void add_speeds_to_target(ParameterList&, McObj&, const MovementValues&);
/// Leaves room for an override in the speed that a movement at a speed does not need: the drive refuses one that would take
/// either speed beyond its limit.
void limit_unused_speed(ParameterList&, McObj&, bool moves_negative);
void add_accelerations(ParameterList&, McObj&, const MovementValues&);

/// Adds the command that brings the axis to rest, the drive's halt or its stop. An axis can always be halted: a deceleration that
/// is too small, too great or no number gives way to the axis's limit.
void add_limited_halt(ParameterList&, const DRX40AXIS_typ&, float deceleration, Slot command = Slot::halt);

/// Notes the target that the axis is on its way to: the next distance counts from it.
void set_commanded_target(McObj&, int32_t base, int32_t inside);

} // namespace motion_library
