// MC_GearOut: a movement at the speed that the slave has, which only a slave in gear may start.

#include "gears.h"

#include "single_axis/moves/move_engine.h"

#include "function_block_ids.h"

void MC_GearOut(MC_GearOut_typ* block) { motion_library::call_move(*block, fb_id::MC_GearOut); }
