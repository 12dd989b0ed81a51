/*
 * Judges from the list lock, the last list header and the axis structure whether an axis is still
 * busy. The functions build on each other: an unseen movement is a begun one whose answer is
 * there, and it keeps an axis from counting as at its target.
 */
#include "frame/axis_rest.h"

#include "function_block_ids.h"

namespace motion_library
{

bool event_move_commands(const McObj& object)
{
    const uint16_t id = object.command.fb_id;
    return id == fb_id::MC_KQ_EventMoveAbsolute || id == fb_id::MC_KQ_EventMoveAdditive ||
           id == fb_id::MC_KQ_EventMoveVelocity;
}

bool may_have_event(const McObj& object)
{
    return event_move_commands(object) || object.command.fb_id == fb_id::MC_KQ_TorqueControl;
}

bool begins_movement(const McObj& object)
{
    // The header keeps its flags after a list has ended. They count only while the lock is held
    // and awaits the `done` of this very header, not the answer to some other request.
    const KeyedLock& lock = object.parArrayLock;
    const McObjParArray& last = object.parArray.header;
    return lock.count != 0 && lock.awaited.sign[0] == &last.done &&
           (last.flagWord & par_list_flag::movement) != 0;
}

bool has_unseen_movement(const McObj& object)
{
    const McObjParArray& last = object.parArray.header;
    return begins_movement(object) && last.done != 0 && last.mode == par_list_mode::library_shadow;
}

bool has_reached_target(const McObj& object)
{
    const DRX40AXIS_typ& axis = axis_of(object);
    return axis.movement.subject == movement::none && axis.basis_move.target_reached == 1 &&
           !has_unseen_movement(object);
}

bool is_at_rest_and_free(const McObj& object)
{
    // A record that is not bound to an axis has nothing that could go on, and is sorted out before
    // `axis_of` is asked.
    if (object.ncObject == nullptr || object.ncObject->user_structure == nullptr)
        return true;
    const DRX40AXIS_typ& axis = axis_of(object);
    return axis.network.initialised == 0 ||
           (axis.movement.subject == movement::none && axis.setup.active == 0 && !may_have_event(object));
}

} // namespace motion_library
