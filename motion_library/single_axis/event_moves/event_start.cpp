/*
 * Turns an event and its movement into one ordered list of drive parameters. Booking comes first,
 * so a failure leaves the list untouched. After that the comparator is wired, the limits are set
 * and the drive is pointed at its source, target and command. The order of the entries matters,
 * because the mode may only follow once everything that the event uses is in place. The start
 * shadows in the axis's McObj are shared by successive calls.
 */
#include "single_axis/event_moves/event_start.h"

#include "single_axis/moves/movement_entries.h"

#include "function_block_ids.h"

#include <algorithm>

namespace motion_library
{

namespace
{

constexpr uint16_t disarmed = 0;

/// Modes of the comparator. With the last two, its result stays as it is until the source has its next edge.
constexpr uint16_t never = 0;
constexpr uint16_t when_back_at_threshold = 10;
constexpr uint16_t when_risen_above_threshold = 12;

// With a threshold of zero, a source that goes from 0 to 1 rises above it, and one that goes from
// 1 to 0 is back at it.
constexpr Wire comparator_wiring[] = {{dfx::cmp::threshold, 0.0F}};
// The variable is needed only for a target given as a value; add_event_start leaves this row out
// when the drive reads the target from a parameter.
constexpr DriveBlockRow event_blocks[] = {{DriveBlockKind::cmp, 1, comparator_wiring}, {DriveBlockKind::var}};

bool starts_at_speed(const EventStart& start)
{
    return start.command == Slot::start_positive || start.command == Slot::start_negative;
}

void add_comparator(ParameterList& list, const DriveBlocks& blocks, const EventInput_typ& event)
{
    // A result of 1 that is left from the other edge or another source would hide the first event.
    if (blocks.created(DriveBlockKind::cmp))
        blocks.set(list, dfx::cmp::mode, never);
    blocks.set(list, dfx::cmp::parid_input, event.SourceParID);
    // The mode comes after the input, so the new edge is not applied to the old source. Any edge
    // other than falling counts as rising.
    blocks.set(list, dfx::cmp::mode,
               event.Edge == trigger_edge::falling ? when_back_at_threshold : when_risen_above_threshold);
}

void add_limits(ParameterList& list, const DRX40AXIS_typ& axis, const EventStart& start)
{
    McObj& object = object_of(&axis);
    MovementValues values = in_both_directions(start.speed, start.acceleration, start.deceleration);
    replace_small_values(axis, values, !starts_at_speed(start));
    // The drive will read the speed from a parameter, so start.speed serves only as a ceiling, in
    // both directions. With a speed of 5000 and limits of 4000 and 6000, the entries are 4000 and
    // 5000; a negative speed gives 0. The limits must not be negative, or std::clamp has no
    // defined result.
    if (starts_at_speed(start) && start.target_par_id != 0) {
        const MovementValues limits = limits_in_force(axis);
        list.set(par_id(object, Slot::speed_pos), std::clamp(start.speed, 0.0F, limits.speedPos));
        list.set(par_id(object, Slot::speed_neg), std::clamp(start.speed, 0.0F, limits.speedNeg));
    } else if (starts_at_speed(start)) {
        const bool negative = start.command == Slot::start_negative;
        limit_unused_speed(list, object, negative);
        // The event leaves its speed in the drive, as a start at a speed does.
        list.overwrites(negative ? object.shadow.shadowSpeedNeg : object.shadow.shadowSpeedPos);
    } else {
        add_speeds_to_target(list, object, values);
    }
    add_accelerations(list, object, values);
}

template <class Value>
void add_target(ParameterList& list, const DriveBlocks& blocks, const EventStart& start, uint16_t source,
                uint16_t& shadow, dfx::Parameter<Value> variable, Value value)
{
    // The source entry holds a parameter number, not the target itself. The variable is looked up
    // only if target_par_id is 0, as it has not been booked otherwise.
    list.set_changed(source, start.target_par_id != 0 ? start.target_par_id : blocks(variable), shadow);
    if (start.target_par_id == 0)
        blocks.set(list, variable, value);
}

} // namespace

Booking add_event_start(ParameterList& list, const DRX40AXIS_typ& axis, const EventStart& start)
{
    DriveBlocks blocks(&axis, fb_id::MC_KQ_EventMoveAbsolute, event_blocks);
    if (start.target_par_id != 0)
        blocks.leave_out(DriveBlockKind::var);
    const Booking booking = blocks.book();
    if (!booking)
        return booking;

    McObj& object = object_of(&axis);
    StartShadows& shadow = object.startShadow;
    if (start.replaces_event) // else the new wiring could fire it with half a target
        list.set(par_id(object, Slot::event_mode), disarmed);
    blocks.create_all(list);
    add_comparator(list, blocks, start.event);
    add_limits(list, axis, start);
    // The drive watches the comparator's result, not the caller's source, so either edge reaches
    // it in the same form.
    list.set_changed(par_id(object, Slot::event_source), blocks(dfx::cmp::result_value), shadow.eventSource);
    if (starts_at_speed(start))
        add_target(list, blocks, start, par_id(object, Slot::event_target_speed), shadow.eventTargetSpeed,
                   dfx::var::variable0_r4, start.speed);
    else
        add_target(list, blocks, start, par_id(object, Slot::event_target_position),
                   shadow.eventTargetPosition, dfx::var::variable0_i4, start.position);
    // Without a value no entry is made, and the drive keeps the direction that it has.
    if (start.period_direction)
        list.set_changed(par_id(object, Slot::period_direction), *start.period_direction,
                         shadow.periodDirection);
    list.set_changed(par_id(object, Slot::event_command), par_id(object, start.command), shadow.eventCommand);
    list.set(par_id(object, Slot::event_mode), start.mode);
    return booking;
}

void add_event_halt(ParameterList& list, const DRX40AXIS_typ& axis, float deceleration)
{
    // Disarming comes before the halt, so that the event can't start a movement after it.
    list.set(par_id(object_of(&axis), Slot::event_mode), disarmed);
    add_limited_halt(list, axis, deceleration);
}

} // namespace motion_library
