#include "single_axis/jog/jog_engine.h"

#include "frame/block_frame.h"
#include "frame/parameter_list.h"
#include "frame/unit_conversion.h"
#include "single_axis/moves/movement_entries.h"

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
    idle = 0,
    ready = 1, ///< waits for a button, or for a change while one is held
    starting = 2,
    halting = 3,
    waiting_for_list = 4,
    reading_target = 5,
    waiting_for_target = 6,
    coming_to_rest = 7,
    aborted = 200
};

constexpr uint8_t halt_is_on_its_way = 7;

struct Jog : BlockCall<JogBlock>
{
    Jog(JogBlock& block, uint16_t fb_id) : BlockCall(block, fb_id), block(block) {}

    bool has_limits() const { return fb_id() == fb_id::MC_KQ_JogLimitPosition; }
    bool needs_period() const { return fb_id() == fb_id::MC_KQ_JogTargetPosition; }
    /// The running command ends at a position.
    bool has_target() const { return has_limits() || block.GoToTargetLatch; }

    bool pressed() const { return block.Enable && block.JogPositive != block.JogNegative; }
    bool commands_axis() const { return object().cmdFbId == fb_id() && object().cmdCounter == block.Token; }
    bool standing() const { return axis().movement.subject == movement::none; }

    void release_list() { unlockMcObjParArray(block.AxisLatch, block.ListLockKey); }

    void show_rest()
    {
        block.Jogging = false;
        block.LimitReached = false;
        block.MovingToTarget = false;
        block.TargetReached = false;
    }

    Step abort()
    {
        release_list();
        block.Active = false;
        block.AbortLatch = true;
        report(MC_TRC_FB_INFO, object().cmdFbId);
        return go(aborted, Step::wait);
    }

    /// An axis that the block moves is halted before the block ends.
    Step stop_with(uint16_t error)
    {
        if (!block.Active)
            return fail(error);
        block.DeferredError = error;
        return go(halting);
    }

    uint16_t error_stop_error() const
    {
        return has_limits() ? error::discrete_movement_not_possible : error::continuous_movement_not_possible;
    }

    JogBlock& block;
};

// ---- Enabled

/// 0 or an error.
uint16_t take_positions(Jog& jog)
{
    JogBlock& block = jog.block;
    const ModuloRecord& position = jog.object().modulo;
    if (jog.needs_period()) {
        if (position.period == 0)
            return error::no_period;
        const bool inside = to_drive_position(position, block.TargetPosition, block.DriveTarget) &&
                            block.DriveTarget >= 0 &&
                            static_cast<uint32_t>(block.DriveTarget) < position.period;
        return inside ? 0 : error::target_outside_period;
    }
    if (jog.has_limits()) {
        block.StartBase = position.period != 0 ? position_of(position).base : 0;
        const bool in_order = block.FirstPosition < block.LastPosition &&
                              to_drive_position(position, block.FirstPosition, block.FirstLimit) &&
                              to_drive_position(position, block.LastPosition, block.LastLimit);
        return in_order ? 0 : error::input_parameter_invalid;
    }
    return 0;
}

Step begin(Jog& jog)
{
    JogBlock& block = jog.block;
    if (!block.Enable)
        return Step::wait;
    block.Busy = true;
    block.Active = false;
    block.AbortLatch = false;
    block.DeferredError = 0;
    jog.show_rest();
    if (!jog.take_axis() || !jog.axis_initialised())
        return Step::wait;
    if (const uint16_t error = take_positions(jog))
        return jog.fail(error);
    jog.report(MC_TRC_FB_DONE);
    return jog.go(ready);
}

bool can_jog(uint16_t state)
{
    return state != state_none && state != state_disabled && state != state_velocity_control &&
           (state < state_homing || state > state_error_stop);
}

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
    return block.PositiveLatch != block.JogPositive || block.NegativeLatch != block.JogNegative ||
           block.GoToTargetLatch != block.GoToTarget || block.VelocityLatch != block.Velocity ||
           block.AccelerationLatch != block.Acceleration || block.DecelerationLatch != block.Deceleration;
}

Step wait_for_button(Jog& jog)
{
    JogBlock& block = jog.block;
    if (!block.Enable)
        return jog.go(idle, Step::wait);
    if (!jog.ready(check::axis_unchanged))
        return Step::wait;
    const uint16_t state = jog.object().axisState;
    block.Ready = can_jog(state) && state != state_stopping;
    if (!jog.pressed())
        return Step::wait;
    if (!block.Ready)
        return jog.fail(state == state_stopping ? error::movement_not_allowed
                                                : error::axis_state_not_allowed);
    latch_inputs(block);
    return jog.go(starting);
}

