#include "network/transfer/described_blocks.h"

#include "core/channels/parameter_types.h"
#include "core/commands/setup_parameters.h"
#include "data_module.h"
#include "error_numbers.h"
#include "network/transfer/data_objects.h"
#include "network/transfer/nc_files.h"
#include "parameter_ids.h"
#include "publish.h"

#include <cstring>

namespace nc_manager
{
namespace
{

bool has_type(const global_block& manager, uint16_t par_id, parid_type type)
{
    const par_descriptor* const descriptor = ptr_par_desc(manager, par_id);
    return descriptor != nullptr && descriptor->type == type;
}

bool is_index(const global_block& manager, uint16_t par_id)
{
    return par_id == 0 || has_type(manager, par_id, parid_type::u16);
}

uint8_t module_type_of(const nc_data_block& block)
{
    return block.block_par_id == parid::cam_data ? data_module_type::cam_data : data_module_type::data_block;
}

/// Where an uploaded block goes. Whatever becomes of the transfer, an object of the same name stays until the new one is
/// complete.
class UploadTarget
{
public:
    UploadTarget(const module_request& request, const nc_data_block& block, bool to_memory)
        : request_(request), block_(block), name_(block.name), device_(block.device), to_memory_(to_memory)
    {}
    ~UploadTarget()
    {
        if (module_ != nullptr)
            KqmFreeModuleMemory(module_);
    }
    UploadTarget(const UploadTarget&) = delete;
    UploadTarget& operator=(const UploadTarget&) = delete;

    Failed check();
    Failed dat_block_upload_create_datobj(uint32_t length);
    Failed dat_block_upload_write_into_datobj(const void* data, uint32_t length, uint32_t offset);
    /// `failed`: the transfer didn't reach its end. A module that was made is told in `result`.
    bool close(bool failed, nc_data_block& result);

private:
    bool is_file() const { return block_.target_kind == data_object_kind::file; }
    bool may_replace_module() const;
    bool install_module(nc_data_block& result);

