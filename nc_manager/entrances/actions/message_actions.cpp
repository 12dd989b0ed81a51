// Actions on the errors that an object shows, and the creation of data modules.

#include "core/state/error_entry.h"
#include "core/state/idle_task.h"
#include "core/state/locks.h"
#include "core/texts/message_text.h"
#include "entrances/actions/action_call.h"
#include "module_object.h"

namespace nc_manager
{
namespace
{

/// The caller may change his request while the idle task still works on it: the task gets a copy.
nc_msg_text_req* private_copy(const action_call& call)
{
    const nc_object& object = call.object;
    switch (object.object_type) {
    case nc_object_type::axis:
    case nc_object_type::virtual_axis:
        return reinterpret_cast<nc_msg_text_req*>(object.axis_record->text_request_copy);
    case nc_object_type::module_object:
        return reinterpret_cast<nc_msg_text_req*>(
            reinterpret_cast<nc_module_object*>(object.user_structure)->command.text_request_copy);
    case nc_object_type::multi_axis_trace: return &call.manager.trace_text_request;
    case nc_object_type::manager: return &call.manager.manager_text_request;
    default: return nullptr;
    }
}

uint16_t compose_text(const action_call& call)
{
    nc_msg_text_req& request = *call.object.message_part;
    if (request.lines == 0 && request.status == text_status::done)
        return action_status::busy;
    if (!refuse_text_request(request))
        post_message_text(call.manager, request, private_copy(call));
    return action_status::accepted;
}

uint16_t switch_error_reading(const action_call& call)
{
    if (!is_any_axis(call.object))
        return action_status::action_invalid;
    call.object.axis_record->error_reading_off = call.action == ncERROR_READING_OFF;
    return action_status::accepted;
}

} // namespace

uint16_t message_action(const action_call& call)
{
    if (!call.object.message_part)
        return action_status::subject_invalid;
    switch (call.action) {
    case ncACKNOWLEDGE: acknowledge_error(call.object); return action_status::accepted;
    case ncMESSAGE_TEXT: return compose_text(call);
    case ncERROR_READING_ON:
    case ncERROR_READING_OFF: return switch_error_reading(call);
    default: return action_status::action_invalid;
    }
}

uint16_t create_data_module(const action_call& call)
{
    const nc_object& object = call.object;
    if (!object.service_part || !object.request_copy)
        return action_status::object_type_invalid;
    request_of(object) = *object.service_part;
    auto* job = static_cast<nc_data_module_req*>(request_of(object).data_address);
    if (!job)
        return action_status::address_missing;
    job->ident = 0;
    job->done = 0;
    job->error = 0;
    job->error_record = no_error;
    return postIdleMessage(call.manager, idle_job::create_data_module, job, &object);
}

} // namespace nc_manager
