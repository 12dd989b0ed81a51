/*
 * Runs the movement blocks as one state machine that is called again and again. The inputs are
 * checked and converted into drive units, a parameter list is sent, its answer is awaited, and
 * then the movement is watched until it is done, aborted or in error. A table gives each block its
 * way of moving, so the steps branch on the kind and not on the block. Progress is kept in the
 * block's record, while the state and the commanded values of the axis are shared with other
 * blocks. For that reason the later steps check again whether the axis still obeys this block.
 */
#include "single_axis/moves/move_engine.h"

#include "frame/axis_rest.h"
#include "frame/block_frame.h"
#include "frame/parameter_list.h"
#include "frame/unit_conversion.h"
#include "single_axis/motor.h"
#include "single_axis/moves/move_list.h"
#include "single_axis/moves/move_target.h"
#include "single_axis/moves/movement_entries.h"
#include "single_axis/moves/own_halt.h"

#include "function_block_ids.h"
#include "parameter_ids.h"

#include <algorithm>
#include <cstring>
#include <iterator>

namespace motion_library
{

namespace
{

// These values are stored in the record between calls. The two target states are passed only by an
// absolute move on a periodic axis, and in_velocity only by a velocity move without trigger stop.
enum State : uint8_t
{
    sending = 1,
    waiting_for_list = 2,
    reading_target = 3,
    waiting_for_target = 4,
    moving = 5,
    in_velocity = 6,
};

// The columns are the id, the way of moving, whether a trigger stops the movement, and the
// coupling state that the axis must be in. A zero in the last column means that no coupling is
// required.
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

// A halt is refused in any state that is not in this list. Standstill is in it, so halting an axis
// at rest is no error.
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

// ---- state 0: inputs

bool may_start(const MoveKind& kind, uint16_t state)
{
    // Leaving a coupling makes sense only from that very coupling, so no other state is
    // considered.
    if (kind.coupling != 0)
        return state == kind.coupling;
    if (kind.way == Way::halt)
        return std::ranges::find(states_to_halt, state) != std::end(states_to_halt);
    // The high byte holds the main state, so this covers all the variants of homing: 0x0301 and
    // 0x0302 both give 3.
    const bool homing = state >> 8 == plcopen_state::homing;
    return state != state_none && state != state_disabled && !homing && state != state_error_stop &&
           state != state_stopping && state != state_velocity_control;
}

uint16_t check_trigger(BasisMoveBlock& block)
{
    const TriggerInput_typ& trigger = block.TriggerInput;
    if (!is_real(*block.AxisLatch))
        return error::axis_type_not_supported;
    if ((trigger.EventSource != trigger_source::trigger1 &&
         trigger.EventSource != trigger_source::trigger2) ||
        trigger.Edge > trigger_edge::falling)
        return error::trigger_input_invalid;
    // The trigger is latched only once it has proved valid, and the movement then works with the
    // latched copy.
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
        // The conversion has to come first, because the check of the direction reads the
        // DriveTarget that it fills in.
        if (!to_drive_position(position, block.Position, block.DriveTarget))
            return error::input_parameter_invalid;
        return check_direction(position, block.DriveTarget, block.Direction);
    case Way::by_distance:
        return to_drive_position(position, block.Distance, block.DriveDistance)
                   ? 0
                   : error::input_parameter_invalid;
    case Way::at_speed:
        // The sign of the movement comes from the direction alone, so a negative velocity is
        // refused. NaN fails this comparison, too.
        return block.Direction <= move_direction::current && block.Velocity >= 0
                   ? 0
                   : error::input_parameter_invalid;
    // A halt and the leaving of a coupling have neither target nor direction to check.
    default: return 0;
    }
}

/// Speeds and accelerations need no lower limit here, but they have to be numbers. An axis can always be halted.
bool take_speeds(const MoveKind& kind, BasisMoveBlock& block)
{
    const ModuloRecord& position = object_of(block.AxisLatch).modulo;
    // The check for finite numbers is made on the converted values, so an input that becomes
    // infinite in the conversion is refused as well.
    block.DriveVelocity = to_drive_speed(position, block.Velocity);
    block.DriveAcceleration = to_drive_speed(position, block.Acceleration);
    block.DriveDeceleration = to_drive_speed(position, block.Deceleration);
    return kind.way == Way::halt ||
           all_finite(block.DriveVelocity, block.DriveAcceleration, block.DriveDeceleration);
}

/// Returns 0 or an error.
uint16_t take_inputs(const MoveKind& kind, BasisMoveBlock& block)
{
    // The first error wins, and the later checks are then skipped.
    uint16_t error = kind.trigger_stop ? check_trigger(block) : 0;
    if (error == 0)
        error = check_way(kind, block);
    if (error == 0 && !take_speeds(kind, block))
        error = error::input_parameter_invalid;
    block.EffectiveDirection = block.Direction;
    return error;
}

Step begin(Move& move)
{
    // The state is tested before the inputs, so a movement that is not allowed reports that, even
    // if its inputs are wrong, too.
    if (!may_start(move.kind, move.object().axisState))
        return move.fail(error::movement_not_allowed);
    const uint16_t error = take_inputs(move.kind, move.block);
    return error == 0 ? move.go(sending) : move.fail(error);
}

// ---- state 1: the start

Step send(Move& move)
{
    // Torque control may run on an axis that is not homed, and has to be halted there, too.
    const uint32_t homed = move.kind.way == Way::halt ? 0 : check::homed;
    // While the axis is not ready the block stays in this state, and every condition below is
    // tested anew in the next call.
    if (!move.ready(check::ready | check::controller_on | homed))
        return Step::wait;
    McObj& object = move.object();
    const DRX40AXIS_typ& axis = move.axis();
    if (is_real(axis) && object.poweredByLibrary == 0)
        return move.fail(error::movement_not_allowed);
    if (object.axisState == state_error_stop)
        return move.fail(move.kind.error_stop_error());
    // The state was checked in begin, but calls may have passed since then. A coupling that has
    // ended meanwhile leaves nothing to uncouple, which counts as aborted and not as an error.
    if (move.stopped() || (move.kind.coupling != 0 && object.axisState != move.kind.coupling))
        return move.aborted();

    ParameterList list = move.list();
    if (!list)
        return Step::wait;
    // The values in the record were converted with the earlier units. If these have changed while
    // the block waited, the inputs have to be checked and converted again before the list is
    // built.
    if (has_new_units(object, move.trigger_mark())) {
        if (const uint16_t error = take_inputs(move.kind, move.block))
            return move.fail(error);
    }
    const MovementValues values = drive_values(move);
    if (!build_list(list, move, values))
        return move.fail(error::input_parameter_invalid);
    if (list.send(ListKind::movement, move.kind.fb_id) != Sent::accepted)
        return Step::wait; // the next call finds an axis that has been stopped
    // The axis is claimed only after the list has been accepted. A list that could not be sent
    // thus leaves the axis with its former owner.
    move.claim(list, move.kind.axis_state());
    return move.go(waiting_for_list, Step::wait);
}

// ---- states 2 to 4: the drive takes the movement up

/// What the drive does now.
void note_command(Move& move)
{
    McObj& object = move.object();
    const BasisMoveBlock& block = move.block;
    // Commanded values are shown in the units of the user: 5000 drive units at 100 per unit give
    // 50.
    const float velocity = block.DriveVelocity / static_cast<float>(object.modulo.units);
    const bool negative = block.EffectiveDirection == move_direction::negative;

    switch (move.kind.way) {
    case Way::to_position:
        // On a periodic axis the target is not known yet; wait_for_target sets it once the drive
        // has answered.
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
        // DriveVelocity carries no sign, so the direction supplies it here, while the shadows keep
        // the plain amount for each direction.
        object.plcopen.CommandedVelocity = negative ? -velocity : velocity;
        break;
    case Way::halt: object.plcopen.CommandedVelocity = 0; break;
    case Way::at_current_speed: object.plcopen.CommandedVelocity = velocity; break;
    }
}

/// A halt that the drive refuses because the axis stands is watched like any other. One that went on is being stopped.
Step list_failed(Move& move)
{
    if (move.kind.way != Way::halt)
        return move.fail(error::input_parameter_invalid);
    // A stop under way is not taken for an axis at rest, so the refusal is reported as an error of
    // the drive.
    if (move.axis().movement.subject == ncMOVE_STOP)
        return move.fail(error::drive_error);
    move.object().plcopen.CommandedVelocity = 0;
    if (AxisLock lock(&move.axis()); lock)
        move.confirm(lock, move.kind.axis_state());
    return move.go(moving, Step::wait);
}

Step wait_for_list(Move& move)
{
    // The commanded values are touched only after a confirmed start. Every other answer leaves
    // through its own branch, so a refused movement does not show up as commanded.
    switch (move.take_start_answer(move.kind.axis_state(), true)) {
    case StartAnswer::pending: return Step::wait;
    case StartAnswer::list_error: return list_failed(move);
    case StartAnswer::taken_over: return move.aborted();
    case StartAnswer::error_stop: return move.fail(error::drive_error);
    case StartAnswer::confirmed: break;
    }
    note_command(move);
    // On a periodic axis the drive chooses the period of the target.
    if (move.kind.way == Way::to_position && move.object().modulo.period != 0)
        return move.go(reading_target);
    // The branch above keeps the list, which is released in wait_for_target after the target has
    // been read.
    move.release_list();
    // The coupling that is left gets one call to see who has taken its slave.
    return move.go(moving, move.kind.way == Way::at_current_speed ? Step::wait : Step::next);
}

Step read_target(Move& move)
{
    BasisMoveBlock& block = move.block;
    AxisLock lock(block.AxisLatch);
    if (!lock)
        return Step::wait;
    McObj& object = move.object();
    // The answer goes into a buffer of the axis, not of the block, so the request is made under
    // the lock. If it is not accepted, the state stays and the next call tries again.
    const uint16_t result = request_parameter(block.AxisLatch, ncREAD, par_id(object, Slot::absolute_target),
                                              object.singleParValue, move.kind.fb_id);
    return result == action_status::accepted ? move.go(waiting_for_target, Step::wait) : Step::wait;
}

Step wait_for_target(Move& move)
{
    BasisMoveBlock& block = move.block;
    const nc_service_req& request = block.AxisLatch->service;
    if (request.answer == service_answer::pending)
        return Step::wait;

    McObj& object = move.object();
    const int32_t inside = split_position(block.DriveTarget, object.modulo.period).inside;
    int32_t base = block.PeriodBase; // as computed, should the drive not answer
    // An answer equal to the requested id means that the value has arrived. If the drive reports
    // 8100 and the part inside the period is 900, the base is 7200, which is two periods of 3600.
    if (request.answer == request.par_id) {
        int32_t target = 0;
        std::memcpy(&target, object.singleParValue, sizeof(target));
        base = target - inside;
    }
    set_commanded_target(object, base, inside);
    move.release_list();
    return move.go(moving);
}

// ---- states 5 and 6: the movement

bool velocity_reached(const Move& move)
{
    const float velocity = move.block.DriveVelocity;
    const bool negative = move.block.EffectiveDirection == move_direction::negative;
    // The status has a signed speed, so the amount from the record needs its sign before the two
    // are compared.
    return runs_at(move.axis().status.speed, negative ? -velocity : velocity);
}

/// The drive stands still: the axis is free again.
void end_movement(Move& move, const AxisLock& lock)
{
    McObj& object = move.object();
    const DRX40AXIS_typ& axis = move.axis();
    // A halt changes the state only if the axis is still in the one for movements by the drive.
    // The commanded position becomes the present one, since a halt has no target of its own.
    if (move.kind.way == Way::halt) {
        if (object.axisState == state_discrete_by_drive)
            enter_state(lock, object, state_at_rest(axis));
        object.plcopen.CommandedPosition = object.modulo.position;
        return;
    }
    // Only states of a finished movement turn into standstill; any other state is left as it is.
    switch (object.axisState) {
    case state_discrete_motion:
    case state_discrete_update_error:
    case state_continuous_motion:
    case state_event_move: enter_state(lock, object, state_standstill); break;
    default: break;
    }
    object.plcopen.CommandedVelocity = 0;
}

bool has_arrived(const Move& move)
{
    switch (move.kind.way) {
    // Uncoupling does not stop the axis, so there is nothing to wait for.
    case Way::at_current_speed: return true;
    case Way::halt: return move.axis().movement.subject == movement::none;
    default: return has_reached_target(move.object());
    }
}

Step watch_movement(Move& move)
{
    BasisMoveBlock& block = move.block;
    McObj& object = move.object();
    AxisLock lock(block.AxisLatch);
    if (!lock)
        return Step::wait;
    // Ownership is tested before the error state, so a block that has lost the axis reports an
    // abort, even if the axis has since gone into an error.
    if (!move.commands())
        return move.aborted();
    if (object.axisState == state_error_stop) {
        move.release(lock);
        return move.fail(move.kind.error_stop_error());
    }

    // Once the speed has been reached it is not compared again. InVelocity then follows Execute,
    // and the block stays here until it loses the axis or an error stops it.
    if (block.State == in_velocity) {
        block.InVelocity = block.Execute;
        return Step::wait;
    }
    // With a trigger stop a velocity move skips this part and ends below like a positioning move,
    // when its target is reached.
    if (move.kind.way == Way::at_speed && !move.kind.trigger_stop) {
        block.InVelocity = velocity_reached(move);
        return block.InVelocity ? move.go(in_velocity, Step::wait) : Step::wait;
    }
    if (!has_arrived(move))
        return Step::wait;
    // After uncoupling the axis runs on, so its state and commanded velocity must not be reset.
    if (move.kind.way != Way::at_current_speed)
        end_movement(move, lock);
    // The command is given up last, still under the lock, so no other block can take the axis
    // while its state is being changed.
    release_command(object, move.kind.fb_id, block.Token);
    return move.go(done_state);
}

Step run_move(Move& move)
{
    switch (move.block.State) {
    case idle_state: return begin(move);
    case sending: return send(move);
    case waiting_for_list: return wait_for_list(move);
    case reading_target: return read_target(move);
    case waiting_for_target: return wait_for_target(move);
    // Both moving and in_velocity come here; watch_movement tells them apart by itself.
    default: return watch_movement(move);
    }
}

} // namespace

void BasisMove(BasisMoveBlock& block, uint16_t fb_id)
{
    // The result is used without a test for the end of the table, so every id passed in must have
    // a row in move_kinds.
    const MoveKind& kind = *std::ranges::find(move_kinds, fb_id, &MoveKind::fb_id);
    // This object is made anew in each call, so whatever has to last until the next one belongs in
    // the record or in the axis object.
    Move move(block, kind);
    move.run([&] { return run_move(move); });
}

} // namespace motion_library