    const module_request& request_;
    const nc_data_block& block_;
    const terminated_text<sizeof nc_data_block::name> name_;
    const terminated_text<sizeof nc_data_block::device> device_;
    const bool to_memory_;
    nc_module_header* module_ = nullptr; ///< built, not installed yet
    nc_file* file_ = nullptr;
};

Failed UploadTarget::check()
{
    if (to_memory_) {
        if (block_.buffer == nullptr)
            return request_.refuse(error::block_buffer_address_zero);
        return block_.buffer_length == 0 ? request_.refuse(error::block_buffer_length_zero) : false;
    }
    if (block_.name[0] == '\0')
        return request_.refuse(error::block_object_name_zero);
    return block_.target_kind == data_object_kind::module && !may_replace_module();
}

/// The name may be free, or that of an older block.
bool UploadTarget::may_replace_module() const
{
    object_data older;
    nc_err_rec found{};
    if (!nc_get_datobj_data(request_.manager, {.name = name_.text, .nc_type = module_type_of(block_)}, older,
                            found) ||
        found.number == error::data_module_missing)
        return true;
    request_.error = found;
    return false;
}

Failed UploadTarget::dat_block_upload_create_datobj(uint32_t length)
{
    if (to_memory_)
        return length > block_.buffer_length ? request_.refuse(error::block_buffer_too_short) : false;
    if (block_.target_kind > data_object_kind::file)
        return request_.refuse(error::data_object_type_invalid);
    if (is_file())
        return nc_file_create_new_file(request_.manager, {.device = device_.text, .name = name_.text}, file_,
                                       request_.error);
    module_ = build_data_module({.name = name_.text,
                                 .info = {.type = module_type_of(block_),
                                          .par_id = block_.block_par_id,
                                          .index1 = block_.index1_value,
                                          .version = usual_module_version,
                                          .index2 = block_.index2_value},
                                 .data = {{.length = length}}},
                                request_.error);
    return module_ == nullptr;
}

Failed UploadTarget::dat_block_upload_write_into_datobj(const void* data, uint32_t length, uint32_t offset)
{
    if (file_ != nullptr)
        return nc_file_write_buffered(request_.manager, *file_, data, length, request_.error);
    auto* const target =
        to_memory_ ? static_cast<uint8_t*>(block_.buffer) : reinterpret_cast<uint8_t*>(module_ + 1);
    std::memcpy(target + offset, data, length);
    return false;
}

bool UploadTarget::install_module(nc_data_block& result)
{
    uint32_t ident = 0;
    if (kqmod_checksum_and_install(request_.manager, module_, ident, request_.error))
        return true;
    result.module_ident = ident;
    result.module_data = module_ + 1;
    module_ = nullptr;
    return false;
}

bool UploadTarget::close(bool failed, nc_data_block& result)
{
    if (file_ != nullptr)
        return nc_file_close(request_.manager, file_, request_.error) || failed;
    return failed || (module_ != nullptr && install_module(result));
}

bool rzt_cmd_dat_block_download_execute(drive_requests& requests, uint16_t par_id, const object_data& source)
{
    return requests.open_write(par_id, source.length) ||
           BlockWriter(requests, source.length).append(source.data, source.length);
}

/// The length of the block becomes that of the result.
bool rzt_cmd_dat_block_upload_execute(drive_requests& requests, UploadTarget& target, uint16_t par_id,
                                      nc_data_block& result)
{
    uint32_t length = 0;
    if (requests.open_read(par_id, length) || target.dat_block_upload_create_datobj(length))
        return true;
    for (BlockReader block(requests, length); !block.ended();) {
        const uint32_t offset = block.position();
        if (block.read_segment() ||
            target.dat_block_upload_write_into_datobj(block.segment(), block.segment_length(), offset))
            return target.close(true, result);
    }
    result.result_length = length;
    return target.close(false, result);
}

} // namespace

bool datblock_axstruct_parameter_ok(const global_block& manager, const nc_data_block& block,
                                    nc_err_rec& error)
{
    const auto refuse = [&](uint16_t number) {
        error = {.number = number};
        return false;
    };
    const bool is_cam = block.block_par_id == parid::cam_data;
    if (!has_type(manager, block.block_par_id, parid_type::block) &&
        !has_type(manager, block.block_par_id, parid_type::big_block))
        return refuse(error::block_parameter_id_invalid);
    if (!is_index(manager, block.index1_par_id) ||
        (is_cam && block.index1_par_id != parid::automat_cam_data_index))
        return refuse(error::block_index1_parameter_id_invalid);
    if (!is_index(manager, block.index2_par_id) || (is_cam && block.index2_par_id != 0))
        return refuse(error::block_index2_parameter_id_invalid);
    return true;
}

bool transfer_dat_block_idx_ok(drive_requests& requests, const nc_data_block& block)
{
    const auto select = [&](uint16_t par_id, uint16_t value) {
        return par_id == 0 || !requests.write(par_id, &value, sizeof value);
    };
    return select(block.index1_par_id, block.index1_value) && select(block.index2_par_id, block.index2_value);
}

Failed rzt_cmd_dat_block_download_datblock_axstruct(const module_request& request, nc_data_block& result)
{
    // The structure belongs to the user program, which may change it while the transfer runs.
    const nc_data_block block = result;
    if (!datblock_axstruct_parameter_ok(request.manager, block, request.error))
        return true;
    if (block.name[0] == '\0')
        return request.refuse(error::block_object_name_zero);
    if (block.target_kind > data_object_kind::file)
        return request.refuse(error::data_object_type_invalid);

    const terminated_text name(block.name);
    const terminated_text device(block.device);
    object_data source;
    if (nc_get_datobj_data(request.manager,
                           {.name = name.text,
                            .nc_type = module_type_of(block),
                            .kind = block.target_kind,
                            .device = device.text},
                           source, request.error))
        return true;

    drive_requests requests(request.node, request.requester, request.error);
    if (!transfer_dat_block_idx_ok(requests, block) ||
        rzt_cmd_dat_block_download_execute(requests, block.block_par_id, source))
        return true;
    const bool from_module = source.file == nullptr;
    result.module_ident = source.ident;
    result.module_data = from_module ? const_cast<uint8_t*>(source.data) : nullptr;
    result.result_length = source.length;
    publish(result.done, 1);
    return false;
}

Failed upload_data_block(const module_request& request, nc_transfer& transfer)
{
    nc_data_block& result = data_block_of(transfer);
    const nc_data_block block = result; // as above
    UploadTarget target(request, block, transfer.kind == transfer_kind::block_read);
    if (!datblock_axstruct_parameter_ok(request.manager, block, request.error) || target.check())
        return true;

    result.module_ident = 0;
    result.module_data = nullptr;
    drive_requests requests(request.node, request.requester, request.error);
    if (!transfer_dat_block_idx_ok(requests, block) ||
        rzt_cmd_dat_block_upload_execute(requests, target, block.block_par_id, result))
        return true;
    publish(result.done, 1);
    return false;
}

} // namespace nc_manager