/// The axis has stopped at its limit or target; the button is still held.
void arrive(Jog& jog)
{
    JogBlock& block = jog.block;
    jog.object().axisState = state_standstill;
    jog.object().plcopen.CommandedVelocity = 0;
    jog.show_rest();
    (jog.has_limits() ? block.LimitReached : block.TargetReached) = true;
}

/// The axis stands and is free for others.
void release_axis(Jog& jog)
{
    McObj& object = jog.object();
    object.axisState = state_standstill;
    object.cmdFbId = 0;
    object.plcopen.CommandedVelocity = 0;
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
    if (!jog.commands_axis())
        return jog.abort();
    if (jog.object().axisState == state_error_stop)
        return jog.fail(error::drive_error);
    if (block.Axis != block.AxisLatch)
        return jog.stop_with(error::axis_changed);

    const bool arrived =
        block.Jogging && jog.has_target() && jog.standing() && jog.axis().basis_move.target_reached == 1;
    if (arrived)
        arrive(jog);
    if (!jog.pressed()) {
        if (block.Jogging)
            return jog.go(halting);
        release_axis(jog);
        return jog.go(ready);
    }
    if (!inputs_changed(block))
        return Step::wait;
    latch_inputs(block);
    return jog.go(starting);
}

// ---- The list that starts the axis or changes its way

bool are_numbers(const JogBlock& block)
{
    return std::isfinite(block.Velocity) && std::isfinite(block.Acceleration) &&
           std::isfinite(block.Deceleration);
}

MovementValues drive_values(Jog& jog)
{
    JogBlock& block = jog.block;
    const ModuloRecord& position = jog.object().modulo;
    const float velocity = to_drive_speed(position, block.Velocity);
    const float acceleration = to_drive_speed(position, block.Acceleration);
    const float deceleration = to_drive_speed(position, block.Deceleration);
    MovementValues values = {velocity, velocity, acceleration, deceleration, acceleration, deceleration};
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
    const int64_t here = int64_t{jog.axis().status.position} - block.StartBase;
    if (block.PositiveLatch ? here > block.LastLimit : here < block.FirstLimit)
        return false;
    const int64_t target =
        int64_t{block.PositiveLatch ? block.LastLimit : block.FirstLimit} + block.StartBase;
    block.TargetSent = static_cast<int32_t>(target);
    return block.TargetSent == target;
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
        block.Direction = block.PositiveLatch ? move_direction::positive : move_direction::negative;
        list.set_changed(par_id(object, Slot::period_direction), block.Direction,
                         object.startShadow.periodDirection);
        list.set(par_id(object, Slot::start_in_period), StartValue{.value = block.DriveTarget, .mode = 0});
    } else {
        const Slot slot = block.PositiveLatch ? Slot::start_positive : Slot::start_negative;
        list.set(par_id(object, slot), start_speed(block.DriveVelocity));
    }
}

/// 0 or an error: may the axis start now?
uint16_t check_start(const Jog& jog)
{
    CheckFunctRequest request = {.axis = jog.block.Axis,
                                 .latchedAxis = jog.block.AxisLatch,
                                 .flags = check::axis_unchanged | check::controller_on | check::homed};
    CheckFunctSingle(request);
    if (request.errorId != 0)
        return request.errorId;
    if (is_real(jog.axis()) && jog.object().poweredByLibrary == 0)
        return error::movement_not_allowed;
    return are_numbers(jog.block) ? 0 : error::input_parameter_invalid;
}

Step start(Jog& jog)
{
    JogBlock& block = jog.block;
    if (!jog.pressed()) // released before the drive has heard of it
        return jog.go(ready);
    if (!block.Active && !jog.axis_initialised())
        return Step::wait;
    McObj& object = jog.object();
    const uint16_t state = object.axisState;
    if (state == state_error_stop)
        return jog.fail(jog.error_stop_error());
    if (state == state_stopping || state == state_disabled || state >> 8 == plcopen_state::homing)
        return jog.abort();
    if (const uint16_t error = check_start(jog))
        return jog.stop_with(error);

    MovementValues values = drive_values(jog);
    ParameterList list(block.AxisLatch, block.ListLockKey);
    if (!list)
        return Step::wait;
    if (jog.has_limits() && !find_limit(jog))
        return jog.stop_with(error::input_parameter_invalid);
    add_speeds_to_target(list, object, values);
    add_accelerations(list, object, values);
    if (state == state_torque_control)
        leave_torque_control(list, jog.axis(), block.DriveDeceleration);
    add_start(list, jog);
    if (list.send(ListKind::movement, jog.fb_id()) != action_status::accepted)
        return Step::wait;
    object.axisStateRequest = jog.has_target() ? state_discrete_motion : state_continuous_motion;
    object.moveFbId = jog.fb_id();
    ++object.moveCounter;
    block.Halting = 0;
    return jog.go(waiting_for_list, Step::wait);
}

