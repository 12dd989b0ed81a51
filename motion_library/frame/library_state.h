/// The manager and the library's own memory, as the start found and made them. All 0 before the start and after the end.
#pragma once

#include "selectors.h"

#include <cstdint>

namespace motion_library
{

struct McList;

extern MC_NC_LIST* p_nc_list;
extern McList* p_mc_list;
extern uint8_t initError; ///< the start failed: no hook runs, no axis can be used
extern uint16_t alloc_status;
extern net_trace_fb_function* p_NetTraceInfo_MC_FB;
extern enter_error_function* p_EnterErrorRecord;
extern parstruct_action_function* p_McNcaction_pParStruct;

} // namespace motion_library
