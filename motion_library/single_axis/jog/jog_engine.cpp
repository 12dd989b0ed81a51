/*
 * Moves an axis while one of two buttons is held and halts it on release, for three blocks that
 * differ in limits and target. A press or a changed input latches the inputs, builds one parameter
 * list and sends it; after the drive's confirmation the block goes back to watching the buttons. A
 * release sends a halt, and the axis is given up once it stands. What lasts between calls is kept
 * in the block's record, as the working object is built anew for each call. Another command may
 * take the axis at many points, so ownership is checked again before the block acts on it.
 */
#include "single_axis/jog/jog_engine.h"

#include "frame/axis_rest.h"
#include "frame/block_frame.h"
#include "frame/parameter_list.h"
#include "frame/unit_conversion.h"
#include "single_axis/moves/move_target.h"
#include "single_axis/moves/movement_entries.h"
#include "single_axis/moves/own_halt.h"

#include "function_block_ids.h"
#include "moves.h"

#include <cmath>
#include <cstring>

namespace motion_library
{

namespace
{

enum State : uint8_t
{
    ready = 1, ///< waits for a button, or for a change while one is held
    starting = 2,
    halting = 3,
    waiting_for_list = 4,
    reading_target = 5,
    waiting_for_target = 6,
    coming_to_rest = 7,
};

constexpr uint8_t halt_is_on_its_way = 7;

struct Jog : BlockCall<JogBlock>
{
    // Falling Enable is handled by this engine itself. While the block holds a token, it has a
    // movement to end, and the way out leads through the halting state.
    Jog(JogBlock& block, uint16_t fb_id)
        : BlockCall(block, {.fb_id = fb_id,
                            .on_disable = OnDisable::own_way,
                            .halt_state = halting,
                            .must_halt = [](const JogBlock& jog) { return jog.Token != 0; }})
    {
        shows(block.Ready, block.Jogging, block.LimitReached, block.MovingToTarget, block.TargetReached);
    }

    bool has_limits() const { return fb_id() == fb_id::MC_KQ_JogLimitPosition; }
    bool needs_period() const { return fb_id() == fb_id::MC_KQ_JogTargetPosition; }
    /// The running command ends at a position.
    bool has_target() const { return has_limits() || block.GoToTargetLatch; }

    // Both buttons together count as none, so pressing the second one halts the axis. It also
    // means that during a start, PositiveLatch false stands for the negative direction.
    bool pressed() const { return enabled() && block.JogPositive != block.JogNegative; }
    bool standing() const { return axis().movement.subject == movement::none; }

    // Chosen from the latched GoToTarget, so claim and confirmation of one list name the same
    // state even if the input changes in between.
    uint16_t axis_state() const { return has_target() ? state_discrete_motion : state_continuous_motion; }

    /// Somebody has taken the axis. A button that was pressed after that is a new command.
    Step lost_axis() { return wants_to_move(block) && comes_last() ? go(idle_state) : aborted(); }

    void show_rest()
    {
        block.Jogging = false;
        block.LimitReached = false;
        block.MovingToTarget = false;
        block.TargetReached = false;
    }

