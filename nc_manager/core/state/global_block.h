/// The manager's whole state: one zeroed block, allocated when the manager starts and never given back, because the motion
/// library still writes into it after the manager has gone. Its head is what the library reads and writes; the rest is
/// the manager's own. The drive nodes, their objects and the areas that depend on the configuration follow behind it
/// (`entrances/startup/block_layout.cpp`).
#pragma once

#include "core/state/configuration_records.h"
#include "core/state/network_records.h"
#include "core/state/node_state.h"
#include "emulation_config.h"
#include "manager_lists.h"
#include "manager_object.h"
#include "selectors.h"
#include "trace_records.h"

#include <cstddef>
#include <cstdint>

namespace nc_manager
{

struct global_block;
struct interface_record;
struct etx_ele;
struct web_state;

/// A periodic activity of the manager: a program of a task class, or a kernel task that the class wakes.
struct nc_task
{
    uint8_t task_class;
    uint32_t task;         ///< kernel task, 0 = none
    uint32_t subscription; ///< subscription of the class's event, or handle of the program
    char name[16];
    uint8_t is_program;
};
static_assert(sizeof(nc_task) == 32);

/// A function that the motion library has handed over to be called in a task class.
struct library_function
{
    cyclic_data_function* call;
    void* argument;
};
static_assert(sizeof(library_function) == 8);

/// The second instance of the drive emulation, which runs in a task class of its own.
struct nc_extra_pxc_task
{
    nc_task task;
    uint32_t time_stamp; ///< µs, of the task's cycle
    uint32_t cycle_us;
    uint32_t tolerance_us;
    nc_err_rec error; ///< error of its installation
    PXC_NcCfg* emulation;
    global_block* manager;
};

} // namespace nc_manager

/// What the manager runs in one task class beside the NC cycle; a link that is not set is not called.
struct mc_cyc_us_task
{
    nc_manager::nc_task task;
    nc_manager::library_function* cyclic_data; ///< the library's cyclic-data hook
    nc_manager::global_block* network_cycle;
    nc_manager::nc_extra_pxc_task* extra_emulation;
    nc_manager::library_function* installed; ///< the function that the library installed itself
};

namespace nc_manager
{

/// Where a section of a module lies.
struct module_section
{
    void* address;
    uint32_t length;
};

/// Bits of `NcManCtrl`, the control word that a deployment can give the manager.
namespace control_bit
{
inline constexpr uint32_t keep_boot_state = 1u << 1;
inline constexpr uint32_t force_boot_loader = 1u << 2;
inline constexpr uint32_t no_cyclic_module_read = 1u << 3;
inline constexpr uint32_t no_frame_supervision = 1u << 8;
inline constexpr uint32_t no_error_reading = 1u << 9;
inline constexpr uint32_t no_pdo_mapping = 1u << 10;
inline constexpr uint32_t log_pdo_mapping = 1u << 11;
inline constexpr uint32_t no_override = 1u << 12;
inline constexpr uint32_t test_keeps_movement = 1u << 16;
inline constexpr uint32_t test_works_directly = 1u << 17;
inline constexpr uint32_t diagnostics_trace = 1u << 20;
inline constexpr uint32_t hardware_tree_dump = 1u << 21;
inline constexpr uint32_t user_log = 1u << 22;
inline constexpr unsigned network_cycle_mode_shift = 24; ///< 3 bits
inline constexpr uint32_t no_io_network_cycle = 1u << 30;
inline constexpr uint32_t io_network_cycle = 1u << 31;
} // namespace control_bit

/// Start-up state of the manager.
enum class startup_state : uint8_t
{
    idle = 0,
    restart = 8,
    restart_without_download = 9,
    first_start = 10,
    posted = 11,
    running_in_idle_task = 12,
    finished_by_idle_task = 60,
    last_checks = 98,
    restart_requested = 99,
    running = 100
};

/// State of the network trace; its ring lies in the trace image.
struct network_trace_state
{
    uint32_t keep_index;
    uint8_t keep_set;
    uint8_t keep_startup;  ///< the entries of the start-up are kept
    uint8_t library_calls; ///< NC actions and function blocks of the library show in the trace
    uint8_t wrapped;
    uint8_t* image;
    uint8_t* small_header; ///< head of a ring of up to 65535 entries; else 0
    uint8_t* large_header;
    uint32_t image_size;
    uint32_t capacity;
    uint32_t date_time; ///< time stamp of the last date entry
    uint32_t last_cycle_time;
    uint8_t mark_next_entry;   ///< the next entry is remembered as `startup_entry`, once
    const void* startup_entry; ///< the first entry of the start-up
};

/// Safety messages that are carried from the controller's log into the axes.
struct safety_log_state
{
    uint8_t bound;
    uint8_t older_logbook;
    uint8_t read_pending;
    uint8_t code_table_present;
    uint32_t log; ///< handle or ident
    int32_t current_record;
    int32_t last_record;
    const void* code_table;
    uint8_t* buffer;
};

/// State of the network cycle on the I/O system and of the parallel transfer of cam data.
struct network_cycle_state
{
    static constexpr uint8_t wanted = 1;
    static constexpr uint8_t parallel_cams = 2;

