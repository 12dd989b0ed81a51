// What the module shows the controller: its entries and, as sections, the tables that others convert and name values with.

#include "module_entry.h"

#include "core/runtime/manager_chain.h"
#include "core/state/logbook_entries.h"
#include "entrances/startup/manager_start.h"
#include "entrances/startup/setup_templates.h"
#include "manager_tables.h"

#include <cstdint>

namespace
{

using namespace nc_manager;

/// Sections of the inner object: 0 and 5 are empty.
const ModuleSection descriptor_object[] = {
    {nullptr, 0},
    {par_desc, sizeof par_desc},
    {errinf_desc, sizeof errinf_desc},
    {induction_motor_template.data(), static_cast<uint32_t>(induction_motor_template.size())},
    {ripple_compensation_template.data(), static_cast<uint32_t>(ripple_compensation_template.size())},
    {nullptr, 0},
    {synchronous_motor_template.data(), static_cast<uint32_t>(synchronous_motor_template.size())},
};

/// The last section of the module holds the object's address.
const ModuleSection* const descriptor_object_address = descriptor_object;
const ModuleSection descriptor_section[] = {{&descriptor_object_address, sizeof descriptor_object_address}};

} // namespace

const ModuleDescription platform_module_description = {.name = "drx40man",
                                                       .version = 0x52,
                                                       .revision = 0x40,
                                                       .extraCount = std::size(descriptor_section),
                                                       .extra = descriptor_section,
                                                       .objectCount = std::size(descriptor_object),
                                                       .object = descriptor_object};

extern "C" {

int32_t nc_man_init(int32_t phase)
{
    bool only_warning = false;
    uint16_t result = 0;
    if (phase == 0)
        result = nc_manager::nc_man_init_sys1(only_warning);
    else if (phase == 1)
        result = nc_manager::nc_man_init_sys2();
    if (result != 0) {
        ER_write_string(result, nc_manager::manager_info,
                        only_warning ? platform::severity::warning : platform::severity::error, 0,
                        nc_manager::manager_name);
        nc_manager::reset_nc_list_ele();
    }
    return 0;
}

int32_t nc_man_exit()
{
    nc_manager::end_manager();
    return 0;
}

} // extern "C"

PLATFORM_MODULE_ENTRIES(nc_man_init, nc_man_exit)
