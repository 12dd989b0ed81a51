#include "cam/automat_cycle.h"

#include <algorithm>
#include <array>
#include <cstdlib>

#include "cam/automat_events.h"
#include "cam/compensation_modes.h"
#include "cam/cubic_curve.h"
#include "error_numbers.h"
#include "parameter_ids.h"
#include "profile/profile_generator.h"
#include "state/axis_state.h"

namespace drive_emulation
{

namespace
{

/// A curve is changed only once in a cycle. A master that stays ahead of that for longer has run away.
constexpr int32_t most_overruns = 4;

uint16_t number_of(const camaut_rec& automat, automat_report report)
{
    switch (report) {
    case automat_report::master_distance_too_short: return error::master_compensation_limited_to_minimum;
    case automat_report::set_positions_missing: return error::cam_coupling_set_positions_missing;
    case automat_report::encoder_error: return error::cam_coupling_encoder_error;
    case automat_report::too_many_changes: return error::too_many_cam_changes;
    case automat_report::slave_distance_too_short: return error::slave_compensation_limited_to_minimum;
    case automat_report::slave_distance_too_long: return error::slave_compensation_limited_to_maximum;
    case automat_report::compensation_failed: break;
    }
    return automat.message_mode & message_mode::compensation_warns
               ? error::compensation_limits_exceeded_warning
               : error::compensation_limits_exceeded;
}

void fail(pxc_axis& axis, camaut_rec& automat, automat_report report)
{
    write_error_once(axis, automat, report);
    automat.abort(axis, abort_reason::error);
}

// --- Inputs ---

/// All masters are followed, so that position and speed of each are known when a state switches to it.
void read_inputs(camaut_rec& automat)
{
    for (master_slot& slot : automat.masters) {
        if (slot.par_id == 0 && &slot != &automat.masters[0])
            break;
        const long_position position =
            nearest_to(slot.position, automat.additive_master.added_to(slot.input.read()));
        slot.travel = as_double(position - slot.position);
        slot.position = position;
    }
    automat.curve.cam.slave_scale = automat.has_slave_scale ? as_double(automat.slave_scale.read()) : 1;
}

/// Returns by how much the new source differs from the old one.
long_position replace_source(followed_source& input, const position_source& source)
{
    const long_position before = input.read();
    input.source = source;
    return input.read() - before;
}

void shift_grid(interval_grid& grid, const long_position& jump)
{
    grid.start += jump;
    grid.last_tested += jump;
}

void shift_master(camaut_rec& automat, uint8_t slot, const long_position& jump)
{
    automat.masters[slot].position += jump;
    if (slot == automat.slot)
        automat.curve.master_offset += jump;
    if (slot == automat.states[automat_state::base].master_slot)
        shift_grid(automat.grid, jump);
}

/// A start gives the master and all errors a new chance.
void forget_errors(pxc_axis& axis, camaut_rec& automat)
{
    if (*automat.master().input.source.encoder_error != 0)
        reset_ax_pos_enc_error(axis, automat.master().par_id);
    automat.reported = 0;
    automat.overruns = 0;
}

// --- The ends of the running curve ---

void pass_end(camaut_rec& automat)
{
    running_curve& curve = automat.curve;
    camaut_state& state = *automat.state;
    // The first cycle has no transition, so the end that it has found is still waiting in the second.
    const bool is_counted = automat.event_status & event_bit(event_type::state_end);
    if (curve.kind != curve_kind::cam) {
        end_compensation(curve);
    } else if (automat.is_in(automat_state::base) && !state.has_event(event_type::state_end)) {
        curve.master_offset += curve.master_length;
    } else if (!is_counted) {
        const bool counted_out = state.repetitions_left != 0 && --state.repetitions_left == 0;
        raise_events(automat,
                     event_bit(event_type::state_end) | (counted_out ? event_bit(event_type::count) : 0));
    }
}

/// Returns true when the master has run away.
bool pass_start(camaut_rec& automat)
{
    const camaut_state& state = *automat.state;
    // A held slave waits for a master that is still on its way to the start.
    const bool comes_closer = automat.curve.held && automat.master().travel >= 0;
    if (automat.is_in(automat_state::base)) {
        if (state.has_event(event_type::state_end))
            raise_events(automat, event_bit(event_type::state_end));
    } else if (comes_closer || !state.has_event(event_type::backwards)) {
        automat.overruns = 0;
    } else if (automat.overruns-- == -most_overruns) {
        return true;
    } else {
        raise_events(automat, event_bit(event_type::backwards));
    }
    return false;
}

/// An online compensation has no start that the master could pass, and ends once it has matched the speed. A
/// master that runs backwards keeps it going, unless the state has an event that takes over from it.
bool watch_online_end(camaut_rec& automat)
{
    const bool backwards = automat.master().travel < 0;
    if (!automat.curve.online.matched || (backwards && !automat.state->has_event(event_type::backwards)))
        return false;
    end_compensation(automat.curve);
    return automat.master_way() < 0 && pass_start(automat);
}

/// Returns true when the master has run away.
bool watch_ends(camaut_rec& automat)
{
    if (automat.curve.is_online())
        return watch_online_end(automat);
    const double w = automat.master_way();
    if (w < 0)
        return pass_start(automat);
    if (w < as_double(automat.curve.master_length)) {
        automat.overruns = 0;
        return false;
    }
    if (automat.overruns++ == most_overruns)
        return true;
    pass_end(automat);
    return false;
}

// --- The slave ---

void cyc_onl_v_function(camaut_rec& automat)
{
    running_curve& curve = automat.curve;
    const double travel = automat.master().travel;
    // A master that had already made its step when the automat started only seems to stand.
    const bool speed_is_known = !automat.first_cycle || travel != 0;
    if (curve.kind == curve_kind::online_speed && speed_is_known)
        approach_speed(curve.online, travel * curve.cam.point_at(as_double(curve.lead_in)).slope);
    curve.online.distance += long_distance(curve.online.speed);
    curve.master_length = automat.master().position - curve.master_offset;
}

/// The speeds of master and slave are known now, so the state is entered from them as from any other curve.
void cyc_onl_masl_abs_function(pxc_axis& axis, camaut_rec& automat)
{
    const auto index = static_cast<uint8_t>(automat.state - automat.states);
    automat.state->change(axis, automat, prepare_change(automat, index, exit_kind::within, event_type::none));
}

long_position slave_way(camaut_rec& automat, double w)
{
    running_curve& curve = automat.curve;
    switch (curve.kind) {
    case curve_kind::cam: return long_distance(w < 0 ? point_at(automat, w).y : curve.cam.value_at(w));
    case curve_kind::compensation: return long_distance(diff_poly_func(curve.compensation, w).y);
    default: cyc_onl_v_function(automat); return curve.online.distance;
    }
}

void show_curve(camaut_rec& automat)
{
    const running_curve& curve = automat.curve;
    automat.cam_type = curve.kind != curve_kind::cam;
    automat.master_offset = static_cast<int32_t>(curve.master_offset.units);
    automat.slave_offset = static_cast<int32_t>(curve.slave_offset.units);
}

/// Returns whether a slave stands at the start while its master is behind it. If a backward master is about to leave
/// the state, the slave goes straight on; but one that has been held stays so, since the start can be far away.
bool holds_slave(const camaut_rec& automat)
{
    if (automat.curve.is_online() || (automat.function_mode & function_mode::runs_before_start))
        return false;
    const bool leaves = automat.master().travel < 0 && automat.state != nullptr &&
                        automat.state->has_event(event_type::backwards);
    return automat.curve.held || !leaves;
}

void move_slave(camaut_rec& automat)
{
    running_curve& curve = automat.curve;
    const double way = automat.master_way();
    curve.held = way < 0 && holds_slave(automat);
    const double w = curve.held ? 0 : way;
    const long_position slave = curve.slave_offset + slave_way(automat, w);
    automat.slave_position = wrapped(slave);
    automat.set_position = wrapped(automat.additive_slave.added_to(slave));
    automat.relative_master = static_cast<float>(w);
    show_curve(automat);
}

} // namespace

Failed init_camaut_start(pxc_axis& axis, camaut_rec& automat)
{
    const camaut_state& first = automat.states[automat.start_state];
    const bool stands = automat.start_state == automat_state::base;
    const bool online = !stands && automat.start_distance < 0;
    if (online && !can_start_online(first))
        return refuse(error::automat_start_parameter_out_of_range, parid::automat_compensation_mode);

    refresh_cams(axis, automat);
    for (camaut_state& state : automat.states)
        state.repetitions_left = 0;
    automat.slot = first.master_slot;
    forget_errors(axis, automat);
    read_inputs(automat);
    calc_x_offs(automat);
    automat.set_position = automat.owner->output;
    automat.additive_slave_at_start = automat.additive_slave.read();
    const long_position slave = widened(automat.set_position) - automat.additive_slave_at_start;
    automat.slave_position = wrapped(slave);

    const state_change change =
        prepare_change(automat, automat.start_state, exit_kind::within, event_type::none);
    running_curve& curve = automat.curve;
    leave_at(automat, change, {automat.master().position, slave}, curve_kind::cam);
    curve.held = false;
    if (stands) {
        begin_standstill(automat);
    } else if (online) {
        start_online(automat, change, automat.owner->output_speed);
    } else {
        curve.lead_in = {std::min<int64_t>(automat.start_distance, curve.cam.master_length().units), 0};
        begin_cam(curve);
    }
    arrive_in_state(automat, change);
    start_watching_events(automat);
    show_curve(automat);
    automat.transition_count = 0;
    automat.first_cycle = true;
    return false;
}

bool can_restart(const camaut_rec& automat)
{
    return automat.state != nullptr && std::abs(automat.overruns) <= most_overruns;
}

void init_camaut_restart(pxc_axis& axis, camaut_rec& automat, const axis_position& position)
{
    automat.curve.slave_offset += widened(position) - widened(automat.set_position);
    automat.set_position = position;
    forget_errors(axis, automat);
}

void camaut_cycle(pxc_axis& axis, camaut_rec& automat)
{
    if (const int32_t master_error = *automat.master().input.source.encoder_error) {
        constexpr int32_t of_encoder = 1; // all other values come from the network
        fail(axis, automat,
             master_error == of_encoder ? automat_report::encoder_error
                                        : automat_report::set_positions_missing);
        return;
    }
    read_inputs(automat);
    watch_events(automat);
    if (watch_ends(automat)) {
        fail(axis, automat, automat_report::too_many_changes);
        return;
    }
    if (!automat.first_cycle) {
        if (automat.event_status & automat.state->transition_mask)
            change_state(axis, automat);
        else if (automat.curve.kind == curve_kind::online_absolute)
            cyc_onl_masl_abs_function(axis, automat);
    }
    move_slave(automat);
    automat.first_cycle = false;
}

void stop_automat(camaut_rec& automat)
{
    automat.status = 0;
    automat.state = nullptr;
    automat.state_index = automat_state::none;
}

void replace_master(camaut_rec& automat, uint16_t par_id, const position_source& source)
{
    automat.masters[0].par_id = par_id;
    shift_master(automat, 0, replace_source(automat.masters[0].input, source));
}

void replace_additive_master(camaut_rec& automat, const position_source& source)
{
    const long_position jump = replace_source(automat.additive_master, source);
    for (uint8_t slot = 0; slot < std::size(automat.masters); slot++)
        shift_master(automat, slot, jump);
}

void replace_additive_slave(camaut_rec& automat, const position_source& source)
{
    automat.curve.slave_offset -= replace_source(automat.additive_slave, source);
}

void deal_masters(camaut_rec& automat, std::span<const uint16_t, master_slots> par_ids)
{
    const auto before = std::to_array(automat.masters);
    const uint8_t slot_before = automat.slot;
    const camaut_state& base = automat.states[automat_state::base];
    const uint8_t base_slot_before = base.master_slot;

    for (size_t slot = 1; slot < master_slots; slot++)
        automat.masters[slot].par_id = par_ids[slot];
    for (camaut_state& state : automat.states) {
        state.master_slot =
            static_cast<uint8_t>(std::ranges::find(par_ids, state.master_par_id) - par_ids.begin());
        if (state.master_slot == 0)
            continue;
        master_slot& slot = automat.masters[state.master_slot];
        const auto known =
            std::ranges::find(before.begin() + 1, before.end(), slot.par_id, &master_slot::par_id);
        if (known != before.end())
            slot = *known;
        slot.input.source = state.master;
        if (known == before.end())
            slot.position = automat.additive_master.added_to(slot.input.read());
    }

    // A started automat goes on with the master of its state, also when that is a new one.
    if (automat.state != nullptr)
        automat.slot = automat.state->master_slot;
    automat.curve.master_offset += automat.master().position - before[slot_before].position;
    shift_grid(automat.grid, automat.masters[base.master_slot].position - before[base_slot_before].position);
}

void write_error_once(pxc_axis& axis, camaut_rec& automat, automat_report report)
{
    const uint32_t bit = 1U << static_cast<uint32_t>(report);
    if (automat.reported & bit)
        return;
    automat.reported |= bit;
    if (automat.owner->owner.virtual_axis || (automat.status & automat_status::active) ||
        (automat.message_mode & message_mode::also_while_inactive))
        report_error(axis, *automat.owner, number_of(automat, report), automat.state_index);
}

} // namespace drive_emulation
