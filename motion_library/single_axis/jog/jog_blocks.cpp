// The jog blocks: each is its record and the engine.

#include "frame/block_frame.h"
#include "frame/engine_record.h"
#include "single_axis/jog/jog_engine.h"

#include "function_block_ids.h"

namespace motion_library
{

namespace
{

using JogRecords =
    EngineRecords<MC_KQ_JogVelocity_typ, MC_KQ_JogLimitPosition_typ, MC_KQ_JogTargetPosition_typ>;

/// Copies the outputs and what is kept between the calls.
template <class To, class From>
void copy_jog_state(To& to, From& from)
{
    // The engine works on a temporary record, so a field that must survive until the next call has
    // to be in this list; one left out would start afresh each time.
    JogRecords::copy(
        to, from, ENGINE_MEMBER(ErrorID), ENGINE_MEMBER(Ready), ENGINE_MEMBER(Busy),
        ENGINE_MEMBER(CommandAborted), ENGINE_MEMBER(Error), ENGINE_MEMBER(Jogging),
        ENGINE_MEMBER(LimitReached), ENGINE_MEMBER(MovingToTarget), ENGINE_MEMBER(TargetReached),
        ENGINE_MEMBER(State), ENGINE_MEMBER(ErrorNumber), ENGINE_MEMBER(DeferredError),
        ENGINE_MEMBER(AxisLatch), ENGINE_MEMBER(Token), ENGINE_MEMBER(AbortLatch), ENGINE_MEMBER(EnableFell),
        ENGINE_MEMBER(Active), ENGINE_MEMBER(Halting), ENGINE_MEMBER(PositiveLatch),
        ENGINE_MEMBER(NegativeLatch), ENGINE_MEMBER(GoToTargetLatch), ENGINE_MEMBER(VelocityLatch),
        ENGINE_MEMBER(AccelerationLatch), ENGINE_MEMBER(DecelerationLatch), ENGINE_MEMBER(DriveVelocity),
        ENGINE_MEMBER(DriveAcceleration), ENGINE_MEMBER(DriveDeceleration), ENGINE_MEMBER(FirstLimit),
        ENGINE_MEMBER(LastLimit), ENGINE_MEMBER(DriveTarget), ENGINE_MEMBER(Direction),
        ENGINE_MEMBER(StartPeriod), ENGINE_MEMBER(TargetSent));
}

// Runs the common engine for one block: inputs and state are copied in, the engine is called once,
// and outputs and state are copied back.
template <class Block>
void call_jog(Block& block, uint16_t fb_id)
{
    unless_idle(block, [&block, fb_id] {
        // ListLockKey is in neither copy list; it is handed over when the record is built.
        JogBlock jog = {.ListLockKey = block.ListLockKey};
        // Inputs are copied in this direction only, so the engine cannot change what the caller
        // has set.
        JogRecords::copy(jog, block, ENGINE_MEMBER(Axis), ENGINE_MEMBER(Velocity),
                         ENGINE_MEMBER(Acceleration), ENGINE_MEMBER(Deceleration),
                         ENGINE_MEMBER(FirstPosition), ENGINE_MEMBER(LastPosition),
                         ENGINE_MEMBER(TargetPosition), ENGINE_MEMBER(Enable), ENGINE_MEMBER(JogPositive),
                         ENGINE_MEMBER(JogNegative), ENGINE_MEMBER(GoToTarget));
        copy_jog_state(jog, block);
        JogMove(jog, fb_id);
        copy_jog_state(block, jog);
    });
}

} // namespace
} // namespace motion_library

// The number passed on is more than a label: the engine derives from it whether limits or a target
// within the period apply. This block has neither.
void MC_KQ_JogVelocity(MC_KQ_JogVelocity_typ* block)
{
    motion_library::call_jog(*block, fb_id::MC_KQ_JogVelocity);
}

// With this number the engine checks both limits and ends a movement at the one the button points
// to.
void MC_KQ_JogLimitPosition(MC_KQ_JogLimitPosition_typ* block)
{
    motion_library::call_jog(*block, fb_id::MC_KQ_JogLimitPosition);
}

// With this number the engine requires an axis with a period and obeys GoToTarget.
void MC_KQ_JogTargetPosition(MC_KQ_JogTargetPosition_typ* block)
{
    motion_library::call_jog(*block, fb_id::MC_KQ_JogTargetPosition);
}
