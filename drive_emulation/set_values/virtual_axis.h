#pragma once
// Every emulated axis carries a virtual one: a second set-value generator without controller, encoder or
// limit switches, whose position serves as a master.

#include <cstdint>
#include <span>

#include "cam/automat_record.h"
#include "failed.h"
#include "parameters/parameter_table.h"
#include "profile/profile_generator.h"
#include "state/controller.h"
#include "state/set_values.h"

namespace drive_emulation
{

void init_vax1_first(pxc_axis& axis);

/// Returns true and writes the response error while a stop runs.
Failed check_not_stopping_vax1(const pxc_axis& axis);
/// Starts a movement on the profile, with start_flag bits. Returns true when refused; then nothing has changed.
Failed init_nachlauffunktion_f_vax1(pxc_axis& axis, uint16_t command, uint32_t flags);
/// Stops with a ramp of stop_ramp; `deceleration`, per cycle squared, is for stop_ramp::given.
void init_movement_stop(pxc_axis& axis, stop_cause cause, uint32_t ramp, float deceleration = 0);
/// Ends the movement at once, without a ramp.
void end_movement_vax1(pxc_axis& axis);
/// Stops with the limit decelerations, and without a configuration with those of the basis movements.
void stop_at_limits_vax1(pxc_axis& axis, stop_cause cause);
/// Stops the movement after an error.
void abort_movement_vax1(pxc_axis& axis);

std::span<const parameter_binding> virtual_axis_parameters();

} // namespace drive_emulation
