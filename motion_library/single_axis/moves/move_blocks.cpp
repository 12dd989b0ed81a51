// The moving blocks: each is its record and the engine.

#include "moves.h"

#include "single_axis/moves/move_engine.h"

#include "function_block_ids.h"

using motion_library::call_move;

// The engine picks the kind of movement by the id, so each block has to pass its own.
void MC_MoveAbsolute(MC_MoveAbsolute_typ* block) { call_move(*block, fb_id::MC_MoveAbsolute); }

void MC_MoveAdditive(MC_MoveAdditive_typ* block) { call_move(*block, fb_id::MC_MoveAdditive); }

void MC_MoveVelocity(MC_MoveVelocity_typ* block) { call_move(*block, fb_id::MC_MoveVelocity); }

// A halt runs through the same states as a movement, but has no target or speed to check.
void MC_Halt(MC_Halt_typ* block) { call_move(*block, fb_id::MC_Halt); }

void MC_KQ_MoveAbsoluteTriggStop(MC_KQ_MoveAbsoluteTriggStop_typ* block)
{
    // The row of this id has the trigger stop set, which adds the check of the trigger input.
    call_move(*block, fb_id::MC_KQ_MoveAbsoluteTriggStop);
}

void MC_KQ_MoveAdditiveTriggStop(MC_KQ_MoveAdditiveTriggStop_typ* block)
{
    call_move(*block, fb_id::MC_KQ_MoveAdditiveTriggStop);
}

void MC_KQ_MoveVelocityTriggStop(MC_KQ_MoveVelocityTriggStop_typ* block)
{
    call_move(*block, fb_id::MC_KQ_MoveVelocityTriggStop);
}
