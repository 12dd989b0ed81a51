/// What the web diagnostics can be asked. Each action writes its answer into the text it is given, or leaves an error in
/// the call.
#pragma once

#include "entrances/web/web_state.h"
#include "failed.h"

#include <cstdint>

namespace nc_manager
{

using web_action = void(web_call& call, XmlText& answer);

// Objects.
/// Returns true when there is no memory for the list.
Failed build_object_list(web_call& call);
web_action HvcMotionAction_CreateNcObjList;
web_action HvcMotionAction_CreateAxisInfo;
web_action HvcMotionAction_CreateErrorInfo;
web_action HvcMotionAction_GetBasicInfo;

// Traces.
web_action HvcMotionAction_SaveNetTrace;
web_action HvcMotionAction_CreateParTraceConfig;
web_action HvcMotionAction_LoadParTraceConfig;
web_action HvcMotionAction_StartParTrace;
web_action HvcMotionAction_StopParTrace;
web_action HvcMotionAction_GetParTraceInfo;

/// State of the multi-axis traces, as the answers tell it.
enum class par_trace_status : uint8_t
{
    idle,
    own_running,
    other_running,
    stopping
};
par_trace_status HvcMotion_ParTraceStatus(const global_block& manager);
const char* trace_module_name(const web_state& web);

/// Serves one request and fills its record; the code comes last. The upper bit of `action` only gives its last answer back.
void HvcMotionAction_Execute(global_block& manager, uint32_t ident, uint32_t action, web_request& request);

/// Marks of a request.
namespace diagnostics_trace
{
inline constexpr uint16_t done = 65451;
inline constexpr uint16_t failed = 65453;
inline constexpr uint16_t requested = 65454;
} // namespace diagnostics_trace

/// Marks a request in the network trace, with its error if it has one.
void HvcMotionAction_NetTrace(global_block& manager, uint32_t ident, uint32_t action, uint16_t info,
                              const nc_err_rec* error);

} // namespace nc_manager
