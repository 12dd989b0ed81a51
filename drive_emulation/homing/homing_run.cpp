// The homing procedure on its way: edges, reference pulses and blocks lead from phase to phase.

#include <cmath>

#include "encoder/encoder.h"
#include "error_numbers.h"
#include "homing/homing.h"
#include "inputs/digital_inputs.h"
#include "parameters/error_fifo.h"
#include "position_loop/position_loop.h"
#include "state/axis_state.h"

namespace drive_emulation
{

namespace
{

// Every end of homing comes through here, whether it succeeded, failed or was stopped. It does not
// stop the axis.
void terminate_cycle(pxc_axis& axis)
{
    homing_state& homing = axis.homing;
    // start_at_block has replaced the limit for the search; without this the axis would keep the
    // limit meant for pushing.
    if (homing.mode == homing_mode::block)
        axis.loop.lag_error_stop = homing.saved_lag_error_stop;
    delete_cycfct_el(axis, homing.node);
    homing.phase = homing_phase::idle;
    homing.position_pending = false;
    axis.general_status &= ~general_status::HOMING_ACTIVE;
}

void stop_axis(pxc_axis& axis, float deceleration)
{
    // A speed of 0 marks that the stop has been requested; error_halt relies on it.
    axis.homing.speed = 0;
    refp_v_move_rqst(axis, 0, 0, deceleration);
}

/// Homing ends when the axis stands.
void error_halt(pxc_axis& axis, float deceleration, uint16_t number)
{
    homing_state& homing = axis.homing;
    if (number != 0)
        write_error_fifo(axis, number);
    // With nothing left to watch, edges and pulses during the deceleration cannot start another
    // movement.
    homing.position_pending = homing.watches_pulse = false;
    homing.watched_switches = 0;
    homing.phase = homing_phase::idle;
    // Speed 0 means that no search movement was requested or that its stop already was, so homing
    // ends at once. Otherwise the idle phase lets exec_v_move_ack end it after the stop.
    if (homing.speed == 0)
        terminate_cycle(axis);
    else
        stop_axis(axis, deceleration);
}

/// The position that the axis has now is the reference position.
void take_reference(homing_state& homing, const axis_position& here)
{
    // A difference stays valid while the axis runs on. With reference 1000 and the edge at 250 it
    // is 750; an axis that comes to rest at 270 then gets 1020.
    homing.correction = axis_position{homing.reference_position, 0} - here;
}

int32_t direction_of_travel(const pxc_axis& axis)
{
    // A speed of exactly 0 counts as positive.
    return axis.generator.profile.output_speed >= 0 ? 1 : -1;
}

// --- Setting the position ---

void set_position(pxc_axis& axis)
{
    homing_state& homing = axis.homing;
    encod_rec& encoder = axis.encoder[0];
    const bool in_range = homing.mode == homing_mode::absolute_encoder_in_range;
    // Absolute encoders supply the position themselves; the other modes shift the present one by
    // the correction noted earlier.
    if (in_range || homing.mode == homing_mode::absolute_encoder) {
        get_pos_revo_sum(axis, encoder);
        lreg_init_abs_pos_offs(axis, {homing.reference_position, 0}, in_range);
    } else {
        lreg_delta_position(axis, homing.correction);
    }
    set_home_valid(encoder, true);
    encoder.homings++;
    terminate_cycle(axis);
}

// --- Switches ---

/// Only the reference switch has edges that do not count: those of its other side. An axis that began on the switch
/// turns round at either of them, for it may have left the switch on the wrong side.
bool edge_counts(homing_state& homing, int32_t direction, bool closed)
{
    const bool leaves_switch = homing.leaves_switch;
    // The exemption serves one edge only, so it is cleared whatever the result.
    homing.leaves_switch = false;
    // The same physical edge counts from both directions. With edge_side 1 it closes the switch
    // when travelling in direction 1 and opens it in direction -1, and both cases give 1.
    return homing.mode != homing_mode::reference_switch || leaves_switch ||
           homing.edge_side == (closed ? direction : -direction);
}

void ref_switch_action(pxc_axis& axis, bool closed)
{
    homing_state& homing = axis.homing;
    const int32_t direction = direction_of_travel(axis);
    // The first edge ends the fast part of the search, even when it is an edge that does not
    // count.
    const bool slows_down = homing.trigger_speed < homing.speed;
    if (slows_down)
        homing.speed = homing.trigger_speed;

    if (edge_counts(homing, direction, closed)) {
        // A full search crosses the edge three times: in approach it turns back, in back it turns
        // again, and in edge it takes the position while travelling in the reference direction.
        switch (homing.phase) {
        case homing_phase::approach:
            homing.phase = homing_phase::back;
            move_homing(axis, -direction, homing.speed);
            return;
        case homing_phase::back:
            homing.phase = homing_phase::edge;
            move_homing(axis, -direction, homing.speed);
            return;
        case homing_phase::edge:
            if (homing.has(homing_control::reference_pulse)) {
                homing.phase = homing_phase::pulse;
                // The blocking distance for the pulse is measured from this edge. Leaving the
                // switch statement instead of returning lets an axis that is still fast slow down
                // below.
                homing.latched = axis.loop.actual_position;
                break;
            }
            take_reference(homing, axis.loop.actual_position);
            homing.phase = homing_phase::stopping;
            stop_axis(axis, homing.acceleration);
            return;
        default: break;
        }
    }
    // Reached only when no phase has started a movement, so the axis keeps its direction and just
    // takes the lower speed.
    if (slows_down)
        move_homing(axis, direction, homing.speed);
}

/// Why a search cannot go on in the other direction, or 0.
uint16_t reason_to_stop_at_end(const pxc_axis& axis, int32_t end)
{
    const homing_state& homing = axis.homing;
    const bool turns_round =
        homing.mode == homing_mode::direct || homing.mode == homing_mode::reference_switch;
    if (!turns_round || !homing.moves || homing.has(homing_control::no_direction_change))
        return error::homing_no_direction_change;
    // A second end switch means that the way between both ends was searched in vain.
    if (homing.end_switch_met)
        return error::homing_reference_switch_not_found;
    // The comparison relies on the order of the phases in their enumeration. The closed end must
    // also lie ahead in the direction of travel.
    const bool searching = homing.phase >= homing_phase::approach && homing.phase <= homing_phase::stopping;
    return end != direction_of_travel(axis) || !searching ? error::homing_wrong_limit_switch : 0;
}

void end_sw_action(pxc_axis& axis, int32_t end)
{
    homing_state& homing = axis.homing;
    // A search for a block starts against the reference direction, so the end switch on the
    // block's side may close without ending it.
    if (homing.mode == homing_mode::block && end != homing.reference_direction)
        return;
    if (const uint16_t reason = reason_to_stop_at_end(axis, end)) {
        const move_para& limits = axis.generator.profile.limits;
        error_halt(axis, end > 0 ? limits.a2_pos : limits.a2_neg, reason);
        return;
    }
    homing.end_switch_met = true;
    // Approach means travel in the reference direction and back means travel against it, so
    // turning round exchanges them.
    if (homing.phase == homing_phase::approach)
        homing.phase = homing_phase::back;
    else if (homing.phase == homing_phase::back)
        homing.phase = homing_phase::approach;
    move_homing(axis, -end, homing.speed);
}

void watch_switches(pxc_axis& axis)
{
    homing_state& homing = axis.homing;
    const uint32_t now = switch_states(axis.inputs);
    // Only watched inputs that differ from the last cycle remain: seen 01, now 11 and watched 10
    // give 10.
    const uint32_t changed = (now ^ homing.switches_seen) & homing.watched_switches;
    homing.switches_seen = now;
    if (changed & homing.reference_input)
        ref_switch_action(axis, (now & homing.reference_input) != 0);
    // End switches matter only when they close. One that serves as the reference is left out,
    // since ref_switch_action has handled it already.
    const uint32_t closed_ends = changed & now & ~homing.reference_input;
    if (closed_ends & input_bit::positive_end)
        end_sw_action(axis, 1);
    if (closed_ends & input_bit::negative_end)
        end_sw_action(axis, -1);
}

// --- Reference pulse ---

void watch_pulse(pxc_axis& axis)
{
    homing_state& homing = axis.homing;
    const encod_rec& encoder = axis.encoder[0];
    if (homing.phase != homing_phase::pulse || !homing.watches_pulse || !encoder.mark_seen)
        return;
    axis_position at_pulse = axis.loop.actual_position;
    // Goes back by the way travelled since the pulse, as the axis has moved on by the time the
    // pulse is noticed.
    advance(at_pulse, -encod_ref_delta_pos(encoder));
    // The blocking distance is given in encoder revolutions. At 4000 units per revolution, 0.25
    // blocks 1000 units: a pulse after 600 is skipped, one after 1600 is taken and reports 600
    // units, or 0.15 revolutions.
    const float blocked = homing.blocking_distance * encoder.units_per_encoder_revolution;
    const float way = std::fabs(distance(homing.latched, at_pulse));
    if (way < blocked)
        return;
    homing.reference_pulse_distance = (way - blocked) * std::fabs(encoder.revolutions_per_unit);
    take_reference(homing, at_pulse);
    homing.watches_pulse = false;
    // An axis moved by hand has no stop movement whose end could release the position, so it is
    // released here.
    if (homing.moves) {
        homing.phase = homing_phase::stopping;
        stop_axis(axis, homing.acceleration);
    } else {
        homing.position_pending = true;
    }
}

// --- Block ---

void watch_block(pxc_axis& axis)
{
    homing_state& homing = axis.homing;
    if (homing.mode != homing_mode::block)
        return;
    const float direction = static_cast<float>(homing.reference_direction);
    if (homing.phase == homing_phase::back) {
        const bool pushes = std::fabs(axis.loop.lag_error) >= homing.block_lag_error;
        // A large lag error alone is not enough, because it also occurs while accelerating. The
        // axis must no longer advance towards the block, which lies against the reference
        // direction.
        if (!pushes || axis.loop.actual_speed * direction <= -epsilon)
            return;
        const move_para& limits = axis.generator.profile.limits;
        homing.phase = homing_phase::block_found;
        // The axis was pushing against the reference direction, so the deceleration limit of the
        // opposite direction applies.
        stop_axis(axis, homing.reference_direction < 0 ? limits.a2_pos : limits.a2_neg);
    } else if (homing.phase == homing_phase::approach) {
        const float wanted = homing.blocking_distance * axis.encoder[0].units_per_encoder_revolution;
        // The sign of the direction makes only travel away from the block count.
        if (distance(homing.latched, axis.loop.actual_position) * direction < wanted)
            return;
        homing.phase = homing_phase::stopping;
        stop_axis(axis, homing.acceleration);
    }
}

/// The axis stands at the block and leaves it in the reference direction.
void leave_block(pxc_axis& axis)
{
    homing_state& homing = axis.homing;
    homing.latched = axis.loop.actual_position;
    if (homing.has(homing_control::reference_pulse)) {
        homing.phase = homing_phase::pulse;
    } else {
        // Without a reference pulse the block itself is the reference, so the correction is noted
        // before the axis leaves it. The approach phase then only gains distance.
        take_reference(homing, homing.latched);
        homing.phase = homing_phase::approach;
    }
    move_homing(axis, homing.reference_direction, homing.trigger_speed);
}

} // namespace

void refp_cyclic_action(pxc_axis& axis, void*)
{
    homing_state& homing = axis.homing;
    // The position is set in the cycle after it was released. That also ends homing, so nothing
    // may be watched afterwards.
    if (homing.position_pending) {
        set_position(axis);
        return;
    }
    watch_switches(axis);
    watch_pulse(axis);
    watch_block(axis);
    const encod_rec& encoder = axis.encoder[0];
    // Without a movement of its own the search gets no acknowledgement that could end it. When the
    // encoder fails it ends here, and the position stays invalid.
    if (!homing.moves && (encoder.not_ready != 0 || !encoder_ready(encoder)))
        terminate_cycle(axis);
}

void exec_v_move_ack(pxc_axis& axis)
{
    homing_state& homing = axis.homing;
    switch (homing.phase) {
    case homing_phase::idle: terminate_cycle(axis); break;
    case homing_phase::stopping: homing.position_pending = true; break;
    case homing_phase::block_found: leave_block(axis); break;
    // The movement ended before the search found its goal. No further error is entered; the axis
    // is stopped and homing ends with the next acknowledgement.
    default: error_halt(axis, homing.acceleration, 0);
    }
}

// Ends only the procedure; a movement that still runs is left to the caller.
void stop_refp(pxc_axis& axis)
{
    if (axis.general_status & general_status::HOMING_ACTIVE)
        terminate_cycle(axis);
}

} // namespace drive_emulation
