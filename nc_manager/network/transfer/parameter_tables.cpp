#include "network/transfer/parameter_tables.h"

#include "core/commands/setup_parameters.h"
#include "data_module.h"
#include "error_numbers.h"
#include "network/drive_access/data_blocks.h"
#include "network/transfer/nc_files.h"
#include "network/transfer/table_parameters.h"
#include "parameter_ids.h"
#include "publish.h"

#include <algorithm>
#include <cstring>

namespace nc_manager
{
namespace
{

// --- to the drive

bool send_text(drive_requests& requests, const TableParameters& table, uint16_t length)
{
    const uint32_t text_length = std::min<uint32_t>(length, std::strlen(table.value()));
    if (requests.open_write(table.par_id(), length))
        return true;
    BlockWriter block(requests, length);
    // No warning of the drive is harmless here: the table would not be what the drive has.
    return block.append(table.value(), text_length) || block.finish() || requests.error().number != 0;
}

Failed send_parameter(drive_requests& requests, const TableParameters& table)
{
    table_value value;
    if (table.convert(value, requests.error()))
        return true;
    return value.fits_into_request() ? requests.write(table.par_id(), value.data, value.length)
                                     : send_text(requests, table, value.length);
}

// --- from the drive

/// The text of a value as a table can hold it.
using value_text = char[sizeof drive_parameter_reader::value];

bool read_text(drive_requests& requests, uint16_t par_id, value_text& text)
{
    uint32_t length = 0;
    if (requests.open_read(par_id, length))
        return true;
    if (length >= sizeof text) {
        requests.error() = {.number = error::table_value_too_long, .info = par_id};
        return true;
    }
    for (BlockReader block(requests, length); !block.ended();) {
        const uint32_t offset = block.position();
        if (block.read_segment())
            return true;
        std::memcpy(text + offset, block.segment(), block.segment_length());
    }
    text[length] = '\0';
    return false;
}

Failed read_value(const module_request& request, drive_requests& requests, uint16_t par_id, value_text& text)
{
    static_assert(sizeof text >= parameter_text_size);
    const uint16_t size = len_par_dat(request.manager, par_id);
    if (size > request_data_size && size != no_descriptor)
        return read_text(requests, par_id, text);
    uint8_t data[8] = {};
    uint16_t length = 0;
    if (requests.read(par_id, data, request_data_size))
        return true;
    if (convert_rd_dat_to_text(request.manager, par_id, data, text, length, real_text::exact) != 0)
        return request.refuse(error::table_id_or_type_invalid, par_id);
    return false;
}

/// New text for the current parameter. An index is sent: it selects the data that follow, and keeps its value.
Failed new_value(const module_request& request, drive_requests& requests, const TableParameters& table,
                 value_text& text)
{
    if (table.par_id() == parid::ripple_compensation_data_index) {
        std::strcpy(text, table.value());
        return send_parameter(requests, table);
    }
    if (read_value(request, requests, table.par_id(), text))
        return true;
    const char quote = *table.value_end();
    return std::strchr(text, quote) != nullptr
               ? request.refuse(error::table_id_or_type_invalid, table.par_id())
               : false;
}

/// Text in module memory.
class TableText
{
public:
    TableText() = default;
    ~TableText()
    {
        if (text_ != nullptr)
            KqmFreeModuleMemory(text_);
    }
    TableText(const TableText&) = delete;
    TableText& operator=(const TableText&) = delete;

