/*
 * Loads the contents of init-parameter modules into the user structures of NC objects. A module
 * reaches an object in two ways: its header names drive, channel and type, or a deployment record
 * names the module. Both ways end in the same routine, which checks the header and then copies
 * block after block. The first module loaded for a type of object is also kept as a template.
 * After all modules have been seen, a second pass over the deployment records reports the names
 * for which nothing turned up.
 */
#include "core/configuration/init_parameter_modules.h"

#include "core/configuration/version_check.h"
#include "core/runtime/platform_functions.h"
#include "core/runtime/platform_modules.h"
#include "core/state/error_entry.h"
#include "core/state/logbook_entries.h"
#include "core/state/object_search.h"
#include "data_module.h"
#include "error_numbers.h"
#include "init_parameter_module.h"

#include <algorithm>
#include <cstring>

namespace nc_manager
{
namespace
{

constexpr uint8_t parameter_section = 2;

template <typename Record>
bool read_record(const module_data& module, uint32_t offset, Record& record)
{
    // Comparing the offset first keeps the subtraction from wrapping. The record is copied because
    // its offset may have any alignment.
    if (offset > module.length || module.length - offset < sizeof record)
        return false;
    std::memcpy(&record, module.data + offset, sizeof record);
    return true;
}

/// The head and the second link bind a structure to its object: they stay, whatever a module holds.
void copy_block(uint8_t* structure, uint32_t offset, const uint8_t* data, uint32_t length)
{
    constexpr uint32_t link = offsetof(DRX40AXIS_typ, object_link);
    constexpr struct
    {
        uint32_t begin, end;
    } parameters[] = {{sizeof(nc_user_head), link}, {link + sizeof(nc_object*), sizeof(DRX40AXIS_typ)}};
    // The block is cut to each of the two permitted ranges. One that starts at 0 and reaches
    // beyond the head loses the bytes of the head, and one that spans the link is copied in two
    // pieces.
    for (const auto& part : parameters) {
        const uint32_t begin = std::max(offset, part.begin);
        const uint32_t end = std::min(offset + length, part.end);
        // The source moves on by as much as was cut off at the front, so every byte keeps its
        // place in the structure.
        if (begin < end)
            std::memcpy(structure + begin, data + (begin - offset), end - begin);
    }
}

void report(global_block& manager, nc_object& object, std::string_view module, const nc_err_rec& error)
{
    write_err_rec(object, error);
    log_error(log_text("%s: InitParameterModule \"%.*s\" %s", object.user_structure->name,
                       static_cast<int>(module.size()), module.data(),
                       error.number == error::init_module_missing ? "does not exist" : "cannot be used"),
              error.number);
    // A later report replaces an earlier one, so the manager shows the last error while each
    // object keeps its own.
    manager.init_error = {
        .number = error.number, .info = static_cast<uint16_t>(error.info), .par_id = error.par_id};
}

/// New init-parameter modules are made from the first one that was loaded for this type of object.
void keep_template(init_parameter_template& model, const nc_mod_props& module, const module_data& data)
{
    // Any flag ends the matter, also that of a failed copy: the allocation isn't tried again with
    // the next module.
    if (model.flags != 0)
        return;
    const auto* const start = static_cast<const uint8_t*>(module.address);
    model.flags = init_parameter_template::loaded;
    model.section_offset = static_cast<uint32_t>(data.data - start);
    model.section_length = data.length;
    // The copy runs from the start of the module to the end of the section. A section of 300 bytes
    // at offset 200 gives 500 bytes.
    model.length = model.section_offset + model.section_length;
    void* copy = nullptr;
    model.status = nc_mem_alloc_and_clear(model.length, &copy);
    if (model.status != 0) {
        model.flags |= init_parameter_template::copy_failed;
        return;
    }
    std::memcpy(copy, start, model.length);
    model.copy = static_cast<uint8_t*>(copy);
    model.flags |= init_parameter_template::copied;
}

// The module address and the template are set only after a successful load.
void load(global_block& manager, nc_object& object, const nc_mod_props& module, const module_data& data)
{
    nc_err_rec error{};
    if (enter_initpar_dat(manager, object, error, data, module.name)) {
        report(manager, object, module.name, error);
        return;
    }
    object.init_par_module = module.address;
    keep_template(object.object_type == nc_object_type::axis ? manager.axis_template
                                                             : manager.virtual_axis_template,
                  module, data);
}

/// A module may name the drive and the object for which it was made.
void load_into_named_object(global_block& manager, const nc_init_par_header& header,
                            const nc_mod_props& module, const module_data& data)
{
    // Node 0 means that the header names no object; the deployment may still use the module by its
    // name.
    if (header.node == 0)
        return;
    drive_node* const node = findDriveNode(manager, header.network_kind, header.interface_index, header.node);
    nc_object* const object = node ? findObject(*node, header.object_type, header.channel) : nullptr;
    // A module made for a drive that isn't configured is passed over without an error.
    if (object == nullptr)
        return;
    if (object->deployed)
        report(manager, *object, module.name, {.number = error::object_defined_twice});
    load(manager, *object, module, data);
}

} // namespace

void read_initpar_mod(global_block& manager)
{
    nc_depl_rec* const first = manager.deployment;
    nc_depl_rec* const end = first + manager.deployment_count;
    module_position position;
    nc_mod_props module;
    while (!search_next_nc_mod(manager.functions, data_module_type::init_parameters, 0, position, module)) {
        module_data data{};
        nc_init_par_header header;
        // Modules that can't be read, are too short for a header or belong to another kind of
        // object are skipped silently.
        if (!read_section(module.address, parameter_section, data.data, data.length) ||
            !read_record(data, 0, header) || header.kind != nc_object_kind::nc)
            continue;
        load_into_named_object(manager, header, module, data);
        // Several records may name the same module; it is loaded into the object of each one.
        for (nc_depl_rec* record = first; record != end; ++record) {
            if (record->object != nullptr && std::string_view(record->init_parameter_module) == module.name)
                load(manager, *record->object, module, data);
        }
    }
    for (nc_depl_rec* record = first; record != end; ++record) {
        // An empty name shows that no module was tried. A refused module has left its name there,
        // so it isn't reported as missing too.
        if (record->object != nullptr && record->init_parameter_module.length != 0 &&
            record->object->init_par_name[0] == 0)
            report(manager, *record->object, std::string_view(record->init_parameter_module),
                   {.number = error::init_module_missing});
    }
}

Failed enter_initpar_dat(const global_block& manager, nc_object& object, nc_err_rec& error,
                         const module_data& module, const char* module_name)
{
    const auto refuse = [&](uint16_t number, uint32_t info) {
        error = {.number = number, .info = info};
        return true;
    };

    // The name is entered before the first check, because read_initpar_mod takes it as the sign
    // that a module was found.
    text_string_copy(module_name, std::strlen(module_name), object.init_par_name,
                     sizeof object.init_par_name);
    nc_init_par_header header;
    if (!read_record(module, 0, header))
        return refuse(error::init_module_block_invalid, 0);
    if (header.kind != nc_object_kind::nc)
        return refuse(error::init_module_hardware_id_incompatible, header.kind);
    if (header.object_type != object.object_type)
        return refuse(error::init_module_object_type_differs, header.object_type);
    if (!versions_fit(header.version, manager.manager_version))
        return refuse(error::init_module_version_incompatible, header.version);

    auto* const structure = reinterpret_cast<uint8_t*>(object.user_structure);
    const uint32_t structure_size = object.user_structure->size;
    // The header length counts from the field `kind`, not from the start of the section. If that
    // field stood at byte 4, a length of 20 would put the first block at 24.
    uint32_t offset = offsetof(nc_init_par_header, kind) + header.header_length;
    // A block of length 0 ends the data. Blocks are copied as they are reached, so a refusal
    // further on leaves the earlier ones in the structure. Each round moves the offset forward,
    // and data without an end block stop at the first record that no longer fits.
    for (;;) {
        nc_init_par_block block;
        if (!read_record(module, offset, block))
            return refuse(error::init_module_block_invalid, offset);
        if (block.length == 0)
            return false;
        const uint32_t data = offset + sizeof block;
        // The block head was read inside the module, so `data` is no larger than the module's
        // length and the difference can't wrap.
        if (block.offset + block.length > structure_size || block.length > module.length - data)
            return refuse(error::init_module_block_invalid, offset);
        copy_block(structure, block.offset, module.data + data, block.length);
        offset = data + block.length;
    }
}

} // namespace nc_manager