    uint8_t flags;
    uint8_t available; ///< the I/O system offers all that the network cycle needs
    uint8_t enabled;
    uint8_t mode;
    uint8_t task_mask; ///< task classes that handle it; bit 0 = a task of its own
    uint8_t ready;
    uint32_t tick_us;
    uint32_t subscription;
    uint32_t start_semaphore;
    uint32_t release_semaphore;
    void* image_consumer;
    uint32_t cam_fifo;   ///< wakes the task that sends cam data
    uint8_t cam_wake_up; ///< a wake-up is under way
};

/// Web diagnostics: what has to be ended with the manager.
struct diagnostics_state
{
    nc_task task;
    uint32_t fifo;
    void (*exit_function)(void* argument);
    void* exit_argument;
    nc_object* trace_object; ///< the diagnostics' own trace object, 0 = none
    web_state* web;          ///< 0 = there was no memory for them
};

/// How far the download of system modules to the drives has come.
struct download_state
{
    uint8_t pass; ///< some drive is in its boot loader
    uint8_t boot_state_change_requested;
    uint8_t boot_state_answered; ///< some drive has answered in the last common reading
    uint8_t modules_present;
};

/// Copy of an init-parameter module that serves as the model for new ones.
struct init_parameter_template
{
    static constexpr uint16_t loaded = 1;
    static constexpr uint16_t copied = 2;
    static constexpr uint16_t copy_failed = 0x80;

    uint16_t flags;
    uint16_t status;
    uint32_t length;
    uint8_t* copy;
    uint32_t section_length;
    uint32_t section_offset;
};

/// Bytes of the configuration that steer the manager after its start.
struct configuration_switches
{
    uint8_t broadcast_download;
    uint8_t reset_after_download;
    uint8_t safety_log;
    uint8_t parallel_cam_transfer;
    uint8_t cam_task_class; ///< 0 = the NC task class
};

/// The manager's own part of `global_block`.
struct global_block_fields
{
    // Clients: `info` is what the platform and test tools read.
    nc_man_info info;
    init_error_record init_error;
    uint32_t size;

    // Time.
    uint32_t nc_time_stamp; ///< µs, of the NC cycle; also written by the controller's system time
    uint32_t cycle_counter;

    // Start-up.
    startup_state state;
    startup_state restart_kind;
    uint8_t hook_running; ///< the library's begin hook is being called
    uint8_t library_present;
    uint8_t simulation_target; ///< the controller only simulates its hardware
    nc_err_rec init_record;    ///< error of interfaces and virtual drives, until it is handed to their nodes
    network_settings settings;
    uint32_t manager_control; ///< `NcManCtrl`
    uint16_t idle_task_priority;
    configuration_switches configured;
    download_state download;

    // Platform.
    HxFunct functions;
    nc_plk_fkt_tab powerlink;
    decltype(&::plGetNodeInfo) plGetNodeInfo;
    file_functions files;
    decltype(&::ncda_wr) ncda_wr;

    // Tasks, in order of their installation.
    nc_task idle_task;
    nc_task cyclic_task;
    nc_task link_task;
    nc_task network_cycle_task;
    nc_task cam_task;
    mc_cyc_us_task class_task[8];
    library_function installed_functions[2]; ///< the last one is in force
    uint8_t installations;
    uint32_t message_fifo;
    uint8_t hprio_message_posted;
    nc_fifo* hprio_commands;

