// Transfers of data blocks, parameter sequences, parameter tables and cam profiles. They take long: the module object of
// the channel serves them, and the axis is free for other commands meanwhile.

#include "core/commands/module_commands.h"
#include "core/commands/setup_parameters.h"
#include "entrances/actions/action_call.h"
#include "entrances/actions/action_dispatcher.h"
#include "parameter_ids.h"

#include <algorithm>
#include <iterator>

namespace nc_manager
{
namespace
{

struct transfer_row
{
    uint16_t subject;
    uint16_t action;
    uint8_t kind;
    uint16_t target_par_id;
    bool from_axis_structure; ///< described there; else by a record that the service request points to
    bool for_library;         ///< may always use the parameters reserved for the library
};

constexpr transfer_row rows[] = {
    {ncDATA_BLOCK, ncDOWNLOAD, transfer_kind::block_download, 0, true, false},
    {ncDATA_BLOCK, ncUPLOAD, transfer_kind::block_upload, 0, true, false},
    {ncDATA_BLOCK, ncREAD, transfer_kind::block_read, 0, true, false},
    {ncCAM_DATA, ncDOWNLOAD, transfer_kind::block_download, parid::cam_data, false, false},
    {ncPAR_TABLE_FILE, ncDOWNLOAD, transfer_kind::table_download, 0, true, false},
    {ncPAR_TABLE_FILE, ncUPLOAD, transfer_kind::table_upload, 0, true, true},
    {ncPAR_TABLE, ncDOWNLOAD, transfer_kind::table_download, 0, false, false},
    {ncPAR_TABLE, ncUPLOAD, transfer_kind::table_upload, 0, false, true},
    {ncPAR_SEQUENCE, ncDOWNLOAD, transfer_kind::block_download, parid::sequence_data, false, false},
    {ncPAR_SEQUENCE, ncDOWNLOAD_AND_INIT, transfer_kind::block_download, parid::sequence_data, false, false},
};

/// The library adds a flag to the actions that it uses itself.
uint16_t plain_action(uint16_t action) { return action & ~action_flag::library; }

const transfer_row* find_row(uint16_t subject, uint16_t action)
{
    const auto* row = std::find_if(std::begin(rows), std::end(rows), [&](const transfer_row& candidate) {
        return candidate.subject == subject && candidate.action == plain_action(action);
    });
    return row != std::end(rows) ? row : nullptr;
}

/// Profiles in memory go out beside everything else; those in data modules are read by the idle task.
bool goes_parallel(const action_call& call, const nc_transfer& transfer)
{
    constexpr uint16_t without_index = 1;
    if (transfer.target_par_id != parid::cam_data || !transfer.request)
        return false;
    const bool in_memory = transfer.request->name[0] == '\0' && !(transfer.request->flags & without_index);
    return in_memory && (call.node.virtual_kind == virtual_drive::emulated ||
                         call.manager.configured.parallel_cam_transfer);
}

void clear_answer(nc_data_block& block)
{
    block.done = 0;
    block.error = 0;
    block.result_length = 0;
}

void clear_answer(ParDataObjRequest* request)
{
    if (!request)
        return;
    request->result = 0;
    request->init_done = 0;
    request->done = 0;
    request->error = 0;
}

} // namespace

bool is_transfer(uint16_t subject, uint16_t action) { return find_row(subject, action) != nullptr; }

bool is_transfer_subject(uint16_t subject)
{
    return std::any_of(std::begin(rows), std::end(rows),
                       [subject](const transfer_row& row) { return row.subject == subject; });
}

outcome transfer_action(const action_call& call)
{
    const transfer_row& row = *find_row(call.subject, call.action);
    nc_axis_record& record = *call.object.axis_record;
    nc_transfer& transfer = record.transfer;
    const bool starts_sequence = row.action == ncDOWNLOAD_AND_INIT;
    if (transfer.kind != transfer_kind::none || (starts_sequence && record.sequence_busy))
        return answer(action_status::busy);

    transfer = {};
    transfer.kind = row.kind;
    transfer.target_par_id = row.target_par_id;
    transfer.library_caller = row.for_library || (call.action & action_flag::library);
    if (row.from_axis_structure) {
        transfer.axis_object = &call.object;
        transfer.alternative_structure = (call.flags & caller::alternative_structure) != 0;
        clear_answer(data_block_of(transfer));
    } else {
        transfer.request = static_cast<ParDataObjRequest*>(call.object.service_part->data_address);
        transfer.parallel = goes_parallel(call, transfer);
        if (starts_sequence) {
            begin_sequence(call.object, transfer.request);
            transfer.init_par_id = is_axis(call.object) ? parid::sequence_init : parid::vax_sequence_init;
        }
        clear_answer(transfer.request);
    }
    hand_over_transfer(call.manager, call.node, call.object,
                       callers_task_class(call) == call.manager.nc_task_class);
    return answer(action_status::accepted);
}

} // namespace nc_manager
