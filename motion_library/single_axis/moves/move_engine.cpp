#include "single_axis/moves/move_engine.h"

#include "frame/block_frame.h"
#include "frame/parameter_list.h"
#include "frame/unit_conversion.h"
#include "single_axis/moves/move_list.h"
#include "single_axis/moves/move_target.h"
#include "single_axis/moves/movement_entries.h"

#include "function_block_ids.h"
#include "parameter_ids.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <iterator>

namespace motion_library
{

namespace
{

enum State : uint8_t
{
    idle = 0,
    sending = 1,
    waiting_for_list = 2,
    reading_target = 3,
    waiting_for_target = 4,
    moving = 5,
    in_velocity = 6,
    finished = 7,
};

constexpr MoveKind move_kinds[] = {
    {fb_id::MC_MoveAbsolute, Way::to_position, false, 0},
    {fb_id::MC_MoveAdditive, Way::by_distance, false, 0},
    {fb_id::MC_MoveVelocity, Way::at_speed, false, 0},
    {fb_id::MC_Halt, Way::halt, false, 0},
    {fb_id::MC_KQ_MoveAbsoluteTriggStop, Way::to_position, true, 0},
    {fb_id::MC_KQ_MoveAdditiveTriggStop, Way::by_distance, true, 0},
    {fb_id::MC_KQ_MoveVelocityTriggStop, Way::at_speed, true, 0},
    {fb_id::MC_CamOut, Way::at_current_speed, false, state_cam_coupling},
    {fb_id::MC_GearOut, Way::at_current_speed, false, state_gear_coupling},
};

constexpr uint16_t states_to_halt[] = {state_standstill,
                                       state_discrete_motion,
                                       state_discrete_by_drive,
                                       state_discrete_update_error,
                                       state_continuous_motion,
                                       state_event_move,
                                       state_torque_control,
                                       state_gear_coupling,
                                       state_cam_coupling,
                                       state_cam_automat,
                                       state_cyclic_without_override,
                                       state_other};

/// Another block has taken the axis. A new edge is about a new command: it must not show how the last one ended.
Step aborted(Move& move)
{
    move.block.Busy = false;
    if (move.block.RestartRequest)
        return move.go(idle);
    if (move.kind.way == Way::at_current_speed)
        return move.fail(error::aborted_by_other_block);
    move.block.CommandAborted = true;
    move.block.AbortLatch = true;
    move.report(MC_TRC_FB_INFO, move.object().cmdFbId);
    return move.go(finished, Step::wait);
}

// ---- state 0: inputs

bool may_start(const MoveKind& kind, uint16_t state)
{
    if (kind.coupling != 0)
        return state == kind.coupling;
    if (kind.way == Way::halt)
        return std::ranges::find(states_to_halt, state) != std::end(states_to_halt);
    const bool homing = state >> 8 == plcopen_state::homing;
    return state != state_none && state != state_disabled && !homing && state != state_error_stop &&
           state != state_stopping && state != state_velocity_control;
}

uint16_t check_trigger(BasisMoveBlock& block)
{
    constexpr uint8_t trigger1 = 20;
    constexpr uint8_t trigger2 = 22;
    const TriggerInput_typ& trigger = block.TriggerInput;
    if (!is_real(*block.AxisLatch))
        return error::axis_type_not_supported;
    if ((trigger.EventSource != trigger1 && trigger.EventSource != trigger2) || trigger.Edge > 1)
        return error::trigger_input_invalid;
    block.TriggerInputLatch = trigger;
    block.TriggerModeLatch = block.TriggerMode;
    const ModuloRecord& position = object_of(block.AxisLatch).modulo;
    return to_drive_position(position, block.TriggerDistance, block.DriveTriggerDistance)
               ? 0
               : error::input_parameter_invalid;
}

uint16_t check_way(const MoveKind& kind, BasisMoveBlock& block)
{
    const ModuloRecord& position = object_of(block.AxisLatch).modulo;
    switch (kind.way) {
    case Way::to_position:
        if (!to_drive_position(position, block.Position, block.DriveTarget))
            return error::input_parameter_invalid;
        return check_direction(position, block.DriveTarget, block.Direction);
    case Way::by_distance:
        return to_drive_position(position, block.Distance, block.DriveDistance)
                   ? 0
                   : error::input_parameter_invalid;
    case Way::at_speed:
        return block.Direction <= move_direction::current && block.Velocity >= 0
                   ? 0
                   : error::input_parameter_invalid;
    default: return 0;
    }
}

/// Speeds and accelerations need no lower limit here, but they have to be numbers. An axis can always be halted.
bool are_numbers(const MoveKind& kind, const BasisMoveBlock& block)
{
    if (kind.way == Way::halt)
        return true;
    return std::isfinite(block.Velocity) && std::isfinite(block.Acceleration) &&
           std::isfinite(block.Deceleration);
}

Step begin(Move& move)
{
    BasisMoveBlock& block = move.block;
    if (!block.Execute && !block.RestartRequest)
        return Step::wait;
    block.ExecuteLatch = block.Execute;
    block.RestartRequest = false;
    if (block.Axis != block.AxisLatch)
        move.leave_movement();
    if (!move.take_axis())
        return Step::wait;
    block.Busy = true;

    if (!may_start(move.kind, move.object().axisState))
        return move.fail_before_start(error::movement_not_allowed);
    uint16_t error = move.kind.trigger_stop ? check_trigger(block) : 0;
    if (error == 0)
        error = check_way(move.kind, block);
    if (error == 0 && !are_numbers(move.kind, block))
        error = error::input_parameter_invalid;
    if (error != 0)
        return move.fail_before_start(error);
    block.EffectiveDirection = block.Direction;
    return move.go(sending);
}

// ---- state 1: the start

Step send(Move& move)
{
    BasisMoveBlock& block = move.block;
    if (block.RestartRequest)
        return move.go(idle);
    block.Busy = true;
    if (!move.ready(check::ready_to_move))
        return Step::wait;
    McObj& object = move.object();
    const DRX40AXIS_typ& axis = move.axis();
    if (is_real(axis) && object.poweredByLibrary == 0)
        return move.fail_before_start(error::movement_not_allowed);
    if (object.axisState == state_error_stop)
        return move.fail_before_start(move.kind.error_stop_error());
    if (object.axisState == state_disabled || object.axisState == state_homing ||
        object.axisState == state_stopping ||
        (move.kind.coupling != 0 && object.axisState != move.kind.coupling))
        return aborted(move);

    const MovementValues values = drive_values(move);
    ParameterList list(block.AxisLatch, block.ListLockKey);
    if (!list)
        return Step::wait;
    if (!build_list(list, move, values))
        return move.fail_before_start(error::input_parameter_invalid);
    if (list.send(ListKind::movement, move.kind.fb_id) != action_status::accepted)
        return Step::wait;

    object.axisStateRequest = move.kind.axis_state();
    object.moveFbId = move.kind.fb_id;
    block.PreviousToken = block.Token;
    block.Token = ++object.moveCounter;
    return move.go(waiting_for_list, Step::wait);
}

// ---- states 2 to 4: the drive takes the movement up

void release_list(Move& move) { unlockMcObjParArray(move.block.AxisLatch, move.block.ListLockKey); }

/// What the drive does now.
void note_command(Move& move)
{
    McObj& object = move.object();
    const BasisMoveBlock& block = move.block;
    const float velocity = block.DriveVelocity / static_cast<float>(object.modulo.units);
    const bool negative = block.EffectiveDirection == move_direction::negative;

    switch (move.kind.way) {
    case Way::to_position:
        if (object.modulo.period == 0)
            set_commanded_target(object, block.PeriodBase, block.DriveTarget);
        object.plcopen.CommandedVelocity = velocity;
        break;
    case Way::by_distance:
        set_commanded_target(object, block.PeriodBase, block.TargetInside);
        object.plcopen.CommandedVelocity = velocity;
        break;
    case Way::at_speed:
        (negative ? object.shadow.shadowSpeedNeg : object.shadow.shadowSpeedPos) = block.DriveVelocity;
        object.plcopen.CommandedVelocity = negative ? -velocity : velocity;
        break;
    case Way::halt: object.plcopen.CommandedVelocity = 0; break;
    case Way::at_current_speed: object.plcopen.CommandedVelocity = velocity; break;
    }
}

void take_command(Move& move)
{
    McObj& object = move.object();
    object.axisState = move.kind.axis_state();
    object.cmdFbId = move.kind.fb_id;
    object.cmdCounter = move.block.Token;
}

Step list_refused(Move& move, ListAnswer answer)
{
    McObj& object = move.object();
    release_list(move);
    if (answer == ListAnswer::refused)
        return aborted(move);
    if (move.kind.way == Way::halt) {
        object.plcopen.CommandedVelocity = 0;
        if (object.axisState != state_stopping && object.axisState != state_error_stop)
            take_command(move);
        return move.go(moving, Step::wait);
    }
    if (move.block.PreviousToken == object.cmdCounter)
        object.commandFailed = 1;
    return move.fail(error::input_parameter_invalid);
}

Step wait_for_list(Move& move)
{
    BasisMoveBlock& block = move.block;
    block.Busy = true;
    if (!move.ready(check::axis_unchanged))
        return Step::wait;
    AxisLock lock(block.AxisLatch);
    const ListAnswer answer = lock ? list_answer(block.AxisLatch) : ListAnswer::pending;
    if (answer == ListAnswer::pending)
        return Step::wait;
    if (answer != ListAnswer::done)
        return list_refused(move, answer);

    McObj& object = move.object();
    if (object.moveFbId != move.kind.fb_id || object.moveCounter != block.Token) { // stopped at once
        release_list(move);
        return aborted(move);
    }
    // On a periodic axis the drive chooses the period of the target.
    const bool read_target = move.kind.way == Way::to_position && object.modulo.period != 0;
    if (!read_target)
        release_list(move);
    note_command(move);
    if (object.axisState == state_error_stop)
        return move.fail(error::drive_error);
    if (object.axisState != state_stopping) {
        take_command(move);
        object.commandFailed = 0;
    }
    return move.go(read_target ? reading_target : moving);
}

Step read_target(Move& move)
{
    BasisMoveBlock& block = move.block;
    if (block.RestartRequest) {
        release_list(move);
        return move.go(idle);
    }
    block.Busy = true;
    if (!move.ready(check::axis_unchanged))
        return Step::wait;
    AxisLock lock(block.AxisLatch);
    if (!lock)
        return Step::wait;
    McObj& object = move.object();
    const uint16_t result = request_parameter(block.AxisLatch, ncREAD, par_id(object, Slot::absolute_target),
                                              object.singleParValue, move.kind.fb_id);
    return result == action_status::accepted ? move.go(waiting_for_target, Step::wait) : Step::wait;
}

Step wait_for_target(Move& move)
{
    BasisMoveBlock& block = move.block;
    block.Busy = true;
    const nc_service_req& request = block.AxisLatch->service;
    if (request.answer == service_answer::pending)
        return Step::wait;

    McObj& object = move.object();
    const int32_t inside = split_position(block.DriveTarget, object.modulo.period).inside;
    int32_t base = block.PeriodBase; // as computed, should the drive not answer
    if (request.answer == request.par_id) {
        int32_t target = 0;
        std::memcpy(&target, object.singleParValue, sizeof(target));
        base = target - inside;
    }
    set_commanded_target(object, base, inside);
    release_list(move);
    return move.go(moving);
}

// ---- states 5 to 7: the movement

bool velocity_reached(const Move& move)
{
    const float velocity = move.block.DriveVelocity;
    const float band = std::max(0.5F, velocity * 4.76e-7F);
    const bool negative = move.block.EffectiveDirection == move_direction::negative;
    const float actual = negative ? -move.axis().status.speed : move.axis().status.speed;
    return actual >= velocity - band && actual <= velocity + band;
}

Step movement_done(Move& move)
{
    move.block.Busy = false;
    move.block.Done = true;
    move.block.DoneLatch = true;
    move.object().cmdFbId = 0;
    return move.go(finished, Step::wait);
}

/// The drive stands still: the axis is free again.
void end_movement(Move& move)
{
    McObj& object = move.object();
    const DRX40AXIS_typ& axis = move.axis();
    if (move.kind.way == Way::halt) {
        if (object.axisState == state_discrete_by_drive)
            object.axisState = state_at_rest(axis);
        object.plcopen.CommandedPosition = object.modulo.position;
        return;
    }
    switch (object.axisState) {
    case state_discrete_motion:
    case state_discrete_update_error:
    case state_continuous_motion:
    case state_event_move: object.axisState = state_standstill; break;
    default: break;
    }
    object.plcopen.CommandedVelocity = 0;
}

/// Nothing to answer: the block still moves the axis.
bool lost_axis(Move& move, Step& step)
{
    McObj& object = move.object();
    if (!move.commands_axis()) {
        step = aborted(move);
        return true;
    }
    if (object.axisState != state_error_stop)
        return false;
    object.cmdFbId = 0;
    step = move.fail(move.kind.error_stop_error());
    return true;
}

Step watch_movement(Move& move)
{
    BasisMoveBlock& block = move.block;
    if (block.RestartRequest) // the edge came while the list was on its way
        return move.go(idle);
    block.Busy = true;
    if (!move.ready(check::axis_unchanged))
        return Step::wait;
    AxisLock lock(block.AxisLatch);
    Step step = Step::wait;
    if (!lock || lost_axis(move, step))
        return step;

    const DRX40AXIS_typ& axis = move.axis();
    const bool standing = axis.movement.subject == movement::none;
    switch (move.kind.way) {
    case Way::at_current_speed: return movement_done(move);
    case Way::halt:
        if (!standing)
            return Step::wait;
        break;
    case Way::at_speed:
        if (!move.kind.trigger_stop) {
            if (!velocity_reached(move))
                return Step::wait;
            block.InVelocity = true;
            return move.go(in_velocity, Step::wait);
        }
        [[fallthrough]];
    default:
        if (!standing || axis.basis_move.target_reached != 1)
            return Step::wait;
        break;
    }
    end_movement(move);
    return movement_done(move);
}

Step hold_velocity(Move& move)
{
    BasisMoveBlock& block = move.block;
    block.Busy = true;
    if (!move.ready(check::axis_unchanged))
        return Step::wait;
    AxisLock lock(block.AxisLatch);
    Step step = Step::wait;
    if (lock && lost_axis(move, step))
        return step;
    block.InVelocity = block.Execute;
    return Step::wait;
}

Step hold_outputs(Move& move)
{
    BasisMoveBlock& block = move.block;
    if (block.Execute && !block.RestartRequest) {
        block.Done = block.DoneLatch;
        block.CommandAborted = block.AbortLatch;
        return Step::wait;
    }
    block.DoneLatch = false;
    block.AbortLatch = false;
    move.clear_error();
    return move.go(idle, block.RestartRequest ? Step::next : Step::wait);
}

Step end_with_error(Move& move)
{
    if (move.block.AxisLatch != nullptr)
        release_list(move);
    move.block.RestartRequest = false; // an edge that came before the error must not start anything later
    return move.hold_error(move.block.Execute);
}

Step run_move(Move& move)
{
    switch (move.block.State) {
    case idle: return begin(move);
    case sending: return send(move);
    case waiting_for_list: return wait_for_list(move);
    case reading_target: return read_target(move);
    case waiting_for_target: return wait_for_target(move);
    case moving: return watch_movement(move);
    case in_velocity: return hold_velocity(move);
    case finished: return hold_outputs(move);
    default: return end_with_error(move);
    }
}

void take_edge(BasisMoveBlock& block)
{
    if (block.Execute && !block.ExecuteLatch) {
        block.ExecuteLatch = true;
        block.RestartRequest = true;
    }
    if (!block.Execute)
        block.ExecuteLatch = false;
    if (block.RestartRequest && (block.State == moving || block.State == in_velocity))
        block.State = idle;
}

} // namespace

void BasisMove(BasisMoveBlock& block, uint16_t fb_id)
{
    const MoveKind& kind = *std::ranges::find(move_kinds, fb_id, &MoveKind::fb_id);
    Move move(block, kind);
    take_edge(block);
    block.Busy = false;
    block.Done = false;
    block.InVelocity = false;
    block.CommandAborted = false;
    move.run_states([&] { return run_move(move); });
    if (!block.AbortLatch)
        move.connected(block.Busy);
    move.finish();
}

} // namespace motion_library
