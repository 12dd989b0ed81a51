/*
 * Works out the values of a movement and builds the parameter list that starts it in the drive.
 * `drive_values` has to run before `build_list`: for a halt it also limits the deceleration in the
 * block, and `build_list` reads it from there. A movement to a target or at a speed gets its
 * speeds, accelerations and trigger first and its start command last; a halt and the leaving of a
 * coupling take shorter paths. The start functions also write back into the block what they
 * resolve, such as the period of the target or the direction. Shadows in the axis object hold the
 * values last sent.
 */
#include "single_axis/moves/move_list.h"

#include "frame/unit_conversion.h"
#include "single_axis/moves/move_target.h"
#include "single_axis/moves/movement_entries.h"

#include "parameter_ids.h"

#include <algorithm>

namespace motion_library
{

namespace
{

bool moves_negative(const Move& move)
{
    return direction_of_speed(move.axis(), move.block.EffectiveDirection) == move_direction::negative;
}

// A start command with a target carries no speed, so both speeds go into the list. A start at a
// speed carries its own, so here only the opposite direction is dealt with.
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

    if (move.kind.has_target()) {
        add_speeds_to_target(list, object, values);
    } else if (move.kind.trigger_stop) {
        // The start command brings the speed for the way the axis runs; the other direction gets
        // its speed here, cut to the axis limit. A speed of 500 with a limit of 300 sends 300, and
        // a limit of 0 sends 0.
        if (moves_negative(move))
            set_pos(std::min(values.speedPos, limit_pos));
        else
            set_neg(std::min(values.speedNeg, limit_neg));
    } else {
        limit_unused_speed(list, object, moves_negative(move));
    }
}

/// A coupling may run faster than the axis may on its own.
void add_lower_limits(ParameterList& list, Move& move, const MovementValues& limits)
{
    McObj& object = move.object();
    MovementShadows& shadow = object.shadow;
    // Works only downwards: a value that is known to be at or below the limit stays as it is. With
    // a limit of 100, a last value of 80 is kept and one of 150 is replaced by 100.
    const auto lower = [&](Slot slot, float limit, float& last_sent) {
        if (is_real(move.axis()) && may_exceed(last_sent, limit))
            list.set_changed(par_id(object, slot), limit, last_sent);
    };
    // A speed limit of 0 bars the direction, so it goes before the value from `limits`.
    lower(Slot::speed_pos, object.speedLimitPos == 0 ? 0 : limits.speedPos, shadow.shadowSpeedPos);
    lower(Slot::speed_neg, object.speedLimitNeg == 0 ? 0 : limits.speedNeg, shadow.shadowSpeedNeg);
    lower(Slot::accel_pos, limits.accelPos, shadow.shadowAccelPos);
    lower(Slot::accel_neg, limits.accelNeg, shadow.shadowAccelNeg);
    lower(Slot::decel_pos, limits.decelPos, shadow.shadowDecelPos);
    lower(Slot::decel_neg, limits.decelNeg, shadow.shadowDecelNeg);
}

void add_trigger(ParameterList& list, Move& move)
{
    const BasisMoveBlock& block = move.block;
    const auto event =
        static_cast<uint8_t>(block.TriggerInputLatch.EventSource + block.TriggerInputLatch.Edge);
    const StartValue value = {.value = block.DriveTriggerDistance, .mode = event};
    list.set_changed(parid::stop_after_trigger, value, move.object().startShadow.stopAfterTrigger);
}

/// What the drive does with a target or speed when the trigger comes.
enum StartMode : uint8_t
{
    without_trigger = 0,
    trigger_only_shortens = 1,
    trigger_always_counts = 2
};

StartMode start_mode(const Move& move)
{
    // `TriggerMode` counts only for a trigger stop with a target. A movement at a speed always
    // gets `trigger_only_shortens`, whatever the block has latched.
    if (!move.kind.trigger_stop)
        return without_trigger;
    return move.kind.has_target() && move.block.TriggerModeLatch ? trigger_always_counts
                                                                 : trigger_only_shortens;
}

/// False: the target has no position in the drive.
bool add_position_start(ParameterList& list, Move& move)
{
    McObj& object = move.object();
    BasisMoveBlock& block = move.block;
    const ModuloRecord& position = object.modulo;
    const uint8_t direction = block.EffectiveDirection;
    const uint8_t mode = start_mode(move);

    // Here the drive itself finds the way round the period: it gets the direction and the target's
    // place in the period. The block notes the period in which the axis is now, not the one in
    // which it will arrive.
    if (position.period != 0 && direction < move_direction::with_automat) {
        list.set_changed(par_id(object, Slot::period_direction), direction,
                         object.startShadow.periodDirection);
        list.set(par_id(object, Slot::start_in_period), StartValue{block.DriveTarget, mode});
        block.PeriodBase = position_of(position).base;
        return true;
    }
    const PeriodicPosition now = position_of(position);
    // From here on the target is sent as an absolute position, so its period must be worked out
    // first. Without a period the base is 0 and the target stands for itself.
    const int64_t base = position.period != 0
                             ? period_base_of_target(position, now, object.plcopen.targetTolerance,
                                                     block.DriveTarget, direction)
                             : 0;
    // The third argument is the signed way from the present position. With a period of 360, the
    // axis at 720 + 350 and the target 10 in the positive direction, the base is 1080 and the way
    // 1080 - 720 + 10 - 350 = 20.
    if (position.period != 0 &&
        !is_reachable(object, now.base + now.inside, base - now.base + block.DriveTarget - now.inside))
        return false;
    // The base is held in 64 bits until here because it may lie beyond the 32 bits of the drive's
    // counter; this cast and the one in the start value wrap in the same way.
    block.PeriodBase = static_cast<int32_t>(base);
    // The automat's start exists on real axes only; the target is the same.
    const uint16_t automat = par_id(object, Slot::start_automat_absolute);
    const bool with_automat = direction >= move_direction::with_automat && automat != 0;
    list.set(with_automat ? automat : par_id(object, Slot::start_absolute),
             StartValue{static_cast<int32_t>(base + block.DriveTarget), mode});
    return true;
}

/// False: likewise.
bool add_distance_start(ParameterList& list, Move& move)
{
    const McObj& object = move.object();
    BasisMoveBlock& block = move.block;
    const PeriodicPosition from = start_of_distance(object);
    const int32_t start = from.base + from.inside; // wraps, and so does the target
    if (!is_reachable(object, start, block.DriveDistance))
        return false;

    // The drive gets the plain sum, while the block keeps the same target as period and place.
    // With a period of 360, a start at 720 + 350 and a distance of 20 give a base of 1080 and a
    // place of 10.
    const PeriodicPosition split = split_target(from, block.DriveDistance, object.modulo.period);
    block.PeriodBase = split.base;
    block.TargetInside = split.inside;
    list.set(par_id(object, Slot::start_absolute), StartValue{start + block.DriveDistance, start_mode(move)});
    return true;
}

void add_speed_start(ParameterList& list, Move& move)
{
    BasisMoveBlock& block = move.block;
    // Replaces `current` by the direction really taken, so that the slot and the block's record
    // agree.
    block.EffectiveDirection = moves_negative(move) ? move_direction::negative : move_direction::positive;
    const Slot slot =
        block.EffectiveDirection == move_direction::negative ? Slot::start_negative : Slot::start_positive;
    list.set(par_id(move.object(), slot), start_speed(block.DriveVelocity, start_mode(move)));
}

} // namespace

