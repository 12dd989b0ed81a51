#include "network/transfer/saved_init_parameters.h"

#include "core/configuration/init_parameter_modules.h"
#include "core/runtime/platform_modules.h"
#include "core/state/error_entry.h"
#include "core/state/object_parts.h"
#include "core/state/packed_date.h"
#include "data_module.h"
#include "error_numbers.h"
#include "network/transfer/data_modules.h"
#include "network/transfer/data_objects.h"
#include "network/transfer/transfer_jobs.h"

#include <algorithm>
#include <cstring>
#include <iterator>

namespace nc_manager
{
namespace
{

/// The module from which the new one is made: the one that has the name, or the model that was kept at the start.
struct module_model
{
    const uint8_t* start = nullptr;
    uint32_t length = 0; ///< up to the end of its parameters
    uint32_t section_offset = 0;
    uint32_t section_length = 0;
    uint8_t memory_type = user_module_memory;
    bool exists = false; ///< as a module of its own
};

Failed check_header(const module_model& model, const nc_object& object, nc_err_rec& error)
{
    nc_init_par_header header;
    if (model.section_length < sizeof header)
        return refuse(error, error::init_module_block_invalid);
    std::memcpy(&header, model.start + model.section_offset, sizeof header);
    if (header.kind != nc_object_kind::nc)
        return refuse(error, error::init_module_hardware_id_incompatible, header.kind);
    if (header.object_type != object.object_type)
        return refuse(error, error::init_module_object_type_differs, header.object_type);
    return false;
}

/// Returns false without an error when there is no module of that name.
bool find_existing(const global_block& manager, const init_parameters_to_save& job, module_model& model,
                   nc_err_rec& error)
{
    void* section = nullptr;
    uint32_t length = 0;
    nc_mod_props properties;
    nc_err_rec found{};
    if (search_nc_mod(manager.functions, job.module, data_module_type::init_parameters, found, data_section,
                      section, length, properties)) {
        switch (found.number) {
        case module_error::missing: return false;
        case module_error::no_data_module:
        case module_error::wrong_type: refuse(error, error::not_an_init_module); return false;
        default:
            refuse(error, static_cast<uint16_t>(error::data_module_missing + found.number), found.info);
            return false;
        }
    }
    model.start = static_cast<const uint8_t*>(properties.address);
    model.section_offset = static_cast<uint32_t>(static_cast<const uint8_t*>(section) - model.start);
    model.section_length = length;
    model.length = model.section_offset + length;
    model.memory_type = properties.memory_type;
    model.exists = !check_header(model, job.object, error);
    return model.exists;
}

Failed find_template(const global_block& manager, const nc_object& object, module_model& model,
                     nc_err_rec& error)
{
    if (object.kind != nc_object_kind::nc)
        return refuse(error, error::data_module_missing);
    if (!is_axis(object) && !is_virtual_axis(object))
        return refuse(error, error::not_for_this_object_type);
    const init_parameter_template& kept =
        is_axis(object) ? manager.axis_template : manager.virtual_axis_template;
    if (kept.flags & init_parameter_template::copy_failed)
        return refuse(error, error::init_module_memory_failed, kept.status);
    if (!(kept.flags & init_parameter_template::copied))
        return refuse(error, error::no_init_module_for_object_type);
    model.start = kept.copy;
    model.length = kept.length;
    model.section_offset = kept.section_offset;
    model.section_length = kept.section_length;
    return false;
}

Failed find_model(const global_block& manager, const init_parameters_to_save& job, module_model& model,
                  nc_err_rec& error)
{
    if (find_existing(manager, job, model, error))
        return false;
    if (error.number != 0)
        return true;
    return job.must_exist ? refuse(error, error::data_module_missing)
                          : find_template(manager, job.object, model, error);
}

void stamp(uint8_t* module, uint32_t size, const uint8_t (&packed_name)[8], uint32_t length)
{
    auto& header = *reinterpret_cast<nc_module_header*>(module);
    std::copy(std::begin(packed_name), std::end(packed_name), header.name);
    header.total_size = size;
    header.attribute = 0x40;
    header.reserved_27[3] = 0;
    header.reserved_27[4] = 0;

    // Version and dates stand together in section 0, wherever a tool has put it.
    constexpr uint32_t created = offsetof(nc_module_header, created) - offsetof(nc_module_header, version);
    constexpr uint32_t changed = offsetof(nc_module_header, changed) - offsetof(nc_module_header, version);
    const uint32_t description = header.section_start[0];
    if (description > length || length - description < changed + sizeof header.changed)
        return;
    uint8_t date[5];
    nc_get_date_time_t5(date);
    std::memcpy(module + description + created, date, sizeof date);
    std::memcpy(module + description + changed, date, sizeof date);
}

/// The object is found by the module's name only: the model may belong to another drive.
void free_of_drive(uint8_t* section)
{
    constexpr uint8_t none = 255;
    nc_init_par_header header;
    std::memcpy(&header, section, sizeof header);
    header.interface_index = none;
    header.channel = none;
    header.node = 0;
    std::memcpy(section, &header, sizeof header);
}

Failed copy_window(uint8_t* section, uint32_t length, const init_parameters_to_save& job, nc_err_rec& error)
{
    nc_init_par_header header;
    std::memcpy(&header, section, sizeof header);
    uint32_t position = offsetof(nc_init_par_header, kind) + header.header_length;
    for (;;) {
        nc_init_par_block block;
        if (position > length || length - position < sizeof block)
            return refuse(error, error::init_module_block_invalid, position);
        std::memcpy(&block, section + position, sizeof block);
        const uint32_t data = position + sizeof block;
        if (block.length == 0)
            return false;
        if (block.length > length - data)
            return refuse(error, error::init_module_block_invalid, position);
        common_range common;
        const uint16_t shift = get_ipar_copy_shift(block, job.window, common);
        std::memcpy(section + data + shift,
                    reinterpret_cast<const uint8_t*>(&job.source) + common.source_offset, common.count);
        position = data + block.length;
    }
}

/// Module memory that is given back unless the module is installed.
struct module_memory
{
    void* address = nullptr;

