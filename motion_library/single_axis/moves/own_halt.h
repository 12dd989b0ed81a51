/// The three states in which a block halts the axis that it commands and lets it go: the list, its answer, and the wait
/// for rest. Whoever takes or stops the axis meanwhile ends them; the block then is idle, or shows the error for which it
/// has halted.
#pragma once

#include "frame/block_frame.h"
#include "frame/drive_stop.h"
#include "frame/parameter_list.h"
#include "single_axis/moves/limits.h"

#include "drive_status.h"

namespace motion_library
{

/// Has an axis stopped that goes on because the drive has refused its halt. Returns false while that has to be tried again.
inline bool stop_if_halt_is_refused(DRX40AXIS_typ& axis, uint16_t fb_id)
{
    const nc_object& object = *axis.head.nc_object;
    const uint32_t moving = is_real(axis) ? drive_status::MOVING : drive_status::VAX_MOVING;
    const bool moves = (object.module->channel[object.channel].status_block->status_word & moving) != 0;
    if (!moves || list_answer(&axis) != ListAnswer::error)
        return true;
    const AxisLock lock(&axis);
    float deceleration = 0;
    CopyDecelLimit(&axis, deceleration);
    return lock && stop_axis(lock, axis, chosen_stop(object_of(&axis), deceleration), fb_id);
}

/// `BlockRules::must_halt` of a block that halts whenever it commands the axis.
template <class Block, uint16_t fb_id>
bool commands_its_axis(const Block& block)
{
    return is_commanded(object_of(block.AxisLatch), fb_id, block.Token);
}

/// Gives up claim and command. A trigger that is set again starts the block at once.
template <class Block>
Step let_axis_go(BlockCall<Block>& call)
{
    const AxisLock lock(&call.axis());
    if (!lock)
        return Step::wait;
    if (call.commands()) {
        McObj& object = call.object();
        object.plcopen.CommandedVelocity = 0;
        object.plcopen.CommandedPosition = object.modulo.position;
    }
    call.release(lock);
    return call.halted();
}

/// `enter` adds the entries that end the movement. The halt claims nothing: a block that is about to take the axis goes on.
template <class Block, class Enter>
Step send_own_halt(BlockCall<Block>& call, uint8_t answer_state, Enter enter)
{
    if (!call.commands() || call.stopped())
        return let_axis_go(call);
    ParameterList list = call.list();
    if (!list || !call.commands())
        return Step::wait;
    enter(list);
    const bool accepted = list.send(ListKind::movement_no_shadows, call.fb_id()) == Sent::accepted;
    return accepted ? call.go(answer_state, Step::wait) : Step::wait;
}

/// A halt that the drive refuses because the axis stands is watched like any other.
template <class Block>
Step take_halt_answer(BlockCall<Block>& call, uint8_t resting_state)
{
    if (call.commands() && !stop_if_halt_is_refused(call.axis(), call.fb_id()))
        return Step::wait;
    return call.take_answer() == ListAnswer::pending ? Step::wait : call.go(resting_state);
}

template <class Block>
Step come_to_rest(BlockCall<Block>& call)
{
    const bool moves = call.axis().movement.subject != movement::none;
    return moves && call.commands() && !is_stopped(call.object()) ? Step::wait : let_axis_go(call);
}

} // namespace motion_library
