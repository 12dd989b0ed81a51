/*
 * Runs the absolute, additive, velocity, halt, trigger-stop and coupling-leaving blocks through
 * one state machine, with a table row describing how each kind differs. A call of BasisMove
 * resumes at the block's stored state: inputs are checked and converted, a parameter list is built
 * and sent, the drive's answer is awaited, and then the movement is watched until it ends or the
 * axis is lost. Blocks share the axis object, where cmdFbId and cmdCounter name the command in
 * force, so a block finds out by comparison that another has replaced it. The list is locked under
 * the block's key while it is built and sent, and release_list must follow on the ways out.
 */
#include "frame/moves/move_engine.h"

#include "frame/block_frame.h"
#include "frame/moves/move_target.h"
#include "frame/parameter_list.h"
#include "frame/unit_conversion.h"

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

// Kept in the block between calls. run_move treats a value outside this list as the error state.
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

// Decides which inputs are checked, which start parameter is sent and what counts as the end of
// the movement.
enum class Way : uint8_t
{
    to_position,
    by_distance,
    at_speed,
    halt,
    at_current_speed ///< leaves a coupling
};

struct MoveKind
{
    uint16_t fb_id;
    Way way;
    // Adds the trigger parameter to the list and makes start_mode return 1 or 2 instead of 0.
    bool trigger_stop;
    // 0 means that no coupling is required. Otherwise this is the one state from which the block
    // may start.
    uint16_t coupling; ///< axis state that the block ends

    bool has_target() const { return way == Way::to_position || way == Way::by_distance; }
    /// Axis state while the movement runs.
    uint16_t axis_state() const
    {
        // Halt has no target, so without this earlier test it would be given the continuous motion
        // state.
        if (way == Way::halt)
            return state_discrete_by_drive;
        return has_target() ? state_discrete_motion : state_continuous_motion;
    }
    uint16_t error_stop_error() const
    {
        return has_target() || way == Way::halt ? error::discrete_movement_not_possible
                                                : error::continuous_movement_not_possible;
    }
};

// BasisMove uses the row it finds without testing for a miss, so an id handed to it needs an entry
// here.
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

// Disabled, homing, stopping and error stop are absent, so a halt is refused in those states with
// movement_not_allowed.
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

// Built anew for each call of BasisMove and holding references only, so whatever has to last until
// the next call belongs in the block or the axis object.
struct Move : BlockCall<BasisMoveBlock>
{
    Move(BasisMoveBlock& block, const MoveKind& kind) : BlockCall(block, kind.fb_id), block(block), kind(kind)
    {}

    /// The drive carries out this block's command.
    bool commands_axis() const
    {
        // The id alone would also match a second block of the same kind. The token, drawn from the
        // object's moveCounter in send, tells the two apart.
        return object().cmdFbId == kind.fb_id && object().cmdCounter == block.Token;
    }

    /// Another block has taken the axis.
    Step aborted()
    {
        block.Busy = false;
        // Blocks that leave a coupling report the loss of the axis as an error instead of through
        // CommandAborted.
        if (kind.way == Way::at_current_speed)
            return fail(error::aborted_by_other_block);
        block.CommandAborted = true;
        // The latch lets hold_outputs repeat CommandAborted while Execute stays set, and makes
        // BasisMove skip the connected call.
        block.AbortLatch = true;
        report(MC_TRC_FB_INFO, object().cmdFbId);
        return go(finished, Step::wait);
    }

    /// The new command of a block that still moves the axis is wrong: the begin hook settles the axis state.
    Step fail_before_start(uint16_t error)
    {
        // Marked only if this block's earlier command is still in force. Otherwise the running
        // movement belongs to another block and must not be touched by this error.
        if (commands_axis())
            object().commandFailed = 1;
        return fail(error);
    }

    BasisMoveBlock& block;
    const MoveKind& kind;
};

// ---- state 0: inputs

bool may_start(const MoveKind& kind, uint16_t state)
{
    // The state has to match exactly: a cam block cannot start from a gear coupling, nor the other
    // way round.
    if (kind.coupling != 0)
        return state == kind.coupling;
    if (kind.way == Way::halt)
        return std::ranges::find(states_to_halt, state) != std::end(states_to_halt);
    // Compares the upper byte only, so each homing sub-state is ruled out whatever its lower byte
    // holds.
    const bool homing = state >> 8 == plcopen_state::homing;
    return state != state_none && state != state_disabled && !homing && state != state_error_stop &&
           state != state_stopping && state != state_velocity_control;
}

