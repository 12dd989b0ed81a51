#include "network/transfer/data_modules.h"

#include "core/runtime/platform_modules.h"
#include "core/state/packed_date.h"
#include "error_numbers.h"
#include "network/transfer/transfer_jobs.h"
#include "publish.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <limits>

namespace nc_manager
{
namespace
{

constexpr uint8_t section_count = 3;
constexpr uint8_t data_format = 2;

void write_header(nc_module_header& header, const new_data_module& description, uint32_t end_of_data,
                  uint32_t size)
{
    header.mark[0] = 0x2B;
    header.mark[1] = 0x97;
    header.kind = data_module_kind;
    header.format = 2;
    header.section_count = section_count;
    header.total_size = size;
    header.attribute = 0x40;

    const uint32_t data = sizeof header;
    const bool data_in_section_1 = description.info.type == data_module_type::data_in_section_1;
    header.section_start[0] = offsetof(nc_module_header, version);
    header.section_start[1] = data;
    header.section_start[2] = data_in_section_1 ? end_of_data : data;
    header.section_start[3] = end_of_data;

    header.version = static_cast<uint8_t>(description.version >> 8);
    header.revision = static_cast<uint8_t>(description.version);
    nc_get_date_time_t5(header.created);
    std::copy(std::begin(header.created), std::end(header.created), header.changed);
    header.info = description.info;
    header.info.format = data_format;
}

void copy_data(uint8_t* target, const data_piece (&pieces)[2])
{
    for (const data_piece& piece : pieces) {
        if (piece.data != nullptr)
            std::memcpy(target, piece.data, piece.length);
        target += piece.length;
    }
}

Status install(const HxFunct& functions, void* module, uint32_t& ident)
{
    if (functions.old_module_set) {
        uint16_t index = 0;
        uint32_t second = 0;
        const Status status = functions.KQ_install(module, 0, &index, &second);
        ident = index + 1u;
        return status;
    }
    uint32_t handle = 0;
    const Status status = functions.KQ_installEx(module, 0, 0, &handle);
    ident = status == 0 ? functions.moHandleToDataObjId(handle) : 0;
    return status;
}

uint16_t error_of_request(const nc_data_module_req& request)
{
    if (request.name[0] == '\0')
        return error::data_object_name_zero;
    if (request.data == nullptr)
        return error::data_object_data_address_zero;
    return request.length == 0 ? error::data_object_data_length_zero : 0;
}

} // namespace

nc_module_header* build_data_module(const new_data_module& description, nc_err_rec& error)
{
    const auto refuse = [&](uint16_t number, uint32_t info) {
        error = {.number = number, .info = info};
        return nullptr;
    };
    uint8_t packed_name[8] = {};
    if (const Status status = conv_asc2kqstr(description.name, packed_name))
        return refuse(error::data_module_name_invalid, status);

    const auto& data = description.data;
    const uint64_t end_of_data =
        round_up_to_words(sizeof(nc_module_header) + uint64_t{data[0].length} + data[1].length);
    const uint64_t size = module_size(end_of_data);
    constexpr uint32_t largest = std::numeric_limits<uint32_t>::max();
    void* memory = nullptr;
    if (size > largest ||
        KqmAllocModuleMemory(static_cast<uint32_t>(size), description.memory_type, &memory) != 0)
        return refuse(error::data_module_memory_failed,
                      static_cast<uint32_t>(std::min<uint64_t>(size, largest)));

    std::memset(memory, 0, static_cast<size_t>(size));
    auto& header = *static_cast<nc_module_header*>(memory);
    write_header(header, description, static_cast<uint32_t>(end_of_data), static_cast<uint32_t>(size));
    std::copy(std::begin(packed_name), std::end(packed_name), header.name);
    copy_data(static_cast<uint8_t*>(memory) + sizeof header, data);
    return &header;
}

Failed kqmod_checksum_and_install(const global_block& manager, void* module, uint32_t& ident,
                                  nc_err_rec& error)
{
    // The first call writes the checksums; only the second finds them as they are.
    uint32_t checksum = 0;
    MO_chk_checksum(module, 1, &checksum);
    MO_chk_checksum(module, 1, &checksum);
    if (const Status status = KqmFlushModuleMemory(module)) {
        error = {.number = error::data_module_flush_failed, .info = status};
        return true;
    }
    if (const Status status = install(manager.functions, module, ident)) {
        error = {.number = error::data_module_install_failed, .info = status};
        return true;
    }
    return false;
}

Failed ncdatmod_create(const global_block& manager, const new_data_module& description,
                       created_data_module& created, nc_err_rec& error)
{
    created = {};
    nc_module_header* const module = build_data_module(description, error);
    if (module == nullptr)
        return true;
    if (kqmod_checksum_and_install(manager, module, created.ident, error)) {
        KqmFreeModuleMemory(module);
        created = {};
        return true;
    }
    created.data = reinterpret_cast<uint8_t*>(module + 1);
    return false;
}

bool name_is_taken(const global_block& manager, const char* name, uint8_t nc_type, nc_err_rec& error)
{
    nc_err_rec found{};
    void* data = nullptr;
    uint32_t length = 0;
    nc_mod_props properties;
    if (!search_nc_mod(manager.functions, name, nc_type, found, data_section, data, length, properties) ||
        found.number == module_error::missing || found.number == module_error::section_empty)
        return false;
    error = {.number = static_cast<uint16_t>(error::data_module_missing + found.number), .info = found.info};
    return true;
}

void rzt_cmd_create_datmo(global_block& manager, nc_err_rec& error, nc_data_module_req& request)
{
    if (const uint16_t number = error_of_request(request)) {
        error = {.number = number};
        return;
    }
    // A name that fills its field has no terminator and is too long for a module anyway.
    char name[sizeof request.name + 1] = {};
    std::memcpy(name, request.name, sizeof request.name);
    const uint8_t type = static_cast<uint8_t>(request.module_type);
    if (name_is_taken(manager, name, type, error))
        return;

    const uint8_t owner = static_cast<uint8_t>(request.software_id >> 8);
    const new_data_module description{
        .name = name,
        .info = {.type = type,
                 .software_id = request.software_id != 0 ? owner : software_id::nc,
                 .version = usual_module_version},
        .data = {{}, {.data = request.data, .length = request.length}},
        .version = request.version};
    created_data_module created;
    if (ncdatmod_create(manager, description, created, error))
        return;
    request.ident = created.ident;
    publish(request.done, 1);
}

} // namespace nc_manager
