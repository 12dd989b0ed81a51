/*
 * Translates between a function of an axis and the parameter numbers that stand for it on a real
 * and on a virtual axis. One constant table is the source for both directions.
 * `fill_parameter_table` spreads it over two columns indexed by slot, so that a number is then
 * found by plain array access. For the way back, the same rows are sorted by number at compile
 * time, and `function_of` does a binary search in the result. That search needs neither the
 * columns nor any earlier call, and it changes no state.
 */
#include "state/parid_table.h"

#include "parameter_ids.h"

#include <algorithm>
#include <array>
#include <iterator>

namespace motion_library
{

namespace
{
// Fills the virtual column where the table gives only a real axis the function, as with
// `lag_stop`. `function_of` refuses this number, so a parameter that really had it could not be
// looked up.
constexpr uint16_t none = 0;

// The order of the rows has no meaning, because the columns are indexed by slot and the other
// array is sorted. A new function needs one row, placed anywhere, and both directions know it. A
// slot must not get a second row, for the later one would overwrite the numbers of the first in
// the columns. Numbers may repeat: `vax_position` stands for `set_position`, `actual_position` and
// `controller_set_position`, so three slots lead to that number, but the number leads back to only
// one of them.
constexpr struct
{
    // Serves as the index into both columns, so its value has to lie within their length.
    Slot slot;
    uint16_t real_axis;
    // Holds `none` for functions such as the software limits or the motor torque. Whoever reads
    // the filled column finds 0 there and has to take it as "not available".
    uint16_t virtual_axis;
} parameters[] = {
    {Slot::set_position, parid::position_controller_input_set_position, parid::vax_position},
    {Slot::ignore_sw_limits, parid::limit_ignore_sw_ends, parid::vax_limit_ignore_sw_ends},
    {Slot::sw_limit_pos, parid::software_end_positive, none},
    {Slot::sw_limit_neg, parid::software_end_negative, none},
    {Slot::lag_stop, parid::lag_error_stop, none},
    {Slot::max_speed_pos, parid::max_speed_positive, none},
    {Slot::max_speed_neg, parid::max_speed_negative, none},
    {Slot::max_accel_pos, parid::max_acceleration_positive, none},
    {Slot::max_accel_neg, parid::max_acceleration_negative, none},
    {Slot::max_decel_pos, parid::max_deceleration_positive, none},
    {Slot::max_decel_neg, parid::max_deceleration_negative, none},
    {Slot::jolt_time, parid::jolt_time, parid::vax_jolt_time},
    {Slot::max_accel_torque, parid::torque_limiter_max_acceleration_torque_positive, none},
    {Slot::speed_override, parid::basis_movements_speed_override, parid::vax_basis_movements_speed_override},
    {Slot::speed_pos, parid::move_speed_positive, parid::vax_move_speed_positive},
    {Slot::speed_neg, parid::move_speed_negative, parid::vax_move_speed_negative},
    {Slot::accel_pos, parid::move_acceleration_positive, parid::vax_move_acceleration_positive},
    {Slot::accel_neg, parid::move_acceleration_negative, parid::vax_move_acceleration_negative},
    {Slot::decel_pos, parid::move_deceleration_positive, parid::vax_move_deceleration_positive},
    {Slot::decel_neg, parid::move_deceleration_negative, parid::vax_move_deceleration_negative},
    {Slot::start_positive, parid::start_positive_move, parid::vax_start_positive_move},
    {Slot::start_negative, parid::start_negative_move, parid::vax_start_negative_move},
    {Slot::start_absolute, parid::start_absolute_move, parid::vax_start_absolute_move},
    {Slot::start_relative, parid::start_relative_move, parid::vax_start_relative_move},
    {Slot::start_current_speed, parid::basis_movements_start_current_speed,
     parid::vax_basis_movements_start_current_speed},
    {Slot::halt, parid::halt_with_deceleration, parid::vax_halt_with_deceleration},
    {Slot::stop, parid::stop_with_deceleration, parid::vax_stop_with_deceleration},
    {Slot::start_automat_absolute, parid::automat_start_absolute, none},
    {Slot::period, parid::basis_movements_position_period, parid::vax_basis_movements_position_period},
    {Slot::period_offset, parid::basis_movements_offset_actual_period,
     parid::vax_basis_movements_offset_actual_period},
    {Slot::period_direction, parid::basis_movements_period_direction,
     parid::vax_basis_movements_period_direction},
    {Slot::start_in_period, parid::basis_movements_start_in_period,
     parid::vax_basis_movements_start_in_period},
    {Slot::absolute_target, parid::basis_movements_absolute_target_position,
     parid::vax_basis_movements_absolute_target_position},
    {Slot::cyclic_position_source, parid::basis_movements_cyclic_position_parid,
     parid::vax_basis_movements_cyclic_position_parid},
    {Slot::start_cyclic_position, parid::basis_movements_start_cyclic_position,
     parid::vax_basis_movements_start_cyclic_position},
    {Slot::cyclic_speed_source, parid::basis_movements_cyclic_speed_parid,
     parid::vax_basis_movements_cyclic_speed_parid},
    {Slot::start_cyclic_speed, parid::basis_movements_start_cyclic_speed,
     parid::vax_basis_movements_start_cyclic_speed},
    {Slot::event_mode, parid::basis_movements_event_start_mode, parid::vax_basis_movements_event_start_mode},
    {Slot::event_source, parid::basis_movements_event_start_parid_event,
     parid::vax_basis_movements_event_start_parid_event},
    {Slot::event_target_position, parid::basis_movements_event_start_target_position,
     parid::vax_basis_movements_event_start_target_position},
    {Slot::event_target_speed, parid::basis_movements_event_start_target_speed,
     parid::vax_basis_movements_event_start_target_speed},
    {Slot::event_command, parid::basis_movements_event_start_command_parid,
     parid::vax_basis_movements_event_start_command_parid},
    {Slot::event_status, parid::basis_movements_event_start_status,
     parid::vax_basis_movements_event_start_status},
    {Slot::automat_master, parid::automat_master, parid::vax_automat_master},
    {Slot::automat_additive_master, parid::automat_additive_master, parid::vax_automat_additive_master},
    {Slot::automat_additive_slave, parid::automat_additive_slave, parid::vax_automat_additive_slave},
    {Slot::automat_state_master, parid::automat_parid_master, parid::vax_automat_parid_master},
    {Slot::automat_start_position, parid::automat_master_start_position,
     parid::vax_automat_master_start_position},
    {Slot::automat_start_mode, parid::automat_start_event_mode, parid::vax_automat_start_event_mode},
    {Slot::automat_start_interval, parid::automat_master_start_interval,
     parid::vax_automat_master_start_interval},
    {Slot::automat_relative_start_index, parid::automat_master_interval_start_index,
     parid::vax_automat_master_interval_start_index},
    {Slot::automat_relative_start_position, parid::automat_master_interval_start,
     parid::vax_automat_master_interval_start},
    {Slot::automat_start_state, parid::automat_start_state, parid::vax_automat_start_state},
    {Slot::automat_start_distance, parid::automat_relative_start_distance,
     parid::vax_automat_relative_start_distance},
    {Slot::automat_max_master_speed, parid::automat_master_max_speed, parid::vax_automat_master_max_speed},
    {Slot::automat_slave_factor_source, parid::automat_parid_slave_factor,
     parid::vax_automat_parid_slave_factor},
    {Slot::automat_slave_latch_source, parid::automat_slave_latch_parid,
     parid::vax_automat_slave_latch_parid},
    {Slot::automat_event_source_1, parid::automat_parid_event, parid::vax_automat_event_parid1},
    {Slot::automat_event_source_2, parid::automat_event_parid2, parid::vax_automat_event_parid2},
    {Slot::automat_event_source_3, parid::automat_event_parid3, parid::vax_automat_event_parid3},
    {Slot::automat_event_source_4, parid::automat_event_parid4, parid::vax_automat_event_parid4},
    {Slot::automat_set_signal, parid::automat_set_signal, parid::vax_automat_set_signal},
    {Slot::automat_reset_signal, parid::automat_reset_signal, parid::vax_automat_reset_signal},
    {Slot::automat_state_index, parid::automat_state_index, parid::vax_automat_state_index},
    {Slot::automat_event_index, parid::automat_event_index, parid::vax_automat_event_index},
    {Slot::automat_event_type, parid::automat_event_type, parid::vax_automat_event_type},
    {Slot::automat_event_attribute, parid::automat_event_attribute, parid::vax_automat_event_attribute},
    {Slot::automat_event_action, parid::automat_transition_action, parid::vax_automat_transition_action},
    {Slot::automat_next_state, parid::automat_next_state, parid::vax_automat_next_state},
    {Slot::automat_cam_index, parid::automat_state_cam_index, parid::vax_automat_state_cam_index},
    {Slot::automat_master_factor, parid::automat_master_factor, parid::vax_automat_master_factor},
    {Slot::automat_slave_factor, parid::automat_slave_factor, parid::vax_automat_slave_factor},
    {Slot::automat_comp_master_distance, parid::automat_master_compensation,
     parid::vax_automat_master_compensation},
    {Slot::automat_comp_slave_distance, parid::automat_slave_compensation,
     parid::vax_automat_slave_compensation},
    {Slot::automat_comp_mode, parid::automat_compensation_mode, parid::vax_automat_compensation_mode},
    {Slot::automat_master_entry_distance, parid::automat_relative_entry_distance,
     parid::vax_automat_relative_entry_distance},
    {Slot::automat_lock, parid::automat_parameter_lock, parid::vax_automat_parameter_lock},
    {Slot::automat_command, parid::automat_command, parid::vax_automat_command},
    {Slot::automat_status, parid::automat_status, parid::vax_automat_status},
    {Slot::automat_actual_state, parid::automat_actual_state, parid::vax_automat_actual_state},
    {Slot::automat_actual_cam_type, parid::automat_actual_state_cam_type,
     parid::vax_automat_actual_state_cam_type},
    {Slot::automat_actual_cam_index, parid::automat_actual_state_cam_index,
     parid::vax_automat_actual_state_cam_index},
    {Slot::automat_cam_offset, parid::automat_cam_offset_master, parid::vax_automat_cam_offset_master},
    {Slot::automat_comp_jolt_time, parid::automat_compensation_jolt_time,
     parid::vax_automat_compensation_jolt_time},
    {Slot::automat_comp_max_accel_1, parid::automat_compensation_max_acceleration1,
     parid::vax_automat_compensation_max_acceleration1},
    {Slot::automat_comp_max_accel_2, parid::automat_compensation_max_acceleration2,
     parid::vax_automat_compensation_max_acceleration2},
    {Slot::automat_comp_min_slave_speed, parid::automat_compensation_min_speed,
     parid::vax_automat_compensation_min_speed},
    {Slot::automat_comp_max_slave_speed, parid::automat_compensation_max_speed,
     parid::vax_automat_compensation_max_speed},
    {Slot::automat_comp_min_master_distance, parid::automat_min_master_compensation,
     parid::vax_automat_min_master_compensation},
    {Slot::automat_comp_min_slave_distance, parid::automat_min_slave_compensation,
     parid::vax_automat_min_slave_compensation},
    {Slot::automat_comp_max_slave_distance, parid::automat_max_slave_compensation,
     parid::vax_automat_max_slave_compensation},
    {Slot::automat_initial_repetitions, parid::automat_initial_repetition_count,
     parid::vax_automat_initial_repetition_count},
    {Slot::automat_repetitions, parid::automat_repetition_count, parid::vax_automat_repetition_count},
    {Slot::automat_slave_position, parid::automat_position_slave, parid::vax_automat_position_slave},
    {Slot::automat_set_position, parid::automat_set_position, none},
    {Slot::automat_reset, parid::automat_reset_parameter, parid::vax_automat_reset_parameter},
    {Slot::automat_function_mode, parid::automat_function_mode, parid::vax_automat_function_mode},
    {Slot::automat_message_mode, parid::automat_message_mode, parid::vax_automat_message_mode},
    {Slot::actual_position, parid::position_controller_actual_position, parid::vax_position},
    {Slot::controller_set_position, parid::position_controller_set_position, parid::vax_position},
    {Slot::motor_torque, parid::motor_torque, none},
};

// An entry of the reverse table. Sorting and searching look at the number alone; the function is
// just carried along.
struct NumberedFunction
{
    uint16_t par_id;
    // The slot and a flag that is true for a number from the virtual column. The row of
    // `speed_pos` thus gives two entries with the same slot, one with false and one with true.
    AxisFunction function;
};

/// The same table by parameter numbers.
constexpr auto by_number = [] {
    // Each row takes two entries, one for each kind of axis, so the size follows the table by
    // itself: 3 rows would give 6 entries. A row without a virtual number takes both as well, and
    // its second entry has the number 0.
    std::array<NumberedFunction, 2 * std::size(parameters)> sorted = {};
    // Here and in `function_of` the iterator of the array is taken as a plain pointer, so the
    // standard library in use has to define it as one.
    auto* next = sorted.begin();
    // Two entries are written in each pass, so after the row with index i `next` stands at 2 * i +
    // 2. After the last row that is exactly the end of the array.
    for (const auto& row : parameters) {
        *next++ = {row.real_axis, {row.slot, false}};
        *next++ = {row.virtual_axis, {row.slot, true}};
    }
    // The binary search in `function_of` relies on this ascending order. The entries with the
    // number 0 gather at the front. Entries with equal numbers end up side by side, but the sort
    // is not stable, so callers can't count on which of their slots is found.
    std::ranges::sort(sorted, {}, &NumberedFunction::par_id);
    return sorted;
}();
} // namespace

// Writes only the cells of slots that have a row and leaves all others as they were, so the caller
// has to give the columns their initial values. Calling it again writes the same numbers once
// more.
void fill_parameter_table(ParIdColumn& real_axis, ParIdColumn& virtual_axis)
{
    for (const auto& row : parameters) {
        real_axis[static_cast<uint8_t>(row.slot)] = row.real_axis;
        // Writes the 0 of `none` too, so a function that only a real axis has loses whatever the
        // cell held before.
        virtual_axis[static_cast<uint8_t>(row.slot)] = row.virtual_axis;
    }
}

// Takes a number of either kind of axis; the flag in the result tells from which column it came.
// The result is empty for 0 and for a number that no row has. An empty result need not be an
// error: `shadow_of` with an empty function goes on to search the parameters that only a real axis
// has.
std::optional<AxisFunction> function_of(uint16_t par_id)
{
    // Stops at the first entry whose number is not below `par_id`. With the numbers 0, 0, 10 and
    // 20, a search for 10 stops at the third entry, one for 15 at the entry of 20, and one for 30
    // at the end.
    const auto* found = std::ranges::lower_bound(by_number, par_id, {}, &NumberedFunction::par_id);
    // Each test covers one case, and their order matters. A `par_id` of 0 would match the entries
    // of rows without a virtual number, so it is refused first. The end has to be ruled out before
    // `found` is read. The last test refuses a number that falls into a gap, like the 15 that has
    // stopped at 20.
    const bool exists = par_id != none && found != by_number.end() && found->par_id == par_id;
    // The function is copied into the result, so callers hold no reference into the table.
    return exists ? std::optional(found->function) : std::nullopt;
}

} // namespace motion_library
