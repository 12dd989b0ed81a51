#pragma once
// The profile generator turns a movement command into one set position a cycle. Speeds are kept in units per
// cycle, accelerations in units per cycle squared; parameters carry units/s and units/s^2.
// The axis and its virtual axis own one record each and share everything here and in movements/ that takes a record.

#include <cstdint>

#include "failed.h"
#include "parameters/cyclic_function_list.h"
#include "parameters/parameter_message.h"
#include "parameters/parameter_sources.h"
#include "profile/set_value_filters.h"
#include "state/position.h"
#include "state/profile.h"

namespace drive_emulation
{

struct pxc_error_fifo;

/// Bits of the mode in which software end positions are handled.
namespace sw_end_mode
{
inline constexpr int32_t passes_ends = 1;
inline constexpr int32_t stays_at_end = 2;
inline constexpr uint32_t last = 3;
} // namespace sw_end_mode

/// An override of this value stands for 100 % of the parameters.
inline constexpr int32_t no_override = 10000;

void init_spf_first(spf_rec& record);
/// Runs one cycle of the profile. Returns true when the movement has ended in it.
bool spf_cycle(pxc_axis& axis, spf_rec& record);
/// Sets all speeds and the acceleration to 0.
void stand_still(spf_rec& record);
/// For set positions that do not come from the profile: keeps the output within the software ends, with its speed.
/// Returns true when it has come to rest at one of them.
bool spf_sw_end(pxc_axis& axis, spf_rec& record);

/// Returns the highest speed from which a profile that loses `a` in each cycle stops within `s`.
float spf_vta(float s, float a);
float spf_a_ta2_jolt(float s, float a);
/// Returns the distance still covered after this cycle when a speed falls by `a` in each cycle.
float invspf_delta_x(float v, float a);
/// Returns the deceleration that stops from `v` exactly within `s`.
float invspf_b_ta(float s, float v);

/// Returns the position that a source shows, with a fraction of less than a unit; `otherwise` when it is no number.
axis_position sound_position(const position_source& source, const axis_position& otherwise);
/// Returns the distance to a target or an end, which may be longer than whole units can tell modulo 2^32.
float far_distance(const axis_position& from, const axis_position& to);

/// Returns the speed in units/s at which the step of a cycle just fits a position.
float highest_speed();
/// Accepts a speed whose way in one cycle fits into whole units. Returns true when refused.
Failed check_speed(float speed);

/// Enters an error into the list of the axis or of the virtual axis.
void report_error(pxc_axis& axis, const spf_rec& record, uint16_t number, uint32_t value);
/// Raises the status bit "stopped by a drive event" for its least time.
void init_abort_drive_event_bit(pxc_axis& axis, spf_rec& record);

} // namespace drive_emulation