// Returns 0 or an error number. On the way it latches the trigger inputs and converts the trigger
// distance for add_trigger.
uint16_t check_trigger(BasisMoveBlock& block)
{
    constexpr uint8_t trigger1 = 20;
    constexpr uint8_t trigger2 = 22;
    const TriggerInput_typ& trigger = block.TriggerInput;
    if (!is_real(*block.AxisLatch))
        return error::axis_type_not_supported;
    // Source and edge are later added to form one event number, so an edge of 2 on source 20 would
    // pass for source 22.
    if ((trigger.EventSource != trigger1 && trigger.EventSource != trigger2) || trigger.Edge > 1)
        return error::trigger_input_invalid;
    // The list may be built in a later call, so add_trigger and start_mode read these copies and
    // not inputs that may have changed since.
    block.TriggerInputLatch = trigger;
    block.TriggerModeLatch = block.TriggerMode;
    const ModuloRecord& position = object_of(block.AxisLatch).modulo;
    return to_drive_position(position, block.TriggerDistance, block.DriveTriggerDistance)
               ? 0
               : error::input_parameter_invalid;
}

// Returns 0 or an error number, and leaves the converted target or distance in the block for the
// list to use.
uint16_t check_way(const MoveKind& kind, BasisMoveBlock& block)
{
    const ModuloRecord& position = object_of(block.AxisLatch).modulo;
    switch (kind.way) {
    case Way::to_position:
        if (!to_drive_position(position, block.Position, block.DriveTarget))
            return error::input_parameter_invalid;
        // Has to follow the conversion above, because the direction is checked together with
        // DriveTarget.
        return check_direction(position, block.DriveTarget, block.Direction);
    case Way::by_distance:
        return to_drive_position(position, block.Distance, block.DriveDistance)
                   ? 0
                   : error::input_parameter_invalid;
    case Way::at_speed:
        // The direction input carries the sign, so a negative speed is refused. NaN fails the
        // comparison as well.
        return block.Direction <= move_direction::current && block.Velocity >= 0
                   ? 0
                   : error::input_parameter_invalid;
    // A halt and the leaving of a coupling have no target or speed input to check.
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
    // RestartRequest holds a rising edge, so a start is still carried out if Execute has dropped
    // again in the meantime.
    if (!block.Execute && !block.RestartRequest)
        return Step::wait;
    // Latched along with clearing the request; otherwise take_edge would see the same high Execute
    // as a new edge in the next call.
    block.ExecuteLatch = block.Execute;
    block.RestartRequest = false;
    if (!move.take_axis())
        return Step::wait;
    block.Busy = true;

    if (!may_start(move.kind, move.object().axisState))
        return move.fail_before_start(error::movement_not_allowed);
    // Later checks run only while error is 0, so the first one that fails decides the number
    // reported.
    uint16_t error = move.kind.trigger_stop ? check_trigger(block) : 0;
    if (error == 0)
        error = check_way(move.kind, block);
    if (error == 0 && !are_numbers(move.kind, block))
        error = error::input_parameter_invalid;
    if (error != 0)
        return move.fail_before_start(error);
    // Provisional for movements at speed: add_speed_start replaces it with positive or negative,
    // once the actual direction is known.
    block.EffectiveDirection = block.Direction;
    return move.go(sending);
}

// ---- state 1: the list that starts the movement

MovementValues drive_values(Move& move)
{
    BasisMoveBlock& block = move.block;
    const ModuloRecord& position = move.object().modulo;
    const DRX40AXIS_typ& axis = move.axis();

    // These blocks take their values from the axis limits, so the block's speed inputs are not
    // converted.
    if (move.kind.way == Way::at_current_speed)
        return limits_of(axis, move.object().plcopen.stopConfigMode);
    block.DriveVelocity = to_drive_speed(position, block.Velocity);
    block.DriveAcceleration = to_drive_speed(position, block.Acceleration);
    block.DriveDeceleration = to_drive_speed(position, block.Deceleration);
    if (move.kind.way == Way::halt)
        CopyDecelLimit(&axis, block.DriveDeceleration);

    // One set of inputs serves both directions of travel, hence each value appears twice.
    MovementValues values = {block.DriveVelocity,     block.DriveVelocity,     block.DriveAcceleration,
                             block.DriveDeceleration, block.DriveAcceleration, block.DriveDeceleration};
    // Works on the list values alone. DriveVelocity in the block keeps the converted input, which
    // add_speed_start sends and velocity_reached compares against.
    if (move.kind.way != Way::halt)
        replace_small_values(axis, values, move.kind.has_target());
    return values;
}

/// Both of the last speed and the actual one: an axis that has just turned round keeps its old direction.
bool moves_negative(const Move& move)
{
    // Standstill or disagreeing signs count as positive: a last speed of 50 with an actual speed
    // of -20 gives false.
    if (move.block.Direction == move_direction::current)
        return move.object().lastSpeed < 0 && move.axis().status.speed < 0;
    return move.block.Direction == move_direction::negative;
}

void add_speeds(ParameterList& list, Move& move, const MovementValues& values)
{
    McObj& object = move.object();
    MovementShadows& shadow = object.shadow;
    const auto set_pos = [&](float speed) {
        list.set_changed(par_id(object, Slot::speed_pos), speed, shadow.shadowSpeedPos);
    };
    const auto set_neg = [&](float speed) {
        list.set_changed(par_id(object, Slot::speed_neg), speed, shadow.shadowSpeedNeg);
    };
    const float limit_pos = object.speedLimitPos;
    const float limit_neg = object.speedLimitNeg;

    // A target can lie on either side, so both speeds are entered. A limit of 0 bars its direction
    // by sending speed 0.
    if (move.kind.has_target()) {
        set_pos(limit_pos == 0 ? 0 : values.speedPos);
        set_neg(limit_neg == 0 ? 0 : values.speedNeg);
    } else if (move.kind.trigger_stop) {
        // The speed in the travel direction goes out with the start parameter, so just the
        // opposite direction is set here. With a wanted speed of 300 and a limit of 200, it gets
        // 200.
        if (moves_negative(move))
            set_pos(std::min(values.speedPos, limit_pos));
        else
            set_neg(std::min(values.speedNeg, limit_neg));
    } else if (moves_negative(move)) {
        // A plain velocity movement touches the opposite direction only to bar or lower it. With a
        // limit of 300, a shadow of 500 is lowered to 300, while a shadow of 200 is left alone.
        if (limit_pos == 0 || limit_pos < shadow.shadowSpeedPos)
            set_pos(limit_pos);
    } else if (limit_neg == 0 || limit_neg < shadow.shadowSpeedNeg) {
        set_neg(limit_neg);
    }
}

void add_accelerations(ParameterList& list, McObj& object, const MovementValues& values)
{
    MovementShadows& shadow = object.shadow;
    list.set_changed(par_id(object, Slot::accel_pos), values.accelPos, shadow.shadowAccelPos);
    list.set_changed(par_id(object, Slot::decel_pos), values.decelPos, shadow.shadowDecelPos);
    list.set_changed(par_id(object, Slot::accel_neg), values.accelNeg, shadow.shadowAccelNeg);
    list.set_changed(par_id(object, Slot::decel_neg), values.decelNeg, shadow.shadowDecelNeg);
}

/// A coupling may run faster than the axis may on its own.
void add_lower_limits(ParameterList& list, Move& move, const MovementValues& limits)
{
    McObj& object = move.object();
    MovementShadows& shadow = object.shadow;
    // Never raises a value: a limit of 100 against a last sent 80 adds nothing. Axes that are not
    // real get no entries at all.
    const auto lower = [&](Slot slot, float limit, float& last_sent) {
        if (is_real(move.axis()) && limit < last_sent)
            list.set_changed(par_id(object, slot), limit, last_sent);
    };
    // A speed limit of 0 stands for a barred direction and overrides the value from limits.
    lower(Slot::speed_pos, object.speedLimitPos == 0 ? 0 : limits.speedPos, shadow.shadowSpeedPos);
    lower(Slot::speed_neg, object.speedLimitNeg == 0 ? 0 : limits.speedNeg, shadow.shadowSpeedNeg);
    lower(Slot::accel_pos, limits.accelPos, shadow.shadowAccelPos);
    lower(Slot::accel_neg, limits.accelNeg, shadow.shadowAccelNeg);
    lower(Slot::decel_pos, limits.decelPos, shadow.shadowDecelPos);
    lower(Slot::decel_neg, limits.decelNeg, shadow.shadowDecelNeg);
}

/// Value and mode of a start parameter, as the drive takes them.
struct __attribute__((packed)) StartValue
{
    int32_t value;
    uint8_t mode;
};
// Without packing, alignment of the int32_t would pad the struct to 8 bytes, and its size is
// handed on with the value.
static_assert(sizeof(StartValue) == 5);

// Puts the bit pattern of the float in the integer field, not its rounded value: 1.0F becomes
// 0x3F800000. A plain cast would give 1.
StartValue speed_value(float speed, uint8_t mode)
{
    StartValue start = {.value = 0, .mode = mode};
    int32_t bits = 0;
    std::memcpy(&bits, &speed, sizeof(speed));
    start.value = bits;
    return start;
}

void add_trigger(ParameterList& list, Move& move)
{
    const BasisMoveBlock& block = move.block;
    // check_trigger has limited the parts, so the sum lies between 20 and 23. Source 22 with edge
    // 1 gives 23.
    const auto event =
        static_cast<uint8_t>(block.TriggerInputLatch.EventSource + block.TriggerInputLatch.Edge);
    const StartValue value = {.value = block.DriveTriggerDistance, .mode = event};
    enterNewParamValueToParList(&move.axis(), list.count_ref(), &value,
                                move.object().startShadow.stopAfterTrigger, sizeof(value),
                                parid::stop_after_trigger);
}

/// What the drive does with a target or speed when the trigger comes.
uint8_t start_mode(const Move& move)
{
    if (!move.kind.trigger_stop)
        return 0;
    // Mode 2 needs both a target and TriggerModeLatch. Trigger-stop movements at speed therefore
    // use 1, whatever the latch says.
    return move.kind.has_target() && move.block.TriggerModeLatch ? 2 : 1;
}

void add_position_start(ParameterList& list, Move& move)
{
    McObj& object = move.object();
    BasisMoveBlock& block = move.block;
    const ModuloRecord& position = object.modulo;
    const uint8_t direction = block.EffectiveDirection;
    const uint8_t mode = start_mode(move);

    // Here the drive gets the target within the period and the direction as separate parameters,
    // and picks the period itself.
    if (position.period != 0 && direction < automat_directions) {
        list.set_changed(par_id(object, Slot::period_direction), direction,
                         object.startShadow.periodDirection);
        list.set(par_id(object, Slot::start_in_period), StartValue{block.DriveTarget, mode});
        // Provisional: the base of the present position, used if the drive later fails to report
        // its absolute target.
        block.PeriodBase = position_of(position).base;
        return;
    }
    // On this path the period is chosen here, and the sum below is the absolute target: base 3000
    // and DriveTarget 250 send 3250. Axes without a period use base 0.
    block.PeriodBase = position.period != 0 ? period_base_of_target(position, object.plcopen.targetTolerance,
                                                                    block.DriveTarget, direction)
                                            : 0;
    // The automat's start exists on real axes only; the target is the same.
    const uint16_t automat = par_id(object, Slot::start_automat_absolute);
    // An id of 0 means the axis has no such parameter, and the ordinary absolute start is used
    // instead.
    const bool with_automat = direction >= automat_directions && automat != 0;
    list.set(with_automat ? automat : par_id(object, Slot::start_absolute),
             StartValue{block.PeriodBase + block.DriveTarget, mode});
}

/// False: the target has no position in the drive.
bool add_distance_start(ParameterList& list, Move& move)
{
    const McObj& object = move.object();
    BasisMoveBlock& block = move.block;
    // During a discrete movement the distance counts from the commanded target, not from where the
    // axis is. With target 1000, axis at 400 and distance 500, the new target is 1500 and not 900.
    const bool behind_target =
        object.axisState == state_discrete_motion || object.axisState == state_discrete_update_error;
    const PeriodicPosition from = behind_target
                                      ? PeriodicPosition{object.commandedOffset, object.commandedPos}
                                      : position_of(object.modulo);
    // Summed in 64 bits so that an overflow shows. 2147483000 plus 1000 does not survive the cast
    // to 32 bits, and the movement is refused.
    const int64_t target = int64_t{from.base} + from.inside + block.DriveDistance;
    if (target != static_cast<int32_t>(target))
        return false;

    // The split target is kept in the block until note_command, because the commanded position may
    // change only once the drive has accepted the list.
    const PeriodicPosition split = split_target(from, block.DriveDistance, object.modulo.period);
    block.PeriodBase = split.base;
    block.TargetInside = split.inside;
    list.set(par_id(object, Slot::start_absolute),
             StartValue{static_cast<int32_t>(target), start_mode(move)});
    return true;
}

void add_speed_start(ParameterList& list, Move& move)
{
    BasisMoveBlock& block = move.block;
    // Settles the direction once, at the start. note_command and velocity_reached take the sign
    // from it later, when the actual speed may already have changed.
    block.EffectiveDirection = moves_negative(move) ? move_direction::negative : move_direction::positive;
    const Slot slot =
        block.EffectiveDirection == move_direction::negative ? Slot::start_negative : Slot::start_positive;
    // The sign lies in the choice of start parameter; the speed itself is sent without one.
    list.set(par_id(move.object(), slot), speed_value(block.DriveVelocity, start_mode(move)));
}

/// False: the movement is not possible.
bool build_list(ParameterList& list, Move& move, const MovementValues& values)
{
    McObj& object = move.object();
    // Comes ahead of the early returns below, so that a halt out of torque control includes it
    // too.
    if (object.axisState == state_torque_control)
        leave_torque_control(list, move.axis(), move.block.DriveDeceleration);

    if (move.kind.way == Way::halt) {
        list.set(par_id(object, Slot::halt), move.block.DriveDeceleration);
        return true;
    }
    if (move.kind.way == Way::at_current_speed) {
        add_lower_limits(list, move, values);
        list.set(par_id(object, Slot::start_current_speed), uint32_t{0});
        return true;
    }
    // Speeds, accelerations and trigger are entered before the start parameter, which closes the
    // list. Keep that order, since the start relies on them.
    add_speeds(list, move, values);
    add_accelerations(list, object, values);
    if (move.kind.trigger_stop)
        add_trigger(list, move);
    switch (move.kind.way) {
    case Way::to_position: add_position_start(list, move); return true;
    case Way::by_distance: return add_distance_start(list, move);
    default: add_speed_start(list, move); return true;
    }
}

Step send(Move& move)
{
    BasisMoveBlock& block = move.block;
    // Nothing has been sent yet, so a new edge goes back to idle and the new inputs are checked
    // from the beginning.
    if (block.RestartRequest)
        return move.go(idle);
    block.Busy = true;
    if (!move.ready(check::ready_to_move)) {
        // ready also returns false when the block merely has to wait. ErrorNumber tells a real
        // error from that, and only an error may mark the running command as failed.
        if (block.ErrorNumber != 0 && move.commands_axis())
            move.object().commandFailed = 1;
        return Step::wait;
    }
    McObj& object = move.object();
    const DRX40AXIS_typ& axis = move.axis();
    // Axes that are not real are exempt from the power check.
    if (is_real(axis) && object.poweredByLibrary == 0)
        return move.fail_before_start(error::movement_not_allowed);
    if (object.axisState == state_error_stop)
        return move.fail_before_start(move.kind.error_stop_error());
    // begin accepted the state, but calls may have passed since then. A state that has changed to
    // one of these counts as an abort, not as a wrong input.
    if (object.axisState == state_disabled || object.axisState == state_homing ||
        object.axisState == state_stopping ||
        (move.kind.coupling != 0 && object.axisState != move.kind.coupling))
        return move.aborted();

    const MovementValues values = drive_values(move);
    ParameterList list(block.AxisLatch, block.ListLockKey);
    // The state stays at sending, so the next call repeats the checks and tries for the list
    // again.
    if (!list)
        return Step::wait;
    if (!build_list(list, move, values))
        return move.fail_before_start(error::input_parameter_invalid);
    // A list that is not accepted is built anew in the next call. The token and the request fields
    // below stay untouched until one is accepted.
    if (list.send(ListKind::movement, move.kind.fb_id) != action_status::accepted)
        return Step::wait;

    // Just a request at this point: axisState itself changes in take_command, after the drive has
    // accepted the list.
    object.axisStateRequest = move.kind.axis_state();
    object.moveFbId = move.kind.fb_id;
    // Must be saved before Token is overwritten. list_refused compares it with cmdCounter to see
    // whether this block's earlier movement is still the one in force.
    block.PreviousToken = block.Token;
    block.Token = ++object.moveCounter;
    return move.go(waiting_for_list, Step::wait);
}

// ---- states 2 to 4: the drive takes the movement up

void release_list(Move& move) { unlockMcObjParArray(move.block.AxisLatch, move.block.ListLockKey); }

void set_commanded_target(McObj& object, int32_t base, int32_t inside)
{
    // Period base and position within the period are stored apart, and the user's value covers
    // only the latter: inside 2500 with 1000 units gives 2.5.
    object.commandedOffset = base;
    object.commandedPos = inside;
    object.plcopen.CommandedPosition = static_cast<float>(inside) / static_cast<float>(object.modulo.units);
}

/// What the drive does now.
void note_command(Move& move)
{
    McObj& object = move.object();
    const BasisMoveBlock& block = move.block;
    const float velocity = block.DriveVelocity / static_cast<float>(object.modulo.units);
    const bool negative = block.EffectiveDirection == move_direction::negative;

    switch (move.kind.way) {
    case Way::to_position:
        // On a periodic axis the target is entered by wait_for_target, after the drive has been
        // asked which period it chose.
        if (object.modulo.period == 0)
            set_commanded_target(object, block.PeriodBase, block.DriveTarget);
        object.plcopen.CommandedVelocity = velocity;
        break;
    case Way::by_distance:
        set_commanded_target(object, block.PeriodBase, block.TargetInside);
        object.plcopen.CommandedVelocity = velocity;
        break;
    // The start parameter has changed the speed for this direction in the drive, so the shadow
    // must follow, or later comparisons in add_speeds would use an outdated value.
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
    // From here on commands_axis holds for this block and fails for the one that moved the axis
    // before, which then reports an abort at its next check.
    object.axisState = move.kind.axis_state();
    object.cmdFbId = move.kind.fb_id;
    object.cmdCounter = move.block.Token;
}

Step list_refused(Move& move, ListAnswer answer)
{
    McObj& object = move.object();
    release_list(move);
    if (answer == ListAnswer::refused)
        return move.aborted();
    // A halt does not end with an error here. It goes on to watch for standstill, and leaves a
    // stopping or error stop state as it is.
    if (move.kind.way == Way::halt) {
        object.plcopen.CommandedVelocity = 0;
        if (object.axisState != state_stopping && object.axisState != state_error_stop)
            take_command(move);
        return move.go(moving, Step::wait);
    }
    // With old token 7 and new token 8, a cmdCounter of 7 means this block's earlier movement is
    // still in force and has now lost its valid command.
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
    // Without the lock the answer is not looked at and counts as pending, so the next call asks
    // again.
    const ListAnswer answer = lock ? list_answer(block.AxisLatch) : ListAnswer::pending;
    if (answer == ListAnswer::pending)
        return Step::wait;
    if (answer != ListAnswer::done)
        return list_refused(move, answer);

    McObj& object = move.object();
    // On a periodic axis the drive chooses the period of the target.
    const bool read_target = move.kind.way == Way::to_position && object.modulo.period != 0;
    // If the target has to be read back, the list stays locked through the next two states, and
    // wait_for_target releases it.
    if (!read_target)
        release_list(move);
    note_command(move);
    if (object.axisState == state_error_stop)
        return move.fail(error::drive_error);
    // On a stopping axis the command is not taken over. The token then differs from cmdCounter,
    // and watch_movement ends the block as aborted.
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
        // Released before going back, because send will want to lock a list again under the same
        // key.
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
    // A request that is not accepted leaves the state unchanged and is repeated in the next call.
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
    // An answer equal to the requested parameter id means success. Another answer that is no
    // longer pending means the read failed, and the computed base stays.
    if (request.answer == request.par_id) {
        int32_t target = 0;
        std::memcpy(&target, object.singleParValue, sizeof(target));
        // A reported target of 7250 with 250 inside the period gives base 7000.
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
    // Up to a speed of about 1.05 million the fixed 0.5 decides, so 1000 accepts 999.5 to 1000.5.
    // Above that the band grows with the speed: 2000000 allows about 0.95.
    const float band = std::max(0.5F, velocity * 4.76e-7F);
    const bool negative = move.block.EffectiveDirection == move_direction::negative;
    // DriveVelocity has no sign, so the actual speed is flipped for negative travel before the
    // comparison.
    const float actual = negative ? -move.axis().status.speed : move.axis().status.speed;
    return actual >= velocity - band && actual <= velocity + band;
}

Step movement_done(Move& move)
{
    move.block.Busy = false;
    move.block.Done = true;
    move.block.DoneLatch = true;
    // Withdraws the block's claim, so commands_axis no longer holds for it.
    move.object().cmdFbId = 0;
    return move.go(finished, Step::wait);
}

/// The drive stands still: the axis is free again.
void end_movement(Move& move)
{
    McObj& object = move.object();
    const DRX40AXIS_typ& axis = move.axis();
    if (move.kind.way == Way::halt) {
        // Changes the state only if it is still the one a halt sets. A real axis whose controller
        // is off ends up disabled, others in standstill.
        if (object.axisState == state_discrete_by_drive)
            object.axisState = is_real(axis) && axis.controller.on == 0 ? state_disabled : state_standstill;
        object.plcopen.CommandedPosition = object.modulo.position;
        return;
    }
    // States not listed here, such as stopping, belong to something else and must outlast the end
    // of this movement.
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
    // Ownership is tested before the error stop: a block that has already lost the axis reports
    // the abort and leaves cmdFbId to its new owner.
    if (!move.commands_axis()) {
        step = move.aborted();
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
    block.Busy = true;
    if (!move.ready(check::axis_unchanged))
        return Step::wait;
    AxisLock lock(block.AxisLatch);
    Step step = Step::wait;
    // Without the lock, step is still wait. Otherwise lost_axis has filled in the result to
    // return.
    if (!lock || lost_axis(move, step))
        return step;

    const DRX40AXIS_typ& axis = move.axis();
    const bool standing = axis.movement.subject == movement::none;
    switch (move.kind.way) {
    // Done as soon as the drive has accepted the command. end_movement is skipped because the axis
    // goes on moving and must stay in continuous motion.
    case Way::at_current_speed: return movement_done(move);
    case Way::halt:
        // A halt needs standstill alone, since it has no target for the drive to report as
        // reached.
        if (!standing)
            return Step::wait;
        break;
    case Way::at_speed:
        // Without a trigger the block reports its speed and keeps watching. With one the movement
        // ends at a stop, so it falls through to the test for standstill and target reached.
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
    // Dropping Execute clears the output but not the command: the block stays busy in this state
    // until it loses the axis, meets an error or is started again.
    block.InVelocity = block.Execute;
    return Step::wait;
}

Step hold_outputs(Move& move)
{
    BasisMoveBlock& block = move.block;
    // Done and CommandAborted were cleared at the start of the call and are restored from their
    // latches while Execute stays set. If Execute was already low, they show for one call only.
    if (block.Execute && !block.RestartRequest) {
        block.Done = block.DoneLatch;
        block.CommandAborted = block.AbortLatch;
        return Step::wait;
    }
    block.DoneLatch = false;
    block.AbortLatch = false;
    move.clear_error();
    // A waiting restart goes on within the same call; otherwise idle is first run in the next one.
    return move.go(idle, block.RestartRequest ? Step::next : Step::wait);
}

Step end_with_error(Move& move)
{
    // An error can occur before an axis has been latched, and then there is no list to release.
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
    // Compares with the latch to find a rising edge, so Execute held high over many calls asks for
    // one start only.
    if (block.Execute && !block.ExecuteLatch) {
        block.ExecuteLatch = true;
        block.RestartRequest = true;
    }
    if (!block.Execute)
        block.ExecuteLatch = false;
    // Only these two states are left at once. send, read_target and hold_outputs handle the
    // request themselves, and during the two waits for an answer it stays set until moving is
    // reached.
    if (block.RestartRequest && (block.State == moving || block.State == in_velocity))
        block.State = idle;
}

} // namespace

void BasisMove(BasisMoveBlock& block, uint16_t fb_id)
{
    const MoveKind& kind = *std::ranges::find(move_kinds, fb_id, &MoveKind::fb_id);
    Move move(block, kind);
    // Has to run before the states, so that a new edge during a movement leads to begin in this
    // same call.
    take_edge(block);
    // Outputs are rebuilt in every call: the state functions set again whatever still applies, so
    // one that is not set again drops.
    block.Busy = false;
    block.Done = false;
    block.InVelocity = false;
    block.CommandAborted = false;
    move.run_states([&] { return run_move(move); });
    // Skipped after an abort, as the axis then belongs to another block.
    if (!block.AbortLatch)
        move.connected(block.Busy);
    move.finish();
}

} // namespace motion_library
