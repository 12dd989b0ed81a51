// Actions of the recorders: those of single drive channels (module objects) and those that record several axes.

#include "core/commands/module_commands.h"
#include "entrances/actions/action_call.h"
#include "error_numbers.h"
#include "module_object.h"
#include "network/trace/multi_axis_trace.h"

namespace nc_manager
{
namespace
{

/// `status` of a recorder that the manager has started; from the drive come other values.
constexpr uint8_t recorder_started = 20;
constexpr uint8_t blocked_by_other_trace = 21;

outcome run(const action_call& call, uint16_t state)
{
    call.object.command_state = state;
    return queue_command_now;
}

/// The refusal becomes an error record of the object.
outcome report(const action_call& call, uint16_t error_number)
{
    call.object.command_argument = error_number;
    return run(call, module_state::report_error);
}

outcome start_recorder(const action_call& call, nc_module_object& module)
{
    if (module.trace.status > 1)
        return report(call, error::trace_is_active);
    module.trace.status = recorder_started;
    return run(call, module_state::start);
}

outcome upload_recording(const action_call& call, nc_module_object& module)
{
    if (module.command.word & module_command_word::upload_pending)
        return report(call, error::trace_upload_is_active);
    if (nc_upload_status* status = module.trace.upload_status) {
        status->data_length = 0;
        status->error = 0;
    }
    return run(call, module_state::prepare_upload);
}

// --- multi-axis traces

bool is_diagnostics_trace(const action_call& call)
{
    return &call.object == call.manager.diagnostics.trace_object;
}

void clear_result(multi_axis_trace& trace)
{
    trace.save.result = 0;
    trace.save.done = 0;
    trace.save.error = 0;
}

outcome start_trace(const action_call& call, multi_axis_trace& trace)
{
    global_block& manager = call.manager;
    if (manager.active_trace != 0)
        return report(call, error::trace_is_active);
    trace.status = recorder_started;
    manager.active_trace = static_cast<uint8_t>(call.object.channel + 1);
    manager.trace_stop_requested = 0;
    manager.trace_upload_when_finished = call.action == ncSTART_AND_SAVE;
    if (manager.trace_upload_when_finished)
        clear_result(trace);
    if (is_diagnostics_trace(call))
        manager.multi_axis_trace->status = blocked_by_other_trace;
    return run(call, module_state::start);
}

outcome stop_trace(const action_call& call)
{
    call.manager.trace_stop_requested = call.manager.active_trace != 0;
    call.manager.trace_upload_when_finished = 0;
    return run(call, module_state::stop);
}

outcome save_recording(const action_call& call, multi_axis_trace& trace)
{
    clear_result(trace);
    return run(call, module_state::upload);
}

outcome configuration_action(const action_call& call, multi_axis_trace& trace)
{
    const bool records = trace.status > 1 && trace.status != blocked_by_other_trace;
    switch (call.action) {
    case ncLOAD:
        if (records)
            return report(call, error::trace_is_active);
        clear_result(trace);
        return run(call, module_state::load_configuration);
    case ncSAVE: clear_result(trace); return run(call, module_state::save_configuration);
    default: return answer(action_status::action_invalid);
    }
}

} // namespace

outcome module_object_action(const action_call& call)
{
    if (call.subject != ncTRACE)
        return answer(action_status::subject_invalid);
    auto& module = *reinterpret_cast<nc_module_object*>(call.object.user_structure);
    module.command.requester = &call.object;
    switch (call.action) {
    case ncSTART: return start_recorder(call, module);
    case ncSTOP: return run(call, module_state::stop);
    case ncUPLOAD: return upload_recording(call, module);
    default: return answer(action_status::action_invalid);
    }
}

outcome multi_axis_trace_action(const action_call& call)
{
    auto& trace =
        static_cast<multi_axis_trace&>(*reinterpret_cast<MultiAxTrace*>(call.object.user_structure));
    trace.requester = &call.object;
    if (call.subject == ncTRACE_CONFIG)
        return configuration_action(call, trace);
    if (call.subject != ncTRACE)
        return answer(action_status::subject_invalid);
    switch (call.action) {
    case ncSTART:
    case ncSTART_AND_SAVE: return start_trace(call, trace);
    case ncSTOP: return stop_trace(call);
    case ncSAVE:
    case ncSAVE_RECORDING: return save_recording(call, trace);
    default: return answer(action_status::action_invalid);
    }
}

} // namespace nc_manager
