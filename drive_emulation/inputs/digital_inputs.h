#pragma once
// The five digital inputs of an emulated axis, their levels, forcing and edge times.

#include <cstdint>
#include <span>

#include "drive_status.h"
#include "failed.h"
#include "parameters/cyclic_function_list.h"
#include "parameters/parameter_table.h"
#include "state/inputs.h"

namespace drive_emulation
{

/// Bits of the inputs, alike in the status word and in all masks.
namespace input_bit
{
inline constexpr uint32_t reference_switch = drive_status::REFERENCE_SWITCH;
inline constexpr uint32_t positive_end = drive_status::POSITIVE_LIMIT;
inline constexpr uint32_t negative_end = drive_status::NEGATIVE_LIMIT;
inline constexpr uint32_t trigger1 = drive_status::TRIGGER1;
inline constexpr uint32_t trigger2 = drive_status::TRIGGER2;
inline constexpr uint32_t drive_input = drive_status::ENABLE_INPUT;
} // namespace input_bit

void init_pmod_digio_first(pxc_axis& axis);
/// Notes an edge that the trigger interface has seen: 0 into the active level, 1 out of it.
void get_trigger_time(pxc_axis& axis, int trigger, int edge, uint32_t time);
/// Notes the time of an edge of the reference switch, which has just been read; `before` was its state in the last cycle.
void stamp_reference_switch(pxc_axis& axis, uint32_t before);
/// Points `stamp` to the time word of a trigger event, or to null for event 0. Returns true when there is no such event.
/// `stamp` may be null, to ask only.
Failed set_trig_ts_ptr(pxc_axis& axis, const uint32_t** stamp, uint32_t event);
/// Returns the actual position at a time within this or the last cycles.
int32_t get_trig_latch_pos(const pxc_axis& axis, uint32_t time);

/// Returns the states of the three switches that homing watches.
inline uint32_t switch_states(const digital_inputs& inputs)
{
    return inputs.reference_switch | inputs.positive_end | inputs.negative_end;
}

std::span<const parameter_binding> digital_input_parameters();

} // namespace drive_emulation
