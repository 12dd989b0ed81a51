/*
 * Gives the shared globals their one definition; static storage makes them zero before any code
 * runs.
 */
#include "state/library_state.h"

namespace motion_library
{

MC_NC_LIST* p_nc_list;
McList* p_mc_list;
uint8_t initError;
uint16_t alloc_status;
net_trace_fb_function* p_NetTraceInfo_MC_FB;
enter_error_function* p_EnterErrorRecord;
parstruct_action_function* p_McNcaction_pParStruct;

} // namespace motion_library
