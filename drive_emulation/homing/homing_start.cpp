// Accepts a homing command: whether its parameters and the state of the axis allow it, and where it begins.

#include <algorithm>

#include "encoder/actual_position.h"
#include "encoder/encoder.h"
#include "error_numbers.h"
#include "homing/homing.h"
#include "inputs/digital_inputs.h"
#include "movements/movement_run.h"
#include "parameter_ids.h"
#include "state/axis_state.h"

namespace drive_emulation
{

namespace
{

// The answer names the parameter at fault, which is often not the homing command itself.
Failed refuse_parameter(uint16_t par_id) { return refuse(error::homing_parameter_out_of_range, par_id); }

/// Sets the position where the axis stands.
bool needs_no_search(const homing_state& homing)
{
    // Unknown modes count as a search here, so that check_parameters reaches its switch and
    // refuses them.
    switch (homing.mode) {
    case homing_mode::direct: return !homing.has(homing_control::reference_pulse);
    case homing_mode::absolute_encoder:
    case homing_mode::absolute_encoder_in_range: return true;
    default: return false;
    }
}

// --- Parameters ---

/// An axis that never turns round only has to respect the limit of its own direction.
bool check_speed_parameter(const pxc_axis& axis, uint16_t par_id, float speed)
{
    const homing_state& homing = axis.homing;
    const move_para& limits = axis.generator.profile.limits;
    // A search that turns round needs a speed allowed both ways: with limits of 100 and 80 the
    // highest is 80. If it only travels in the positive direction, 100 is allowed.
    float highest = std::min(limits.v_pos, limits.v_neg);
    if (homing.has(homing_control::no_direction_change))
        highest = homing.has(homing_control::reference_negative) ? limits.v_neg : limits.v_pos;
    // The lower bound catches a speed of zero, which the parameter write accepts.
    return (speed < epsilon || speed > highest) && refuse_parameter(par_id);
}

bool check_trigger_parameters(const pxc_axis& axis)
{
    const homing_state& homing = axis.homing;
    const move_para& limits = axis.generator.profile.limits;
    // The same value accelerates and brakes in both directions, so the smallest of the four limits
    // counts.
    const float highest = std::min({limits.a1_pos, limits.a2_pos, limits.a1_neg, limits.a2_neg});
    if (check_speed_parameter(axis, parid::homing_trigger_speed, homing.trigger_speed))
        return true;
    return (homing.acceleration < epsilon || homing.acceleration > highest) &&
           refuse_parameter(parid::homing_acceleration);
}

bool check_search_parameters(const pxc_axis& axis)
{
    return check_speed_parameter(axis, parid::homing_search_speed, axis.homing.search_speed) ||
           check_trigger_parameters(axis);
}

Failed check_block_parameters(const pxc_axis& axis)
{
    const homing_state& homing = axis.homing;
    if (homing.has(homing_control::no_direction_change))
        return refuse(error::homing_direction_change_required);
    // The axis must leave the block again.
    if (homing.has(homing_control::start_negative) == homing.has(homing_control::reference_negative))
        return refuse_parameter(parid::homing_mode_control_bits);
    // This value becomes the lag error limit of the axis during the search, so it must be set
    // before the start.
    if (homing.stop_lag_error < epsilon)
        return refuse_parameter(parid::homing_lag_stop);
    if (homing.block_lag_error < epsilon)
        return refuse_parameter(parid::homing_block_lag_error);
    // The search speed leads to the block and the trigger speed leads away from it, so both are
    // checked.
    return check_search_parameters(axis);
}

Failed check_parameters(const pxc_axis& axis)
{
    const homing_state& homing = axis.homing;
    if (homing.control & ~homing_control::all)
        return refuse_parameter(parid::homing_mode_control_bits);
    // Modes without a search use neither speeds nor accelerations, so unset ones must not block
    // them.
    if (needs_no_search(homing))
        return false;
    switch (homing.mode) {
    // Only the search for the reference pulse gets here in this mode. It runs at the trigger
    // speed, so the search speed is not checked.
    case homing_mode::direct: return check_trigger_parameters(axis);
    case homing_mode::reference_switch:
        // Without a change of direction the axis must start in the direction of its last approach.
        if (homing.has(homing_control::no_direction_change) &&
            homing.has(homing_control::start_negative) != homing.has(homing_control::reference_negative))
            return refuse(error::homing_direction_change_required);
        return check_search_parameters(axis);
    case homing_mode::any_edge: return check_search_parameters(axis);
    case homing_mode::end_switch:
        // The reference pulse lies on the side where the axis can move.
        if (homing.has(homing_control::reference_pulse) &&
            homing.has(homing_control::edge_on_negative_side) ==
                homing.has(homing_control::reference_negative))
            return refuse_parameter(parid::homing_mode_control_bits);
        return check_search_parameters(axis);
    case homing_mode::block: return check_block_parameters(axis);
    default: return refuse_parameter(parid::homing_mode);
    }
}

/// Positions that repeat must cover the way between the software ends, and stay within the number range.
bool check_counting_range(const pxc_axis& axis)
{
    if (axis.homing.mode != homing_mode::absolute_encoder_in_range)
        return false;
    constexpr double number_range = 2147483648.0;
    const spf_rec& profile = axis.generator.profile;
    // Double holds positions of this size exactly, and the difference between the ends may exceed
    // 32 bits.
    const double range = counting_range(axis.encoder[0]);
    const double window = static_cast<double>(profile.positive_sw_end) - profile.negative_sw_end;
    // What the range has beyond the window is split evenly on both sides. A range of 10000 with
    // ends at 0 and 6000 leaves 2000 each, so positions run from -2000 to 8000.
    const double beyond = (range - window) / 2;
    uint32_t reason = 0;
    if (range <= window)
        reason = 1;
    else if (range >= number_range)
        reason = 2;
    else if (profile.negative_sw_end - beyond <= -number_range)
        reason = 3;
    else if (profile.positive_sw_end + beyond >= number_range)
        reason = 4;
    // The reason goes out with the error and tells which of the four conditions failed; 0 means
    // that none did.
    return reason != 0 && refuse(error::homing_offset_correction_not_possible, reason);
}

// --- State of the axis ---

Failed check_controller(pxc_axis& axis)
{
    const controller_phase phase = axis.controller.phase;
    homing_state& homing = axis.homing;
    // Noted before any refusal, because the start, the watching of the pulse and the reaction to
    // end switches all depend on whether homing moves the axis itself.
    homing.moves = phase == controller_phase::on;
    if (check_move_active(axis))
        return refuse(error::homing_movement_active);
    // Setting the position on the spot works with the controller on or off, but not while it is
    // stopping the axis.
    if (needs_no_search(homing))
        return phase == controller_phase::stopping && refuse(error::homing_movement_active);
    // The reference pulse may also be found by hand.
    const bool by_hand = homing.mode == homing_mode::direct && phase == controller_phase::off;
    return !homing.moves && !by_hand && refuse(error::homing_controller_inactive);
}

bool uses_end_switches(const pxc_axis& axis)
{
    // A search for an end switch needs these inputs even when the axis is set to ignore them.
    return axis.homing.mode == homing_mode::end_switch || !axis.generator.ignore_limit_switches;
}

bool is_closed(const pxc_axis& axis, int32_t direction)
{
    return uses_end_switches(axis) &&
           (direction > 0 ? axis.inputs.positive_end : axis.inputs.negative_end) != 0;
}

// --- Where the search begins ---

int32_t direction_of(const homing_state& homing, uint32_t negative_bit)
{
    // A set bit selects the negative direction.
    return homing.has(negative_bit) ? -1 : 1;
}

/// The last approach to the edge goes in the reference direction; an axis that must not turn round is on it already.
homing_phase first_phase(const homing_state& homing, int32_t direction)
{
    if (homing.has(homing_control::no_direction_change))
        return homing_phase::edge;
    // With reference direction 1, a start in direction 1 goes through approach, back and edge. A
    // start in direction -1 is already on the way back and saves one crossing.
    return direction == homing.reference_direction ? homing_phase::approach : homing_phase::back;
}

Failed start_at_reference_switch(pxc_axis& axis)
{
    homing_state& homing = axis.homing;
    int32_t direction = direction_of(homing, homing_control::start_negative);
    const bool single_direction = homing.has(homing_control::no_direction_change);
    // An axis that stands on the end switch ahead starts the other way. That counts as an end
    // switch met, so the next one ends the search.
    if (is_closed(axis, direction)) {
        if (single_direction)
            return refuse(error::homing_no_direction_change);
        direction = -direction;
        homing.end_switch_met = true;
    }
    const bool closed = axis.inputs.reference_switch != 0;
    // On the switch, the next edge is normally close and wanted. The exception is a single
    // direction equal to edge_side: the edge that counts is then the closing one, which already
    // lies behind the axis, so the next opening must not be taken.
    const bool slowly = closed && (!single_direction || direction != homing.edge_side);
    homing.leaves_switch = slowly;
    // The phase depends on the direction, so it is chosen after a possible reversal.
    homing.phase = first_phase(homing, direction);
    move_homing(axis, direction, slowly ? homing.trigger_speed : homing.search_speed);
    return false;
}

Failed start_at_any_edge(pxc_axis& axis)
{
    homing_state& homing = axis.homing;
    // An open switch is approached towards edge_side, a closed one is left the other way: with
    // edge_side 1 and the switch closed the axis starts in direction -1.
    const int32_t direction = axis.inputs.reference_switch ? -homing.edge_side : homing.edge_side;
    // This mode does not turn round at an end switch, so a closed one ahead leaves no way to
    // search.
    if (is_closed(axis, direction))
        return refuse(error::homing_no_direction_change);
    if (homing.has(homing_control::no_direction_change) && direction != homing.reference_direction)
        return refuse(error::homing_direction_change_required);
    homing.phase = first_phase(homing, direction);
    move_homing(axis, direction, homing.search_speed);
    return false;
}

Failed start_at_end_switch(pxc_axis& axis)
{
    homing_state& homing = axis.homing;
    // An axis already on the end switch first drives off it; otherwise it travels towards it.
    const int32_t direction = is_closed(axis, homing.edge_side) ? -homing.edge_side : homing.edge_side;
    if (homing.has(homing_control::no_direction_change) && direction != homing.reference_direction)
        return refuse(error::homing_no_direction_change);
    homing.phase = first_phase(homing, direction);
    move_homing(axis, direction, homing.search_speed);
    return false;
}

Failed start_at_reference_pulse(pxc_axis& axis)
{
    homing_state& homing = axis.homing;
    int32_t direction = homing.reference_direction;
    if (is_closed(axis, direction)) {
        if (homing.has(homing_control::no_direction_change))
            return refuse(error::homing_no_direction_change);
        direction = -direction;
    }
    // With the controller off there is no movement to start; the axis is turned by hand and
    // watch_pulse waits for the pulse.
    if (homing.moves)
        move_homing(axis, direction, homing.trigger_speed);
    // No edge precedes the pulse here, so the blocking distance counts from the starting point.
    homing.latched = axis.loop.actual_position;
    homing.phase = homing_phase::pulse;
    return false;
}

/// The axis pushes against the block with a lag error that would stop it otherwise.
bool start_at_block(pxc_axis& axis)
{
    homing_state& homing = axis.homing;
    // Must be saved before it is overwritten; terminate_cycle puts it back whichever way homing
    // ends.
    homing.saved_lag_error_stop = axis.loop.lag_error_stop;
    axis.loop.lag_error_stop = homing.stop_lag_error;
    // check_block_parameters has made sure that the start goes against the reference direction,
    // which is what this phase means.
    homing.phase = homing_phase::back;
    move_homing(axis, direction_of(homing, homing_control::start_negative), homing.search_speed);
    return false;
}

Failed start_search(pxc_axis& axis)
{
    homing_state& homing = axis.homing;
    switch (homing.mode) {
    case homing_mode::reference_switch: return start_at_reference_switch(axis);
    case homing_mode::any_edge: return start_at_any_edge(axis);
    case homing_mode::end_switch: return start_at_end_switch(axis);
    case homing_mode::block: return start_at_block(axis);
    case homing_mode::direct:
        if (homing.has(homing_control::reference_pulse))
            return start_at_reference_pulse(axis);
        // Measured from the set position, not the actual one as at an edge or pulse. Set position
        // 500 and reference 0 give -500.
        homing.correction = axis_position{homing.reference_position, 0} - axis.loop.set_position;
        // The position itself is set by the first cyclic call, after the command has been accepted
        // completely.
        homing.position_pending = true;
        return false;
    // Only the absolute encoder modes get here, since the checks have refused the others. They
    // need no correction, because set_position reads the encoder.
    default: homing.position_pending = true; return false;
    }
}

uint32_t reference_input_of(const homing_state& homing)
{
    switch (homing.mode) {
    case homing_mode::reference_switch:
    case homing_mode::any_edge: return input_bit::reference_switch;
    case homing_mode::end_switch:
        return homing.edge_side > 0 ? input_bit::positive_end : input_bit::negative_end;
    // Without a reference input no edge reaches ref_switch_action, and watch_switches treats both
    // end switches as plain ends.
    default: return 0;
    }
}

// Must run before start_search, which reads the directions derived here from the control bits.
void prepare(pxc_axis& axis)
{
    homing_state& homing = axis.homing;
    homing.edge_side = direction_of(homing, homing_control::edge_on_negative_side);
    homing.reference_direction = direction_of(homing, homing_control::reference_negative);
    homing.phase = homing_phase::idle;
    homing.speed = 0;
    homing.position_pending = homing.end_switch_met = homing.leaves_switch = false;
    homing.watches_pulse = homing.has(homing_control::reference_pulse);
    homing.reference_input = reference_input_of(homing);
    homing.watched_switches = homing.reference_input;
    if (uses_end_switches(axis))
        homing.watched_switches |= input_bit::positive_end | input_bit::negative_end;
    // Switches that are closed already must not look like edges in the first cycle; only later
    // changes count.
    homing.switches_seen = switch_states(axis.inputs);
}

/// Holds even when the command is refused afterwards: the axis has lost its position.
void take_command(pxc_axis& axis, const parid_frame& frame)
{
    homing_state& homing = axis.homing;
    homing.reference_position = frame.i4(0);
    homing.mode = frame.u4(1);
    homing.control = frame.u4(2);
    // A distance from an earlier homing must not remain readable; watch_pulse writes a new one
    // when it accepts a pulse.
    homing.reference_pulse_distance = 0;
    set_home_valid(axis.encoder[0], false);
    axis.generator.profile.target_reached = 0;
    axis.status_bits &= ~drive_status::TARGET_REACHED;
}

Failed check_hardware(pxc_axis& axis)
{
    // These modes are known but refused for the hardware, so they get an error of their own before
    // check_parameters could reject them as a wrong mode.
    switch (axis.homing.mode) {
    case homing_mode::distance_coded:
    case homing_mode::distance_coded_in_range:
    case homing_mode::restore_position: return refuse(error::homing_mode_not_for_hardware);
    default: return enc_chk_warning(axis, axis.encoder[0]) && refuse(error::homing_encoder_error);
    }
}

bool check_end_switches(const pxc_axis& axis)
{
    // With both ends closed there is no direction in which the axis could leave.
    return is_closed(axis, 1) && is_closed(axis, -1) && refuse(error::homing_both_limit_switches_closed);
}

} // namespace

void refp_wr_cmd_homing(pxc_axis& axis, const parid_frame* frame)
{
    // This must come before take_command: overwriting the mode of a running search would keep
    // terminate_cycle from restoring the lag error limit.
    if (axis.general_status & general_status::HOMING_ACTIVE) {
        write_error_resp(error::homing_is_active);
        return;
    }
    take_command(axis, *frame);
    // The first check that fails sends its answer and the rest are skipped, so one command gets
    // one error. The mode and control bits are already stored, because the checks read them from
    // the axis.
    if (check_hardware(axis) || check_parameters(axis) || check_counting_range(axis) ||
        check_controller(axis) || check_end_switches(axis))
        return;
    prepare(axis);
    // A start can still be refused by the position of the switches. Homing is then neither marked
    // active nor entered in the cycle.
    if (start_search(axis))
        return;
    axis.generator.profile.event.status = 0;
    axis.general_status |= general_status::HOMING_ACTIVE;
    enter_cycsysfct(axis, axis.homing.node, refp_cyclic_action, nullptr);
}

} // namespace drive_emulation
