// The moving blocks: each is its record and the engine.

#include "moves.h"

#include "frame/block_frame.h"
#include "single_axis/moves/move_engine.h"

#include "function_block_ids.h"

namespace motion_library
{

namespace
{

/// Pairs the members of a block's record with those of the engine; a record has only some of them.
template <class Block, class Copy>
void for_each_member(BasisMoveBlock& move, Block& block, Copy copy)
{
#define MEMBER(name)                                                                                         \
    if constexpr (requires { block.name; })                                                                  \
    copy(move.name, block.name)

    MEMBER(Axis);
    MEMBER(Velocity);
    MEMBER(Acceleration);
    MEMBER(Deceleration);
    MEMBER(Position);
    MEMBER(Distance);
    MEMBER(TriggerInput);
    MEMBER(TriggerDistance);
    MEMBER(Direction);
    MEMBER(Execute);
    MEMBER(TriggerMode);

    MEMBER(ErrorID);
    MEMBER(Done);
    MEMBER(InVelocity);
    MEMBER(Busy);
    MEMBER(CommandAborted);
    MEMBER(Error);

    MEMBER(State);
    MEMBER(ErrorNumber);
    MEMBER(AxisLatch);
    MEMBER(EffectiveDirection);
    MEMBER(DriveVelocity);
    MEMBER(DriveAcceleration);
    MEMBER(DriveDeceleration);
    MEMBER(DriveTarget);
    MEMBER(DriveDistance);
    MEMBER(DriveTriggerDistance);
    MEMBER(TriggerInputLatch);
    MEMBER(TargetInside);
    MEMBER(PeriodBase);
    MEMBER(Token);
    MEMBER(PreviousToken);
    MEMBER(ListLockKey);
    MEMBER(ExecuteLatch);
    MEMBER(RestartRequest);
    MEMBER(TriggerModeLatch);
    MEMBER(DoneLatch);
    MEMBER(AbortLatch);
    MEMBER(ErrorLatch);
#undef MEMBER
}

template <class Block>
void call_move(Block& block, bool ended, uint16_t fb_id)
{
    if (!any(block.Execute, ended, block.Busy, block.CommandAborted, block.Error))
        return;
    BasisMoveBlock move = {};
    for_each_member(move, block, [](auto& of_move, const auto& of_block) { of_move = of_block; });
    BasisMove(move, fb_id);
    for_each_member(move, block, [](const auto& of_move, auto& of_block) { of_block = of_move; });
}

} // namespace
} // namespace motion_library

using motion_library::call_move;

void MC_MoveAbsolute(MC_MoveAbsolute_typ* block) { call_move(*block, block->Done, fb_id::MC_MoveAbsolute); }

void MC_MoveAdditive(MC_MoveAdditive_typ* block) { call_move(*block, block->Done, fb_id::MC_MoveAdditive); }

void MC_MoveVelocity(MC_MoveVelocity_typ* block)
{
    call_move(*block, block->InVelocity, fb_id::MC_MoveVelocity);
}

void MC_Halt(MC_Halt_typ* block) { call_move(*block, block->Done, fb_id::MC_Halt); }

void MC_KQ_MoveAbsoluteTriggStop(MC_KQ_MoveAbsoluteTriggStop_typ* block)
{
    call_move(*block, block->Done, fb_id::MC_KQ_MoveAbsoluteTriggStop);
}

void MC_KQ_MoveAdditiveTriggStop(MC_KQ_MoveAdditiveTriggStop_typ* block)
{
    call_move(*block, block->Done, fb_id::MC_KQ_MoveAdditiveTriggStop);
}

void MC_KQ_MoveVelocityTriggStop(MC_KQ_MoveVelocityTriggStop_typ* block)
{
    call_move(*block, block->Done, fb_id::MC_KQ_MoveVelocityTriggStop);
}
