// Emptying the network trace, and saving it as a data module or a file.

#include "core/state/network_trace.h"
#include "core/state/packed_date.h"
#include "error_numbers.h"
#include "network/trace/trace_commands.h"
#include "network/trace/trace_file.h"
#include "network/transfer/data_modules.h"
#include "network/transfer/nc_files.h"
#include "publish.h"

namespace nc_manager
{
namespace
{

// Gives the error of the first check that fails, or 0 when the request can be carried out. The
// first check relies on dated_file being the highest storage kind that is permitted.
uint16_t error_of_request(const TraceSaveRecord& save)
{
    if (save.storage_kind > storage_kind::dated_file)
        return error::data_object_type_invalid;
    if (save.format != trace_format::binary)
        return error::data_object_format_invalid;
    return save.name[0] == '\0' ? error::object_name_missing : 0;
}

Failed save_as_file(const global_block& manager, const save_names& names, bool dated, data_piece header,
                    data_piece trace, nc_err_rec& error)
{
    const file_place place{.device = names.device, .name = names.name, .extension = ".bin", .dated = dated};
    return nc_file_create(manager, place, header, trace, error);
}

Failed save_as_module(const global_block& manager, const save_names& names, data_piece header,
                      data_piece trace, nc_err_rec& error)
{
    // Header and trace go in as two pieces of one module, so they need not be joined in memory
    // first.
    const new_data_module module{.name = names.name,
                                 .info = {.type = data_module_type::network_trace,
                                          .software_id = software_id::nc,
                                          .version = manager.manager_version},
                                 .data = {header, trace},
                                 .version = manager.manager_version};
    created_data_module created;
    return ncdatmod_create(manager, module, created, error);
}

} // namespace

void rzt_cmd_reset_network_trace(global_block& manager, ncNET_GLOBAL& global)
{
    // Recording pauses so that no entry comes in while the trace is being cleared.
    pause_net_trace(manager);
    clear_net_trace(manager);
    global.trace_keep_startup = 0;
    global.trace_keep_command = 0;
    enable_net_trace(manager, global.trace_on);
    // Cleared last, so that whoever sees 0 here finds the reset done.
    global.trace_reset_pending = 0;
}

void rzt_cmd_save_network_trace(global_block& manager, nc_err_rec& error, TraceSaveRecord& save)
{
    if (const uint16_t number = error_of_request(save)) {
        error = {.number = number};
        return;
    }
    const save_names names(save);
    const bool to_module = save.storage_kind == storage_kind::data_module;
    write_target_date_time_into_net_trace(manager);
    // Only a module is checked for a name already in use. This exit and the one above come before
    // the pause, so neither has to switch recording on again.
    if (to_module && name_is_taken(manager, names.name, data_module_type::network_trace, error))
        return;

    const trace_file_header head =
        make_trace_header(manager, trace_file_header::network, 1, sizeof(trace_file_header));
    // The piece only points to head, which therefore has to live until the save has returned. The
    // image must not change during that time either, hence the pause.
    const data_piece header{&head, sizeof head};
    const data_piece trace{manager.trace.image, manager.trace.image_size};
    pause_net_trace(manager);
    const Failed failed = to_module
                              ? save_as_module(manager, names, header, trace, error)
                              : save_as_file(manager, names, save.storage_kind == storage_kind::dated_file,
                                             header, trace, error);
    // Runs after a failed save too. Passing trace_on instead of a fixed 1 keeps a trace that is
    // switched off from being started by saving it.
    enable_net_trace(manager, manager.net_global->trace_on);
    // After a failure done keeps its value, and only the error tells the outcome.
    if (!failed)
        publish(save.done, 1);
}

} // namespace nc_manager
