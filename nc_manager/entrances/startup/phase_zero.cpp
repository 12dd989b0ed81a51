/*
 * Starts the manager in one pass: it checks the controller, reads the configuration into a
 * summary, allocates one cleared block sized from that summary, fills it and publishes it. The
 * fifo, the idle task and the locks that work on the block are created last. The steps share two
 * objects, the summary until the block is laid out and the block from then on, so their order in
 * nc_man_init_sys1 is fixed. A failure before publication ends the start with start_aborted, while
 * a refused fifo, task or lock stays in the block's init_error and the start returns 0.
 */
#include "entrances/startup/manager_start.h"

#include "core/configuration/drive_parameters.h"
#include "core/configuration/error_text_modules.h"
#include "core/configuration/init_parameter_modules.h"
#include "core/configuration/nc_configuration.h"
#include "core/runtime/manager_chain.h"
#include "core/runtime/platform_functions.h"
#include "core/runtime/platform_modules.h"
#include "core/runtime/task_installation.h"
#include "core/state/idle_task.h"
#include "core/state/logbook_entries.h"
#include "core/state/network_trace.h"
#include "core/state/packed_date.h"
#include "core/state/word_halves.h"
#include "data_module.h"
#include "entrances/clients/client_allocation.h"
#include "entrances/cyclic/idle_jobs.h"
#include "entrances/startup/block_layout.h"
#include "entrances/startup/simulation_setup.h"
#include "entrances/web/web_diagnostics.h"
#include "error_numbers.h"
#include "kernel.h"
#include "network/interfaces/interface_setup.h"

#include <cstdio>
#include <cstring>