    ~module_memory()
    {
        if (address != nullptr)
            KqmFreeModuleMemory(address);
    }
};

} // namespace

uint16_t get_ipar_copy_shift(const nc_init_par_block& block, const structure_range& window,
                             common_range& common)
{
    const uint32_t start = std::max(block.offset, window.offset);
    const uint32_t end =
        std::min<uint32_t>(uint32_t{block.offset} + block.length, uint32_t{window.offset} + window.length);
    common = {};
    if (start >= end)
        return 0;
    common = {.count = static_cast<uint16_t>(end - start), .source_offset = static_cast<uint16_t>(start)};
    return static_cast<uint16_t>(start - block.offset);
}

Failed rzt_cmd_save_init_par(const global_block& manager, const init_parameters_to_save& job, uint32_t& ident,
                             nc_err_rec& error)
{
    ident = 0;
    module_model model;
    if (find_model(manager, job, model, error))
        return true;
    uint8_t packed_name[8] = {};
    if (const Status status = conv_asc2kqstr(job.module, packed_name))
        return refuse(error, error::data_module_name_invalid, status);

    const uint32_t size = static_cast<uint32_t>(module_size(round_up_to_words(model.length)));
    module_memory memory;
    if (KqmAllocModuleMemory(size, model.memory_type, &memory.address) != 0) {
        memory.address = nullptr;
        return refuse(error, error::data_module_memory_failed, size);
    }
    auto* const module = static_cast<uint8_t*>(memory.address);
    std::memset(module, 0, size);
    std::memcpy(module, model.start, model.length);
    stamp(module, size, packed_name, model.length);
    uint8_t* const section = module + model.section_offset;
    if (!model.exists)
        free_of_drive(section);
    if (copy_window(section, model.section_length, job, error) ||
        kqmod_checksum_and_install(manager, module, ident, error))
        return true;
    memory.address = nullptr;
    return false;
}

void rzt_cmd_load_init_par(global_block& manager, drive_node& node, nc_object& object)
{
    nc_err_rec& error = channel_of(node, object).job_error;
    const terminated_text name(object.service_part->text);
    void* section = nullptr;
    uint32_t length = 0;
    nc_mod_props properties;
    if (search_nc_mod(manager.functions, name.text, data_module_type::init_parameters, error, data_section,
                      section, length, properties)) {
        error.number += error::data_module_missing;
        return;
    }
    if (enter_initpar_dat(manager, object, error, {static_cast<const uint8_t*>(section), length},
                          properties.name))
        return;
    object.init_par_module = properties.address;
    object.par_module_part->ident = properties.index;
}

void rzt_cmd_save_whole_init_par(global_block& manager, drive_node& node, nc_object& object)
{
    const terminated_text name(object.service_part->text);
    const DRX40AXIS_typ& axis = axis_structure(object);
    rzt_cmd_save_init_par(manager,
                          {.object = object,
                           .source = axis,
                           .module = name.text,
                           .window = {.length = axis.head.size, .offset = 0},
                           .must_exist = false},
                          object.par_module_part->ident, channel_of(node, object).job_error);
}

} // namespace nc_manager