Step halt(Jog& jog)
{
    JogBlock& block = jog.block;
    McObj& object = jog.object();
    if (object.axisState == state_error_stop)
        return jog.fail(jog.error_stop_error());
    if (!jog.commands_axis())
        return jog.abort();
    float deceleration = to_drive_speed(object.modulo, block.Deceleration);
    if (!std::isfinite(deceleration))
        deceleration = 0; // an axis can always be halted
    CopyDecelLimit(block.AxisLatch, deceleration);

    ParameterList list(block.AxisLatch, block.ListLockKey);
    if (!list)
        return Step::wait;
    list.set(par_id(object, Slot::halt), deceleration);
    if (list.send(ListKind::movement, jog.fb_id()) != action_status::accepted)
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
        const PeriodicPosition target = split_position(block.TargetSent, object.modulo.period);
        set_commanded_target(object, target.base, target.inside);
    }

    object.axisState = jog.has_target() ? state_discrete_motion : state_continuous_motion;
    object.cmdFbId = jog.fb_id();
    object.cmdCounter = object.moveCounter;
    block.Token = object.moveCounter;
    block.Active = true;
    jog.show_rest();
    block.Jogging = true;
    block.MovingToTarget = jog.has_target();
}

Step list_failed(Jog& jog)
{
    JogBlock& block = jog.block;
    jog.release_list();
    if (block.Halting == 0)
        return jog.stop_with(error::input_parameter_invalid);
    block.DeferredError = error::drive_error;
    return jog.go(coming_to_rest);
}

Step wait_for_list(Jog& jog)
{
    JogBlock& block = jog.block;
    AxisLock lock(block.AxisLatch);
    const ListAnswer answer = lock ? list_answer(block.AxisLatch) : ListAnswer::pending;
    if (answer == ListAnswer::pending)
        return Step::wait;
    if (answer == ListAnswer::refused)
        return jog.abort();
    if (answer == ListAnswer::error)
        return list_failed(jog);
    if (block.Halting != 0) {
        jog.release_list();
        return jog.go(coming_to_rest, Step::wait);
    }
    const McObj& object = jog.object();
    if (object.axisState == state_error_stop)
        return jog.fail(error::drive_error);
    if (object.moveFbId != jog.fb_id()) // stopped or switched off meanwhile
        return jog.abort();
    note_command(jog);
    if (block.GoToTargetLatch)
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
    std::memcpy(&target, object.singleParValue, sizeof(target));
    const int32_t inside = jog.block.DriveTarget;
    const bool known = request.answer == request.par_id;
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
    if (!jog.commands_axis())
        return jog.abort();
    if (jog.pressed() && block.DeferredError == 0)
        return jog.go(ready);
    if (!jog.standing())
        return Step::wait;
    release_axis(jog);
    return block.DeferredError != 0 ? jog.fail(block.DeferredError) : jog.go(ready);
}

Step hold_abort(Jog& jog) { return jog.block.Enable ? Step::wait : jog.go(idle, Step::wait); }

Step end_with_error(Jog& jog)
{
    if (jog.block.AxisLatch != nullptr)
        jog.release_list();
    return jog.hold_error(jog.block.Enable);
}

Step run_jog(Jog& jog)
{
    switch (jog.block.State) {
    case idle: return begin(jog);
    case ready: return jog.block.Active ? follow_buttons(jog) : wait_for_button(jog);
    case starting: return start(jog);
    case halting: return halt(jog);
    case waiting_for_list: return wait_for_list(jog);
    case reading_target: return read_target(jog);
    case waiting_for_target: return wait_for_target(jog);
    case coming_to_rest: return come_to_rest(jog);
    case aborted: return hold_abort(jog);
    default: return end_with_error(jog);
    }
}

void write_outputs(Jog& jog)
{
    JogBlock& block = jog.block;
    block.CommandAborted = block.State == aborted;
    const bool enabled = block.State != idle && block.State != aborted && block.State != error_state;
    block.Busy = enabled || (block.State == idle && block.Enable && block.ErrorNumber == 0);
    if (enabled)
        return;
    block.Ready = false;
    jog.show_rest();
}

} // namespace

void JogMove(JogBlock& block, uint16_t fb_id)
{
    Jog jog(block, fb_id);
    jog.run_states([&] { return run_jog(jog); });
    if (block.State != aborted)
        jog.connected(block.Busy);
    write_outputs(jog);
    jog.finish();
}

} // namespace motion_library
