// MC_CamOut: a movement at the speed that the slave has, which only a slave in a cam coupling may start.

#include "cam_in_out.h"

#include "single_axis/moves/move_engine.h"

#include "function_block_ids.h"

void MC_CamOut(MC_CamOut_typ* block) { motion_library::call_move(*block, fb_id::MC_CamOut); }
