/// The manager's record of one drive node: the part that the motion library reads, and behind it everything that the
/// manager keeps to start the drive, to talk to it and to watch it.
#pragma once

#include "core/state/channel_record.h"
#include "core/state/network_records.h"
#include "core/state/node_records.h"
#include "drive_node.h"
#include "nc_object.h"

#include <cstddef>
#include <cstdint>

namespace nc_manager
{

struct nc_plk_fkt_tab;

/// Init error of the manager or of a node: its number keeps the node out of every start-up.
struct init_error_record
{
    uint16_t number; ///< 0 = ready
    uint16_t info;
    uint16_t par_id;
};

/// What stands in for a drive that is not on the network.
enum class virtual_drive : uint8_t
{
    none,
    emulated,
    simulated
};

/// The manager's own part of `drive_node`.
struct drive_node_fields
{
    // Start-up.
    uint8_t net_phase;
    uint8_t in_operation; ///< 0 = the NC cycle works on the node's return or start
    int16_t net_init_step;
    init_error_record init_error;
    network_settings settings; ///< start-up settings
    uint8_t startup_requested; ///< the node gets a start of its own after the common one
    uint8_t kept_running;
    uint8_t was_operational;
    uint8_t prologue_state; ///< 0 idle, 1 taking part, 128 excluded
    uint8_t startup_lock;   ///< one-byte lock, held while the node is started
    uint8_t node_ready;
    uint8_t os_started;
    node_reinit reinit;

    // Boot state.
    uint16_t boot_state; ///< 0 unread, 16 boot loader, 32 operating system
    uint8_t boot_state_step;
    uint8_t boot_state_change_requested;
    uint8_t boot_state_error;
    uint8_t wait_active;
    uint32_t wait_start;      ///< also moves on while the station is starting
    uint32_t boot_read_start; ///< start of the whole reading
    uint32_t failed_read_time;
    uint16_t last_plk_state; ///< 0xFFFF = unknown
    uint32_t station_value;

    // Timing.
    uint8_t task_class; ///< the NC task class
    uint8_t priority;
    uint16_t constant_10020;
    uint32_t cycle_us;
    uint16_t cycles_per_100ms;

    // Supervision of the cyclic frames.
    /// This changes with every input frame. The data that `ncalloc` hands out under type 272 begin here.
    uint32_t frame_counter;
    uint32_t frame_counter_handle;
    uint32_t seen_frame_counter;
    uint8_t new_frame;
    uint16_t missing_frames;
    uint8_t missing_frame_error;
    uint8_t in_use; ///< an NC action has reached the node
    uint8_t library_present;
    uint32_t network_flags; ///< the node's copy of `NcManCtrl`
    uint8_t absent_reports; ///< objects on channels that the drive doesn't have, still to be reported
    uint8_t live_sign_pending;
    uint8_t live_sign_off;
    uint8_t pending_switches; ///< objects on their way to the test link or back

    // Errors.
    nc_err_rec error_record; ///< pending, not yet entered into the objects
    nc_err_rec init_record;  ///< error of the start-up under way
    uint8_t entering_all;    ///< the network trace takes no entry for the single objects

    // Network.
    const nc_plk_fkt_tab* powerlink;
    uint32_t plk_ident;
    uint8_t bus;
    uint8_t multiplex_not_implemented;
    uint8_t multiplexed_station;
    uint8_t no_broadcast;
    nc_plk_if_info* interface;
    nc_bcast_if* broadcast;
    uint32_t node_channel; ///< handles of the acyclic channels, 0 = not open
    uint32_t broadcast_channel;
    uint32_t message_channel;
    uint32_t acyclic_timeout_us;
    uint16_t cyclic_timeout_cycles;
    uint16_t cyclic_response_delay; ///< cycles until an answer; so many frames may also be missing
    uint8_t net_cycle_enabled;
    uint8_t net_cycle_task_class;
    node_information node_info; ///< for the task that copies the frames of the network cycle
    uint16_t net_cycle_timeout;
    uint16_t net_cycle_factor;
    uint8_t acyclic_trace; ///< the cyclic channels are in use: data segments show in the network trace

    // Emulated and simulated drives.
    virtual_drive virtual_kind;
    uint8_t emulation_task_class;
    uint8_t simulation; ///< some channel is simulated
    uint8_t simulation_mode;

    // The drive itself.
    uint8_t drive_type; ///< 255 = unknown
    uint8_t hw_revision;
    uint8_t drive_channels;
    uint8_t pdo_mapping_defined;
    uint8_t cyclic_read_enabled;
    uint8_t cyclic_read_gave_up;
    uint8_t download_pending;
    uint8_t image_available; ///< the controller has an operating system for this drive
    system_module_data boot_loader;
    system_module_data operating_system;
    system_module_data before_download;
    void* download_image; ///< descriptor of the image that is selected for the node
    nc_err_rec download_error;
    nc_err_rec download_request_error;
    burnt_module burnt_boot_loader;
    burnt_module burnt_system;
    uint32_t last_status_word;
    uint32_t last_general_status;
    uint32_t table_open_time;
    hardware_reader hardware_step;
    hardware_tree_place hardware_tree;
    boot_parameter_list boot_parameters;
    initial_parameters initial[3];
    const uint8_t* configured_parameters[3]; ///< lists of the configuration for each channel, 0 = none

    // Objects.
    nc_action_table* action_table;
    uint16_t objects_without_deployment; ///< handed out although they are not deployed
    uint8_t parameter_trace;             ///< parameter sequences show entry by entry in the network trace
    uint8_t network_trace;               ///< NC actions show in the network trace
    cam_transfers cam;

    // Channels.
    trace_codes trace_code;
    nc_status_block status[3];
    acyclic_request acyclic;
    multi_request multi;
    channel_mapping mapping[3];
    parameter_slot slot[3];
    channel_record channel_state[3];
};

/// One drive node. Nodes lie one behind the other, 8280 bytes each.
struct drive_node : nc_module, drive_node_fields
{
    static constexpr size_t record_size = 8280;

    uint8_t spare[record_size - sizeof(nc_module) - sizeof(drive_node_fields)];
};
static_assert(sizeof(drive_node) == drive_node::record_size);

/// Returns whether the node is emulated or simulated, and so not in the POWERLINK network.
inline bool is_virtual(const drive_node& node) { return node.virtual_kind != virtual_drive::none; }

} // namespace nc_manager
