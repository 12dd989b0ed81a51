// Data of the set-up functions: parameters that a table gives them before they start, and results that are saved.

#include "core/runtime/platform_modules.h"
#include "core/state/object_parts.h"
#include "data_module.h"
#include "error_numbers.h"
#include "network/transfer/data_modules.h"
#include "network/transfer/parameter_tables.h"
#include "network/transfer/saved_init_parameters.h"
#include "network/transfer/table_parameters.h"
#include "network/transfer/transfer_jobs.h"
#include "publish.h"

#include <cstddef>

namespace nc_manager
{
namespace
{

using setup_name = terminated_text<sizeof axis_setup::name>;

/// The manager's own table for the kind of set-up, when the user has none.
const module_section* built_in_table(const global_block& manager, uint16_t kind)
{
    switch (kind) {
    case setup_kind::induction_motor: return &manager.setup_template[0];
    case setup_kind::synchronous_motor: return &manager.setup_template[1];
    case setup_kind::torque_ripple: return &manager.setup_template[2];
    default: return nullptr;
    }
}

/// Returns true when the table cannot be used, with one of the errors that belong to tables.
bool find_table(const global_block& manager, const char* name, object_data& table, nc_err_rec& error)
{
    if (!nc_get_datobj_data(manager, {.name = name, .nc_type = data_module_type::parameter_table}, table,
                            error))
        return false;
    error.number += error::table_missing - error::data_module_missing;
    return true;
}

Failed save_as_table(const module_request& request, DRX40AXIS_typ& setup, uint16_t kind, const char* name)
{
    object_data table;
    if (find_table(request.manager, name, table, request.error)) {
        const module_section* const own = built_in_table(request.manager, kind);
        if (request.error.number != error::table_missing || own == nullptr || own->address == nullptr)
            return true;
        request.error = {};
        table.data = static_cast<const uint8_t*>(own->address);
        table.length = own->length;
        table.memory_type = user_module_memory;
    }
    stored_table stored;
    if (rzt_cmd_xml_drx_par_upload_execute(request, table, false,
                                           {.name = name, .memory_type = table.memory_type}, stored))
        return true;
    setup.setup.ident = stored.ident;
    return stored.parameters == 0 ? request.refuse(error::table_without_parameters) : false;
}

Failed save_in_module(const module_request& request, DRX40AXIS_typ& setup, const structure_range& results,
                      const char* name)
{
    return rzt_cmd_save_init_par(
        request.manager,
        {.object = request.requester, .source = setup, .module = name, .window = results, .must_exist = true},
        setup.setup.ident, request.error);
}

/// What a movement finds out, and an autotuning.
constexpr structure_range jolt_time{.length = sizeof axis_limits::jolt_time,
                                    .offset = offsetof(DRX40AXIS_typ, limits.jolt_time)};
constexpr structure_range controller{.length = sizeof(axis_controller),
                                     .offset = offsetof(DRX40AXIS_typ, controller)};
static_assert(jolt_time.offset == 400 && controller.offset == 440 && controller.length == 208);

Failed save_results(const module_request& request, DRX40AXIS_typ& setup, uint16_t kind, const char* name)
{
    switch (kind) {
    case setup_kind::table:
    case setup_kind::induction_motor:
    case setup_kind::synchronous_motor:
    case setup_kind::phasing:
    case setup_kind::torque_ripple: return save_as_table(request, setup, kind, name);
    case setup_kind::movement: return save_in_module(request, setup, jolt_time, name);
    case setup_kind::controller: return save_in_module(request, setup, controller, name);
    default: return false;
    }
}

} // namespace

Failed rzt_save_setup_parameters(const module_request& request)
{
    const nc_axis_record& record = *request.requester.axis_record;
    DRX40AXIS_typ& setup = *record.setup_structure;
    const setup_name name(setup.setup.name);
    if (name.text[0] == '\0')
        return request.refuse(error::object_name_missing);
    if (save_results(request, setup, record.setup_kind, name.text))
        return true;
    publish(setup.setup.done, 1);
    return false;
}

void rzt_cmd_setup_ini_apt_par(global_block& manager, nc_object& object, DRX40AXIS_typ& structure,
                               parameter_list& list)
{
    /// The list has room for the command that starts the function, too.
    constexpr uint16_t most_parameters = 48;
    drive_node& node = node_of(object);
    nc_err_rec& error = channel_of(node, object).job_error;
    const setup_name name(structure.setup.name);
    if (name.text[0] == '\0') {
        error = {.number = error::object_name_missing};
        return;
    }
    object_data table;
    if (find_table(manager, name.text, table, error))
        return;
    drive_parameter_reader reader = reader_of(table.data, table.length);
    TableParameters parameters(manager, node, reader, false);
    while (parameters.next(error) == table_reading::parameter) {
        if (list.count == most_parameters) {
            error = {.number = error::setup_too_many_parameters, .info = most_parameters + 1};
            return;
        }
        table_value value;
        if (parameters.convert(value, error))
            return;
        if (!value.fits_into_request()) {
            error = {.number = error::setup_value_too_long, .info = parameters.par_id()};
            return;
        }
        list.add_bytes(parameters.par_id(), value.data, value.length);
    }
}

} // namespace nc_manager
