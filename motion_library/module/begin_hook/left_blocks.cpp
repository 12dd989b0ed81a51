// What the begin hook does for blocks that have ended while their movement goes on, and for those that are no longer called.

#include "frame/axis_rest.h"
#include "frame/drive_stop.h"
#include "frame/hand_over.h"
#include "frame/parameter_list.h"
#include "module/begin_hook/begin_hook.h"
#include "single_axis/moves/limits.h"
#include "state/library_records.h"

#include "actions.h"
#include "function_block_ids.h"

#include <optional>

namespace motion_library
{

namespace
{

/// `MC_Reset` ends a command by its id alone.
bool needs_its_block(const McObj& object)
{
    const AxisCommand& command = object.command;
    return command.fb_id != 0 && command.token != 0 && command.attended == command.token;
}

/// Stops the axis for the block that is gone, and goes on looking after it: the drive may refuse the stop. Returns false when the
/// manager has not accepted it.
bool stop_left_axis(const AxisLock& lock, McObj& object, const DriveStop& stop)
{
    if (!stop_axis(axis_of(object), stop, fb_id::MC_InitFunction))
        return false;
    replace_left_command(lock, object, fb_id::MC_Halt, state_discrete_by_drive);
    object.command.attended = object.command.token;
    return true;
}

/// A halt that the drive has refused is followed by a stop. The block loses the axis, also when it has been called again meanwhile.
/// Returns false while there is no answer.
bool take_halt_answer(McObj& object, const DRX40AXIS_typ& axis)
{
    const ListAnswer answer = list_answer(&axis);
    const AxisLock lock(&axis);
    if (answer == ListAnswer::pending || !lock)
        return false;
    if (answer == ListAnswer::error) {
        if (const std::optional<DriveStop> stop = stop_for_refused_halt(axis))
            return stop_left_axis(lock, object, *stop);
    }
    if (answer != ListAnswer::refused && needs_its_block(object))
        replace_left_command(lock, object, fb_id::MC_Halt, state_discrete_by_drive);
    return true;
}

/// Lets a command count that the drive has taken, but whose block is no longer called and has not seen that. The block before it then
/// finds itself aborted, and the axis is not taken for one at rest.
void confirm_for_left_block(McObj& object)
{
    if (!has_unseen_movement(object) || !is_left(object.parArrayLock, longest_pause))
        return;
    const AxisCommand& claim = object.claim;
    if (const AxisLock axis(&axis_of(object));
        axis && confirm_command(object, claim.fb_id, claim.token, object.axisStateRequest))
        object.command.unwatched = claim.token;
}

/// Halts an axis whose command needs its block when that is no longer called.
void halt_unattended_axis(McObj& object)
{
    DRX40AXIS_typ& axis = axis_of(object);
    const bool runs = axis.movement.subject != movement::none && axis.movement.subject != ncMOVE_STOP;
    if (holds(object.parArrayLock, object.haltKey)) {
        if (take_halt_answer(object, axis))
            unlockMcObjParArray(&axis, object.haltKey);
    } else if (runs && is_unattended(object)) {
        float deceleration =
            object.lastSpeed < 0 ? object.shadow.shadowDecelNeg : object.shadow.shadowDecelPos;
        CopyDecelLimit(&axis, deceleration);
        ParameterList list(&axis, object.haltKey, Line::movements);
        if (list) {
            list.set(par_id(object, Slot::halt), deceleration);
            list.send(ListKind::movement_no_shadows, fb_id::MC_InitFunction);
        } else if (is_left(object.parArrayLock, longest_pause)) {
            // By the block itself, as after a single call. A stop ends no other command, since none can be on its way.
            if (const AxisLock lock(&axis); lock)
                stop_left_axis(lock, object, {.deceleration = deceleration});
        }
    } else {
        unlockMcObjParArray(&axis, object.haltKey); // its place in line
    }
}

/// `MC_Home` and `MC_Stop` hold the axis in a state of their own, which ends when the drive stands.
void end_unwatched_command(McObj& object)
{
    const DRX40AXIS_typ& axis = axis_of(object);
    const bool homing = object.command.fb_id == fb_id::MC_Home;
    if (object.axisState == (homing ? state_homing : state_stopping))
        object.axisState = state_at_rest(axis);
    if (object.axisStateRequest == state_stopping)
        object.axisStateRequest = 0;
    seize_axis(object, 0);
}

/// Sets the PLCopen state while a movement goes on whose block has ended, and at its end.
void setAxisStateAfterUpdateError(McObj& object)
{
    const bool moving = axis_of(object).movement.subject != movement::none;
    uint16_t& state = object.axisState;

    const bool holds_state = object.command.fb_id == fb_id::MC_Home || object.command.fb_id == fb_id::MC_Stop;
    if (holds_state) {
        if (AxisLock lock(&axis_of(object)); lock && !moving)
            end_unwatched_command(object);
        return;
    }

    bool settled = true; // nothing more to do for the failed command
    switch (state) {
    case state_discrete_motion:
    case state_discrete_by_drive:
        settled = !moving;
        if (!moving)
            state = state_standstill;
        break;
    case state_cam_coupling:
        if (moving)
            settled = object.command.fb_id != fb_id::MC_CamIn;
        else
            state = state_standstill;
        break;
    case state_discrete_update_error:
        settled = false;
        if (moving)
            state = state_discrete_motion;
        break;
    case state_continuous_motion: settled = object.command.fb_id != fb_id::MC_KQ_MoveVelocityTriggStop; break;
    default: break;
    }
    if (settled)
        object.command.unwatched = 0;
}

} // namespace

bool is_unattended(const McObj& object)
{
    return needs_its_block(object) && object.axisState >= state_discrete_motion &&
           has_passed(object.holderCalled, longest_pause);
}

void follow_left_blocks(McObj& object)
{
    if (has_open_claim(object))
        confirm_for_left_block(object);
    halt_unattended_axis(object);
    if (is_unwatched(object))
        setAxisStateAfterUpdateError(object);
}

} // namespace motion_library
