#include "cam/automat_transitions.h"

#include <algorithm>
#include <cmath>

#include "cam/automat_events.h"
#include "cam/cubic_curve.h"
#include "state/axis_state.h"

namespace drive_emulation
{

namespace
{

const CamProfileData* cam_of(const camaut_rec& automat, const camaut_state& state)
{
    switch (state.data_index) {
    case one_mod_index: return &one_mod;
    case zero_mod_index: return &zero_mod;
    default: return automat.cams[state.data_index];
    }
}

exit_kind exit_of(uint32_t event_status)
{
    if (event_status & event_bit(event_type::state_end))
        return exit_kind::at_state_end;
    return event_status & event_bit(event_type::backwards) ? exit_kind::backwards : exit_kind::within;
}

/// Returns the first event that is due. Without one the state is repeated, which makes its cam periodic.
camaut_event find_event(const camaut_rec& automat, exit_kind exit)
{
    for (const camaut_event& event : automat.state->events)
        if ((automat.event_status & event_bit(event.type)) &&
            (!event.waits_for_state_end || exit == exit_kind::at_state_end))
            return event;
    return {.type = event_type::none, .next_state = static_cast<uint8_t>(automat.state - automat.states)};
}

/// Cams that are downloaded while a change waits take effect together with it.
void take_new_parameters(const pxc_axis& axis, camaut_rec& automat, const camaut_event& event)
{
    if (automat.pending_switch != 0) {
        if (automat.lock != 0 || (automat.pending_switch == parameter_lock::until_action && !event.action))
            return;
        automat.active = automat.inactive;
        automat.pending_switch = 0;
    }
    if (automat.cams_changed)
        refresh_cams(axis, automat);
}

/// Returns where the slave has been when the master had the way w.
curve_point slave_at(const camaut_rec& automat, double w)
{
    return automat.curve.was_held_at(w) ? curve_point{} : point_at(automat, w);
}

/// Returns the point at which a master that runs backwards leaves the running curve. A compensation can begin far
/// ahead of a master whose slave is held; that way has not moved the slave, and must not move it now.
exit_point start_of_curve(const camaut_rec& automat)
{
    const running_curve& curve = automat.curve;
    const double missed = curve.held ? automat.master_way() - automat.master().travel : 0;
    return {curve.master_offset + long_distance(missed), curve.slave_offset};
}

/// Another master takes over what the old one has already done of the new curve, in the ratio of their speeds.
void switch_ma_id(camaut_rec& automat, uint8_t slot)
{
    if (slot == automat.slot)
        return;
    const double old_travel = automat.master().travel;
    const double old_way = automat.master_way();
    automat.slot = slot;
    const double way = std::fabs(old_travel) >= epsilon ? old_way * automat.master().travel / old_travel : 0;
    automat.curve.master_offset = automat.master().position - long_distance(way);
}

} // namespace

void change_state(pxc_axis& axis, camaut_rec& automat)
{
    const camaut_state& previous = *automat.state;
    const exit_kind exit = exit_of(automat.event_status);
    const camaut_event event = find_event(automat, exit);
    take_new_parameters(axis, automat, event);

    const state_change change = prepare_change(automat, event.next_state, exit, event.type);
    automat.state_index = event.next_state; // errors of the change name the new state
    change.next.change(axis, automat, change);
    arrive_in_state(automat, change);

    for (uint32_t k = 0; k < std::size(automat.triggers); k++)
        if (change.next.trigger_stamp[k] != previous.trigger_stamp[k])
            automat.triggers[k].last_stamp = *change.next.trigger_stamp[k];
    const uint32_t used =
        event.type == event_type::conjunction ? previous.conjunction_mask : event_bit(event.type);
    automat.event_status &= signal_bits & ~used;
    raise_events(automat, 0); // the signals that are left can be the pair that the new state waits for
    automat.transition_count++;
}

state_change prepare_change(camaut_rec& automat, uint8_t index, exit_kind exit, event_type event)
{
    const camaut_state& next = automat.states[index];
    const camaut_factors& factors = automat.active.states[index];
    const scaled_cam cam{cam_of(automat, next), factors.master_factor, factors.slave_factor,
                         automat.curve.cam.slave_scale};
    return {exit,
            event,
            index,
            next,
            factors,
            cam,
            {std::min<int64_t>(next.lead_in, cam.master_length().units), 0}};
}

void arrive_in_state(camaut_rec& automat, const state_change& change)
{
    camaut_state& state = automat.states[change.next_index];
    automat.cam_index = change.next_index == automat_state::base ? 0 : state.cam_index;
    if (state.repetitions_left == 0)
        state.repetitions_left = change.factors.initial_count;
    if (change.next_index == automat_state::terminate)
        return;
    automat.state = &state;
    automat.state_index = change.next_index;
}

void refresh_cams(const pxc_axis& axis, camaut_rec& automat)
{
    std::copy_n(axis.cams.cam_data_tab, std::size(automat.cams), automat.cams);
    automat.cams_changed = false;
}

curve_point point_at(const camaut_rec& automat, double w)
{
    const running_curve& curve = automat.curve;
    if (curve.kind == curve_kind::cam)
        return automat.function_mode & function_mode::runs_before_start ? curve.cam.point_at(w)
                                                                        : curve.cam.straight_point_at(w);
    if (curve.kind == curve_kind::compensation)
        return diff_poly_func(curve.compensation, w);
    const double travel = automat.master().travel;
    const double slope = std::fabs(travel) >= epsilon ? curve.online.speed / travel : 0;
    return {as_double(curve.online.distance) + curve.online.speed + slope * (w - automat.master_way()),
            slope};
}

exit_point end_of_state(const camaut_rec& automat)
{
    const running_curve& curve = automat.curve;
    const scaled_cam& cam = curve.cam;
    exit_point start{curve.master_offset, curve.slave_offset};
    if (curve.kind != curve_kind::cam) {
        start = curve.is_online()
                    ? present_point(automat)
                    : exit_point{start.master + curve.master_length, start.slave + curve.slave_length};
        start.master -= curve.lead_in;
        if (curve.lead_in.units != 0)
            start.slave -= long_distance(cam.value_at(as_double(curve.lead_in)));
    }
    return {start.master + cam.master_length(), start.slave + cam.slave_length(),
            cam.point_at(as_double(cam.master_length())).slope};
}

exit_point present_point(const camaut_rec& automat)
{
    const running_curve& curve = automat.curve;
    const double way = automat.master_way();
    const curve_point point = slave_at(automat, way);
    return {curve.was_held_at(way) ? curve.master_offset : automat.master().position,
            curve.slave_offset + long_distance(point.y), point.slope};
}

exit_point point_of_event(const camaut_rec& automat, event_type event)
{
    const running_curve& curve = automat.curve;
    const long_position master = get_ma_latchpos(automat, event);
    double w = as_double(master - curve.master_offset);
    // The delay of a trigger can put its event ahead of the master: the slave waits where it is.
    if (automat.master().travel >= 0)
        w = std::min(w, automat.master_way());
    const curve_point point = slave_at(automat, w);
    return {master, curve.slave_offset + long_distance(point.y), point.slope};
}

void leave_at(camaut_rec& automat, const state_change& change, const exit_point& point, curve_kind next)
{
    running_curve& curve = automat.curve;
    curve.kind = next;
    curve.master_offset = point.master;
    curve.slave_offset = point.slave;
    curve.cam = change.cam;
    curve.lead_in = change.lead_in;
    switch_ma_id(automat, change.next.master_slot);
}

void begin_standstill(camaut_rec& automat)
{
    running_curve& curve = automat.curve;
    const bool ends_at_once = automat.states[automat_state::base].has_event(event_type::state_end);
    curve.kind = curve_kind::cam;
    curve.cam = {&zero_mod, 1, 0, curve.cam.slave_scale};
    curve.master_offset = automat.master().position;
    curve.master_length = {ends_at_once ? 0 : standstill_length, 0};
}

void change_state_to_cam(pxc_axis&, camaut_rec& automat, const state_change& change)
{
    running_curve& curve = automat.curve;
    bool from_its_end = false;
    switch (change.exit) {
    case exit_kind::at_state_end: leave_at(automat, change, end_of_state(automat), curve_kind::cam); break;
    case exit_kind::backwards:
        leave_at(automat, change, start_of_curve(automat), curve_kind::cam);
        from_its_end = true;
        break;
    case exit_kind::within:
        leave_at(automat, change, point_of_event(automat, change.event), curve_kind::cam);
        from_its_end =
            automat.master().travel < 0 && !(automat.function_mode & function_mode::enters_at_start);
    }
    if (from_its_end && change.next.lead_in == 0) {
        curve.master_offset -= curve.cam.master_length();
        curve.slave_offset -= curve.cam.slave_length();
    }
    begin_cam(curve);
}

void change_state_to_base(pxc_axis& axis, camaut_rec& automat, const state_change& change)
{
    change_state_to_cam(axis, automat, change);
    if (!automat.keeps_grid)
        calc_x_offs(automat);
    begin_standstill(automat);
}

void change_state_to_terminate(pxc_axis& axis, camaut_rec& automat, const state_change& change)
{
    change_state_to_cam(axis, automat, change);
    automat.abort(axis, abort_reason::end);
}

} // namespace drive_emulation
