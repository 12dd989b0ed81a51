#include "movements/movement_parameters.h"

#include "cam/automat_record.h"
#include "error_numbers.h"
#include "movements/event_starts.h"
#include "movements/movement_start.h"
#include "movements/position_period.h"
#include "parameter_ids.h"
#include "state/axis_state.h"

namespace drive_emulation
{

namespace
{

constexpr int32_t longest_period = 0x40000000;
constexpr int32_t last_modulo_direction = modulo_direction::shortest;
constexpr float highest_zero_vibration_a2 = 0.5F;

/// Whose record a write function works on.
using record_of = spf_rec& (*)(pxc_axis&);
spf_rec& sgen(pxc_axis& axis) { return axis.generator.profile; }
spf_rec& vax1(pxc_axis& axis) { return axis.virtual_axis.profile; }

bool check_standstill(const spf_rec& record)
{
    return record.state != profile_state::stopped && refuse(error::movement_active);
}

// --- Overrides ---

template <record_of record>
void wr_override(pxc_axis& axis, const parid_frame* frame)
{
    if (!set_v_override_f(record(axis), static_cast<uint16_t>(frame->u4(0))))
        set_a_override_f(record(axis), static_cast<uint16_t>(frame->u4(1)));
}

template <record_of record>
void wr_v_override(pxc_axis& axis, const parid_frame* frame)
{
    set_v_override_f(record(axis), static_cast<uint16_t>(frame->u4()));
}

template <record_of record>
void wr_a_override(pxc_axis& axis, const parid_frame* frame)
{
    set_a_override_f(record(axis), static_cast<uint16_t>(frame->u4()));
}

// --- Limits ---

template <record_of record>
void wr_axlim_v(pxc_axis& axis, const parid_frame* frame)
{
    if (!check_standstill(record(axis)) && !check_speed(frame->r4()))
        store_limit(axis, frame);
}

template <record_of record>
void wr_axlim_sw_end(pxc_axis& axis, const parid_frame* frame)
{
    if (record(axis).sw_end_mode == sw_end_mode::stays_at_end || !check_standstill(record(axis)))
        store(axis, frame);
}

template <record_of record>
void wr_zv_filter_a2(pxc_axis& axis, const parid_frame* frame)
{
    if (!check_standstill(record(axis)) && !check_range_fl(frame->r4(), epsilon, highest_zero_vibration_a2))
        store(axis, frame);
}

template <record_of record>
void wr_zero_vibration_t2(pxc_axis& axis, const parid_frame* frame)
{
    if (!check_standstill(record(axis)))
        wr_zv_filter_t2(axis, record(axis), frame->r4());
}

// --- Position period ---

template <record_of record>
void wr_modulo_period(pxc_axis& axis, const parid_frame* frame)
{
    if (check_range_i4(frame->i4(), 1, longest_period))
        return;
    store(axis, frame);
    start_modulo_offset(axis, record(axis));
}

void wr_modulo_offset(pxc_axis& axis, const parid_frame* frame) { store(axis, frame); }

void wr_modulo_direction(pxc_axis& axis, const parid_frame* frame)
{
    const int32_t direction = frame->i4();
    if (direction > last_modulo_direction && direction != modulo_direction::within_period)
        write_error_resp(error::value_not_allowed);
    else
        store(axis, frame);
}

// --- Sources ---

uint16_t source_parid(const parid_frame* frame) { return static_cast<uint16_t>(frame->u4()); }

template <record_of record>
void wr_cyc_abs_move_parid(pxc_axis& axis, const parid_frame* frame)
{
    spf_rec& profile = record(axis);
    if (get_intflo_ptr_noencerr(axis, profile.cyclic_position, source_parid(frame)))
        return;
    if (profile.state == profile_state::moving &&
        profile.command == parid::basis_movements_start_cyclic_position)
        profile.target = profile.cyclic_position;
}

template <record_of record>
void wr_cyc_v_move_parid(pxc_axis& axis, const parid_frame* frame)
{
    spf_rec& profile = record(axis);
    if (get_r4_ptr_rd(axis, profile.cyclic_speed, source_parid(frame)))
        return;
    if (profile.state == profile_state::moving && profile.goal == profile_goal::speed_of_source)
        profile.speed_source = profile.cyclic_speed;
}

// --- Event start ---

template <record_of record>
void wr_evmove_mode(pxc_axis& axis, const parid_frame* frame)
{
    if (frame->u4() > event_start_mode::always)
        write_error_resp(error::value_not_allowed);
    else
        set_evmove_mode(axis, record(axis), frame->u4());
}

template <record_of record>
void wr_evmove_ev_parid(pxc_axis& axis, const parid_frame* frame)
{
    get_i4_ptr_rd(axis, record(axis).event.event, source_parid(frame));
}

template <record_of record>
void wr_evmove_s_in_parid(pxc_axis& axis, const parid_frame* frame)
{
    get_i4_ptr_rd(axis, record(axis).event.position, source_parid(frame));
}

template <record_of record>
void wr_evmove_v_in_parid(pxc_axis& axis, const parid_frame* frame)
{
    get_r4_ptr_rd(axis, record(axis).event.speed, source_parid(frame));
}

template <record_of record>
void wr_evmove_wr_cmd(pxc_axis& axis, const parid_frame* frame)
{
    if (set_event_command(record(axis), source_parid(frame)))
        write_error_resp(error::value_not_allowed);
}

} // namespace

std::span<const parameter_binding> movement_parameters()
{
// One line for both numbers: the value's place in the record and its write function.
#define OF_BOTH(axis_parid, vax_parid, field, function)                                                      \
    {parid::axis_parid, AXIS(generator.profile.field), function<sgen>},                                      \
    {                                                                                                        \
        parid::vax_parid, AXIS(virtual_axis.profile.field), function<vax1>                                   \
    }
#define READ_ONLY(axis_parid, vax_parid, field)                                                              \
    {parid::axis_parid, AXIS(generator.profile.field), nullptr},                                             \
    {                                                                                                        \
        parid::vax_parid, AXIS(virtual_axis.profile.field), nullptr                                          \
    }
#define WRITE_ONLY(axis_parid, vax_parid, function)                                                          \
    {parid::axis_parid, no_variable, function<sgen>}, { parid::vax_parid, no_variable, function<vax1> }

    static constexpr parameter_binding rows[] = {
        WRITE_ONLY(override, vax_override, wr_override),
        OF_BOTH(basis_movements_speed_override, vax_basis_movements_speed_override, speed_override,
                wr_v_override),
        OF_BOTH(basis_movements_acceleration_override, vax_basis_movements_acceleration_override,
                acceleration_override, wr_a_override),

        OF_BOTH(max_speed_positive, vax_limit_max_speed_positive, limits.v_pos, wr_axlim_v),
        OF_BOTH(max_speed_negative, vax_limit_max_speed_negative, limits.v_neg, wr_axlim_v),
        OF_BOTH(software_end_positive, vax_limit_positive_sw_end, positive_sw_end, wr_axlim_sw_end),
        OF_BOTH(software_end_negative, vax_limit_negative_sw_end, negative_sw_end, wr_axlim_sw_end),
        OF_BOTH(set_value_generator_zero_vibration_a2, vax_set_value_generator_zero_vibration_a2,
                zero_vibration_a2, wr_zv_filter_a2),
        OF_BOTH(set_value_generator_zero_vibration_t2, vax_set_value_generator_zero_vibration_t2,
                zero_vibration_time, wr_zero_vibration_t2),

        OF_BOTH(basis_movements_position_period, vax_basis_movements_position_period, modulo_period,
                wr_modulo_period),
        {parid::basis_movements_offset_actual_period, AXIS(generator.profile.modulo_offset),
         wr_modulo_offset},
        {parid::vax_basis_movements_offset_actual_period, AXIS(virtual_axis.profile.modulo_offset),
         wr_modulo_offset},
        {parid::basis_movements_period_direction, AXIS(generator.profile.modulo_direction),
         wr_modulo_direction},
        {parid::vax_basis_movements_period_direction, AXIS(virtual_axis.profile.modulo_direction),
         wr_modulo_direction},

        READ_ONLY(basis_movements_target_position, vax_basis_movements_target_position, basis_target),
        READ_ONLY(basis_movements_distance, vax_basis_movements_distance, basis_distance),
        READ_ONLY(basis_movements_absolute_target_position, vax_basis_movements_absolute_target_position,
                  absolute_target.units),
        READ_ONLY(position_controller_input_set_position, vax_position, output),
        READ_ONLY(position_controller_input_set_position_fraction, vax_position_fraction, output.fraction),

        WRITE_ONLY(basis_movements_cyclic_position_parid, vax_basis_movements_cyclic_position_parid,
                   wr_cyc_abs_move_parid),
        WRITE_ONLY(basis_movements_cyclic_speed_parid, vax_basis_movements_cyclic_speed_parid,
                   wr_cyc_v_move_parid),

        WRITE_ONLY(basis_movements_event_start_mode, vax_basis_movements_event_start_mode, wr_evmove_mode),
        WRITE_ONLY(basis_movements_event_start_parid_event, vax_basis_movements_event_start_parid_event,
                   wr_evmove_ev_parid),
        WRITE_ONLY(basis_movements_event_start_target_position,
                   vax_basis_movements_event_start_target_position, wr_evmove_s_in_parid),
        WRITE_ONLY(basis_movements_event_start_target_speed, vax_basis_movements_event_start_target_speed,
                   wr_evmove_v_in_parid),
        WRITE_ONLY(basis_movements_event_start_command_parid, vax_basis_movements_event_start_command_parid,
                   wr_evmove_wr_cmd),
        READ_ONLY(basis_movements_event_start_status, vax_basis_movements_event_start_status, event.status),
    };
#undef OF_BOTH
#undef READ_ONLY
#undef WRITE_ONLY
    return rows;
}

} // namespace drive_emulation
