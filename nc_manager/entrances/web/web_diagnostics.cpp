#include "entrances/web/web_diagnostics.h"

#include "actions.h"
#include "core/runtime/platform_functions.h"
#include "core/state/logbook_entries.h"
#include "core/state/object_parts.h"
#include "core/texts/text_element.h"
#include "core/xml/counted_text.h"
#include "entrances/web/error_answers.h"
#include "entrances/web/web_actions.h"
#include "error_numbers.h"
#include "kernel.h"

#include <cstdio>
#include <cstring>

namespace nc_manager
{
namespace
{

constexpr const char* fifo_name = "Drx40HvcFifo";
constexpr const char* task_name = "Drx40HvcTask";

struct web_message
{
    static constexpr uint32_t code_of_requests = 252;

    uint32_t code;
    uint32_t ident;
    uint32_t action;
    web_request* request;
};
static_assert(sizeof(web_message) == 16);

/// True, for those who go on only without an error.
bool keep_init_error(web_state& web, uint16_t number, const char* first_line, const char* second_line)
{
    web.init_error = number;
    text_string_copy(first_line, std::strlen(first_line), web.line[0], sizeof web.line[0]);
    text_string_copy(second_line, std::strlen(second_line), web.line[1], sizeof web.line[1]);
    return true;
}

void check_clock(const HxFunct& functions, web_state& web)
{
    constexpr const char* missing = "HVC Motion: HX function missing";
    if (!functions.siosClockGetTime)
        keep_init_error(web, error::web_platform_function_missing, "HVC Motion: siosClockGetTime()", missing);
    else if (!functions.DT_TO_DTStructure)
        keep_init_error(web, error::web_platform_function_missing, "HVC Motion: DT_TO_DTStructure()",
                        missing);
}

/// The diagnostics record with a trace object of their own, beside that of the application.
void create_trace_object(global_block& manager, web_state& web)
{
    nc_object& object = web.trace_object;
    const uint16_t channel = manager.trace_object->channel + 1;
    init_object(object, *manager.global_node, nc_object_type::multi_axis_trace, channel);
    bind_user_structure(object, web.trace.head, sizeof(MultiAxTrace), web.trace.message);
    nc_user_head& head = web.trace.head;
    head.interface_type = head.interface_index = head.node = 0;
    web.trace.save.storage_kind = storage_kind::data_module_with_own_name;
    object.flags |= object_flag::commands_allowed;
    object.enabled = 1;
    manager.diagnostics.trace_object = &object;
}

void HvcMotionIdleTask(void* argument)
{
    constexpr int32_t forever = -1;
    global_block& manager = *static_cast<global_block*>(argument);
    for (;;) {
        web_message message{};
        if (RtkReadFifo(manager.diagnostics.fifo, &message, sizeof message, forever) == 0 &&
            message.code == web_message::code_of_requests)
            HvcMotionAction_Execute(manager, message.ident, message.action, *message.request);
    }
}

/// One kernel call of the installation. Returns true when it has failed.
bool failed(web_state& web, Status status, const char* function, const char* what, uint16_t number)
{
    return status != 0 &&
           keep_init_error(web, number,
                           log_text("Error of %s(): %lu", function, static_cast<unsigned long>(status)),
                           log_text("Error %s", what));
}

/// What an earlier run of the manager has left is replaced.
void HvcMotionIdleTaskInstall(global_block& manager, web_state& web)
{
    constexpr uint32_t fifo_size = 20 * sizeof(web_message);
    constexpr uint32_t priority = 9;
    constexpr uint32_t stack_size = 4096;
    diagnostics_state& diagnostics = manager.diagnostics;
    nc_task& task = diagnostics.task;
    std::snprintf(task.name, sizeof task.name, "%s", task_name);

    uint32_t left = 0;
    if (RtkGetIdent(task_name, &left) == 0 &&
        failed(web, RtkDeleteTask(left), "RtkDeleteTask", "deleting HVC Motion Task",
               error::web_task_delete_failed))
        return;
    if (RtkGetIdent(fifo_name, &left) == 0 &&
        failed(web, RtkDeleteFifo(left), "RtkDeleteFifo", "deleting HVC Motion Fifo",
               error::web_fifo_delete_failed))
        return;
    if (failed(web, RtkCreateFifo(fifo_name, fifo_size, 0, &diagnostics.fifo), "RtkCreateFifo",
               "creating HVC Motion Fifo", error::web_fifo_create_failed))
        return;
    failed(web,
           RtkCreateTask(task_name, priority, stack_size, stack_size, 0, HvcMotionIdleTask, &manager,
                         &task.task),
           "RtkCreateTask", "creating HVC Motion Task", error::web_task_create_failed);
}

uint32_t HvcMotionAction_SendMsg(global_block& manager, uint32_t ident, uint32_t action, web_request& request)
{
    request.answer = request.error_answer = nullptr;
    request.answer_length = request.error_answer_length = 0;
    request.code = web_code::busy;
    if (manager.manager_control & control_bit::diagnostics_trace)
        HvcMotionAction_NetTrace(manager, ident, action, diagnostics_trace::requested, nullptr);
    const web_message message{web_message::code_of_requests, ident, action, &request};
    const Status status = RtkWriteFifo(manager.diagnostics.fifo, &message, sizeof message, 0);
    if (status != 0) {
        const nc_err_rec error{.number = error::web_fifo_write_failed, .info = status};
        HvcMotionAction_NetTrace(manager, ident, action, diagnostics_trace::failed, &error);
        request.code = web_code::done;
    }
    return status;
}

void refuse_for_init_error(global_block& manager, web_state& web, uint32_t ident, uint32_t action,
                           web_request& request)
{
    if (!web.lines_written) {
        web.lines_written = 1;
        for (const auto& line : web.line)
            log_error(line);
    }
    const nc_err_rec error{.number = web.init_error};
    HvcMotionAction_NetTrace(manager, ident, action, diagnostics_trace::failed, &error);
    answer_text answer{};
    create_error_answer(manager, web, error, action, answer);
    request.error_answer = answer.text;
    request.error_answer_length = answer.length;
    request.code = web_code::failed;
}

} // namespace

void HvcMotionInit(global_block& manager)
{
    add_built_in_texts(manager);
    void* memory = nullptr;
    if (nc_mem_alloc_and_clear(sizeof(web_state), &memory) != 0)
        return;
    web_state& web = *static_cast<web_state*>(memory);
    manager.diagnostics.web = &web;
    create_trace_object(manager, web);
    check_clock(manager.functions, web);
}

uint32_t HvcMotionAction_Frame(uint32_t object, uint32_t action, web_request* request)
{
    if (the_manager == nullptr)
        return error::no_manager;
    global_block& manager = *the_manager;
    if (manager.diagnostics.web == nullptr)
        return action_status::no_action_function;
    web_state& web = *manager.diagnostics.web;
    if (web.init_error == 0 && manager.diagnostics.task.task == 0)
        HvcMotionIdleTaskInstall(manager, web);
    if (web.init_error == 0)
        return HvcMotionAction_SendMsg(manager, object, action, *request);
    refuse_for_init_error(manager, web, object, action, *request);
    return 0;
}

} // namespace nc_manager
