/// The three states in which a block halts the axis that it commands and lets it go: the list, its answer, and the wait
/// for rest. Whoever takes or stops the axis meanwhile ends them; the block then is idle, or shows the error for which it
/// has halted.
#pragma once

#include "frame/block_frame.h"

namespace motion_library
{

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

/// A halt that the drive refuses is watched like any other: the axis stands, or the frame has it stopped.
template <class Block>
Step take_halt_answer(BlockCall<Block>& call, uint8_t resting_state)
{
    return call.take_answer() == ListAnswer::pending ? Step::wait : call.go(resting_state);
}

template <class Block>
Step come_to_rest(BlockCall<Block>& call)
{
    const bool moves = call.axis().movement.subject != movement::none;
    return moves && call.commands() && !is_stopped(call.object()) ? Step::wait : let_axis_go(call);
}

} // namespace motion_library
