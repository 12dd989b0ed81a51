/// One engine starts and watches all basis movements of a drive. The blocks copy their records into a `BasisMoveBlock`,
/// call the engine, and copy back; what tells them apart stands in the engine's table.
#pragma once

#include "frame/block_frame.h"
#include "frame/engine_record.h"
#include "single_axis/moves/limits.h"

#include "moves.h"

#include <cstdint>

namespace motion_library
{

struct BasisMoveBlock
{
    // Inputs
    DRX40AXIS_typ* Axis;
    float Velocity;
    float Acceleration;
    float Deceleration;
    float Position;
    float Distance;
    TriggerInput_typ TriggerInput;
    float TriggerDistance;
    uint8_t Direction;
    bool Execute;
    bool TriggerMode;

    // Outputs
    uint16_t ErrorID;
    bool Done;
    bool InVelocity;
    bool Busy;
    bool CommandAborted;
    bool Error;

    // Kept between the calls. "Drive" = drive units.
    uint8_t State;
    uint16_t ErrorNumber;
    DRX40AXIS_typ* AxisLatch;
    uint8_t EffectiveDirection; ///< as checked; of a velocity move 0 positive, 1 negative
    float DriveVelocity;
    float DriveAcceleration;
    float DriveDeceleration;
    int32_t DriveTarget;
    int32_t DriveDistance;
    int32_t DriveTriggerDistance;
    TriggerInput_typ TriggerInputLatch;
    int32_t TargetInside; ///< the target's place in the period, and its period
    int32_t PeriodBase;
    uint8_t Token;
    uint8_t& ListLockKey; ///< that of the block's record: its address tells the block's place in line
    uint8_t ExecuteLatch;
    uint8_t AbortLatch;
    bool TriggerModeLatch;
};

/// Does one call of a moving block, given by its id.
void BasisMove(BasisMoveBlock&, uint16_t fb_id);

using MoveRecords = EngineRecords<MC_MoveAbsolute_typ, MC_MoveAdditive_typ, MC_MoveVelocity_typ, MC_Halt_typ,
                                  MC_KQ_MoveAbsoluteTriggStop_typ>;

/// Copies the outputs and what is kept between the calls.
template <class To, class From>
void copy_move_state(To& to, From& from)
{
    MoveRecords::copy(
        to, from, ENGINE_MEMBER(ErrorID), ENGINE_MEMBER(Done), ENGINE_MEMBER(InVelocity), ENGINE_MEMBER(Busy),
        ENGINE_MEMBER(CommandAborted), ENGINE_MEMBER(Error), ENGINE_MEMBER(State), ENGINE_MEMBER(ErrorNumber),
        ENGINE_MEMBER(EffectiveDirection), ENGINE_MEMBER(DriveVelocity), ENGINE_MEMBER(DriveAcceleration),
        ENGINE_MEMBER(DriveDeceleration), ENGINE_MEMBER(DriveTarget), ENGINE_MEMBER(DriveDistance),
        ENGINE_MEMBER(DriveTriggerDistance), ENGINE_MEMBER(TriggerInputLatch), ENGINE_MEMBER(TargetInside),
        ENGINE_MEMBER(PeriodBase), ENGINE_MEMBER(Token), ENGINE_MEMBER(ExecuteLatch),
        ENGINE_MEMBER(AbortLatch), ENGINE_MEMBER(TriggerModeLatch));
}

/// Does one call of a moving block that is not idle. The record names the axis `Axis` or `Slave`.
template <class Block>
void run_move_engine(Block& block, uint16_t fb_id)
{
    BasisMoveBlock move = {
        .Axis = axis_input_of(block), .AxisLatch = axis_latch_of(block), .ListLockKey = block.ListLockKey};
    MoveRecords::copy(move, block, ENGINE_MEMBER(Velocity), ENGINE_MEMBER(Acceleration),
                      ENGINE_MEMBER(Deceleration), ENGINE_MEMBER(Position), ENGINE_MEMBER(Distance),
                      ENGINE_MEMBER(TriggerInput), ENGINE_MEMBER(TriggerDistance), ENGINE_MEMBER(Direction),
                      ENGINE_MEMBER(Execute), ENGINE_MEMBER(TriggerMode));
    copy_move_state(move, block);
    BasisMove(move, fb_id);
    copy_move_state(block, move);
    axis_latch_of(block) = move.AxisLatch;
}

/// Does one call of a moving block on its own record.
template <class Block>
void call_move(Block& block, uint16_t fb_id)
{
    unless_idle(block, [&block, fb_id] { run_move_engine(block, fb_id); });
}

} // namespace motion_library