    // Handles of the critical sections, 0 until they exist.
    uint32_t command_locks;
    uint32_t global_data;
    uint32_t net_trace;
    uint32_t coupling;

    // Configuration.
    void* own_module;
    void* own_section; ///< section 0 of the manager's own module
    const void* configuration_module;
    nc_cfg_header* configuration;
    interface_summary interfaces;
    uint32_t deployment_count;
    nc_depl_rec* deployment;
    cnc_axis_list* cnc_axes;
    init_parameter_template axis_template;
    init_parameter_template virtual_axis_template;
    etx_ele* text_elements;              ///< first of the chain
    const uint8_t* drive_parameters_end; ///< end of the lists that `drive_node::configured_parameters` names

    // Sections of the descriptor object.
    module_section parameter_descriptors;
    module_section error_descriptors;
    module_section setup_template[3]; ///< kinds 141, 142, 144
    module_section descriptor_reserve;

    // Drive emulation and simulation.
    PXC_NcCfg emulation[2];
    uint8_t emulation_class[2]; ///< task classes of the instances, 0 = not used
    nc_extra_pxc_task extra_emulation;
    PXC_NcCfg simulation;
    void* simulation_memory;
    interface_record* interface_records; ///< POWERLINK, then emulated interfaces
    uint16_t simulated_interfaces;
    uint16_t simulated_channels;

    // Network.
    network_coupling_block network_coupling;
    network_cycle_state network_cycle;
    network_trace_state trace;
    cam_transfers cam;
    uint8_t safety_frames_present;

    // Global objects.
    MultiAxTrace* multi_axis_trace;
    ncNET_GLOBAL* net_global;
    nc_msg_text_req trace_text_request; ///< copies that the idle task works on
    nc_msg_text_req manager_text_request;
    nc_object* trace_object;
    nc_object* manager_object;
    drive_node* global_node; ///< node of the global objects: a copy of the first node
    uint8_t active_trace;    ///< 0 none, 1 the application's, 2 the diagnostics'
    uint8_t trace_stop_requested;
    uint8_t trace_upload_when_finished;

    // Services.
    uint8_t link_pending;
    void* link_area;
    uint8_t* link_buffer;
    safety_log_state safety;
    diagnostics_state diagnostics;

    uint8_t* parameter_length; ///< data length of the parameters 0 to 3071
};

/// The whole state: the head that the library knows, and behind it the manager's own part.
struct global_block : MC_NC_LIST, global_block_fields
{};

/// The block that is published: 0 until the first phase of the start has laid it out.
extern global_block* the_manager;

inline global_block& manager_of(const nc_module& node)
{
    return *static_cast<global_block*>(node.mc_nc_list);
}
inline drive_node& node_of(const nc_object& object) { return *static_cast<drive_node*>(object.module); }
inline drive_node* first_node(const global_block& manager)
{
    return static_cast<drive_node*>(manager.first_module);
}

/// Returns the library's cyclic-data hook and its argument as one function. The library may bind later than this is linked.
inline library_function* library_cyclic_data(global_block& manager)
{
    return reinterpret_cast<library_function*>(&manager.cyclic_data_hook);
}

/// All drive nodes, in the order of the configuration: `for (drive_node& node : nodes(manager))`.
class nodes
{
public:
    explicit nodes(const global_block& manager) : first_(first_node(manager)), count_(manager.module_count) {}
    drive_node* begin() const { return first_; }
    drive_node* end() const { return first_ + count_; }

private:
    drive_node* first_;
    uint16_t count_;
};

/// The nine objects of a node: three axes, three virtual axes, three module objects, each by channel.
class objects
{
public:
    explicit objects(const drive_node& node) : first_(node.first_object), count_(node.object_count) {}
    nc_object* begin() const { return first_; }
    nc_object* end() const { return first_ + count_; }

private:
    nc_object* first_;
    uint16_t count_;
};

inline constexpr uint8_t channels_per_node = 3;

/// These return the axis, the virtual axis and the module object of a channel.
inline nc_object& axis_of(const drive_node& node, unsigned channel) { return node.first_object[channel]; }
inline nc_object& virtual_axis_of(const drive_node& node, unsigned channel)
{
    return node.first_object[3 + channel];
}
inline nc_object& module_object_of(const drive_node& node, unsigned channel)
{
    return node.first_object[6 + channel];
}

} // namespace nc_manager
