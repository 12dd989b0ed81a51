// Cam profiles and parameter sequences of the motion library on their way to the drive.

#include "core/channels/parameter_types.h"
#include "core/commands/setup_parameters.h"
#include "core/state/network_trace.h"
#include "data_module.h"
#include "error_numbers.h"
#include "network/drive_access/data_blocks.h"
#include "network/transfer/data_objects.h"
#include "network/transfer/described_blocks.h"
#include "network/transfer/module_transfers.h"
#include "network/transfer/sequence_entries.h"
#include "parameter_ids.h"
#include "publish.h"

#include <algorithm>
#include <cstring>
#include <iterator>

namespace nc_manager
{
namespace
{

/// The first segment begins with it.
struct __attribute__((packed)) segment_head
{
    uint16_t index;
    uint32_t length;
    uint8_t reserved[6];
};
static_assert(sizeof(segment_head) == 12);

void begin(BlockWriter& block, uint16_t first_segment, const ParDataObjRequest& request, uint32_t length)
{
    const segment_head head{.index = request.index, .length = length, .reserved = {}};
    block.begin(first_segment, &head, sizeof head);
}

Failed check_memory(const module_request& request, const ParDataObjRequest& data)
{
    if (data.data == nullptr)
        return request.refuse(error::block_data_address_zero);
    return data.length == 0 ? request.refuse(error::block_data_length_zero) : false;
}

Failed download_cam(const module_request& request, const ParDataObjRequest& cam, uint32_t& total)
{
    object_data source;
    if (cam.name[0] != '\0') {
        if (cam.data != nullptr)
            return request.refuse(error::block_name_or_address_must_be_zero);
        const terminated_text name(cam.name);
        if (nc_get_datobj_data(request.manager, {.name = name.text, .nc_type = data_module_type::cam_data},
                               source, request.error))
            return true;
    } else {
        if (check_memory(request, cam))
            return true;
        source.data = static_cast<const uint8_t*>(cam.data);
        source.length = cam.length;
    }
    total = source.length;
    drive_requests requests(request.node, request.requester, request.error);
    BlockWriter block(requests, total);
    begin(block, parid::cam_data_with_index, cam, total);
    return block.append(source.data, source.length);
}

void trace_entry(const module_request& request, const sequence_entry& entry)
{
    if (!request.node.parameter_trace)
        return;
    uint8_t data[8] = {};
    std::memcpy(data, &entry, sizeof entry);
    wr_net_trace(request.manager, request.node.trace_code.acyclic_write_request, data, write_request, 0,
                 static_cast<uint8_t>(request.requester.object_type),
                 static_cast<uint8_t>(request.requester.channel));
}

Failed download_sequence(const module_request& request, const ParDataObjRequest& sequence,
                         bool library_caller, uint32_t& total)
{
    if (check_memory(request, sequence))
        return true;
    const SequenceSource source(request.manager, sequence);
    if (!source.format_valid())
        return request.refuse(error::sequence_format_invalid);
    total = source.drive_length();

    drive_requests requests(request.node, request.requester, request.error);
    BlockWriter block(requests, total);
    begin(block, parid::sequence_index_and_data, sequence, total);
    for (uint32_t i = 0; i < source.count(); ++i) {
        const uint16_t par_id = source.par_id(i);
        if (reserved_for_library(par_id) && !library_caller) {
            return request.refuse(error::parameter_reserved_for_library, reserved_request::of_sequence,
                                  par_id);
        }
        converted_entry entry;
        if (const uint16_t number = source.convert(i, entry))
            return request.refuse(number, i, par_id);
        for (uint8_t part = 0; part < entry.parts; ++part) {
            trace_entry(request, entry.part[part]);
            if (block.append(&entry.part[part], sizeof(sequence_entry)))
                return true;
        }
    }
    return block.finish();
}

/// Starts the sequence that has just been sent.
bool initialise(const module_request& request, nc_transfer& transfer)
{
    drive_requests requests(request.node, request.requester, request.error);
    if (requests.write(transfer.init_par_id, &transfer.request->index, sizeof transfer.request->index))
        return true;
    std::fill(std::begin(transfer.init_written), std::end(transfer.init_written), 1);
    return false;
}

Failed rzt_cmd_dat_block_download_p_datbl_user(const module_request& request, nc_transfer& transfer)
{
    constexpr uint16_t without_index = 1;
    ParDataObjRequest* const data = transfer.request;
    if (data == nullptr)
        return request.refuse(error::block_request_missing);
    if (data->index == 0 && !(data->flags & without_index))
        return request.refuse(error::block_index_zero);

    uint32_t total = 0;
    const Failed failed = transfer.target_par_id == parid::cam_data
                              ? download_cam(request, *data, total)
                              : download_sequence(request, *data, transfer.library_caller, total);
    if (failed || (transfer.init_par_id != 0 && initialise(request, transfer)))
        return true;
    data->result = total;
    publish(data->done, 1);
    return false;
}

} // namespace

Failed rzt_cmd_dat_block_download(const module_request& request, nc_transfer& transfer)
{
    return transfer.axis_object != nullptr
               ? rzt_cmd_dat_block_download_datblock_axstruct(request, data_block_of(transfer))
               : rzt_cmd_dat_block_download_p_datbl_user(request, transfer);
}

} // namespace nc_manager
