#include "entrances/web/web_actions.h"

#include "core/state/network_trace.h"
#include "entrances/web/error_answers.h"
#include "entrances/web/request_text.h"
#include "error_numbers.h"
#include "parameter_ids.h"
#include "publish.h"

#include <algorithm>
#include <cstring>
#include <iterator>

namespace nc_manager
{
namespace
{

/// When the manager ends, the platform wants to know.
void define_exit_function(web_call& call, XmlText&)
{
    diagnostics_state& diagnostics = call.manager.diagnostics;
    diagnostics.exit_function = nullptr;
    diagnostics.exit_argument = nullptr;
    nc_xml_scan scan;
    if (HvcMotionAction_InitParseXmlInput(call, scan, "HVC_Motion_DefineExitFunction"))
        return;
    uint32_t function = 0, argument = 0;
    read_attributes(scan, {{.name = "PtrFunction", .number = &function},
                           {.name = "PtrFunctionPar", .number = &argument}});
    if (function == 0) {
        call.refuse(error::web_exit_function_missing);
    } else if (argument == 0) {
        call.refuse(error::web_exit_arguments_missing);
    } else {
        diagnostics.exit_function =
            reinterpret_cast<decltype(diagnostics.exit_function)>(static_cast<uintptr_t>(function));
        diagnostics.exit_argument = reinterpret_cast<void*>(static_cast<uintptr_t>(argument));
    }
}

struct action_row
{
    uint32_t number;
    web_action* run;
    bool answers;                              ///< with a text
    answer_text listed_object::*object_answer; ///< that of a single object; 0 = the action is not for one
    bool uses_list;
};

constexpr uint32_t build_list_action = 2;

constexpr action_row actions[] = {
    {1, define_exit_function, false, nullptr, false},
    {build_list_action, HvcMotionAction_CreateNcObjList, true, nullptr, false},
    {3, HvcMotionAction_CreateAxisInfo, true, &listed_object::axis_information, true},
    {4, HvcMotionAction_CreateErrorInfo, true, &listed_object::errors, true},
    {5, HvcMotionAction_SaveNetTrace, false, nullptr, false},
    {6, HvcMotionAction_CreateParTraceConfig, false, nullptr, false},
    {7, HvcMotionAction_LoadParTraceConfig, false, nullptr, false},
    {8, HvcMotionAction_StartParTrace, false, nullptr, false},
    {9, HvcMotionAction_StopParTrace, false, nullptr, false},
    {10, HvcMotionAction_GetParTraceInfo, true, nullptr, false},
    {11, HvcMotionAction_CreateNcObjList, true, nullptr, true},
    {12, HvcMotionAction_GetBasicInfo, true, nullptr, true},
};
static_assert(std::size(actions) == last_web_action);

/// Returns 0 when there is no object with this ident.
listed_object* HvcMotion_NcObjIdent_of_Axis(web_state& web, uint32_t ident)
{
    listed_object* const end = web.object + web.object_count;
    listed_object* const found =
        std::find_if(web.object, end, [&](const listed_object& listed) { return ident_of(listed) == ident; });
    return found != end ? found : nullptr;
}

/// Returns true when the action cannot be done for this ident.
bool select_object(web_call& call, const action_row& action, uint32_t ident)
{
    const auto refuse = [&](uint16_t number) {
        call.refuse(number);
        return true;
    };
    if (action.object_answer == nullptr && ident != 0)
        return refuse(error::web_object_ident_not_zero);
    if (action.uses_list && call.web.object == nullptr)
        return refuse(error::web_object_list_missing);
    if (ident == 0)
        return false;
    call.object = HvcMotion_NcObjIdent_of_Axis(call.web, ident);
    return call.object == nullptr ? refuse(error::web_object_ident_invalid) : false;
}

answer_text* kept_answer(const web_call& call, const action_row& action)
{
    if (call.object != nullptr)
        return &(call.object->*action.object_answer);
    return action.answers ? &call.web.answer[action.number] : nullptr;
}

/// Returns the text for the client, if there is one.
answer_text serve(web_call& call, uint32_t number, uint32_t ident)
{
    const auto* const action =
        std::find_if(std::begin(actions), std::end(actions),
                     [&](const action_row& row) { return row.number == (number & ~only_release); });
    if (action == std::end(actions)) {
        call.refuse(error::web_action_id_invalid);
        return {};
    }
    if (select_object(call, *action, ident))
        return {};
    answer_text* const answer = kept_answer(call, *action);
    if (answer != nullptr && release(*answer)) {
        call.refuse(error::web_memory_free_failed);
        return {};
    }
    if (number & only_release)
        return {};

    if (action->number == build_list_action && build_object_list(call))
        return {};
    XmlText text;
    action->run(call, text);
    if (answer == nullptr || call.error.number != 0)
        return {};
    if (text.finish(*answer))
        call.refuse(error::web_memory_failed);
    return *answer;
}

} // namespace

void HvcMotionAction_NetTrace(global_block& manager, uint32_t ident, uint32_t action, uint16_t info,
                              const nc_err_rec* error)
{
    const listed_object* const listed = HvcMotion_NcObjIdent_of_Axis(*manager.diagnostics.web, ident);
    const nc_object* const object = listed != nullptr ? listed->deployed->object : nullptr;
    const drive_node& node = object != nullptr ? node_of(*object) : *manager.global_node;
    const trace_scope scope = object != nullptr ? trace_scope::node : trace_scope::global;
    const auto trace = [&](uint16_t code, const uint8_t(&value)[6]) {
        write_info_net_trace_pardat6B(node, scope, 0, 0, code, value);
    };

    uint8_t request[6] = {};
    std::memcpy(request, &action, sizeof action);
    if (error != nullptr)
        std::memcpy(request + sizeof action, &error->number, sizeof error->number);
    trace(info, request);
    if (error == nullptr)
        return;
    uint8_t record[6];
    std::memcpy(record, &error->number, sizeof error->number);
    std::memcpy(record + sizeof error->number, &error->info, sizeof error->info);
    trace(parid::drive_error_record, record);
}

void HvcMotionAction_Execute(global_block& manager, uint32_t ident, uint32_t action, web_request& request)
{
    web_state& web = *manager.diagnostics.web;
    web_call call{manager, web, nullptr, request};
    const answer_text answer = serve(call, action, ident);
    if (call.error.number == 0) {
        if (manager.manager_control & control_bit::diagnostics_trace)
            HvcMotionAction_NetTrace(manager, ident, action, diagnostics_trace::done, nullptr);
        request.answer = answer.text;
        request.answer_length = answer.length;
        publish(request.code, web_code::done);
        return;
    }
    HvcMotionAction_NetTrace(manager, ident, action, diagnostics_trace::failed, &call.error);
    answer_text error_answer{};
    create_error_answer(manager, web, call.error, action, error_answer);
    request.error_answer = error_answer.text;
    request.error_answer_length = error_answer.length;
    publish(request.code, web_code::failed);
}

} // namespace nc_manager
