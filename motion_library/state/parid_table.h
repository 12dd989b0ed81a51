/// Real and virtual axes have the same functions under different parameter numbers. Blocks name the function, and the
/// table gives the number: one code for both kinds of axes.
#pragma once

#include <cstdint>
#include <optional>

namespace motion_library
{

/// The functions of an axis that have a parameter. `par_id` returns the number of one.
enum class Slot : uint8_t
{
    set_position = 0, ///< input of the position controller; also what network receivers get by default
    ignore_sw_limits,
    sw_limit_pos,
    sw_limit_neg,
    lag_stop,
    max_speed_pos,
    max_speed_neg,
    max_accel_pos,
    max_accel_neg,
    max_decel_pos,
    max_decel_neg,
    jolt_time,
    max_accel_torque,
    speed_override,
    speed_pos, ///< basis movements
    speed_neg,
    accel_pos,
    accel_neg,
    decel_pos,
    decel_neg,
    start_positive,
    start_negative,
    start_absolute,
    start_relative,
    start_current_speed,
    halt,
    stop,
    start_automat_absolute,
    period,
    period_offset,
    period_direction,
    start_in_period,
    absolute_target,
    cyclic_position_source,
    start_cyclic_position,
    cyclic_speed_source,
    start_cyclic_speed,
    event_mode, ///< start of a movement by an event
    event_source,
    event_target_position,
    event_target_speed,
    event_command,
    event_status,
    automat_master, ///< cam automat
    automat_additive_master,
    automat_additive_slave,
    automat_state_master,
    automat_start_position,
    automat_start_mode,
    automat_start_interval,
    automat_relative_start_index,
    automat_relative_start_position,
    automat_start_state,
    automat_start_distance,
    automat_max_master_speed,
    automat_slave_factor_source,
    automat_slave_latch_source,
    automat_event_source_1,
    automat_event_source_2,
    automat_event_source_3,
    automat_event_source_4,
    automat_set_signal,
    automat_reset_signal,
    automat_state_index,
    automat_event_index,
    automat_event_type,
    automat_event_attribute,
    automat_event_action,
    automat_next_state,
    automat_cam_index,
    automat_master_factor,
    automat_slave_factor,
    automat_comp_master_distance,
    automat_comp_slave_distance,
    automat_comp_mode,
    automat_master_entry_distance,
    automat_lock,
    automat_command,
    automat_status,
    automat_actual_state,
    automat_actual_cam_type,
    automat_actual_cam_index,
    automat_cam_offset,
    automat_comp_jolt_time,
    automat_comp_max_accel_1,
    automat_comp_max_accel_2,
    automat_comp_min_slave_speed,
    automat_comp_max_slave_speed,
    automat_comp_min_master_distance,
    automat_comp_min_slave_distance,
    automat_comp_max_slave_distance,
    automat_initial_repetitions,
    automat_repetitions,
    automat_slave_position,
    automat_set_position,
    automat_reset,
    automat_function_mode,
    automat_message_mode,
    actual_position = 109, ///< position controller
    controller_set_position,
    motor_torque,
};

inline constexpr int parameter_slots = 112;

/// The parameters of one kind of axis by slot; 0 = that kind has no such function.
using ParIdColumn = uint16_t[parameter_slots];

/// Fills the two columns; the library does so once, at its start.
void fill_parameter_table(ParIdColumn& real_axis, ParIdColumn& virtual_axis);

/// What a parameter number stands for: a function of one of the two axes that share a channel.
struct AxisFunction
{
    Slot slot;
    bool of_virtual_axis;
};

/// Returns nothing for a parameter that has no slot.
std::optional<AxisFunction> function_of(uint16_t par_id);

} // namespace motion_library
