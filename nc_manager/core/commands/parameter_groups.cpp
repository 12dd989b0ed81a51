// The groups of parameters in the axis structure: what each consists of, in the order in which the drive takes them
// (ranges of later ones depend on earlier ones), and the commands that send them.

#include "core/commands/axis_parameters.h"
#include "core/state/error_entry.h"
#include "core/state/network_trace.h"
#include "drive_status.h"
#include "parameter_ids.h"

#include <cstring>
#include <iterator>

namespace nc_manager
{
namespace
{

// --- conditions

/// Values of `ff_mode` and `model_feedback_mode`: the model of the load that the controller works with.
namespace load_model
{
// A mode of 0 makes the goes_off condition true, another value the goes_on condition. So on a real
// drive each of the two modes is listed once per controller group, either at the start of the
// first list or at the end of the second.
constexpr uint16_t none = 0;
constexpr uint16_t two_masses = 3;
constexpr uint16_t one_mass = 4;   ///< only as feedback
constexpr uint16_t speed_only = 5; ///< only as feedback: a speed is mixed in, without any mass
} // namespace load_model

bool is_u_f(const axis_source& source) { return source.axis.controller.mode == controller_mode::u_f; }
bool is_u_f_by_hand(const axis_source& source)
{
    // Boost voltage, rated voltage and rated frequency hang on this: with uf_auto_config other
    // than 0 they stay out of the list, while type, automatic configuration and slip compensation
    // still go.
    return is_u_f(source) && source.axis.controller.uf_auto_config == 0;
}
bool mode_is_new(const axis_source& source)
{
    // The record holds the mode that the drive last accepted or reported; take_value in the list
    // runner updates it. Repeating the controller group with an unchanged mode therefore leaves
    // this entry out.
    return source.axis.controller.mode != source.record.sent_controller_mode;
}
// The modes of feed forward and model are switched off before the parameters that they use, and on behind them.
bool feed_forward_goes_off(const axis_source& source)
{
    return is_real_drive(source) && source.axis.controller.ff_mode == load_model::none;
}
bool feed_forward_goes_on(const axis_source& source)
{
    return is_real_drive(source) && source.axis.controller.ff_mode != load_model::none;
}
bool model_goes_off(const axis_source& source)
{
    return is_real_drive(source) && source.axis.controller.model_feedback_mode == load_model::none;
}
bool model_goes_on(const axis_source& source)
{
    return is_real_drive(source) && source.axis.controller.model_feedback_mode != load_model::none;
}
// The model of two masses needs the first mass as well, so two_masses counts here too. With
// model_feedback_mode 4 and ff_mode 0, inertia1 and friction1 are sent; with 3 in either mode the
// second mass, stiffness and damping follow.
bool one_mass_is_used(const axis_source& source)
{
    const axis_controller& controller = source.axis.controller;
    return is_real_drive(source) && (controller.ff_mode == load_model::two_masses ||
                                     controller.model_feedback_mode == load_model::two_masses ||
                                     controller.model_feedback_mode == load_model::one_mass);
}
bool two_masses_are_used(const axis_source& source)
{
    const axis_controller& controller = source.axis.controller;
    return is_real_drive(source) && (controller.ff_mode == load_model::two_masses ||
                                     controller.model_feedback_mode == load_model::two_masses);
}
// ff_mode plays no part here: if it is 3 while model_feedback_mode is 0, the masses are sent, but
// not the mixing and gain of the speed.
bool model_speed_is_used(const axis_source& source)
{
    const uint16_t mode = source.axis.controller.model_feedback_mode;
    return is_real_drive(source) &&
           (mode == load_model::two_masses || mode == load_model::one_mass || mode == load_model::speed_only);
}

// --- groups

constexpr axis_parameter limits_of_axis[] = {
    {parid::max_speed_positive, AXIS_FIELD(limits.speed_pos)},
    {parid::max_speed_negative, AXIS_FIELD(limits.speed_neg)},
    {parid::max_acceleration_positive, AXIS_FIELD(limits.accel_pos)},
    {parid::max_deceleration_positive, AXIS_FIELD(limits.decel_pos)},
    {parid::max_acceleration_negative, AXIS_FIELD(limits.accel_neg)},
    {parid::max_deceleration_negative, AXIS_FIELD(limits.decel_neg)},
    {parid::jolt_time, AXIS_FIELD(limits.jolt_time)},
    {parid::in_position_time, AXIS_FIELD(limits.in_position_time)},
    {parid::software_end_positive, AXIS_FIELD(limits.sw_end_pos)},
    {parid::software_end_negative, AXIS_FIELD(limits.sw_end_neg)},
    {parid::lag_error_warning, AXIS_FIELD(limits.lag_warning)},
    {parid::lag_error_stop, AXIS_FIELD(limits.lag_stop)},
    {parid::stop_acceleration, AXIS_FIELD(limits.stop_accel)},
    {parid::speed_error_stop, AXIS_FIELD(limits.speed_error_stop)},
    {parid::speed_error_mode, AXIS_FIELD(limits.speed_error_mode)},
};
constexpr axis_parameter limits_of_virtual_axis[] = {{parid::vax_jolt_time, AXIS_FIELD(limits.jolt_time)}};

// Feed forward or feedback that is to be off goes off before its parameters change, and the
// controller mode precedes the gains and the U/f values. The feed forward torques have no
// condition and go out even while ff_mode is 0.
constexpr axis_parameter controller_first[] = {
    {parid::feed_forward_mode, AXIS_FIELD(controller.ff_mode), feed_forward_goes_off},
    {parid::model_feedback_mode, AXIS_FIELD(controller.model_feedback_mode), model_goes_off},
    {parid::controller_mode, AXIS_FIELD(controller.mode), mode_is_new},
    {parid::position_gain, AXIS_FIELD(controller.pos_gain)},
    {parid::position_integral_time, AXIS_FIELD(controller.pos_integral_time)},
    {parid::position_prediction_time, AXIS_FIELD(controller.prediction_time)},
    {parid::position_total_delay_time, AXIS_FIELD(controller.total_delay_time)},
    {parid::position_max_proportional, AXIS_FIELD(controller.pos_max_proportional)},
    {parid::position_max_integral, AXIS_FIELD(controller.pos_max_integral)},
    {parid::speed_gain, AXIS_FIELD(controller.speed_gain)},
    {parid::speed_integral_time, AXIS_FIELD(controller.speed_integral_time)},
    {parid::speed_filter_time, AXIS_FIELD(controller.speed_filter_time)},
    {parid::uf_type, AXIS_FIELD(controller.uf_type), is_u_f},
    {parid::uf_auto_config, AXIS_FIELD(controller.uf_auto_config), is_u_f},
    {parid::uf_boost_voltage, AXIS_FIELD(controller.uf_boost_voltage), is_u_f_by_hand},
    {parid::uf_rated_voltage, AXIS_FIELD(controller.uf_rated_voltage), is_u_f_by_hand},
    {parid::uf_rated_frequency, AXIS_FIELD(controller.uf_rated_frequency), is_u_f_by_hand},
    {parid::uf_slip_compensation, AXIS_FIELD(controller.uf_slip_compensation), is_u_f},
    {parid::feed_forward_load_torque, AXIS_FIELD(controller.ff_load_torque)},
    {parid::feed_forward_torque_positive, AXIS_FIELD(controller.ff_torque_pos)},
    {parid::feed_forward_torque_negative, AXIS_FIELD(controller.ff_torque_neg)},
    {parid::feed_forward_speed_torque_factor, AXIS_FIELD(controller.ff_speed_torque_factor)},
    {parid::feed_forward_inertia, AXIS_FIELD(controller.ff_inertia)},
    {parid::feed_forward_acceleration_filter_time, AXIS_FIELD(controller.ff_accel_filter_time)},
};
// The two mode rows stand last, so feed forward and feedback start with their masses, stiffness
// and damping already in the drive. A new model parameter belongs above them, with a condition
// that tells which modes use it.
constexpr axis_parameter controller_models[] = {
    {parid::model_inertia1, AXIS_FIELD(controller.model_inertia1), one_mass_is_used},
    {parid::model_friction1, AXIS_FIELD(controller.model_friction1), one_mass_is_used},
    {parid::model_inertia2, AXIS_FIELD(controller.model_inertia2), two_masses_are_used},
    {parid::model_friction2, AXIS_FIELD(controller.model_friction2), two_masses_are_used},
    {parid::model_stiffness, AXIS_FIELD(controller.model_stiffness), two_masses_are_used},
    {parid::model_damping, AXIS_FIELD(controller.model_damping), two_masses_are_used},
    {parid::model_speed_mixing, AXIS_FIELD(controller.model_speed_mixing), model_speed_is_used},
    {parid::model_speed_gain, AXIS_FIELD(controller.model_speed_gain), model_speed_is_used},
    {parid::feed_forward_mode, AXIS_FIELD(controller.ff_mode), feed_forward_goes_on},
    {parid::model_feedback_mode, AXIS_FIELD(controller.model_feedback_mode), model_goes_on},
};

constexpr axis_parameter encoder_of_axis[] = {
    {parid::encoder_count_direction, AXIS_FIELD(encoder.count_direction)},
    {parid::encoder_units_per_load_revs, AXIS_FIELD(encoder.units_per_load_revs)},
    {parid::encoder_revs_per_load_rev, AXIS_FIELD(encoder.encoder_revs_per_load_rev)},
};

constexpr axis_parameter basis_move_of_axis[] = {
    {parid::move_speed_positive, AXIS_FIELD(basis_move.speed_pos)},
    {parid::move_speed_negative, AXIS_FIELD(basis_move.speed_neg)},
    {parid::move_acceleration_positive, AXIS_FIELD(basis_move.accel_pos)},
    {parid::move_deceleration_positive, AXIS_FIELD(basis_move.decel_pos)},
    {parid::move_acceleration_negative, AXIS_FIELD(basis_move.accel_neg)},
    {parid::move_deceleration_negative, AXIS_FIELD(basis_move.decel_neg)},
};
constexpr axis_parameter basis_move_of_virtual_axis[] = {
    {parid::vax_move_speed_positive, AXIS_FIELD(basis_move.speed_pos)},
    {parid::vax_move_speed_negative, AXIS_FIELD(basis_move.speed_neg)},
    {parid::vax_move_acceleration_positive, AXIS_FIELD(basis_move.accel_pos)},
    {parid::vax_move_deceleration_positive, AXIS_FIELD(basis_move.decel_pos)},
    {parid::vax_move_acceleration_negative, AXIS_FIELD(basis_move.accel_neg)},
    {parid::vax_move_deceleration_negative, AXIS_FIELD(basis_move.decel_neg)},
};

constexpr axis_parameter stop_of_axis[] = {
    {parid::quickstop_ramp, AXIS_FIELD(stop.quickstop_ramp)},
    {parid::quickstop_jolt_time, AXIS_FIELD(stop.quickstop_jolt_time)},
    {parid::drive_error_ramp, AXIS_FIELD(stop.drive_error_ramp)},
};

constexpr axis_parameter homing_of_axis[] = {
    {parid::homing_search_speed, AXIS_FIELD(homing.search_speed)},
    {parid::homing_trigger_speed, AXIS_FIELD(homing.trigger_speed)},
    {parid::homing_acceleration, AXIS_FIELD(homing.accel)},
    {parid::homing_pulse_block_distance, AXIS_FIELD(homing.ref_pulse_block_distance)},
    {parid::homing_torque_limit, AXIS_FIELD(homing.torque_limit), is_real_drive},
    {parid::homing_block_lag_error, AXIS_FIELD(homing.block_lag_error)},
    {parid::homing_lag_stop, AXIS_FIELD(homing.lag_stop)},
};

// A new table is checked when it gets a term of its own here. The widths matter because add_writes
// takes raw bytes from the field by offset and width.
static_assert(widths_fit(limits_of_axis) && widths_fit(limits_of_virtual_axis) &&
              widths_fit(controller_first) && widths_fit(controller_models) && widths_fit(encoder_of_axis) &&
              widths_fit(basis_move_of_axis) && widths_fit(basis_move_of_virtual_axis) &&
              widths_fit(stop_of_axis) && widths_fit(homing_of_axis));

axis_source source_of(const nc_object& object) { return {axis_structure(object), *object.axis_record}; }

/// One byte with a bit for each digital input whose setting holds all bits of the mask.
uint8_t input_bits(const axis_digital_inputs& inputs, uint16_t mask)
{
    uint8_t bits = 0;
    // Input 0 gives bit 0: if settings 0 and 2 hold the mask, the result is 1 | 4 = 5. A mask of
    // several bits needs the comparison with the mask itself: with mask 3, a setting of 1 doesn't
    // count. The result has room for eight inputs.
    for (size_t i = 0; i < std::size(inputs.setting); ++i)
        bits |= ((inputs.setting[i] & mask) == mask) << i;
    return bits;
}

// A row ties a command state to the builder of its list and to the two places where success is
// kept. Its position in groups[] must equal the value of the command state, so rows can't be
// reordered on their own.
struct group
{
    void (*build)(parameter_list&, const nc_object&);
    uint16_t done; ///< offset of the byte that shows the result
    uint16_t bit;
};

/// By command state.
constexpr group groups[] = {
    {},
    {axlim_par_init, offsetof(DRX40AXIS_typ, limits.init_done), group_init::limits},
    {controller_par_init, offsetof(DRX40AXIS_typ, controller.init_done), group_init::controller},
    {encoder_if_par_init, offsetof(DRX40AXIS_typ, encoder.init_done), group_init::encoder},
    {dig_in_par_init, offsetof(DRX40AXIS_typ, digital_inputs.init_done), group_init::digital_inputs},
    {basis_move_par_init, offsetof(DRX40AXIS_typ, basis_move.init_done), group_init::basis_move},
    {stop_conf_par_init, offsetof(DRX40AXIS_typ, stop.init_done), group_init::stop},
    {homing_par_init, offsetof(DRX40AXIS_typ, homing.init_done), group_init::homing},
};

// With these two values the list reports for itself: end_list writes its result to the byte,
// failure included, and marks the bit on success. The controller group of a real axis doesn't pass
// here, as its success is decided later, in await_takeover.
void mark_at_end(parameter_list& list, nc_object& object)
{
    const group& own = groups[object.command_state];
    list.result_target = reinterpret_cast<uint8_t*>(object.user_structure) + own.done;
    list.group_bit = own.bit;
}

/// `command_step` of a group.
enum group_step : uint8_t
{
    // cmd_init goes back to this step when a group is finished, so the next command starts with
    // building. A plain group uses build and send, the controller group of a real axis goes
    // through all five steps.
    build,
    send,
    send_second,
    read_status,
    await_status
};

// Copies the status out of the response, so it must run after the answer has come without an
// error. The trace gets an entry when the status has changed; repeated polls with an equal answer
// add none here.
uint32_t take_general_status(drive_node& node, nc_object& object)
{
    uint32_t status;
    std::memcpy(&status, slot_of(node, object).input.response.data, sizeof status);
    if (status != object.axis_record->general_status) {
        object.axis_record->general_status = status;
        write_last_requ_resp_net_trace(node, false, static_cast<uint8_t>(object.object_type),
                                       static_cast<uint8_t>(object.channel));
    }
    return status;
}

// A failure returns finished as well: the result 0 is what makes cmd_init report the command error
// afterwards.
progress fail_group(drive_node& node, nc_object& object)
{
    write_and_clear_ncobj_cmd_err_rec(node, object);
    channel_of(node, object).list.result = 0;
    return finished;
}

/// The controller takes its parameters over in the background; its general status tells how that ends.
progress await_takeover(drive_node& node, nc_object& object)
{
    // The first call comes with read_status, so this part is skipped and a request is placed.
    // Later calls judge the answer here, and as long as the drive asks to read again they run on
    // to the next request.
    if (object.command_step == await_status) {
        if (await_answer(node, object))
            return busy;
        if (channel_of(node, object).error.number != 0)
            return fail_group(node, object);
        const uint32_t status = take_general_status(node, object);
        if (!(status & general_status::READ_AGAIN)) {
            if (status & general_status::PARAMETERS_REFUSED) {
                channel_of(node, object).list.result = 0;
            } else {
                // Set by hand, since this list carries no result_target and no group_bit: having
                // sent the parameters isn't enough, the drive must also have taken them over.
                axis_structure(object).controller.init_done = 1;
                mark_group(object, group_init::controller);
            }
            return finished;
        }
        object.command_step = read_status;
    }
    // The turn is taken before each poll, so an urgent command can go in between during a long
    // takeover. When it is given away, the step stays read_status and the next call tries again.
    switch (take_turn(node, object)) {
    case turn::taken: break;
    case turn::given_away: return busy;
    case turn::cancelled: channel_of(node, object).list.result = 0; return finished;
    }
    slot_of(node, object).trace_on_error = 1;
    if (place_request(node, object, read_request, parid::general_status, {}))
        return fail_group(node, object);
    object.command_step = await_status;
    return busy;
}

// The steps fall through, so the second list starts in the same call in which the first one ends.
// Before busy is returned, command_step already names the place where the next call resumes.
progress send_controller_group(drive_node& node, nc_object& object, on_error mode)
{
    parameter_list& list = channel_of(node, object).list;
    switch (object.command_step) {
    case build:
        list.clear();
        controller_par_init(list, object);
        object.command_step = send;
        [[fallthrough]];
    case send:
        if (par_init_execute(node, object, list, mode) == busy)
            return busy;
        if (!list.result && mode == on_error::stop)
            return finished;
        {
            // The same list is used again, so the outcome of the first part is saved before
            // clear(). Combining with & keeps a failure: 0 from the first list leaves the result
            // at 0, however the second one ends.
            const uint8_t result = list.result;
            list.clear();
            controller2_par_init(list, object);
            list.result &= result;
        }
        object.command_step = send_second;
        [[fallthrough]];
    case send_second:
        if (par_init_execute(node, object, list, mode) == busy)
            return busy;
        // After a failed entry the takeover isn't awaited, and neither init_done nor the group bit
        // is set.
        if (!list.result)
            return finished;
        object.command_step = read_status;
        [[fallthrough]];
    default: return await_takeover(node, object);
    }
}

progress send_group(drive_node& node, nc_object& object, on_error mode)
{
    parameter_list& list = channel_of(node, object).list;
    // The list is built once per command. It stays in the channel between the calls, and
    // par_init_execute goes on at its current entry; building again would start the group from the
    // beginning.
    if (object.command_step == build) {
        list.clear();
        groups[object.command_state].build(list, object);
        mark_at_end(list, object);
        object.command_step = send;
    }
    return par_init_execute(node, object, list, mode);
}

} // namespace

void axlim_par_init(parameter_list& list, const nc_object& object)
{
    if (is_axis(object))
        add_writes(list, limits_of_axis, source_of(object));
    else
        add_writes(list, limits_of_virtual_axis, source_of(object));
}

// For a virtual axis the list stays empty, and run_list ends an empty list without a request.
void controller_par_init(parameter_list& list, const nc_object& object)
{
    if (is_axis(object))
        add_writes(list, controller_first, source_of(object));
}

// The number is added to the IDs of filter 1, so 0 addresses filter 1 and 2 filter 3. The type
// goes last, when the coefficients that it works with are already there. With type 0 nothing but
// the type is sent.
void isq_filter_par_init(parameter_list& list, const nc_current_filter& filter, uint16_t number)
{
    if (filter.type != 0) {
        list.add(parid::current_filter1_a0 + number, filter.a0);
        list.add(parid::current_filter1_a1 + number, filter.a1);
        list.add(parid::current_filter1_b0 + number, filter.b0);
        list.add(parid::current_filter1_b1 + number, filter.b1);
        list.add(parid::current_filter1_b2 + number, filter.b2);
        list.add(parid::current_filter1_c0_parid + number, filter.c0_par_id);
        list.add(parid::current_filter1_c1_parid + number, filter.c1_par_id);
    }
    list.add(parid::current_filter1_type + number, filter.type);
}

// There is no test of is_axis here as in controller_par_init: send_controller_group calls this,
// and cmd_init takes that way for a real axis alone.
void controller2_par_init(parameter_list& list, const nc_object& object)
{
    const axis_controller& controller = axis_structure(object).controller;
    for (uint16_t i = 0; i < std::size(controller.current_filter); ++i)
        isq_filter_par_init(list, controller.current_filter[i], i);
    add_writes(list, controller_models, source_of(object));
}

void encoder_if_par_init(parameter_list& list, const nc_object& object)
{
    if (is_axis(object))
        add_writes(list, encoder_of_axis, source_of(object));
}

void dig_in_par_init(parameter_list& list, const nc_object& object)
{
    if (!is_axis(object))
        return;
    // The settings are turned round, from one word per input to one byte per property. If inputs 1
    // and 3 have quickstop set, input_quickstop_enable gets 2 + 8 = 10.
    const axis_digital_inputs& inputs = axis_structure(object).digital_inputs;
    list.add(parid::input_active_level, input_bits(inputs, input_setting::active_level));
    list.add(parid::input_force_enable, input_bits(inputs, input_setting::force_allowed));
    list.add(parid::input_quickstop_enable, input_bits(inputs, input_setting::quickstop));
}

void basis_move_par_init(parameter_list& list, const nc_object& object)
{
    if (is_axis(object))
        add_writes(list, basis_move_of_axis, source_of(object));
    else
        add_writes(list, basis_move_of_virtual_axis, source_of(object));
}

void stop_conf_par_init(parameter_list& list, const nc_object& object)
{
    const axis_stop& stop = axis_structure(object).stop;
    const bool real = is_axis(object);
    // The index goes ahead of the values in each round, since ramp and controller state have the
    // same ID for every configuration and belong to the index sent last. This order must be kept.
    for (uint8_t i = 0; i < std::size(stop.config); ++i) {
        list.add(real ? parid::stop_config_index : parid::vax_stop_config_index, i);
        list.add(real ? parid::stop_ramp : parid::vax_stop_ramp, stop.config[i].ramp);
        if (real)
            list.add(parid::stop_controller_state, stop.config[i].controller_after);
    }
    if (real)
        add_writes(list, stop_of_axis, source_of(object));
}

void homing_par_init(parameter_list& list, const nc_object& object)
{
    if (is_axis(object))
        add_writes(list, homing_of_axis, source_of(object));
}

// The state must be that of a parameter group: the empty entry 0 has offset 0, so the first byte
// of the axis structure would be cleared.
void clear_group(nc_object& object, uint16_t state)
{
    const group& own = groups[state];
    DRX40AXIS_typ& axis = axis_structure(object);
    // One missing group is enough to take the flag away; mark_group sets it again when the last
    // bit is back.
    axis.global_init_done = 0;
    reinterpret_cast<uint8_t*>(&axis)[own.done] = 0;
    object.group_init &= ~own.bit;
}

progress cmd_init(drive_node& node, nc_object& object, on_error mode)
{
    // With the library present the caller's mode is overruled, and the first error or warning ends
    // the list.
    if (node.library_present)
        mode = on_error::stop;
    // A controller command for a virtual axis takes the plain way: its list is empty, and no
    // general status is read.
    const bool is_controller = object.command_state == command_state::controller && is_axis(object);
    if ((is_controller ? send_controller_group : send_group)(node, object, mode) == busy)
        return busy;
    object.command_step = build;
    // Errors of single entries have been entered while the list ran; this one stands for the
    // command as a whole.
    if (!channel_of(node, object).list.result)
        report_command_error(node, object);
    return finished;
}

} // namespace nc_manager
