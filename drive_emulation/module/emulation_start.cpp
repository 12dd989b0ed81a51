/*
 * Starts the emulation and builds its axes from the configuration record. ncPxcStart resets the
 * shared record pxc, allocates the groups and the module heap, takes over cycle time and clocks,
 * then has pxc_init_function create and bind the axes of each interface. Only when all that has
 * succeeded is pxc_cyclic published, so a failed start leaves no cycle running. An axis whose
 * hardware variable cannot be found is no failure: it runs with simulated interfaces.
 */
#include "module/emulation_start.h"

#include <cstring>

#include "brake/holding_brake.h"
#include "channels/cyclic_data_lists.h"
#include "channels/frame_exchange.h"
#include "channels/master_positions.h"
#include "controller/controller.h"
#include "controller/quickstop_input.h"
#include "emulation_hardware.h"
#include "encoder/encoder.h"
#include "function_blocks/eprom.h"
#include "homing/homing.h"
#include "inputs/digital_inputs.h"
#include "io/interfaces.h"
#include "io/output_stage.h"
#include "io/simulation.h"
#include "logbook.h"
#include "memory.h"
#include "module/service_parameters.h"
#include "movements/movement_parameters.h"
#include "parameters/parameter_sequences.h"
#include "position_loop/position_loop.h"
#include "publish.h"
#include "set_values/automat_movement.h"
#include "set_values/movement_commands.h"
#include "set_values/set_value_generator.h"
#include "set_values/virtual_axis.h"
#include "state/axis_state.h"
#include "state/module_heap.h"
#include "symbols.h"
#include "trace/status_trace.h"
#include "variables.h"

