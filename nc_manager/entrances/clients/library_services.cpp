/*
 * Answers requests that need no NC object. McNcaction_pParStruct puts trace entries around
 * McNcaction_pParStruct_execute, which picks a handler by subject and then by action. Parameter
 * types and the caller's task class are answered at once, whereas data modules and cyclic library
 * functions are posted to the idle task together with the address of the request, which therefore
 * has to outlive the call. DraxisHwInfoVersionIndependent stands apart from this dispatch and
 * fills a fixed record from an axis structure.
 */
#include "entrances/clients/library_services.h"

#include "actions.h"
#include "core/channels/parameter_types.h"
#include "core/state/error_entry.h"
#include "core/state/idle_task.h"
#include "core/state/network_trace.h"
#include "core/state/object_search.h"
#include "requests.h"

namespace nc_manager
{
namespace
{

/// Short hardware information, independent of the layout of the axis structure.
struct short_hardware_info
{
    uint8_t valid;
    uint8_t network_initialised;
    uint8_t drive_type;
    uint8_t product_type;
    uint16_t drive_version;
    uint16_t object_kind; ///< in the high byte
};
// Callers pass the size of their record and only this size is accepted, so a field added here
// would turn away everyone who still passes 8.
static_assert(sizeof(short_hardware_info) == 8);

constexpr uint8_t last_task_class = 8;

// Clears the results first, so that those of an earlier use of the structure can't be taken for
// the new ones. The returned status only tells whether the job could be posted, not whether the
// module was created.
uint16_t create_data_module(global_block& manager, nc_data_module_req& request)
{
    request.ident = 0;
    request.done = 0;
    request.error = 0;
    request.error_record = no_error;
    return postIdleMessage(manager, idle_job::create_data_module, &request);
}

uint16_t tell_parameter_type(const global_block& manager, mc_par_info_req& request)
{
    // Type and length stay 0 if info_par_dat enters nothing. The status is accepted in either
    // case, so it does not tell whether the parameter is known.
    uint16_t type_and_length[2] = {};
    info_par_dat(manager, request.par_id, type_and_length);
    request.type = type_and_length[0];
    request.length = type_and_length[1];
    return action_status::accepted;
}

uint16_t tell_task_class(const global_block& manager, uint8_t& task_class)
{
    // The class is that of the program in whose context this call runs; without a program id there
    // is nothing to look up.
    const uint32_t program = manager.functions.TcGetCurrentProgramId();
    if (program == 0)
        return action_status::value_missing;
    task_class = static_cast<uint8_t>(manager.functions.cypGetTcNo(program));
    return action_status::accepted;
}

uint16_t install_cyclic_data(global_block& manager, mc_install_function_req& request, void* error_record)
{
    // Classes count from 1 to 8 and the table from 0, so the access to class_task below depends on
    // this check.
    if (request.task_class == 0 || request.task_class > last_task_class)
        return action_status::version_invalid;
    if (error_record == nullptr)
        return action_status::address_missing;
    if (request.function == nullptr || request.argument == nullptr)
        return action_status::value_missing;
    // Each class has room for one function. A later request finds the first one still in place and
    // is told that it is installed, without a comparison of the two.
    if (manager.class_task[request.task_class - 1].installed != nullptr) {
        request.status = library_function_status::installed;
        return action_status::accepted;
    }
    // Written before the job is posted: written afterwards, it could overwrite a result that the
    // idle task has already entered.
    request.status = library_function_status::pending;
    return postIdleMessage(manager, idle_job::install_library_function, &request, error_record);
}

} // namespace

uint16_t DraxisHwInfoVersionIndependent(DRX40AXIS_typ* axis, void* record, uint32_t size, uint16_t version)
{
    constexpr uint16_t known_version = 1;
    if (axis == nullptr)
        return action_status::object_invalid;
    // This pointer only tells whether the structure is in use; the object itself comes from
    // object_of_structure.
    if (axis->head.nc_object == nullptr)
        return action_status::structure_unused;
    const nc_object* object = object_of_structure(*the_manager, axis);
    if (object == nullptr)
        return action_status::object_invalid;
    if (object->kind != nc_object_kind::nc && object->kind != nc_object_kind::cnc)
        return action_status::object_kind_invalid;
    if (object->object_type != nc_object_type::axis && object->object_type != nc_object_type::virtual_axis)
        return action_status::object_type_invalid;
    if (version != known_version)
        return action_status::version_invalid;
    // The last check before the record is written, so every refusal leaves it untouched. The
    // object kind goes into the high byte: a kind of 2 would appear as 0x0200.
    if (size != sizeof(short_hardware_info))
        return action_status::size_invalid;
    *static_cast<short_hardware_info*>(record) = {.valid = axis->hw_info.valid,
                                                  .network_initialised = axis->network.initialised,
                                                  .drive_type = axis->hw_info.drive_type,
                                                  .product_type = axis->hw_info.product_type,
                                                  .drive_version = axis->head.drive_version,
                                                  .object_kind = static_cast<uint16_t>(object->kind << 8)};
    return action_status::accepted;
}

uint16_t McNcaction_pParStruct(MC_NC_LIST* list, void* request, void* value, uint16_t subject,
                               uint16_t action, uint16_t block)
{
    global_block& manager = *static_cast<global_block*>(list);
    // A block of 0 keeps a call out of the trace even while library calls are traced.
    const bool traced = manager.trace.library_calls && block != 0;
    const auto trace = [&](uint16_t info, uint16_t first, uint16_t second, uint16_t third) {
        if (traced)
            write_global_info_net_trace(manager, *manager.global_node, trace_scope::global, info, first,
                                        second, third);
    };
    // Entered before the work starts, so that whatever the action traces itself follows it. An
    // accepted action gets no second entry.
    trace(trace_info::library_action, block, subject, action);
    const uint16_t status = McNcaction_pParStruct_execute(manager, request, value, subject, action);
    if (status != action_status::accepted)
        trace(trace_info::action_status, status, 0, 0);
    return status;
}

uint16_t McNcaction_pParStruct_execute(global_block& manager, void* request, void* value, uint16_t subject,
                                       uint16_t action)
{
    if (request == nullptr)
        return action_status::address_missing;
    switch (subject) {
    case ncDATA_MODULE_SERVICE:
        return action == ncSAVE ? create_data_module(manager, *static_cast<nc_data_module_req*>(request))
                                : action_status::action_invalid;
    case ncPAR_INFO:
        return action == ncINFO ? tell_parameter_type(manager, *static_cast<mc_par_info_req*>(request))
                                : action_status::action_invalid;
    // Here the action decides what request points to: a single byte that receives the class, or a
    // whole installation request.
    case ncTASK_CLASS_SERVICE:
        if (action == task_class_action::of_caller)
            return tell_task_class(manager, *static_cast<uint8_t*>(request));
        // The only action that uses value; it is the address of the error record and goes to the
        // idle task with the request.
        if (action == task_class_action::install_cyclic_data)
            return install_cyclic_data(manager, *static_cast<mc_install_function_req*>(request), value);
        return action_status::action_invalid;
    default: return action_status::subject_invalid;
    }
}

} // namespace nc_manager
