/// POWERLINK interfaces, the broadcast channels over which drives of different networks are coupled, and the copying
/// that keeps those channels fed.
#pragma once

#include "error_records.h"
#include "powerlink.h"

#include <cstddef>
#include <cstdint>

namespace nc_manager
{

struct drive_node;

/// One POWERLINK interface of the configuration, once it has been brought up.
struct nc_plk_if_info
{
    uint8_t valid;
    uint8_t bus;
    uint8_t interface_index;
    uint32_t cycle_us;
    uint32_t second_cycle_us;
    uint32_t prescale; ///< prescaler of multiplexed stations
    uint32_t protocol_version;
    uint8_t output_task_class; ///< 0 = none
    uint32_t network_cycle_us; ///< cycle of the task that streams parameters at the rate of the network
    drive_node* first_node;
    uint8_t broadcast_download;
    uint8_t broadcast_pacing;
    uint32_t broadcast_request_time;
    uint32_t broadcast_answer_time;
};
static_assert(sizeof(nc_plk_if_info) == 44);

/// What the driver tells of a node: where its frames lie in the I/O image.
struct node_information
{
    uint32_t state;
    uint8_t* output_frame; ///< 0 = the node has no place in the image
    const uint8_t* input_frame;
    uint8_t reserved_12[28];
};
static_assert(sizeof(node_information) == 40);

/// One value that is carried on in every cycle from the frame of one drive to the frame of another.
struct copy_entry
{
    const void* source;      ///< 8 bytes
    void* destination;       ///< 8 bytes, followed by the extra value if there is one
    const void* extra;       ///< 4 bytes, 0 = none
    const uint32_t* counter; ///< the extra value is copied only when this has changed; 0 = always
    uint32_t last_counter;
};
static_assert(sizeof(copy_entry) == 20);

/// A broadcast channel in one task class.
struct nc_bcast_tc
{
    struct data_point
    {
        nc_err_rec error;
        uint8_t entry_size; ///< 8, or 12 with a time stamp
        uint16_t kind;      ///< 64 plain, 65 stamped by the task, 66 stamped by `time_stamp`
    };

    nc_err_rec error;
    uint8_t task_class;
    uint32_t cycle_us;
    TaskClassTiming timing; ///< `max_out_time` is added to the time stamp of the cycle
    uint32_t time_stamp;
    data_point wide; ///< the broadcast data point of 64 bits
    uint32_t wide_cycle_us;
    const uint32_t* wide_time_source;
    data_point coupling;
    const uint32_t* coupling_time_source;

    uint16_t copy_count;
    uint8_t table_allocated;
    copy_entry* copies;
};
static_assert(offsetof(nc_bcast_tc, time_stamp) == 56);
static_assert(sizeof(nc_bcast_tc) == 104);

/// The broadcast channel of one interface. Its table of copies is shared by the two task classes: the first fills it from
/// the front, the second from the end.
struct nc_bcast_if
{
    uint32_t cycle_us;
    uint8_t number;
    uint8_t extended; ///< entries carry time stamps
    nc_err_rec error;
    uint8_t attribute;
    uint16_t length;
    uint16_t offset;
    uint8_t* buffer;
    uint16_t entry_count;
    copy_entry* table;
    nc_bcast_tc task_class[2]; ///< the NC task class and that of the extra emulation task
};
static_assert(sizeof(nc_bcast_if) == 244);

/// The broadcast channels of all interfaces. The record is handed out as a whole to whoever couples networks.
struct network_coupling_block
{
    // Bits of the copy modes.
    static constexpr uint8_t copy_powerlink = 1;
    static constexpr uint8_t copy_emulated = 2;
    static constexpr uint8_t copy_simulated = 4;
    // Bits of `time_stamp_mode`: the records of this task class need a time stamp of their own.
    static constexpr uint8_t stamp_nc_class = 1;
    static constexpr uint8_t stamp_extra_class = 2;

    uint8_t nc_copy_mode;    ///< what is copied in the NC task class
    uint8_t extra_copy_mode; ///< what is copied in the class of the extra emulation task
    uint8_t time_stamp_mode;
    uint8_t no_system_time;  ///< the controller has no data point for the time of a cycle
    uint8_t no_network_time; ///< the driver cannot tell the timing of a task class
    uint8_t tc1_output_synchron;
    uint8_t record_count; ///< running number of the records below
    uint8_t powerlink_count;
    uint8_t emulated_count;
    nc_plk_if_info* interfaces;
    nc_bcast_if* powerlink;
    nc_bcast_if* emulated;
    nc_bcast_if* simulated; ///< one for each POWERLINK interface: its simulated nodes
};

} // namespace nc_manager
