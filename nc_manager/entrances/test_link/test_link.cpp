#include "entrances/test_link/test_link.h"

#include "core/runtime/platform_functions.h"
#include "core/state/idle_task.h"
#include "core/state/word_halves.h"
#include "entrances/test_link/test_link_area.h"
#include "module_object.h"

#include <cstring>

namespace nc_manager
{
namespace
{

constexpr uint32_t size_without_records =
    sizeof(test_link_head) + sizeof(test_link_control) + 2; // the records may end at an odd word

void describe(nc_object& object, nc_test_record& record)
{
    const drive_node& node = node_of(object);
    record = {.object_type = object.object_type,
              .node = node.node,
              .channel = static_cast<uint8_t>(object.channel),
              .interface_index = node.interface_index,
              .network_kind = node.network_kind,
              .init_error = node.init_error.number != 0 ? test_status::init_error : uint16_t{0}};
    store_halves(record.user_structure, object.user_structure);
    std::memcpy(record.init_parameter_module, object.init_par_name, sizeof record.init_parameter_module);
    object.test_record = &record;
}

bool has_command(const nc_object& object)
{
    const nc_test_link* const fields = test_fields(object);
    return fields != nullptr && (fields->command != 0 || fields->request != 0);
}

/// The next object with a command, in turn, so that none has to wait for ever.
nc_object* find_command(test_link_control& control, unsigned count)
{
    for (unsigned i = 0; i < count; ++i) {
        nc_object* const object = control.next;
        control.next = object == control.last ? control.first : object + 1;
        if (has_command(*object))
            return object;
    }
    return nullptr;
}

void nclink_cmd_exe_during_BasisInit(global_block& manager)
{
    nc_object& object = *control_of_link(manager).executing;
    if (object.axis_record != nullptr && object.pending_switch == pending_switch::none)
        execute_test_command(manager, object, true);
}

} // namespace

nc_test_link* test_fields(const nc_object& object)
{
    switch (object.object_type) {
    case nc_object_type::axis:
    case nc_object_type::virtual_axis:
        return &reinterpret_cast<DRX40AXIS_typ*>(object.user_structure)->test_link;
    case nc_object_type::module_object:
        return &reinterpret_cast<nc_module_object*>(object.user_structure)->test_link;
    case nc_object_type::multi_axis_trace:
        return &reinterpret_cast<MultiAxTrace*>(object.user_structure)->test_link;
    default: return nullptr;
    }
}

void nclink_init(global_block& manager)
{
    nc_man_info& info = manager.info;
    if (manager.link_area != nullptr || info.link_error != 0)
        return;
    const uint16_t count = manager.object_count;
    if (count == 0) {
        info.link_error = test_status::no_objects;
        return;
    }
    const uint16_t status =
        nc_mem_alloc_and_clear(size_without_records + sizeof(nc_test_record) * count, &manager.link_area);
    if (status != 0) {
        manager.link_area = nullptr;
        info.link_error = test_status::no_memory;
        info.link_error_info = status;
        return;
    }
    head_of_link(manager) = {.manager_version = manager.manager_version,
                             .init_error =
                                 manager.init_error.number != 0 ? test_status::init_error : uint16_t{0},
                             .object_count = count};
    for (unsigned i = 0; i < count; ++i)
        describe(manager.first_object[i], records_of_link(manager)[i]);
    test_link_control& control = control_of_link(manager);
    control.next = control.first = manager.first_object;
    control.last = manager.first_object + count - 1;

    store_halves(info.link_area, manager.link_area);
    info.link_marker1 = 0xBA98;
    info.link_marker2 = 0xFEDC;
}

void nclink_cmd_tst(global_block& manager)
{
    test_link_head& head = head_of_link(manager);
    test_link_control& control = control_of_link(manager);
    if (control.busy)
        return;
    nc_object* const object = find_command(control, head.object_count);
    if (object == nullptr)
        return;
    control.executing = object;
    if (manager.state < startup_state::running) {
        nclink_cmd_exe_during_BasisInit(manager);
        return;
    }
    control.busy = 1;
    head.post_status = postIdleMessage(manager, idle_job::link_command);
    const bool posted = head.post_status == 0;
    head.post_error = posted ? uint16_t{0} : test_status::not_posted;
    if (!posted)
        control.busy = 0;
}

void nclink_cmd_exe(global_block& manager)
{
    test_link_control& control = control_of_link(manager);
    if (control.executing->pending_switch == pending_switch::none)
        execute_test_command(manager, *control.executing, false);
    control.busy = 0;
}

} // namespace nc_manager
