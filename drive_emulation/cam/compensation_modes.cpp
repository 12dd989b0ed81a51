/*
 * Turns the compensation mode of a state into the curve that leads from the point where the old
 * curve is left to the new cam. The modes built on compensate_up_to_cam combine one rule for the
 * master distance with one for the slave distance. The direct modes begin at the event or the
 * state end and take their distances from the given values or from the change of speed. In each of
 * them the old curve is read before leave_at, and the planning comes after it. The online
 * functions hand over a speed in units per cycle instead of planning a curve over two distances.
 */
#include "cam/compensation_modes.h"

#include <algorithm>
#include <cmath>

#include "cam/automat_cycle.h"
#include "cam/automat_events.h"
#include "cam/compensation_curve.h"
#include "state/emulation.h"

namespace drive_emulation
{

namespace
{

constexpr double slowest_master = 0.1; // units/s

/// A way of the master and one of the slave, or a position of each.
struct master_and_slave
{
    long_position master;
    long_position slave;
};

master_and_slave given_values(const state_change& change)
{
    return {{change.factors.master_compensation, 0}, {change.factors.slave_compensation, 0}};
}

// An odd unit moves into the fraction as one half, so nothing is lost: 7 units and 0.5 become 3 +
// 0.75.
long_position half(const long_position& length)
{
    return long_position{length.units / 2, 0} +
           long_position{0, (static_cast<double>(length.units % 2) + length.fraction) / 2};
}

// --- Speeds ---

double measured_speed(const master_slot& master)
{
    // Only the magnitude counts. The lower bound keeps a standing master from giving a speed of 0,
    // by which the planning divides.
    return std::max(std::fabs(master.travel) / exact_cycle_time(), slowest_master);
}

struct master_speeds
{
    double before; ///< units/s
    double after;
};

/// A curve for the common master is planned for its highest speed, so that it keeps the limits at any.
master_speeds select_ma_v(const camaut_rec& automat, uint8_t next_slot)
{
    // Slot 0 on both sides means the common master. Any other pair is planned with measured
    // speeds, each master with its own.
    if (automat.slot == 0 && next_slot == 0)
        return {automat.active.max_master_speed, automat.active.max_master_speed};
    return {measured_speed(automat.master()), measured_speed(automat.masters[next_slot])};
}

/// Leaves the running curve at a point, and returns the speeds and limits of the compensation from there.
compensation_block begin_at(camaut_rec& automat, const state_change& change, const exit_point& point)
{
    // Read before leave_at, while the automat still shows the master that the old curve follows.
    const master_speeds master = select_ma_v(automat, change.next.master_slot);
    leave_at(automat, change, point, curve_kind::compensation);
    // A slope times the master speed is a slave speed: at 100 units/s, slopes of 0.5 and 2 ask for
    // a change from 50 to 200 units/s. The end slope is taken at the lead-in, where the slave
    // joins the new cam. The caller still has to fill in the distances.
    return {.start_speed = master.before * point.slope,
            .end_speed = master.after * change.cam.point_at(as_double(change.lead_in)).slope,
            .master_speed = master.after,
            .limits = change.next.limits};
}

// --- Planning ---

/// Returns the distances within the bounds of the state, and reports those that are not.
master_and_slave bounded(pxc_axis& axis, camaut_rec& automat, const camaut_state& state,
                         master_and_slave distances)
{
    // A distance out of bounds is replaced by the bound, so a compensation still runs, but the new
    // cam then begins elsewhere than the mode asked for. With a minimum of 100, a distance of 40
    // becomes 100.
    if (as_double(distances.master) < state.min_master_compensation) {
        write_error_once(axis, automat, automat_report::master_distance_too_short);
        distances.master = {state.min_master_compensation, 0};
    }
    if (as_double(distances.slave) < state.min_slave_compensation) {
        write_error_once(axis, automat, automat_report::slave_distance_too_short);
        distances.slave = {state.min_slave_compensation, 0};
    } else if (as_double(distances.slave) > state.max_slave_compensation) {
        write_error_once(axis, automat, automat_report::slave_distance_too_long);
        distances.slave = {state.max_slave_compensation, 0};
    }
    return distances;
}

void report_result(pxc_axis& axis, camaut_rec& automat, compensation_result result)
{
    if (result != compensation_result::within_limits)
        write_error_once(axis, automat, automat_report::compensation_failed);
}

void calc_compgear(pxc_axis& axis, camaut_rec& automat, const camaut_state& state, compensation_block block,
                   const master_and_slave& wanted)
{
    running_curve& curve = automat.curve;
    const master_and_slave distances = bounded(axis, automat, state, wanted);
    // The curve's lengths and the plan have to come from the same bounded distances, or the
    // compensation would not end where the new cam is expected to begin.
    curve.master_length = distances.master;
    curve.slave_length = distances.slave;
    block.master_distance = as_double(distances.master);
    block.slave_distance = as_double(distances.slave);
    report_result(axis, automat, init_compgear(block, curve.compensation));
}

// --- Modes that say where the new cam begins ---

/// What such a mode can count from.
struct landmarks
{
    exit_point start;            ///< of the compensation
    master_and_slave to_end;     ///< from there to where the previous state ends or would have ended
    master_and_slave half_cams;  ///< of the previous and the new cam together
    long_position to_latch;      ///< from the start to the master position of the event
    long_position latched_slave; ///< a position, without the additive slave
};

landmarks find_landmarks(const camaut_rec& automat, const state_change& change)
{
    const scaled_cam& previous = automat.curve.cam;
    exit_point end = end_of_state(automat);
    exit_point start = end;
    // At the state end and in the base state both points coincide, so to_end is 0. Otherwise the
    // compensation begins at the present point, and to_end carries the way the old state would
    // still have gone; the place of the new cam thus does not depend on how early the old one is
    // left.
    if (change.exit != exit_kind::at_state_end) {
        if (automat.is_in(automat_state::base)) // it ends wherever its event is
            start = end = point_of_event(automat, change.event);
        else
            start = present_point(automat);
    }
    return {start,
            {end.master - start.master, end.slave - start.slave},
            {{(previous.master_length() + change.cam.master_length()).units / 2, 0},
             half(previous.slave_length() + change.cam.slave_length())},
            latched_master(automat, change.event) - start.master,
            long_position{latched_slave(automat, change.event), 0} - automat.additive_slave_at_start};
}

/// Returns one distance from the beginning of the compensation, which the automat's offsets already show, to the
/// start of the new cam.
using distance_rule = long_position (*)(const camaut_rec& automat, const state_change& change,
                                        const landmarks& marks);

long_position way_to(const long_position& offset, const long_position& position)
{
    return nearest_to(offset, position) - offset;
}

long_position master_between_cams(const camaut_rec&, const state_change& change, const landmarks& marks)
{
    return marks.to_end.master + given_values(change).master;
}

long_position slave_between_cams(const camaut_rec&, const state_change& change, const landmarks& marks)
{
    return marks.to_end.slave + given_values(change).slave;
}

long_position master_between_middles(const camaut_rec& automat, const state_change& change,
                                     const landmarks& marks)
{
    // The given value separates the middles of the two cams, so half of each is taken off. With
    // cams of 1000 and 500, a given value of 900 at the state end leaves 900 - 750 = 150 for the
    // compensation.
    return master_between_cams(automat, change, marks) - marks.half_cams.master;
}

long_position slave_between_middles(const camaut_rec& automat, const state_change& change,
                                    const landmarks& marks)
{
    return slave_between_cams(automat, change, marks) - marks.half_cams.slave;
}

long_position master_from_latch(const camaut_rec&, const state_change& change, const landmarks& marks)
{
    // The middle of the new cam is to lie the given value past the latched position: 300 to the
    // latch, 500 given and a cam of 400 make 300 + 500 - 200 = 600.
    return marks.to_latch + given_values(change).master -
           long_position{change.cam.master_length().units / 2, 0};
}

long_position slave_from_latch(const camaut_rec& automat, const state_change& change, const landmarks& marks)
{
    // The latched slave is a position and not a distance, so the way to it is counted from the
    // offset at which the compensation starts.
    return way_to(automat.curve.slave_offset, marks.latched_slave) + given_values(change).slave -
           half(change.cam.slave_length());
}

long_position master_to_position(const camaut_rec& automat, const state_change& change, const landmarks&)
{
    return way_to(automat.curve.master_offset, given_values(change).master);
}

long_position slave_to_position(const camaut_rec& automat, const state_change& change, const landmarks&)
{
    return way_to(automat.curve.slave_offset, given_values(change).slave);
}

long_position master_within_interval(const camaut_rec& automat, const state_change& change, const landmarks&)
{
    const long_position way =
        way_to(automat.curve.master_offset, automat.grid.start) + given_values(change).master;
    // A start that is not ahead of the master moves on by one interval. With an interval of 1000,
    // a way of -200 becomes 800 and a way of exactly 0 becomes 1000.
    return as_double(way) > 0 ? way : way + long_position{automat.grid.interval(), 0};
}

/// With a lead-in the cam keeps its place, and the compensation goes on into it.
template <distance_rule master_rule, distance_rule slave_rule>
void compensate_up_to_cam(pxc_axis& axis, camaut_rec& automat, const state_change& change)
{
    // The landmarks describe the old curve, so they are taken before begin_at leaves it. The rules
    // are called afterwards, because they count from the new offsets.
    const landmarks marks = find_landmarks(automat, change);
    const compensation_block block = begin_at(automat, change, marks.start);
    // The rules give the way to the start of the cam, but the compensation ends at the lead-in.
    // Both distances therefore grow by what the cam covers up to there: a cam that rises by 20
    // within a lead-in of 50 adds 50 and 20.
    const long_position slave_lead_in = long_distance(change.cam.value_at(as_double(change.lead_in)));
    calc_compgear(axis, automat, change.next, block,
                  {master_rule(automat, change, marks) + change.lead_in,
                   slave_rule(automat, change, marks) + slave_lead_in});
}

constexpr change_function change_state_to_onlycomp =
    compensate_up_to_cam<master_between_cams, slave_between_cams>;
constexpr change_function change_state_to_withcam =
    compensate_up_to_cam<master_between_middles, slave_between_middles>;
constexpr change_function change_state_to_ma_latchpos =
    compensate_up_to_cam<master_from_latch, slave_between_middles>;
constexpr change_function change_state_to_sl_abs =
    compensate_up_to_cam<master_between_cams, slave_to_position>;
constexpr change_function change_state_to_sl_latchpos =
    compensate_up_to_cam<master_between_middles, slave_from_latch>;
constexpr change_function change_state_to_masl_abs =
    compensate_up_to_cam<master_to_position, slave_to_position>;
constexpr change_function change_state_to_ma_iv_sl_abs =
    compensate_up_to_cam<master_within_interval, slave_to_position>;

// --- Modes that begin at the event, and whose cam begins wherever they end ---

exit_point direct_exit(const camaut_rec& automat, const state_change& change)
{
    return change.exit == exit_kind::at_state_end ? end_of_state(automat)
                                                  : point_of_event(automat, change.event);
}

void change_state_to_onlycomp_direct(pxc_axis& axis, camaut_rec& automat, const state_change& change)
{
    const compensation_block block = begin_at(automat, change, direct_exit(automat, change));
    // The given distances are the compensation itself, so neither a lead-in nor half a cam is
    // added.
    calc_compgear(axis, automat, change.next, block, given_values(change));
}

/// The distances follow from the change of speed, so their bounds are only reported.
template <speed_change kind>
void v_comp_common(pxc_axis& axis, camaut_rec& automat, const state_change& change)
{
    running_curve& curve = automat.curve;
    compensation_block block = begin_at(automat, change, direct_exit(automat, change));
    block.master_distance = std::max(change.factors.master_compensation, 0);
    block.slave_distance = change.factors.slave_compensation;
    report_result(axis, automat, init_compgear_v(block, kind, curve.compensation));

    // The length follows from the change of speed, except where the master distance is given: that
    // one is kept even when the shortest time makes the curve longer.
    const double master =
        kind == speed_change::over_master_distance ? block.master_distance : curve.compensation.length;
    const double slave = diff_poly_func(curve.compensation, master).y;
    curve.master_length = long_distance(master);
    // The slave distance is given in whole units, so rounding removes the small remainder of the
    // calculation.
    curve.slave_length = long_distance(kind == speed_change::over_slave_distance ? std::round(slave) : slave);
    bounded(axis, automat, change.next, {curve.master_length, curve.slave_length});
}

constexpr change_function change_state_to_v_comp_a = v_comp_common<speed_change::fastest>;
constexpr change_function change_state_to_v_comp_x = v_comp_common<speed_change::over_master_distance>;
constexpr change_function change_state_to_v_comp_y = v_comp_common<speed_change::over_slave_distance>;

void change_state_to_onl_v(pxc_axis&, camaut_rec& automat, const state_change& change)
{
    running_curve& curve = automat.curve;
    const exit_point point =
        change.exit == exit_kind::backwards ? present_point(automat) : direct_exit(automat, change);
    // The speed is in units per cycle: a slope of 2 and a master travel of 5 give 10. A curve that
    // is already online has its own speed, which must be read before leave_at changes the kind of
    // curve.
    const double speed = curve.is_online() ? curve.online.speed : point.slope * automat.master().travel;
    // With that speed and a master 3 units past the exit, this is 6 and the distance below starts
    // at -4; the step of 10 still to come brings it to 6.
    const double since_exit = point.slope * as_double(automat.master().position - point.master);

    leave_at(automat, change, point, curve_kind::online_speed);
    init_compgear_onl_v(curve.online, speed, change.next.limits);
    // The step of this cycle is still to come, so the way counts up to the last one.
    curve.online.distance = long_distance(since_exit - speed);
}

} // namespace

change_function change_function_of(uint32_t mode)
{
    static constexpr struct
    {
        uint32_t mode;
        change_function function;
    } modes[] = {
        {0, change_state_to_cam},
        {30, change_state_to_onlycomp},
        {31, change_state_to_withcam},
        {32, change_state_to_ma_latchpos},
        {33, change_state_to_sl_abs},
        {34, change_state_to_sl_latchpos},
        {35, change_state_to_onlycomp_direct},
        {36, change_state_to_v_comp_a},
        {37, change_state_to_v_comp_x},
        {38, change_state_to_v_comp_y},
        {39, change_state_to_onl_v},
        {40, change_state_to_masl_abs},
        {41, change_state_to_ma_iv_sl_abs},
    };
    // A mode that is not in the table gives null, so the result has to be checked before it is
    // called.
    for (const auto& known : modes)
        if (known.mode == mode)
            return known.function;
    return nullptr;
}

bool can_start_online(const camaut_state& state)
{
    // The function pointer itself identifies the mode; these are the modes 39, 40 and 41.
    return state.change == change_state_to_onl_v || state.change == change_state_to_masl_abs ||
           state.change == change_state_to_ma_iv_sl_abs;
}

void start_online(camaut_rec& automat, const state_change& change, double speed)
{
    // The old curve is not left through leave_at here, so the offsets stay as they are; only the
    // kind and the online part of the curve are set.
    const bool only_speed = change.next.change == change_state_to_onl_v;
    automat.curve.kind = only_speed ? curve_kind::online_speed : curve_kind::online_absolute;
    init_compgear_onl_v(automat.curve.online, speed, change.next.limits);
}

} // namespace drive_emulation