    /// Returns true when it has failed.
    bool allocate(uint32_t size)
    {
        size_ = size;
        return KqmAllocModuleMemory(size, user_module_memory, &text_) != 0;
    }
    /// A piece for which there is no room is left out; `overflowed` tells it.
    void append(const char* from, const char* to)
    {
        const auto count = static_cast<uint32_t>(to - from);
        overflowed_ = overflowed_ || count > size_ - length_;
        if (overflowed_)
            return;
        std::memcpy(static_cast<char*>(text_) + length_, from, count);
        length_ += count;
    }
    bool overflowed() const { return overflowed_; }
    data_piece content() const { return {text_, length_}; }

private:
    void* text_ = nullptr;
    uint32_t size_ = 0;
    uint32_t length_ = 0;
    bool overflowed_ = false;
};

/// The text without the zeros that fill up a data module.
uint32_t text_length(const object_data& table)
{
    uint32_t length = table.length;
    while (length != 0 && table.data[length - 1] == 0)
        --length;
    return length;
}

/// Returns true when the table cannot be read.
bool count_parameters(const module_request& request, const object_data& table, uint32_t length,
                      uint32_t& count)
{
    drive_parameter_reader reader = reader_of(table.data, length);
    for (;;) {
        const table_reading result = rd_next_xml_drx_par(reader, request.error);
        count = reader.count;
        if (result != table_reading::parameter)
            return result == table_reading::error;
    }
}

bool replace_values(const module_request& request, const object_data& table, uint32_t length,
                    bool library_caller, TableText& result)
{
    drive_requests requests(request.node, request.requester, request.error);
    drive_parameter_reader reader = reader_of(table.data, length);
    TableParameters parameters(request.manager, request.node, reader, library_caller);
    const char* copied = reinterpret_cast<const char*>(table.data);
    const char* const end = copied + length;
    for (;;) {
        const table_reading found = parameters.next(request.error);
        if (found == table_reading::error)
            return true;
        if (found == table_reading::end)
            break;
        value_text text = {};
        if (new_value(request, requests, parameters, text))
            return true;
        result.append(copied, parameters.value_start());
        result.append(text, text + std::strlen(text));
        copied = parameters.value_end();
    }
    result.append(copied, end);
    return result.overflowed() && request.refuse(error::data_module_memory_failed, length);
}

Failed store(const module_request& request, const table_target& target, data_piece text, stored_table& stored)
{
    if (target.device != nullptr)
        return nc_file_create(request.manager, {.device = target.device, .name = target.name}, text, {},
                              request.error);
    created_data_module module;
    if (ncdatmod_create(request.manager,
                        {.name = target.name,
                         .info = {.type = data_module_type::parameter_table, .version = usual_module_version},
                         .data = {text},
                         .memory_type = target.memory_type},
                        module, request.error))
        return true;
    stored.ident = module.ident;
    stored.data = module.data;
    return false;
}

// --- commands

/// Where a command finds the table: described in an axis structure, or by a request of the caller.
struct table_source
{
    char name[33] = {};
    char device[33] = {};
    uint16_t kind = data_object_kind::module;

    explicit table_source(const nc_data_block& block) : kind(block.target_kind)
    {
        std::memcpy(name, block.name, sizeof block.name);
        std::memcpy(device, block.device, sizeof block.device);
    }
    explicit table_source(const ParDataObjRequest& data) { std::memcpy(name, data.name, sizeof data.name); }

