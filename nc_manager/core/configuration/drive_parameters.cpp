/*
 * Ties the parameter lists in the configuration module to the drive channels they belong to, and
 * checks single parameters in such a list. The reader walks a table of fixed-size records and
 * leaves in the drive node a pointer into the section, not a copy, so the section must stay in
 * memory as long as those pointers are used. The end of the section is kept in the manager as the
 * limit for later reading.
 */
#include "core/configuration/drive_parameters.h"

#include "configuration_module.h"
#include "core/runtime/platform_modules.h"
#include "core/state/object_search.h"
#include "error_numbers.h"

#include <cstring>

namespace nc_manager
{
namespace
{

constexpr uint8_t parameter_section = 1;

/// The node that a list names: POWERLINK drives only, an emulated one has no configuration of its own.
drive_node* node_of_list(const global_block& manager, const nc_cfg_parameter_list& list)
{
    return findDriveNode(manager, ncalloc_network_kind + interface_type::powerlink, list.interface_index,
                         list.node);
}

} // namespace

Failed read_p_cfg_drx_par(global_block& manager)
{
    const auto refuse = [&](uint16_t number, uint16_t info = 0) {
        manager.init_error = {.number = number, .info = info};
        return true;
    };

    const uint8_t* section = nullptr;
    uint32_t length = 0;
    // A section whose length can't be had, or that is too short for one record, means that there
    // are no such parameters. That isn't an error.
    if (MO_section_lng(manager.configuration_module, parameter_section, &length) != 0 ||
        length < sizeof(nc_cfg_parameter_list))
        return false;
    if (!read_section(manager.configuration_module, parameter_section, section, length))
        return refuse(error::cfg_drive_parameters_unreadable);
    manager.drive_parameters_end = section + length;

    for (uint32_t offset = 0;; offset += sizeof(nc_cfg_parameter_list)) {
        nc_cfg_parameter_list list;
        if (offset + sizeof list > length)
            return refuse(error::drive_parameters_invalid);
        std::memcpy(&list, section + offset, sizeof list);
        // Node 0 closes the table. As the first record it means an empty table; after other
        // records its offset must not be 0.
        if (list.node == 0)
            return offset != 0 && list.offset == 0 ? refuse(error::drive_parameters_invalid) : false;

        // For the error info: interface 2, node 5 gives 0x0205.
        const uint16_t drive = static_cast<uint16_t>(list.interface_index << 8 | list.node);
        uint16_t first_par_id = 0;
        if (list.offset > length || length - list.offset < sizeof first_par_id)
            return refuse(error::cfg_drive_parameter_header_invalid, drive);
        std::memcpy(&first_par_id, section + list.offset, sizeof first_par_id);
        // An empty list is passed over before the drive is looked up, so it may name a drive that
        // doesn't exist.
        if (first_par_id == 0)
            continue;
        drive_node* const node = node_of_list(manager, list);
        if (node == nullptr)
            return refuse(error::cfg_drive_parameters_without_drive, drive);
        if (list.channel >= channels_per_node)
            return refuse(error::cfg_drive_parameter_channel_invalid, drive);
        node->configured_parameters[list.channel] = section + list.offset;
    }
}

// The entry must not lie behind `section_end`, because the distance is taken as unsigned. `error`
// is written only on refusal.
bool drx_par_desc_valid(const uint8_t* entry, const uint8_t* section_end, uint16_t maximum, nc_err_rec& error)
{
    const auto refuse = [&](uint16_t number, uint32_t info = 0) {
        error = {.number = number, .info = info};
        return false;
    };
    nc_cfg_parameter parameter;
    const size_t room = static_cast<size_t>(section_end - entry);
    if (room < sizeof parameter)
        return refuse(error::cfg_drive_parameter_descriptor_invalid);
    std::memcpy(&parameter, entry, sizeof parameter);
    // The descriptor is known to fit here, so the subtraction can't wrap, as a sum with a large
    // length might.
    if (parameter.length > room - sizeof parameter)
        return refuse(error::cfg_drive_parameter_descriptor_invalid);
    return parameter.length <= maximum ? true : refuse(error::cfg_drive_parameter_too_long, maximum);
}

} // namespace nc_manager