MovementValues drive_values(Move& move)
{
    BasisMoveBlock& block = move.block;
    const DRX40AXIS_typ& axis = move.axis();

    if (move.kind.way == Way::at_current_speed)
        return limits_of(axis, move.object().plcopen.stopConfigMode);
    // Must come before the values are formed: both they and the halt entry in `build_list` take
    // the deceleration from the block.
    if (move.kind.way == Way::halt)
        CopyDecelLimit(&axis, block.DriveDeceleration);

    MovementValues values =
        in_both_directions(block.DriveVelocity, block.DriveAcceleration, block.DriveDeceleration);
    if (move.kind.way != Way::halt)
        replace_small_values(axis, values, move.kind.has_target());
    return values;
}

bool build_list(ParameterList& list, Move& move, const MovementValues& values)
{
    McObj& object = move.object();
    // Comes before the branches because a halt and the leaving of a coupling can meet an axis in
    // torque control, too.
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
    add_speeds(list, move, values);
    add_accelerations(list, object, values);
    if (move.kind.trigger_stop)
        add_trigger(list, move);
    // The start functions can fail only after speeds and accelerations have been added. On false
    // the list therefore has entries but no start command.
    switch (move.kind.way) {
    case Way::to_position: return add_position_start(list, move);
    case Way::by_distance: return add_distance_start(list, move);
    // Only `at_speed` gets here, as the two other ways have returned above. It has no target that
    // could be out of reach.
    default: add_speed_start(list, move); return true;
    }
}

} // namespace motion_library
