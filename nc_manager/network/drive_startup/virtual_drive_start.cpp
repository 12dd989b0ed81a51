#include "network/drive_startup/virtual_drive_start.h"

#include "core/runtime/platform_modules.h"
#include "core/runtime/task_installation.h"
#include "core/state/logbook_entries.h"
#include "error_numbers.h"
#include "network/drive_access/node_errors.h"
#include "network/interfaces/extra_emulation_task.h"
#include "network/interfaces/virtual_interfaces.h"

namespace nc_manager
{
namespace
{

struct virtual_module
{
    const char* module;  ///< in the controller's module table
    const char* name;    ///< as the module calls itself
    const char* missing; ///< entry in the logbook
    uint16_t missing_error;
    uint8_t drive_type;
    decltype(PXC_IF_Init)* init_interface;
};

constexpr virtual_module emulation_modules[] = {
    {"drx40pxc", "DRX40PXC", "PXC object 'drx40pxc' does not exist", error::emulation_object_missing,
     drive_type::emulated, PXC_IF_Init},
    {"drx40pxc2", "DRX40PXC2", "Library drx40pxc2 does not exist", error::emulation_init_failed,
     drive_type::emulated, PXC_IF_Init},
};
constexpr virtual_module simulation_module = {"drx40sim",
                                              "DRX40SIM",
                                              "SIM object 'drx40sim' does not exist",
                                              error::simulation_object_missing,
                                              drive_type::simulated,
                                              SIM_IF_Init};

struct code_range
{
    uintptr_t begin = 0;
    uintptr_t end = 0;

    bool contains(uintptr_t address) const { return address >= begin && address < end; }
};

code_range code_of(const global_block& manager, const char* module)
{
    nc_mod_props properties{};
    get_ncmod_properties_by_name(manager.functions, module, properties);
    void* begin = nullptr;
    void* end = nullptr;
    if (!properties.address || MO_read(properties.address, 1, 0, &begin) != 0 ||
        MO_read(properties.address, 2, 0, &end) != 0)
        return {};
    return {reinterpret_cast<uintptr_t>(begin), reinterpret_cast<uintptr_t>(end)};
}

/// Both copies of the emulation register their start function in the first instance, the last one wins. Their code is the
/// same, so the place of the function in one copy tells that in the other.
void separate_start_functions(global_block& manager)
{
    const code_range original = code_of(manager, emulation_modules[0].module);
    const code_range copy = code_of(manager, emulation_modules[1].module);
    PXC_NcCfg& first = manager.emulation[0];
    PXC_NcCfg& second = manager.emulation[1];
    const auto registered = reinterpret_cast<uintptr_t>(first.start);
    uintptr_t place;
    if (copy.contains(registered))
        place = registered - copy.begin;
    else if (original.contains(registered))
        place = registered - original.begin;
    else
        return;
    first.start = reinterpret_cast<emulation_start_function*>(original.begin + place);
    if (copy.begin != 0)
        second.start = reinterpret_cast<emulation_start_function*>(copy.begin + place);
}

/// Returns true when it has failed, the reason in the manager's init record.
Failed start_module(global_block& manager, PXC_NcCfg& instance, const virtual_module& module,
                    nc_mod_props& properties)
{
    nc_err_rec& error = manager.init_record;
    get_ncmod_properties_by_name(manager.functions, module.module, properties);
    if (!properties.address) {
        log_error(module.missing);
        error = {0, module.missing_error, 0};
        return true;
    }
    for (uint16_t i = 0; i < instance.interface_count; ++i) {
        PXC_NcCfg_If& interface = instance.interfaces[i];
        module.init_interface(manager, interface.interface_index, instance, interface);
    }
    return PXC_CallStartFunction(manager, instance, module.name);
}

template <typename Runs>
void start_instance(global_block& manager, PXC_NcCfg& instance, const virtual_module& module, Runs runs)
{
    nc_mod_props properties{};
    const bool failed =
        manager.init_record.number != 0 || start_module(manager, instance, module, properties);
    if (failed)
        hand_init_error_to(manager, runs);
    else
        for (drive_node& node : nodes(manager))
            if (runs(node))
                PXC_Node_InitNcSysModDat(node, properties.version, module.drive_type, properties.address);
}

void start_emulation(global_block& manager, unsigned index)
{
    PXC_NcCfg& instance = manager.emulation[index];
    // The extra task was installed for the instance that doesn't run in the NC task class.
    const nc_extra_pxc_task& extra = manager.extra_emulation;
    if (extra.task.task_class != 0 && extra.task.task_class == instance.task_class)
        manager.init_record = extra.error;
    if (manager.init_record.number == 0)
        manager.init_record.number =
            nc_get_taskclass_info(instance.task_class, instance.cycle_us, instance.tolerance_us);
    start_instance(manager, instance, emulation_modules[index], [&](const drive_node& node) {
        return node.virtual_kind == virtual_drive::emulated &&
               node.emulation_task_class == instance.task_class;
    });
}

void start_simulation(global_block& manager)
{
    PXC_NcCfg& simulation = manager.simulation;
    simulation.task_class = manager.nc_task_class;
    simulation.cycle_us = manager.nc_cycle_us;
    simulation.tolerance_us = manager.nc_tolerance_us;
    simulation.system_time = &manager.nc_time_stamp;
    start_instance(manager, simulation, simulation_module,
                   [](const drive_node& node) { return node.virtual_kind == virtual_drive::simulated; });
}

} // namespace

void start_virtual_drives(global_block& manager)
{
    if (manager.emulation[0].axis_count != 0) {
        separate_start_functions(manager);
        if (manager.extra_emulation.task.task_class != 0)
            extra_PXC_task_install(manager);
        start_emulation(manager, 0);
    }
    if (manager.emulation[1].axis_count != 0)
        start_emulation(manager, 1);
    if (manager.simulation.axis_count != 0)
        start_simulation(manager);
}

} // namespace nc_manager
