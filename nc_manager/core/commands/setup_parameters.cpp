#include "core/commands/setup_parameters.h"

#include "core/commands/axis_parameters.h"
#include "parameter_ids.h"

namespace nc_manager
{
namespace
{

/// Values of parameter 995, what the drive is to identify.
constexpr uint8_t identify_motor = 10;
constexpr uint8_t identify_controller = 30;
constexpr uint8_t identify_by_movement = 60;

/// Values of parameter 975.
constexpr uint16_t induction_motor = 1;
constexpr uint16_t synchronous_motor = 2;

constexpr axis_parameter autotuning_inputs[] = {
    {parid::autotuning_max_current_percent, AXIS_FIELD(setup_controller.max_current_percent)},
    {parid::autotuning_max_speed_percent, AXIS_FIELD(setup_controller.max_speed_percent)},
    {parid::autotuning_max_distance, AXIS_FIELD(setup_controller.max_distance)},
    {parid::autotuning_max_lag_error, AXIS_FIELD(setup_controller.max_lag_error)},
    {parid::autotuning_gain_percent, AXIS_FIELD(setup_controller.gain_percent)},
    {parid::autotuning_signal_order, AXIS_FIELD(setup_controller.signal_order)},
    {parid::autotuning_max_gain, AXIS_FIELD(setup_controller.max_gain)},
    {parid::autotuning_acceleration, AXIS_FIELD(setup_controller.accel)},
    {parid::identification_signal_type, AXIS_FIELD(setup_controller.signal_type)},
    {parid::identification_start_frequency, AXIS_FIELD(setup_controller.start_frequency)},
    {parid::identification_stop_frequency, AXIS_FIELD(setup_controller.stop_frequency)},
    {parid::identification_signal_duration, AXIS_FIELD(setup_controller.signal_duration)},
};

/// A row of a motor's optional data: the drive estimates what is 0.
#define OPTIONAL(par_id, member)                                                                             \
    {                                                                                                        \
        par_id, AXIS_FIELD(member), nullptr, true                                                            \
    }

constexpr axis_parameter induction_inputs[] = {
    {parid::identification_rated_voltage, AXIS_FIELD(setup_induction.rated_voltage)},
    {parid::identification_rated_current, AXIS_FIELD(setup_induction.rated_current)},
    {parid::identification_rated_speed, AXIS_FIELD(setup_induction.rated_speed)},
    {parid::identification_rated_frequency, AXIS_FIELD(setup_induction.rated_frequency)},
    {parid::identification_power_factor, AXIS_FIELD(setup_induction.power_factor)},
    {parid::identification_overload_trip_time, AXIS_FIELD(setup_induction.overload_trip_time)},
    OPTIONAL(parid::identification_pole_pairs, setup_induction.pole_pairs),
    OPTIONAL(parid::identification_voltage_constant, setup_induction.voltage_constant),
    OPTIONAL(parid::identification_max_speed, setup_induction.max_speed),
    OPTIONAL(parid::identification_stall_torque, setup_induction.stall_torque),
    OPTIONAL(parid::identification_rated_torque, setup_induction.rated_torque),
    OPTIONAL(parid::identification_peak_torque, setup_induction.peak_torque),
    OPTIONAL(parid::identification_torque_constant, setup_induction.torque_constant),
    OPTIONAL(parid::identification_stall_current, setup_induction.stall_current),
    OPTIONAL(parid::identification_peak_current, setup_induction.peak_current),
    OPTIONAL(parid::identification_magnetizing_current, setup_induction.magnetizing_current),
    OPTIONAL(parid::identification_line_cross_section, setup_induction.line_cross_section),
    OPTIONAL(parid::identification_phase, setup_induction.phase),
    OPTIONAL(parid::identification_inverter_gain, setup_induction.inverter_gain),
    OPTIONAL(parid::identification_inverter_exponent, setup_induction.inverter_exponent),
};

constexpr axis_parameter synchronous_inputs[] = {
    {parid::identification_pole_pairs, AXIS_FIELD(setup_synchronous.pole_pairs)},
    {parid::identification_rated_voltage, AXIS_FIELD(setup_synchronous.rated_voltage)},
    {parid::identification_rated_current, AXIS_FIELD(setup_synchronous.rated_current)},
    {parid::identification_rated_speed, AXIS_FIELD(setup_synchronous.rated_speed)},
    {parid::identification_rated_torque, AXIS_FIELD(setup_synchronous.rated_torque)},
    {parid::identification_peak_torque, AXIS_FIELD(setup_synchronous.peak_torque)},
    {parid::identification_peak_current, AXIS_FIELD(setup_synchronous.peak_current)},
    {parid::identification_overload_trip_time, AXIS_FIELD(setup_synchronous.overload_trip_time)},
    OPTIONAL(parid::identification_voltage_constant, setup_synchronous.voltage_constant),
    OPTIONAL(parid::identification_max_speed, setup_synchronous.max_speed),
    OPTIONAL(parid::identification_stall_torque, setup_synchronous.stall_torque),
    OPTIONAL(parid::identification_torque_constant, setup_synchronous.torque_constant),
    OPTIONAL(parid::identification_stall_current, setup_synchronous.stall_current),
    OPTIONAL(parid::identification_line_cross_section, setup_synchronous.line_cross_section),
    OPTIONAL(parid::identification_phase, setup_synchronous.phase),
    OPTIONAL(parid::identification_inverter_gain, setup_synchronous.inverter_gain),
    OPTIONAL(parid::identification_inverter_exponent, setup_synchronous.inverter_exponent),
};

constexpr axis_parameter phasing_inputs[] = {
    {parid::phasing_current, AXIS_FIELD(setup_phasing.current)},
    {parid::phasing_time, AXIS_FIELD(setup_phasing.time)},
};

constexpr axis_parameter ripple_inputs[] = {
    {parid::identification_speed, AXIS_FIELD(setup_ripple.speed)},
    {parid::ripple_reference_system, AXIS_FIELD(setup_ripple.reference_system)},
    OPTIONAL(parid::ripple_position_offset, setup_ripple.position_offset),
};

constexpr axis_parameter movement_results[] = {{parid::jolt_time, AXIS_FIELD(limits.jolt_time)}};

constexpr axis_parameter phasing_results[] = {
    {parid::motor_commutation_offset, AXIS_FIELD(setup_phasing.commutation_offset)},
    {parid::motor_pole_pairs, AXIS_FIELD(setup_phasing.pole_pairs)},
};

constexpr axis_parameter mode_result[] = {{parid::controller_mode, AXIS_FIELD(controller.mode)}};

constexpr axis_parameter position_results[] = {
    {parid::position_max_integral, AXIS_FIELD(controller.pos_max_integral)},
    {parid::position_gain, AXIS_FIELD(controller.pos_gain)},
    {parid::position_max_proportional, AXIS_FIELD(controller.pos_max_proportional)},
    {parid::position_total_delay_time, AXIS_FIELD(controller.total_delay_time)},
    {parid::position_prediction_time, AXIS_FIELD(controller.prediction_time)},
    {parid::position_integral_time, AXIS_FIELD(controller.pos_integral_time)},
};

constexpr axis_parameter feed_forward_results[] = {
    {parid::feed_forward_inertia, AXIS_FIELD(controller.ff_inertia)},
    {parid::feed_forward_speed_torque_factor, AXIS_FIELD(controller.ff_speed_torque_factor)},
    {parid::feed_forward_load_torque, AXIS_FIELD(controller.ff_load_torque)},
    {parid::feed_forward_torque_negative, AXIS_FIELD(controller.ff_torque_neg)},
    {parid::feed_forward_torque_positive, AXIS_FIELD(controller.ff_torque_pos)},
    {parid::feed_forward_acceleration_filter_time, AXIS_FIELD(controller.ff_accel_filter_time)},
    {parid::position_prediction_time, AXIS_FIELD(controller.prediction_time)},
    {parid::position_total_delay_time, AXIS_FIELD(controller.total_delay_time)},
};

constexpr axis_parameter speed_results[] = {
    {parid::speed_gain, AXIS_FIELD(controller.speed_gain)},
    {parid::speed_filter_time, AXIS_FIELD(controller.speed_filter_time)},
    {parid::speed_integral_time, AXIS_FIELD(controller.speed_integral_time)},
    {parid::model_speed_mixing, AXIS_FIELD(controller.model_speed_mixing), is_real_drive},
    {parid::model_speed_gain, AXIS_FIELD(controller.model_speed_gain), is_real_drive},
    {parid::model_feedback_mode, AXIS_FIELD(controller.model_feedback_mode), is_real_drive},
};

constexpr axis_parameter model_results[] = {
    {parid::model_inertia1, AXIS_FIELD(controller.model_inertia1)},
    {parid::model_friction1, AXIS_FIELD(controller.model_friction1)},
    {parid::model_inertia2, AXIS_FIELD(controller.model_inertia2)},
    {parid::model_friction2, AXIS_FIELD(controller.model_friction2)},
    {parid::model_stiffness, AXIS_FIELD(controller.model_stiffness)},
    {parid::model_damping, AXIS_FIELD(controller.model_damping)},
};

static_assert(widths_fit(autotuning_inputs) && widths_fit(induction_inputs) &&
              widths_fit(synchronous_inputs) && widths_fit(phasing_inputs) && widths_fit(ripple_inputs) &&
              widths_fit(movement_results) && widths_fit(phasing_results) && widths_fit(mode_result) &&
              widths_fit(position_results) && widths_fit(feed_forward_results) && widths_fit(speed_results) &&
              widths_fit(model_results));

void add_inputs(parameter_list& list, std::span<const axis_parameter> table, const DRX40AXIS_typ& axis)
{
    const nc_axis_record no_record{};
    add_writes(list, table, {axis, no_record});
}

void add_sub_mode(parameter_list& list, uint32_t mode) { list.add(parid::identification_sub_mode, mode); }

void add_motor_head(parameter_list& list, uint16_t mode, uint16_t motor_type)
{
    list.add(parid::identification_mode, identify_motor);
    add_sub_mode(list, 0);
    add_sub_mode(list, mode);
    list.add(parid::identification_motor_type, motor_type);
}

} // namespace

DRX40AXIS_typ& setup_structure(const nc_object& object, bool alternative)
{
    DRX40AXIS_typ& axis = axis_structure(object);
    return alternative && axis.alternative_link && *axis.alternative_link ? **axis.alternative_link : axis;
}

nc_data_block& data_block_of(const nc_transfer& transfer)
{
    return setup_structure(*transfer.axis_object, transfer.alternative_structure).data_block;
}

void init_setup_bewegung_parameter(parameter_list& list, const DRX40AXIS_typ& axis)
{
    const axis_setup_movement& setup = axis.setup_movement;
    list.add(parid::identification_mode, identify_by_movement);
    list.add(parid::identification_distance, setup.distance);
    add_sub_mode(list, setup.mode | (setup.option0 != 0 ? 1 : 0) | (setup.option1 != 0 ? 2 : 0));
}

void init_setup_regler_parameter(parameter_list& list, const DRX40AXIS_typ& axis)
{
    const axis_setup_controller& setup = axis.setup_controller;
    const uint32_t options = (setup.option0 == 1 ? 1 : 0) | (setup.option1 == 1 ? 2 : 0);
    list.add(parid::identification_mode, identify_controller);
    list.add(parid::autotuning_options, options);
    add_sub_mode(list, setup.mode);
    add_inputs(list, autotuning_inputs, axis);

    // The drive measures while it moves: the override must not slow it down.
    constexpr uint16_t moves = 0x20, moves_by_itself = 0x24;
    if ((setup.mode & moves_by_itself) == moves || setup.option1 == 1) {
        constexpr uint16_t full_speed[2] = {10000, 10000};
        list.add(parid::override, full_speed);
    }
}

void init_setup_motor_asynchron_parameter(parameter_list& list, const DRX40AXIS_typ& axis)
{
    add_motor_head(list, axis.setup_induction.mode, induction_motor);
    add_inputs(list, induction_inputs, axis);
}

void init_setup_motor_synchron_parameter(parameter_list& list, const DRX40AXIS_typ& axis)
{
    add_motor_head(list, axis.setup_synchronous.mode, synchronous_motor);
    add_inputs(list, synchronous_inputs, axis);
}

void init_setup_motor_phasing_parameters(parameter_list& list, const DRX40AXIS_typ& axis)
{
    list.add(parid::identification_mode, identify_motor);
    add_sub_mode(list, axis.setup_phasing.mode);
    add_inputs(list, phasing_inputs, axis);
}

void init_setup_isq_ripple_parameter(parameter_list& list, const DRX40AXIS_typ& axis)
{
    list.add(parid::identification_mode, identify_motor);
    add_sub_mode(list, axis.setup_ripple.mode);
    add_inputs(list, ripple_inputs, axis);
}

void init_setup_bewegung_read_parameter(parameter_list& list, DRX40AXIS_typ& axis, uint16_t)
{
    add_reads(list, movement_results, axis);
}

void init_setup_motor_phasing_read_parameter(parameter_list& list, DRX40AXIS_typ& axis, uint16_t)
{
    add_reads(list, phasing_results, axis);
}

void init_read_controller_position(parameter_list& list, DRX40AXIS_typ& axis)
{
    add_reads(list, position_results, axis);
}

void init_read_controller_ff(parameter_list& list, DRX40AXIS_typ& axis)
{
    add_reads(list, feed_forward_results, axis);
}

void init_read_controller_speed(parameter_list& list, DRX40AXIS_typ& axis)
{
    add_reads(list, speed_results, axis);
}

void init_read_controller_model(parameter_list& list, DRX40AXIS_typ& axis)
{
    add_reads(list, model_results, axis);
}

void init_read_controller_isq_filter(parameter_list& list, DRX40AXIS_typ& axis, uint16_t number)
{
    nc_current_filter& filter = axis.controller.current_filter[number];
    const auto read = [&](uint16_t par_id, auto& field) {
        list.add_read(par_id + number, &field, sizeof field);
    };
    read(parid::current_filter1_type, filter.type);
    read(parid::current_filter1_a0, filter.a0);
    read(parid::current_filter1_a1, filter.a1);
    read(parid::current_filter1_b0, filter.b0);
    read(parid::current_filter1_b1, filter.b1);
    read(parid::current_filter1_b2, filter.b2);
    read(parid::current_filter1_c0_parid, filter.c0_par_id);
    read(parid::current_filter1_c1_parid, filter.c1_par_id);
}

void init_setup_regler_read_parameter(parameter_list& list, DRX40AXIS_typ& axis, uint16_t running_mode)
{
    // Modes that measure without tuning.
    constexpr uint16_t measure_only[] = {31, 16385, 16386};
    for (const uint16_t mode : measure_only)
        if (running_mode == mode)
            return;

    const auto tuned = [running_mode](unsigned bit) { return (running_mode >> bit & 1) != 0; };
    if (!tuned(15))
        add_reads(list, mode_result, axis);
    if (tuned(5)) {
        init_read_controller_ff(list, axis);
    } else if (tuned(1)) {
        init_read_controller_speed(list, axis);
        for (uint16_t filter = 0; filter < 3; ++filter)
            init_read_controller_isq_filter(list, axis, filter);
    } else if (tuned(0)) {
        init_read_controller_position(list, axis);
    } else if (tuned(15)) {
        init_read_controller_model(list, axis);
    } else {
        if (tuned(7)) {
            init_read_controller_speed(list, axis);
            init_read_controller_isq_filter(list, axis, 0);
        }
        if (tuned(8))
            init_read_controller_isq_filter(list, axis, 1);
        if (tuned(9))
            init_read_controller_isq_filter(list, axis, 2);
    }
}

} // namespace nc_manager