    uint16_t error_stop_error() const
    {
        return has_limits() ? error::discrete_movement_not_possible : error::continuous_movement_not_possible;
    }
};

// ---- Enabled

/// Returns 0 or an error.
uint16_t take_positions(Jog& jog)
{
    JogBlock& block = jog.block;
    const ModuloRecord& position = jog.object().modulo;
    // Jogging by velocity alone has no positions to convert.
    if (!jog.has_limits() && !jog.needs_period())
        return 0;
    // Limits count from the base of this period, so it is noted together with them; start() calls
    // this again when the mark is out of date.
    block.StartPeriod = present_period(jog.object());
    if (jog.needs_period()) {
        if (position.period == 0)
            return error::no_period;
        // The conversion has to succeed before DriveTarget is examined, and the sign is tested
        // before the cast to unsigned. With a period of 3600, targets 0 to 3599 are accepted and
        // 3600 is not.
        const bool inside = to_drive_position(position, block.TargetPosition, block.DriveTarget) &&
                            block.DriveTarget >= 0 &&
                            static_cast<uint32_t>(block.DriveTarget) < position.period;
        return inside ? 0 : error::target_outside_period;
    }
    // Equal limits are refused, as they would leave no way to jog.
    const bool in_order = block.FirstPosition < block.LastPosition &&
                          to_drive_position(position, block.FirstPosition, block.FirstLimit) &&
                          to_drive_position(position, block.LastPosition, block.LastLimit);
    return in_order ? 0 : error::input_parameter_invalid;
}

Step begin(Jog& jog)
{
    if (!jog.axis_initialised())
        return Step::wait;
    // Wrong positions are reported on enabling, before a button is pressed.
    if (const uint16_t error = take_positions(jog))
        return jog.fail(error);
    jog.report(MC_TRC_FB_DONE);
    return jog.go(ready);
}

bool can_jog(uint16_t state)
{
    // Excludes the codes from homing to error stop as a range, so it depends on the numerical
    // order of the state constants.
    return state != state_none && state != state_disabled && state != state_velocity_control &&
           (state < state_homing || state > state_error_stop);
}

/// The list is built from these, and the next change counts from them.
void latch_inputs(JogBlock& block)
{
    block.PositiveLatch = block.JogPositive;
    block.NegativeLatch = block.JogNegative;
    block.GoToTargetLatch = block.GoToTarget;
    block.VelocityLatch = block.Velocity;
    block.AccelerationLatch = block.Acceleration;
    block.DecelerationLatch = block.Deceleration;
}

bool inputs_changed(const JogBlock& block)
{
    // The positions are not compared: new limits or a new target do not by themselves start
    // another list.
    return block.PositiveLatch != block.JogPositive || block.NegativeLatch != block.JogNegative ||
           block.GoToTargetLatch != block.GoToTarget || block.VelocityLatch != block.Velocity ||
           block.AccelerationLatch != block.Acceleration || block.DecelerationLatch != block.Deceleration;
}

Step wait_for_button(Jog& jog)
{
    JogBlock& block = jog.block;
    if (!jog.enabled())
        return jog.go(idle_state);
    const uint16_t state = jog.object().axisState;
    // Stopping is tested separately because it passes: pressing a button then gives a different
    // error than in a state that does not permit jogging.
    block.Ready = can_jog(state) && state != state_stopping;
    if (!jog.pressed())
        return Step::wait;
    if (!block.Ready)
        return jog.fail(state == state_stopping ? error::movement_not_allowed
                                                : error::axis_state_not_allowed);
    return jog.go(starting);
}

/// The axis has stopped at its limit or target; the button is still held.
void arrive(Jog& jog, const AxisLock& lock)
{
    JogBlock& block = jog.block;
    // Clearing Jogging in show_rest() keeps follow_buttons() from arriving again on the next call.
    // When the button is released later, the axis is simply given up, without a halt.
    enter_state(lock, jog.object(), state_standstill);
    jog.object().plcopen.CommandedVelocity = 0;
    jog.show_rest();
    (jog.has_limits() ? block.LimitReached : block.TargetReached) = true;
}

/// The axis stands and is free for others.
void release_axis(Jog& jog, const AxisLock& lock)
{
    McObj& object = jog.object();
    jog.release(lock);
    object.plcopen.CommandedVelocity = 0;
    // No target remains, so the commanded position becomes the present one.
    object.plcopen.CommandedPosition = object.modulo.position;
    jog.block.Active = false;
    jog.show_rest();
}

Step follow_buttons(Jog& jog)
{
    JogBlock& block = jog.block;
    AxisLock lock(block.AxisLatch);
    if (!lock)
        return Step::wait;
    // Ownership is checked first, since the state and the target below may belong to another
    // command.
    if (!jog.commands())
        return jog.lost_axis();
    if (jog.object().axisState == state_error_stop)
        return jog.fail(error::drive_error);

    if (block.Jogging && jog.has_target() && has_reached_target(jog.object()))
        arrive(jog, lock);
    if (!jog.pressed()) {
        // A moving axis must be halted before it can be given up; one that has arrived stands
        // already.
        if (block.Jogging)
            return jog.go(halting);
        release_axis(jog, lock);
        return jog.go(ready);
    }
    // The axis keeps moving while the changed list is prepared, so a new velocity or direction
    // takes effect without a halt in between.
    return inputs_changed(block) ? jog.go(starting) : Step::wait;
}

// ---- The list that starts the axis or changes its way

bool are_numbers(const JogBlock& block)
{
    return std::isfinite(block.VelocityLatch) && std::isfinite(block.AccelerationLatch) &&
           std::isfinite(block.DecelerationLatch);
}

MovementValues drive_values(Jog& jog)
{
    JogBlock& block = jog.block;
    const ModuloRecord& position = jog.object().modulo;
    // The values are made for both directions and adjusted together; the pair for the pressed
    // button is then kept for the start and for the commanded velocity.
    MovementValues values = in_both_directions(to_drive_speed(position, block.VelocityLatch),
                                               to_drive_speed(position, block.AccelerationLatch),
                                               to_drive_speed(position, block.DecelerationLatch));
    replace_small_values(jog.axis(), values, true);
    block.DriveVelocity = block.PositiveLatch ? values.speedPos : values.speedNeg;
    block.DriveAcceleration = block.PositiveLatch ? values.accelPos : values.accelNeg;
    block.DriveDeceleration = block.PositiveLatch ? values.decelPos : values.decelNeg;
    return values;
}

/// False: the axis is beyond the limit that the button points to.
bool find_limit(Jog& jog)
{
    JogBlock& block = jog.block;
    const int32_t position = jog.axis().status.position;
    // Example: base 10000, limits 0 and 500, position 10200. The axis is at 200, the positive
    // button sends 10500, and the distance checked is 300.
    const int32_t here = position - block.StartPeriod.base; // wraps
    // Exactly at the limit is not yet beyond it, so the start goes on with distance 0.
    if (block.PositiveLatch ? here > block.LastLimit : here < block.FirstLimit)
        return false;
    const int32_t limit = block.PositiveLatch ? block.LastLimit : block.FirstLimit;
    block.TargetSent = limit + block.StartPeriod.base;
    // Subtracted in 64 bits: from -2000000000 to 2000000000 the distance is 4000000000, too much
    // for a DINT.
    return is_reachable(jog.object(), position, int64_t{limit} - here);
}

/// A limit is always the same position of the drive. Within the period, the drive would look for it from where the axis
/// can stop, and that may be the next period already.
void add_start(ParameterList& list, Jog& jog)
{
    McObj& object = jog.object();
    JogBlock& block = jog.block;
    if (jog.has_limits()) {
        list.set(par_id(object, Slot::start_absolute), StartValue{.value = block.TargetSent, .mode = 0});
    } else if (block.GoToTargetLatch) {
        // A target within the period can be reached both ways, so the button has to give the
        // direction, and that entry comes before the start.
        block.Direction = block.PositiveLatch ? move_direction::positive : move_direction::negative;
        list.set_changed(par_id(object, Slot::period_direction), block.Direction,
                         object.startShadow.periodDirection);
        list.set(par_id(object, Slot::start_in_period), StartValue{.value = block.DriveTarget, .mode = 0});
    } else {
        const Slot slot = block.PositiveLatch ? Slot::start_positive : Slot::start_negative;
        list.set(par_id(object, slot), start_speed(block.DriveVelocity));
    }
}

/// Returns 0 when the axis may start now, else an error.
uint16_t check_start(const Jog& jog)
{
    CheckFunctRequest request = {.axis = jog.block.Axis,
                                 .latchedAxis = jog.block.AxisLatch,
                                 .flags = check::axis_unchanged | check::controller_on | check::homed};
    CheckFunctSingle(request);
    if (request.errorId != 0)
        return request.errorId;
    // A real axis that the library has not switched on is refused even if its controller is on.
    if (is_real(jog.axis()) && jog.object().poweredByLibrary == 0)
        return error::movement_not_allowed;
    return are_numbers(jog.block) ? 0 : error::input_parameter_invalid;
}

Step start(Jog& jog)
{
    JogBlock& block = jog.block;
    if (!jog.pressed()) // released before the drive has heard of it
        return jog.go(ready);
    // Latched on each attempt, so a list that had to wait goes out with the newest inputs, and
    // inputs_changed() later compares with what was sent.
    latch_inputs(block);
    // An axis that is already being jogged has passed this test at its first start.
    if (!block.Active && !jog.axis_initialised())
        return Step::wait;
    McObj& object = jog.object();
    const uint16_t state = object.axisState;
    if (state == state_error_stop)
        return jog.fail(jog.error_stop_error());
    // The main state is in the high byte, so this covers the sub-states of homing as well.
    if (jog.stopped() || state >> 8 == plcopen_state::homing)
        return jog.aborted();
    if (const uint16_t error = check_start(jog))
        return jog.fail(error);

    ParameterList list = jog.list();
    if (!list)
        return Step::wait;
    if (block.Active && !jog.commands()) // somebody has taken the axis while the change waited
        return jog.lost_axis();
    if (block.Active && has_open_claim(object) && !jog.comes_last() &&
        !has_passed(object.claimedAt, hold_is_lost_after)) // its block may be gone
        return Step::wait; // for the later command, which may yet come to nothing
    // The period noted with the limits or target may be outdated by now. Both are converted again
    // before find_limit() uses the base.
    if (!is_current(block.StartPeriod.mark, object)) {
        if (const uint16_t error = take_positions(jog))
            return jog.fail(error);
    }
    if (jog.has_limits() && !find_limit(jog))
        return jog.fail(error::input_parameter_invalid);
    // Comes before the entries below, because it also fills the Drive values that leaving torque
    // control and the start itself use.
    MovementValues values = drive_values(jog);
    if (jog.has_target())
        add_speeds_to_target(list, object, values);
    else
        limit_unused_speed(list, object, block.NegativeLatch);
    add_accelerations(list, object, values);
    if (state == state_torque_control)
        leave_torque_control(list, jog.axis(), block.DriveDeceleration);
    // The start is the last entry, after the speeds and accelerations it is to use.
    add_start(list, jog);
    if (list.send(ListKind::movement, jog.fb_id()) != Sent::accepted)
        return Step::wait; // the next call finds an axis that has been stopped
    // The axis is claimed only for a list that was accepted; an attempt that must be repeated
    // claims nothing.
    jog.claim(list, jog.axis_state());
    // run_jog() reads this to tell whether the list under way is a start or a halt.
    block.Halting = 0;
    return jog.go(waiting_for_list, Step::wait);
}

Step halt(Jog& jog)
{
    JogBlock& block = jog.block;
    McObj& object = jog.object();
    if (object.axisState == state_error_stop)
        return jog.fail(jog.error_stop_error());
    if (!jog.commands() || jog.stopped())
        return jog.lost_axis();
    ParameterList list = jog.list();
    if (!list)
        return Step::wait;
    // Uses the Deceleration input as it is now, not the latched one, so a change made just before
    // the release still counts.
    add_limited_halt(list, jog.axis(), to_drive_speed(object.modulo, block.Deceleration));
    if (list.send(ListKind::movement, jog.fb_id()) != Sent::accepted)
        return Step::wait;
    block.Halting = halt_is_on_its_way;
    block.PositiveLatch = block.NegativeLatch = false; // the same button once more is a new command
    return jog.go(waiting_for_list, Step::wait);
}

// ---- The drive takes the list up

void note_command(Jog& jog)
{
    McObj& object = jog.object();
    JogBlock& block = jog.block;
    object.plcopen.CommandedVelocity = block.DriveVelocity / static_cast<float>(object.modulo.units);
    if (!jog.has_target())
        (block.PositiveLatch ? object.shadow.shadowSpeedPos : object.shadow.shadowSpeedNeg) =
            block.DriveVelocity;
    if (jog.has_limits()) {
        // The target sent is a position of the drive; it is split into the start of its period and
        // the place inside it. For GoToTarget this is done in wait_for_target(), once the drive
        // has chosen the period.
        const PeriodicPosition target = split_position(block.TargetSent, object.modulo.period);
        set_commanded_target(object, target.base, target.inside);
    }

    // From here on the ready state follows the buttons of a running jog instead of waiting for a
    // first press.
    block.Active = true;
    jog.show_rest();
    block.Jogging = true;
    block.MovingToTarget = jog.has_target();
}

Step wait_for_halt(Jog& jog)
{
    switch (jog.take_answer()) {
    case ListAnswer::pending: return Step::wait;
    case ListAnswer::refused: return jog.lost_axis();
    // The error is put off: the block first sees the axis through to rest and does not leave it in
    // the middle of a movement.
    case ListAnswer::error: jog.block.DeferredError = error::drive_error; return jog.go(coming_to_rest);
    default: return jog.go(coming_to_rest, Step::wait);
    }
}

Step wait_for_start(Jog& jog)
{
    switch (jog.take_start_answer(jog.axis_state(), true)) {
    case StartAnswer::pending: return Step::wait;
    case StartAnswer::list_error: return jog.fail(error::input_parameter_invalid);
    case StartAnswer::taken_over: return jog.aborted();
    case StartAnswer::error_stop: return jog.fail(error::drive_error);
    case StartAnswer::confirmed: break;
    }
    // The outputs change only after confirmation, so Jogging does not show a movement that the
    // drive has refused.
    note_command(jog);
    // The list is kept for reading the target back and is released in wait_for_target().
    if (jog.block.GoToTargetLatch)
        return jog.go(reading_target, Step::wait);
    jog.release_list();
    return jog.go(ready, Step::wait);
}

/// The drive chooses the period of a target.
Step read_target(Jog& jog)
{
    DRX40AXIS_typ* axis = jog.block.AxisLatch;
    AxisLock lock(axis);
    if (!lock)
        return Step::wait;
    McObj& object = jog.object();
    // The value arrives in singleParValue of the axis object, where wait_for_target() picks it up.
    const uint16_t result = request_parameter(axis, ncREAD, par_id(object, Slot::absolute_target),
                                              object.singleParValue, jog.fb_id());
    return result == action_status::accepted ? jog.go(waiting_for_target, Step::wait) : Step::wait;
}

Step wait_for_target(Jog& jog)
{
    const nc_service_req& request = jog.axis().service;
    if (request.answer == service_answer::pending)
        return Step::wait;
    McObj& object = jog.object();
    int32_t target = 0;
    // The buffer holds raw bytes, so the value is copied out instead of being read through a
    // pointer of another type.
    std::memcpy(&target, object.singleParValue, sizeof(target));
    const int32_t inside = jog.block.DriveTarget;
    // The drive answers a successful read with the number of the parameter asked for.
    const bool known = request.answer == request.par_id;
    // Example: with a period of 3600, a target of 7250 and 50 inside the period give the base
    // 7200. If the read failed, the base of the present period is taken instead, and the jog goes
    // on.
    set_commanded_target(object, known ? target - inside : position_of(object.modulo).base, inside);
    jog.release_list();
    return jog.go(ready);
}

// ---- The end of a movement

Step come_to_rest(Jog& jog)
{
    JogBlock& block = jog.block;
    AxisLock lock(block.AxisLatch);
    if (!lock)
        return Step::wait;
    if (jog.object().axisState == state_error_stop)
        return jog.fail(error::drive_error);
    if (!jog.commands())
        return jog.lost_axis();
    if (block.EnableFell && block.Enable) {
        block.EnableFell = false; // the halt has served the fall: an axis that still brakes may be jogged on
        // Enabling anew may have brought other limits or another target, so they are checked and
        // converted as in begin().
        if (const uint16_t error = take_positions(jog))
            return jog.fail(error);
    }
    // The block is still active, so ready leads to follow_buttons(). halt() has cleared the
    // latched buttons, which makes the held one count as a change and starts the axis again while
    // it may still be braking.
    if (jog.pressed() && !jog.halts_for_error())
        return jog.go(ready);
    if (!jog.standing())
        return Step::wait;
    // Given up only at standstill, so nobody else is offered an axis that is still braking for
    // this block.
    release_axis(jog, lock);
    return jog.halted(ready);
}

Step run_jog(Jog& jog)
{
    switch (jog.block.State) {
    case idle_state: return begin(jog);
    // Ready has two meanings: with Active the axis belongs to this block, without it the block
    // waits for a first press.
    case ready: return jog.block.Active ? follow_buttons(jog) : wait_for_button(jog);
    case starting: return start(jog);
    case halting: return halt(jog);
    case waiting_for_list: return jog.block.Halting != 0 ? wait_for_halt(jog) : wait_for_start(jog);
    case reading_target: return read_target(jog);
    case waiting_for_target: return wait_for_target(jog);
    default: return come_to_rest(jog);
    }
}

} // namespace

// Runs one call of the block. The Jog object lives just this long, so anything to be remembered
// must go into the JogBlock.
void JogMove(JogBlock& block, uint16_t fb_id)
{
    Jog jog(block, fb_id);
    jog.run([&] { return run_jog(jog); });
    jog.attend();
}

} // namespace motion_library
