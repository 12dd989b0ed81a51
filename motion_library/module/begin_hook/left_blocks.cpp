// What the begin hook does for blocks that are no longer called.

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

bool needs_its_block(const McObj& object)
{
    return object.command.token != 0 && object.command.attended == object.command.token;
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

} // namespace

void confirm_for_left_block(McObj& object)
{
    if (!has_unseen_movement(object) || !is_left(object.parArrayLock, longest_pause))
        return;
    const AxisCommand& claim = object.claim;
    if (const AxisLock axis(&axis_of(object));
        axis && confirm_command(object, claim.fb_id, claim.token, object.axisStateRequest))
        object.command.unwatched = claim.token;
}

bool is_unattended(const McObj& object)
{
    return needs_its_block(object) && object.axisState >= state_discrete_motion &&
           has_passed(object.holderCalled, longest_pause);
}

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

} // namespace motion_library