namespace nc_manager
{

// Set by publish() late in the start; a start that ends earlier, in service mode for example, does
// not set it.
global_block* the_manager = nullptr;

namespace
{

constexpr const char* oldest_runtime = "V282";
constexpr const char* own_module_name = "drx40man";

/// Every check that ends the start has written its reason into the logbook.
constexpr bool usable = true;
constexpr bool unusable = false;

// The info value depends on the number: for out_of_memory it is the size in bytes that was asked
// for.
void log_start_error(uint16_t number, uint32_t info, uint16_t severity = platform::severity::error)
{
    ER_write_string(number, info, severity, 0, manager_name);
}

// The result is judged by the address and not by a return value, so the lookup has to leave a null
// address for an absent module.
bool module_exists(const HxFunct& functions, const char* name)
{
    nc_mod_props module;
    get_ncmod_properties_by_name(functions, name, module);
    return module.address != nullptr;
}

// The version is tested before InitHxFunct is called, and the function table has to be filled
// before the module lookups, which go through it. On success own_module describes the manager's
// module, which the later steps read.
bool check_controller(const SystemGlobals* globals, nc_cfg_info& summary, nc_mod_props& own_module)
{
    // Missing globals count as a runtime that is too old; the short circuit keeps the version from
    // being read through a null pointer.
    if (globals == nullptr || !HX_has_min_version(globals->version, oldest_runtime)) {
        log_error("DRX40MAN: QG7 HX < V2.82");
        return unusable;
    }
    if (InitHxFunct(summary.functions)) {
        log_error("HX functions not available");
        return unusable;
    }
    get_ncmod_properties_by_name(summary.functions, own_module_name, own_module);
    if (own_module.address == nullptr) {
        log_start_error(log_number::own_module_missing, manager_info);
        return unusable;
    }
    // The manager refuses to run beside this module, and finding it ends the start before a list
    // element or a block is requested.
    if (module_exists(summary.functions, "TmkDrxDrv")) {
        log_error("\"drx40man\" and \"TmkDrxDrv\" exist on target", manager_info);
        return unusable;
    }
    return usable;
}

// The flag only_warning is written when read_nc_cfg fails. On success, and when the interfaces are
// refused further down, it keeps the caller's value, so the caller must set it beforehand.
bool read_configuration(const nc_mod_props& own_module, nc_cfg_info& summary, bool& only_warning)
{
    configuration_error error;
    const configuration_result result = read_nc_cfg(own_module, summary, error);
    if (result != configuration_result::usable) {
        // A configuration without drives ends the start too, but its entries are warnings and the
        // caller learns of it through the flag.
        only_warning = result == configuration_result::no_drive;
        const uint16_t severity = only_warning ? platform::severity::warning : platform::severity::error;
        // Zero means that there is nothing to report, so one failure can leave two entries, one or
        // none.
        if (error.info != 0)
            log_start_error(log_number::configuration_info, error.info, severity);
        if (error.number != 0)
            log_start_error(log_number::configuration_error, error.number, severity);
        return unusable;
    }
    // CAN is tested first, so one CAN interface beside a POWERLINK interface is still refused.
    // Without CAN, a single POWERLINK or emulated interface is enough.
    uint16_t unusable_interfaces = 0;
    if (summary.interfaces.can_count != 0)
        unusable_interfaces = error::cfg_can_interface_not_allowed;
    else if (summary.interfaces.powerlink_count == 0 && summary.interfaces.emulated_count == 0)
        unusable_interfaces = error::cfg_without_interface;
    if (unusable_interfaces != 0) {
        log_start_error(log_number::configuration_error, unusable_interfaces);
        return unusable;
    }
    return usable;
}

// The size comes from the summary, and nc_list_init later lays the block out with the same
// summary, so the two have to agree. No constructor runs on the block: the cleared memory is its
// initial state, and a field that nothing sets stays 0 or null.
global_block* allocate_block(nc_cfg_info& summary)
{
    const uint32_t size = measure_block(summary);
    void* memory = nullptr;
    if (nc_mem_alloc_and_clear(size, &memory) != 0) {
        log_start_error(log_number::out_of_memory, size);
        return nullptr;
    }
    auto* const manager = static_cast<global_block*>(memory);
    manager->size = size;
    return manager;
}

// Copies what must outlive the summary, which is a local of nc_man_init_sys1. The configuration
// header is taken over as a pointer, so what it points to has to stay in place while the manager
// uses it.
void take_over_summary(global_block& manager, const nc_cfg_info& summary, const nc_mod_props& own_module)
{
    manager.module_count = summary.node_count;
    manager.object_count = summary.object_count;
    manager.us_per_tick = 1;
    manager.manager_version = own_module.version;
    manager.info.manager_version = own_module.version;
    store_halves(manager.info.cfg_copy, summary.header);
    store_halves(manager.info.cfg_length, summary.section_length);
    manager.own_module = own_module.address;
    MO_read(own_module.address, 0, 0, &manager.own_section);

    manager.interfaces = summary.interfaces;
    manager.configuration_module = summary.module;
    manager.configuration = summary.header;
    manager.deployment_count = summary.deployment_count;
    manager.deployment = summary.deployment;
    manager.cnc_axes = summary.cnc_axes;
    manager.functions = summary.functions;
    manager.library_present = summary.library_present;
    manager.simulation_target = summary.simulation_target;
    manager.idle_task_priority = summary.idle_task_priority;
    manager.configured.safety_log = summary.header->safety_log;
}

// Class 0 means that the instance is not in use, and it gets no entry.
void log_task_class(const char* instance, uint8_t task_class)
{
    if (task_class != 0)
        log_information(log_text("%s: TaskClassNumber = %u", instance, task_class), manager_info);
}

/// The first instance of the emulation runs in the NC task class if any emulated drive does. Drives of another class get an
/// instance of their own beside it, or the first one alone.
bool assign_emulation_classes(global_block& manager, const nc_cfg_info& summary)
{
    nc_extra_pxc_task& extra = manager.extra_emulation;
    const bool nc_class_used = summary.emulation_in_nc_class != 0;
    // Index of the instance that serves the other class. With NC class 1 and another class 4 the
    // classes become {1, 4}; without emulation in the NC class, class 4 moves to the front and
    // they become {4, 0}.
    const unsigned extra_instance = nc_class_used ? 1 : 0;
    extra.manager = &manager;
    if (nc_class_used) {
        manager.emulation_class[0] = summary.emulation_in_nc_class;
        manager.emulation[0].system_time = &manager.nc_time_stamp;
    }
    // Without drives of another class no extra task is needed: its task class is not set, nothing
    // is logged and no class information is read.
    if (summary.other_emulation_class == 0)
        return usable;
    manager.emulation_class[extra_instance] = summary.other_emulation_class;
    manager.emulation[extra_instance].system_time = &extra.time_stamp;
    extra.task.task_class = summary.other_emulation_class;
    extra.emulation = &manager.emulation[extra_instance];

    log_task_class("DRX40PXC", manager.emulation_class[0]);
    log_task_class("DRX40PXC2", manager.emulation_class[1]);
    // A second instance needs a module under a name of its own, which is made by copying the
    // first. The function table may lack the copy function, and then this step is skipped. The
    // status goes into the logbook and does not decide about the start.
    if (manager.emulation_class[1] != 0 && manager.functions.CopyKqmModuleByName) {
        uint32_t copy = 0;
        const Status status = manager.functions.CopyKqmModuleByName("drx40pxc", "drx40pxc2", &copy);
        log_information("CopyKqModule(drx40pxc)", status);
    }
    // The extra task needs the cycle time and the tolerance of its class; a class that cannot be
    // queried ends the start.
    return nc_get_taskclass_info(extra.task.task_class, extra.cycle_us, extra.tolerance_us) == 0 ? usable
                                                                                                 : unusable;
}

/// The first entries of the network trace, which begins with the manager's start.
void begin_trace(global_block& manager)
{
    // The entries are written through global_node and first_node, so the block must already be
    // laid out when this runs.
    write_target_date_time_into_net_trace(manager);
    if (manager.simulation_target) {
        constexpr uint16_t simulation_info = 110;
        log_information("HXsim: DRAXIS Simulation");
        write_info_net_trace_pardat1B(*manager.global_node, trace_scope::global, 0, 0, simulation_info, 1);
    }
    manager.trace.mark_next_entry = 1;
    write_info_net_trace_pardat1B(*first_node(manager), trace_scope::node, 0, 0, trace_info::trace_started,
                                  0);
}

// Numbers the tasks by their position, from 1 on: the first becomes Drx40McCycTC1, the second
// Drx40McCycTC2. A name that is too long for its field is cut off and still terminated.
void name_class_tasks(global_block& manager)
{
    uint8_t task_class = 1;
    for (mc_cyc_us_task& task : manager.class_task)
        std::snprintf(task.task.name, sizeof task.task.name, "Drx40McCycTC%u", task_class++);
}

// Makes the block reachable from outside, through the_manager and through the list element. Others
// may read it from here on, so the layout and the init parameters have to be finished before.
void publish(global_block& manager, nc_list_ele& element)
{
    the_manager = &manager;
    element.mc_nc_list = &manager;
    element.man_info = &manager.info;
    element.ncaccess_hw = ncaccess_hw;
    element.ncalloc_hw = ncalloc_hw;
}

/// The last section of the manager's module holds the address of an object whose sections describe parameters and errors.
void bind_descriptors(global_block& manager)
{
    const auto& header = *static_cast<const nc_module_header*>(manager.own_module);
    void* section = nullptr;
    // Sections count from 0, so of 5 sections the last is number 4. The count is tested first
    // because 0 - 1u would wrap around to the largest unsigned number. Without such a section
    // nothing is bound and the start goes on.
    if (header.section_count == 0 || MO_read(manager.own_module, header.section_count - 1u, 0, &section) != 0)
        return;
    const void* const object = *static_cast<void**>(section);
    const auto bind = [&](module_section& target, uint32_t number) {
        MO_read(object, number, 0, &target.address);
        MO_section_lng(object, number, &target.length);
    };
    bind(manager.parameter_descriptors, 1);
    nc_list_init_pardatlen(manager);
    bind(manager.error_descriptors, 2);
    bind(manager.setup_template[0], 3);
    // The section numbers do not follow the template indexes: index 1 takes section 6 and index 2
    // takes section 4. A counting loop would mix up the templates.
    bind(manager.setup_template[1], 6);
    bind(manager.setup_template[2], 4);
    bind(manager.descriptor_reserve, 5);
}

// Returns unusable so that a caller can return this call directly. The status is cut to its low 16
// bits: 70000 would be kept as 4464.
bool refuse_work(global_block& manager, uint16_t number, Status info = 0)
{
    manager.init_error = {.number = number, .info = static_cast<uint16_t>(info)};
    return unusable;
}

// A result of 0 means that the name is taken. The creating functions ask first, so that a leftover
// or foreign object gets an error number of its own instead of the general one for a failed
// creation.
bool name_exists(const char* name)
{
    uint32_t found = 0;
    return RtkGetIdent(name, &found) == 0;
}

bool create_message_fifo(global_block& manager)
{
    constexpr const char* name = "Drx40MsgFifo";
    constexpr uint32_t messages_per_node = 10;
    if (name_exists(name))
        return refuse_work(manager, error::message_fifo_exists);
    // The size grows with the number of nodes: 4 nodes give 4 * 10 * sizeof(nc_idle_msg), room for
    // 40 messages.
    const Status status = RtkCreateFifo(name, manager.module_count * messages_per_node * sizeof(nc_idle_msg),
                                        0, &manager.message_fifo);
    return status == 0 ? usable : refuse_work(manager, error::message_fifo_failed, status);
}

// Accepts 10 to 220 and turns any other value into 10. Zero counts as not configured and is
// replaced silently, while 5 and 230 are replaced with a warning. A value that is too high drops
// to 10, not to 220.
uint32_t idle_priority(uint16_t configured)
{
    constexpr unsigned lowest = 10;
    constexpr unsigned highest = 220;
    if (configured > highest)
        log_warning(log_text("PrioNcIdleTask > 220 => %u", lowest));
    else if (configured >= lowest)
        return configured;
    else if (configured != 0)
        log_warning(log_text("PrioNcIdleTask < %u => %u", lowest, lowest));
    return lowest;
}

bool create_idle_task(global_block& manager)
{
    constexpr uint32_t stack_size = 0x4000;
    nc_task& task = manager.idle_task;
    // The name is stored first because the check and the creation both read it from the task
    // record.
    std::strcpy(task.name, "Drx40NcIdleTask");
    if (name_exists(task.name))
        return refuse_work(manager, error::idle_task_exists);
    // The task gets the block's address as its argument, so the block has to stay allocated as
    // long as the task exists.
    const Status status = RtkCreateTask(task.name, idle_priority(manager.idle_task_priority), stack_size,
                                        stack_size, 0, nc_man, &manager, &task.task);
    return status == 0 ? usable : refuse_work(manager, error::idle_task_failed, status);
}

// One row holds a lock's name, the field for its handle and its two error numbers, so a further
// lock needs just a further row. The loop stops at the first refusal, and the locks created before
// it stay.
bool create_locks(global_block& manager)
{
    static constexpr struct
    {
        const char* name;
        // A pointer to member, because the table is constant while the handles live in the block
        // that is passed in.
        uint32_t global_block_fields::*handle;
        uint16_t exists;
        uint16_t failed;
    } sections[] = {
        {"Drx40CmdSema", &global_block_fields::command_locks, error::command_lock_exists,
         error::command_lock_failed},
        {"Drx40NetTrCritS", &global_block_fields::net_trace, error::net_trace_lock_exists,
         error::net_trace_lock_failed},
        {"Drx40GlVarCritS", &global_block_fields::global_data, error::global_data_lock_exists,
         error::global_data_lock_failed},
        {"Drx40NwcCritS", &global_block_fields::coupling, error::coupling_lock_exists,
         error::coupling_lock_failed},
    };
    for (const auto& section : sections) {
        if (name_exists(section.name))
            return refuse_work(manager, section.exists);
        if (const Status status = RtkCreateCriticalSection(section.name, &(manager.*section.handle)))
            return refuse_work(manager, section.failed, status);
    }
    return usable;
}

// A refused fifo, task or lock does not get this far, but init_error can also come from elsewhere,
// such as read_depl_nc_man_attr, and then no parameters are read. If reading is disabled, a trace
// entry with the flag's value records that.
void read_drive_parameters(global_block& manager, uint8_t disabled)
{
    constexpr uint16_t parameters_disabled = 65434;
    if (manager.init_error.number != 0)
        return;
    if (disabled)
        write_info_net_trace_pardat1B(*first_node(manager), trace_scope::node, 0, 0, parameters_disabled,
                                      disabled);
    else
        read_p_cfg_drx_par(manager);
}

} // namespace

// A result of 0 does not prove that the manager works: it is also returned in service mode and
// after a refused fifo, task or lock, so init_error has to be consulted as well.
uint16_t nc_man_init_sys1(bool& only_warning)
{
    const SystemGlobals* const globals = system_globals();
    nc_cfg_info summary{};
    nc_mod_props own_module;
    if (check_controller(globals, summary, own_module) == unusable)
        return log_number::start_aborted;

    // Stands before the test for service mode, so that this mode too ends with a reset list.
    reset_nc_list_ele();
    if (globals->serviceMode != 0)
        return 0;
    // The element is secured before the block is allocated, though publish() fills it much later.
    nc_list_ele* const element = find_or_append_element();
    if (element == nullptr)
        return log_number::start_aborted;
    // This field and the next are set ahead of read_configuration, so that read_nc_cfg already
    // finds them in the summary.
    summary.simulation_target = globals->targetKind == platform::simulated_target;
    summary.library_present = module_exists(summary.functions, "drx40_mc");
    if (read_configuration(own_module, summary, only_warning) == unusable)
        return log_number::start_aborted;

    global_block* const block = allocate_block(summary);
    if (block == nullptr)
        return log_number::start_aborted;
    global_block& manager = *block;
    take_over_summary(manager, summary, own_module);
    // Has to follow take_over_summary, because it calls the copy function through the manager's
    // own function table.
    if (assign_emulation_classes(manager, summary) == unusable)
        return log_number::start_aborted;
    if (nc_list_init(manager, summary)) {
        log_error("DRX40MAN: layout of global data", manager.size);
        return log_number::start_aborted;
    }
    begin_trace(manager);
    // Clearing the pointer switches the user log off for this manager. The control bits can come
    // from the deployment, so its manager records must have been read by now.
    if (!(manager.manager_control & control_bit::user_log))
        manager.functions.UserLogEvent = nullptr;
    name_class_tasks(manager);
    // Either failure ends the start while the block is still unpublished, so nobody outside has
    // seen it.
    if (Init_SIM_NcCfg(manager) || nc_net_read_plk_fkt(manager))
        return log_number::start_aborted;
    read_initpar_mod(manager);
    nc_obj_init_after_read_initpar_mod(manager);

    publish(manager, *element);
    bind_descriptors(manager);
    if (read_nc_etx(manager))
        return 1;
    // From here on the manager stays published: whoever asks for an object learns that there is an init error.
    if (create_message_fifo(manager) == unusable || create_idle_task(manager) == unusable ||
        create_locks(manager) == unusable)
        return 0;
    read_drive_parameters(manager, summary.drive_parameters_disabled);
    HvcMotionInit(manager);
    return 0;
}

} // namespace nc_manager