    Failed read(const module_request& request, object_data& table) const
    {
        if (kind > data_object_kind::file)
            return request.refuse(error::data_object_type_invalid);
        return nc_get_datobj_data(
            request.manager,
            {.name = name, .nc_type = data_module_type::parameter_table, .kind = kind, .device = device},
            table, request.error);
    }
};

Failed read_requested_table(const module_request& request, const ParDataObjRequest& data, object_data& table)
{
    if (data.name[0] != '\0') {
        if (data.data != nullptr)
            return request.refuse(error::block_name_or_address_must_be_zero);
        return table_source(data).read(request, table);
    }
    if (data.data == nullptr)
        return request.refuse(error::block_data_address_zero);
    if (data.length == 0)
        return request.refuse(error::block_data_length_zero);
    table.data = static_cast<const uint8_t*>(data.data);
    table.length = data.length;
    return false;
}

void report(nc_data_block& block, uint32_t parameters, uint32_t ident, const void* data)
{
    block.module_ident = ident;
    block.module_data = const_cast<void*>(data);
    block.result_length = parameters;
    publish(block.done, 1);
}

Failed download_described_table(const module_request& request, nc_data_block& block, bool library_caller)
{
    object_data table;
    if (block.name[0] == '\0')
        return request.refuse(error::block_module_name_missing);
    if (table_source(block).read(request, table))
        return true;
    const uint32_t count = rzt_cmd_xml_drx_par_download_execute(request, table, library_caller);
    if (request.error.number != 0)
        return true;
    report(block, count, table.ident, table.file ? nullptr : table.data);
    return false;
}

bool download_requested_table(const module_request& request, ParDataObjRequest& data, bool library_caller)
{
    object_data table;
    if (read_requested_table(request, data, table))
        return true;
    data.result = rzt_cmd_xml_drx_par_download_execute(request, table, library_caller);
    if (request.error.number != 0)
        return true;
    publish(data.done, 1);
    return false;
}

Failed upload_table(const module_request& request, const table_source& source, bool library_caller,
                    stored_table& stored)
{
    object_data table;
    if (source.name[0] == '\0')
        return request.refuse(error::block_module_name_missing);
    if (source.read(request, table))
        return true;
    const bool to_file = source.kind == data_object_kind::file;
    return rzt_cmd_xml_drx_par_upload_execute(
        request, table, library_caller,
        {.name = source.name, .memory_type = table.memory_type, .device = to_file ? source.device : nullptr},
        stored);
}

} // namespace

uint32_t rzt_cmd_xml_drx_par_download_execute(const module_request& request, const object_data& table,
                                              bool library_caller)
{
    drive_requests requests(request.node, request.requester, request.error);
    drive_parameter_reader reader = reader_of(table.data, table.length);
    TableParameters parameters(request.manager, request.node, reader, library_caller);
    for (;;) {
        const table_reading found = parameters.next(request.error);
        if (found == table_reading::end)
            return parameters.count();
        if (found == table_reading::error || send_parameter(requests, parameters))
            return 0;
    }
}

Failed rzt_cmd_xml_drx_par_upload_execute(const module_request& request, const object_data& table,
                                          bool library_caller, const table_target& target,
                                          stored_table& stored)
{
    const uint32_t length = text_length(table);
    stored = {};
    if (count_parameters(request, table, length, stored.parameters))
        return true;
    const uint32_t size = length + stored.parameters * sizeof(value_text);
    TableText text;
    if (text.allocate(size))
        return request.refuse(error::data_module_memory_failed, size);
    return replace_values(request, table, length, library_caller, text) ||
           store(request, target, text.content(), stored);
}

Failed rzt_cmd_xml_drx_par_download(const module_request& request, nc_transfer& transfer)
{
    if (transfer.axis_object != nullptr)
        return download_described_table(request, data_block_of(transfer), transfer.library_caller);
    if (transfer.request == nullptr)
        return request.refuse(error::block_request_missing);
    return download_requested_table(request, *transfer.request, transfer.library_caller);
}

Failed rzt_cmd_xml_drx_par_upload(const module_request& request, nc_transfer& transfer)
{
    stored_table stored;
    if (transfer.axis_object != nullptr) {
        nc_data_block& block = data_block_of(transfer);
        if (upload_table(request, table_source(block), transfer.library_caller, stored))
            return true;
        report(block, stored.parameters, stored.ident, stored.data);
        return false;
    }
    ParDataObjRequest* const data = transfer.request;
    if (data == nullptr)
        return request.refuse(error::block_request_missing);
    if (data->data != nullptr)
        return request.refuse(error::block_name_or_address_must_be_zero);
    if (upload_table(request, table_source(*data), transfer.library_caller, stored))
        return true;
    data->module_ident = stored.ident;
    data->result = stored.parameters;
    publish(data->done, 1);
    return false;
}

} // namespace nc_manager