namespace drive_emulation
{

emulation pxc;

namespace
{

// The heap is this base plus a share for each axis of all interfaces: 3 axes give 56320.
constexpr uint32_t heap_base = 25600;
constexpr uint32_t heap_per_axis = 10240;
constexpr uint16_t variable_unusable = 2;

/// Where each folder's parameters come in.
constexpr binding_list bindings[] = {
    message_parameters,
    service_parameters,
    sequence_parameters,
    cyclic_data_parameters,
    frame_parameters,
    network_parameters,
    output_parameters,
    position_loop_parameters,
    simulation_parameters,
    controller_parameters,
    stop_parameters,
    brake_parameters,
    set_value_parameters,
    virtual_axis_parameters,
    encoder_parameters,
    homing_parameters,
    digital_input_parameters,
    trace_parameters,
    movement_parameters,
    movement_command_parameters,
    cam_automat_parameters,
    cam_data_parameters,
    automat_command_parameters,
};

// Takes the place of a missing clock; pxc_cyclic then measures a run time of 0, and the warning
// about the cycle time never appears.
uint32_t dummy_function0() { return 0; }

/// Zeroed memory for records; `out` is null and the logbook says why when there is none.
template <class T>
Status pxc_alloc_glob_memory(T*& out, uint32_t count)
{
    void* memory = nullptr;
    const Status status = RtkAllocateMemory(count * sizeof(T), platform::memory_zeroed | 3, &memory);
    // Only the low 16 bits tell of a failure, and only they are returned, so callers can simply
    // test for non-zero.
    if (status & 0xFFFF) {
        log_error(status, "Error RtkAllocateMemory");
        memory = nullptr;
    }
    out = static_cast<T*>(memory);
    return status & 0xFFFF;
}

bool create_groups(const PXC_NcCfg& cfg)
{
    pxc.group_count = cfg.interface_count;
    if (pxc_alloc_glob_memory(pxc.groups, pxc.group_count) != 0) {
        // Without memory there must be no groups to loop over.
        pxc.group_count = 0;
        return false;
    }
    uint32_t axes = 0;
    for (uint32_t k = 0; k < pxc.group_count; k++) {
        pxc.groups[k].configuration = &cfg.interfaces[k];
        axes += cfg.interfaces[k].axis_count;
    }
    if (init_drx_malloc(heap_base + heap_per_axis * axes)) {
        log_error(1, "Error init AllocateMemory");
        return false;
    }
    return true;
}

bool tolerance_is_zero(const PXC_NcCfg& cfg)
{
    if (cfg.tolerance_us == 0)
        return true;
    // The first x in the text is the placeholder, so task class 4 gives "Cyclic#4". It is an array
    // because the text is changed in place, and one character is enough for classes 0 to 9.
    char text[] = "Cyclic#x: Tolerance must be zero";
    *std::strchr(text, 'x') = static_cast<char>('0' + cfg.task_class);
    log_error(cfg.task_class, text);
    return false;
}

void take_cycle_time(uint32_t cycle_us)
{
    pxc.tc_cycle_time_us = cycle_us;
    // Expects a cycle time above 0, as its inverse is taken next: 2000 us becomes 0.002 s and 500
    // cycles per second.
    pxc.tc_cycle_time = static_cast<float>(cycle_us) / 1000000.0F;
    pxc.inv_tc_cycle_time = 1.0F / pxc.tc_cycle_time;
}

struct hardware_binding
{
    bool failed;
    const AX_HwPv* variable; ///< null: the axis is simulated as a whole
};

hardware_binding bind_hardware(const PXC_NcCfg_Axis& configuration)
{
    // One byte longer than the field and zeroed, so that a name filling the whole field still ends
    // with a null.
    char name[sizeof(configuration.hw_pv_name) + 1] = {};
    std::memcpy(name, configuration.hw_pv_name, sizeof(configuration.hw_pv_name));
    void* address = nullptr;
    uint32_t length = 0;
    uint32_t dimension = 0;
    // A variable that cannot be accessed is not a failure; the null pointer makes init_axis
    // simulate the axis.
    if (PVx_access(0, name, 0, &address, &length, &dimension) != 0)
        return {false, nullptr};
    if (dimension != 1) {
        write_log_pxc_init_pv_error("AX_HwPv may not be an array", name, 0, configuration.node);
        return {true, nullptr};
    }
    // The size is the check that the variable has the layout the cast below relies on.
    if (length != sizeof(AX_HwPv)) {
        write_log_pxc_init_pv_error("Size AX_HwPv (byte)", name, length, configuration.node);
        return {true, nullptr};
    }
    return {false, static_cast<const AX_HwPv*>(address)};
}

// Stops at the first interface that cannot be bound and returns its result; the later ones are
// then not tried.
uint16_t bind_interfaces(pxc_axis& axis, const AX_HwPv& hardware)
{
    if (const uint16_t result = pxc_pv_init_EncIf(axis, 0, hardware.EncIf1_Typ, hardware.EncIf1_PvName))
        return result;
    if (const uint16_t result = pxc_pv_init_EncIf(axis, 1, hardware.EncIf2_Typ, hardware.EncIf2_PvName))
        return result;
    if (const uint16_t result = pxc_pv_init_DrvIf(axis, hardware.DrvIf_Typ, hardware.DrvIf_PvName))
        return result;
    if (const uint16_t result = pxc_pv_init_TrigIf(axis, 0, hardware.TrigIf1_Typ, hardware.TrigIf1_PvName))
        return result;
    if (const uint16_t result = pxc_pv_init_TrigIf(axis, 1, hardware.TrigIf2_Typ, hardware.TrigIf2_PvName))
        return result;
    return pxc_pv_init_DiDoIf(axis, hardware.DiDoIf_Typ, hardware.DiDoIf_PvName);
}

void init_pmod_first(pxc_axis& axis)
{
    pxc.ma_cycle_time_factor = 1;
    axis.errors.error_mask = drive_status::ERROR;
    axis.errors.warning_mask = drive_status::WARNING;
    init_cycfctlist(axis);
    init_master_channels(axis);
    init_pmod_digio_first(axis);
    init_quickstop_input(axis);
}

void init_msg_first(pxc_axis& axis) { init_cyclic_data(axis); }

/// Each step relies on what the steps before it have set.
void init_units(pxc_axis& axis)
{
    init_pmod_first(axis);
    pxc_init_lreg_first(axis);
    init_brake_var(axis);
    init_eprom_fub(axis);
    init_netw_first(axis);
    init_trac_first(axis);
    init_sgen_first(axis);
    init_vax1_first(axis);
    init_lreg_first(axis);
    init_msg_first(axis);
}

uint16_t init_axis(pxc_axis& axis, const PXC_NcCfg_Axis& configuration)
{
    static constexpr AX_HwPv simulated{
        .EncIf1_Typ = ncPXC_SIM, .DrvIf_Typ = ncPXC_SIM, .DiDoIf_Typ = ncPXC_SIM};

    axis.node = configuration.node;
    pxc_init_com(axis, configuration);
    init_enc_first(axis);
    const hardware_binding hardware = bind_hardware(configuration);
    if (hardware.failed)
        return variable_unusable;
    axis.simulation.only = hardware.variable == nullptr;
    if (const uint16_t result = bind_interfaces(axis, hardware.variable ? *hardware.variable : simulated))
        return result;
    // Comes after binding, because pxc_init_lreg_first already reads the digital inputs unless the
    // drive is simulated.
    init_units(axis);
    return 0;
}

} // namespace

void log_error(uint32_t info, const char* text)
{
    pxc.logger_wr_fct(0, info, platform::severity::error, 0, text);
}

void log_warning(uint32_t info, const char* text)
{
    pxc.logger_wr_fct(0, info, platform::severity::warning, 0, text);
}

void log_node(uint32_t node) { log_error(node, "NodeNr of Axis NC Object"); }

// Writes up to four entries, so that node, variable and cause can be read together. The status may
// also be a length, as bind_hardware passes for a wrong size.
void write_log_pxc_init_pv_error(const char* text, const char* pv_name, uint32_t status, uint32_t node)
{
    log_node(node);
    log_error(0, pv_name);
    if (status == platform::status::no_such_variable)
        log_error(0, "PV not found");
    log_error(status, text);
}

uint16_t ncPxcStart(PXC_NcCfg* cfg, PXC_NcCfg*, const char*, uint32_t)
{
    // Clears everything from an earlier start, including group_count, before the first check can
    // return.
    pxc = {.configuration = cfg, .boot_state = boot_state::boot_loader};
    if (cfg == nullptr)
        return start_result::no_record;
    // Has to be set before create_groups, whose errors are logged through this pointer.
    pxc.logger_wr_fct = cfg->logbook != nullptr ? cfg->logbook : ER_write_string;
    init_parameter_table(bindings);
    eprom_file_read();

    if (!create_groups(*cfg))
        return start_result::out_of_memory;
    if (!tolerance_is_zero(*cfg))
        return start_result::tolerance_not_zero;
    take_cycle_time(cfg->cycle_us);

    if (cfg->system_time == nullptr)
        return start_result::no_time_source;
    pxc.time_source = cfg->system_time;
    pxc.sys_time = pxc.pctrl_sys_time = *pxc.time_source;
    pxc.time_stamp = reinterpret_cast<uint32_t (*)()>(sysSymFindByName("_siosGetTimeStamp"));
    if (pxc.time_stamp == nullptr)
        pxc.time_stamp = dummy_function0;

    // The exact result of pxc_init_function is not passed on; the caller gets interface_failed for
    // each cause.
    for (uint32_t k = 0; k < pxc.group_count; k++)
        if (pxc_init_function(pxc.groups[k]) != 0)
            return start_result::interface_failed;
    // pxc_cyclic relies on the groups, time_source and time_stamp being set, so this has to stay
    // last.
    publish(cfg->cyclic, pxc_cyclic); // from now on the cycle may come in between
    return start_result::started;
}

uint16_t pxc_init_function(pxc_group& group)
{
    const uint32_t count = group.configuration->axis_count;
    // An interface without axes is allowed; its axis_count stays 0 and the cycle passes over it.
    if (count == 0)
        return 0;
    if (const Status status = pxc_alloc_glob_memory(group.axes, count))
        return static_cast<uint16_t>(status);
    // Set only once the array exists, because pxc_cyclic loops up to this count.
    group.axis_count = count;
    for (uint32_t k = 0; k < count; k++) {
        const PXC_NcCfg_Axis& configuration = group.configuration->axes[k];
        // Entries hold the axis index plus 1, so 0 means no axis: a first axis with node 5 gives
        // node_map[5] = 1. The index is checked because it is stored as one byte, the node because
        // it must lie within the map. If a node occurs twice, the later axis wins.
        if (k + 1 <= 255 && configuration.node < std::size(group.node_map))
            group.node_map[configuration.node] = static_cast<uint8_t>(k + 1);
        group.axes[k].group = &group;
        if (const uint16_t result = init_axis(group.axes[k], configuration))
            return result;
    }
    return 0;
}

} // namespace drive_emulation
