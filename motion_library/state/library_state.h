/// The manager and the library's own memory, as the start found and made them. All 0 before the start and after the end.
#pragma once

#include "manager_lists.h"
#include "selectors.h"

#include <cstdint>

namespace motion_library
{

struct McList;

/// The manager's memory, and the library's.
extern MC_NC_LIST* p_nc_list;
extern McList* p_mc_list;
extern uint8_t initError;     ///< the start failed: no hook runs, no axis can be used
extern uint16_t alloc_status; ///< what the last `ncalloc` of the start has returned
/// The functions that the manager has published for the library.
extern net_trace_fb_function* p_NetTraceInfo_MC_FB;
extern enter_error_function* p_EnterErrorRecord;
extern parstruct_action_function* p_McNcaction_pParStruct;

/// Returns the cycle time of a task class in µs. Task class 0 stands for the NC task class.
inline uint32_t cycle_time_of(uint8_t task_class)
{
    return task_class == 0 ? p_nc_list->nc_cycle_us : p_nc_list->task_class[task_class - 1].cycle_us;
}

} // namespace motion_library
