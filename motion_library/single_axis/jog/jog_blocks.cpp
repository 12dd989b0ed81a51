// The jog blocks: each is its record and the engine.

#include "frame/block_frame.h"
#include "single_axis/jog/jog_engine.h"

#include "function_block_ids.h"

namespace motion_library
{

namespace
{

/// Pairs the members of a block's record with those of the engine; a record has only some of them.
template <class Block, class Copy>
void for_each_member(JogBlock& jog, Block& block, Copy copy)
{
#define MEMBER(name)                                                                                         \
    if constexpr (requires { block.name; })                                                                  \
    copy(jog.name, block.name)

    MEMBER(Axis);
    MEMBER(Velocity);
    MEMBER(Acceleration);
    MEMBER(Deceleration);
    MEMBER(FirstPosition);
    MEMBER(LastPosition);
    MEMBER(TargetPosition);
    MEMBER(Enable);
    MEMBER(JogPositive);
    MEMBER(JogNegative);
    MEMBER(GoToTarget);

    MEMBER(ErrorID);
    MEMBER(Ready);
    MEMBER(Busy);
    MEMBER(CommandAborted);
    MEMBER(Error);
    MEMBER(Jogging);
    MEMBER(LimitReached);
    MEMBER(MovingToTarget);
    MEMBER(TargetReached);

    MEMBER(State);
    MEMBER(ErrorNumber);
    MEMBER(DeferredError);
    MEMBER(AxisLatch);
    MEMBER(Token);
    MEMBER(ListLockKey);
    MEMBER(Active);
    MEMBER(Halting);
    MEMBER(AbortLatch);
    MEMBER(ErrorLatch);

    MEMBER(PositiveLatch);
    MEMBER(NegativeLatch);
    MEMBER(GoToTargetLatch);
    MEMBER(VelocityLatch);
    MEMBER(AccelerationLatch);
    MEMBER(DecelerationLatch);

    MEMBER(DriveVelocity);
    MEMBER(DriveAcceleration);
    MEMBER(DriveDeceleration);
    MEMBER(FirstLimit);
    MEMBER(LastLimit);
    MEMBER(DriveTarget);
    MEMBER(Direction);
    MEMBER(StartBase);
    MEMBER(TargetSent);
#undef MEMBER
}

template <class Block>
void call_jog(Block& block, uint16_t fb_id)
{
    if (!any(block.Enable, block.Busy, block.CommandAborted, block.Error))
        return;
    JogBlock jog = {};
    for_each_member(jog, block, [](auto& of_jog, const auto& of_block) { of_jog = of_block; });
    JogMove(jog, fb_id);
    for_each_member(jog, block, [](const auto& of_jog, auto& of_block) { of_block = of_jog; });
}

} // namespace
} // namespace motion_library

void MC_KQ_JogVelocity(MC_KQ_JogVelocity_typ* block)
{
    motion_library::call_jog(*block, fb_id::MC_KQ_JogVelocity);
}

void MC_KQ_JogLimitPosition(MC_KQ_JogLimitPosition_typ* block)
{
    motion_library::call_jog(*block, fb_id::MC_KQ_JogLimitPosition);
}

void MC_KQ_JogTargetPosition(MC_KQ_JogTargetPosition_typ* block)
{
    motion_library::call_jog(*block, fb_id::MC_KQ_JogTargetPosition);
}
