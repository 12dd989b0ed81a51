// A drive has been away and has not restarted, so it still does what it did. All blocks have lost it: what goes on in it is
// ended here, before anything else is written to it.

#include "frame/axis_rest.h"
#include "frame/drive_stop.h"
#include "frame/hand_over.h"
#include "module/begin_hook/begin_hook.h"
#include "single_axis/moves/limits.h"
#include "state/library_records.h"

#include "error_numbers.h"
#include "function_block_ids.h"

namespace motion_library
{

namespace
{

/// A set-up function can't be told from here how to end. It ends by itself, or a set-up block stops it.
void wait_for_setup(McObj& object, const DRX40AXIS_typ& axis)
{
    uint16_t& state = object.axisState;
    // Some functions of the controller leave the axis to its movements. One that is being stopped shows no kind.
    if (axis.setup.active != 0 && (axis.setup.kind != setup_kind::controller || runs_setup(axis))) {
        if (state != state_error_stop)
            state = state_homing_by_drive;
        return;
    }
    if (state == state_homing_by_drive)
        state = state_at_rest(axis);
    object.initState = init_disarm_event;
}

/// A drive that refuses this has no event start.
void wait_until_disarmed(McObj& object, const DRX40AXIS_typ& axis)
{
    if (axis.service.answer == service_answer::pending)
        return;
    object.requestPending = 0;
    object.initState = init_stop_movement;
}

/// What the axis structure shows of the movement dates from before the loss.
void stop_movement(McObj& object, DRX40AXIS_typ& axis)
{
    const AxisLock lock(&axis);
    if (!lock)
        return;
    const bool moves = axis.movement.subject != movement::none;
    if (moves || may_have_event(object))
        seize_axis(object, 0);
    if (!moves) {
        object.initState = init_wait_for_channel;
        return;
    }
    axis.movement = {movement::other_cause, 0};
    float deceleration = 0;
    CopyDecelLimit(&axis, deceleration);
    if (stop_axis(axis, chosen_stop(object, deceleration), fb_id::MC_InitFunction))
        object.initState = init_wait_for_rest;
}

void wait_for_rest(McObj& object, DRX40AXIS_typ& axis)
{
    if (axis.movement.subject == movement::none) {
        object.initState = init_wait_for_channel;
    } else if (stop_is_refused(axis)) {
        const AxisLock lock(&axis);
        if (lock && stop_axis(axis, quickstop(axis), fb_id::MC_InitFunction))
            object.initState = init_wait_for_quickstop;
    }
}

void wait_for_quickstop(McObj& object, const DRX40AXIS_typ& axis)
{
    if (axis.movement.subject == movement::none)
        object.initState = init_wait_for_channel;
    else if (stop_is_refused(axis))
        fail_initialisation(object, error::initialization_failed);
}

} // namespace

bool ends_lost_command(const McObj& object)
{
    return object.initState >= init_wait_for_setup && object.initState <= init_wait_for_quickstop;
}

void end_lost_command(McObj& object, DRX40AXIS_typ& axis)
{
    switch (object.initState) {
    case init_wait_for_setup: wait_for_setup(object, axis); break;
    case init_disarm_event: write_parameter(object, axis, Slot::event_mode, 0); break;
    case init_disarm_answer: wait_until_disarmed(object, axis); break;
    case init_stop_movement: stop_movement(object, axis); break;
    case init_wait_for_rest: wait_for_rest(object, axis); break;
    default: wait_for_quickstop(object, axis); break;
    }
}

} // namespace motion_library
